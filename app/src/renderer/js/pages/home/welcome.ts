/*
 * Offers to create the first instance. The panel is built once and stays in the page; rendering
 * only hides or shows it.
 */
import type { PageContext } from '../../app/context.js'
import { ownThings } from '../../app/instances.js'
import { playInstance } from '../../app/state.js'
import { button, emptyState, panel } from '../../components/widgets/index.js'
import type { Region } from '../region.js'

/** Greets players who have no instance yet, and disappears once there is one. */
export function welcome({ ui }: PageContext): Region {
  const node = panel({
    className: 'home-welcome',
    body: emptyState({
      icon: 'cube',
      title: 'No instance yet',
      message: `An instance has ${ownThings()}. Create one, and Play starts it.`,
      action: button({
        label: 'New instance…',
        icon: 'plus',
        tone: 'primary',
        onClick: () => ui.instanceCreator(),
      }),
    }),
  })
  return {
    node,
    watches: ['instances'],
    render() {
      // Decided anew on each render, so the panel also comes back if there is no longer an
      // instance to play.
      node.hidden = playInstance() !== null
    },
  }
}
