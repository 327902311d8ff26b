import type { PageContext } from '../../app/context.js'
import { playInstance } from '../../app/state.js'
import { button, emptyState, panel } from '../../components/widgets.js'
import { el } from '../../core/dom.js'
import type { Region } from './region.js'

/** Greets a player who has no instance yet, and goes once there is one. */
export function welcome({ ui }: PageContext): Region {
  const { instanceCreator } = ui
  const node = el('div', { class: 'home-welcome' })
  const invitation = panel({
    body: emptyState({
      icon: 'cube',
      title: 'No instance yet',
      message: 'An instance is a game version with its own worlds and mods. Create one, and Play starts it.',
      action: instanceCreator
        ? button({
            label: 'New instance…',
            icon: 'plus',
            tone: 'primary',
            onClick: () => instanceCreator(),
          })
        : null,
    }),
  })
  return {
    node,
    watches: ['instances'],
    render() {
      if (playInstance()) invitation.remove()
      else if (!invitation.isConnected) node.append(invitation)
    },
  }
}
