import type { PageDescriptor } from '../app/context.js'
import { emptyState, pageHead, panel } from '../components/widgets.js'

/** A page that is still being built: it says in one line what it will hold. */
export function comingPage({
  promise,
  ...page
}: Omit<PageDescriptor, 'mount'> & { promise: string }): PageDescriptor {
  return {
    ...page,
    mount(host) {
      host.append(
        pageHead({ title: page.title }),
        panel({ body: emptyState({ icon: page.icon, title: 'Not here yet', message: promise }) }),
      )
      return {}
    },
  }
}
