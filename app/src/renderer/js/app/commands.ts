/** Lists everything that the command palette offers. The list is built each time the palette opens. */

import { SETTINGS_DEFAULTS } from '../../../shared/defaults.js'
import type { ServerEntry } from '../../../shared/records/servers.js'
import { addressOf } from '../../../shared/server-address.js'
import { THEMES } from '../../../shared/themes.js'
import { esc, formatCount } from '../core/dom.js'
import { clearCaches, exportSettings, importSettings, switchAllMods, writeReport } from './common-actions.js'
import type { Context } from './context.js'
import { ownThings, selectInstance } from './instances.js'
import { navPages } from './router.js'
import { activeAccount, getApi, playInstance, setSetting, settings, store } from './state.js'
import { offerClose, offerStop } from './ui/play.js'
import { lookForUpdates } from './updates.js'

export interface Command {
  /** Stays the same each time the palette opens. */
  id: string
  group: string
  label: string
  detail?: string
  icon: string
  /** More search words that find the command. */
  keywords: string
  /** For commands that stop or remove something. */
  tone?: 'danger'
  /**
   * May return a promise. Several commands do, and a failed request then rejects through it, so
   * whoever runs a command has to handle that.
   */
  run(): unknown
}

/**
 * `on` is the value stored when the switch is turned on. Without it, that value is true.
 */
type Toggle = readonly [id: string, noun: string, path: string, keywords: string, on?: unknown]

/**
 * How long a list of servers is used again before the back end is asked for a new one.
 */
const SERVERS_FRESH_MS = 20_000

/**
 * The first element becomes part of the command's id and the second is put into its label and
 * toast, so it has to read well after “Switch on”. Parallax brings its own value for on, taken
 * from the shared defaults.
 */
const TOGGLES: readonly Toggle[] = [
  ['weather', 'the moving background', 'appearance.animatedBackground', 'snow particles animation'],
  ['parallax', 'parallax', 'appearance.parallax', 'depth motion', SETTINGS_DEFAULTS.appearance.parallax],
  ['trail', 'the pointer’s sparkles', 'appearance.cursorTrail', 'cursor mouse trail'],
  ['rotation', 'changing wallpapers', 'appearance.rotateBackground', 'background picture'],
  ['low-memory', 'low-memory mode', 'performance.lowMemoryMode', 'fast slow weak computer'],
  ['quiet', 'do not disturb', 'notifications.doNotDisturb', 'silent notifications toasts'],
]

/** More words that find a section of the settings. */
const SECTION_WORDS: Readonly<Record<string, string>> = {
  general: 'startup autostart tray language run setup again',
  appearance: 'colour animations effects blur font zoom',
  minecraft: 'resolution fullscreen window size folder server',
  java: 'ram memory heap garbage collector',
  accounts: 'login logout sign in skin',
  downloads: 'offline mobile data speed limit',
  notifications: 'sound mute quiet volume',
  privacy: 'reports tracking telemetry discord assistant',
}

/**
 * Shared by all openings of the palette. The time 0 makes the first opening ask the back end,
 * since far more than 20 seconds have passed since then.
 */
let known: { at: number; list: readonly ServerEntry[] } = { at: 0, list: [] }

/**
 * Only the servers are waited for; everything else comes from state that the window already holds.
 * The commands are a snapshot: labels show how things were when the list was built, even if the
 * state changes while the palette is open. The order below is the order of the returned list.
 */
export async function buildCommands(context: Context): Promise<Command[]> {
  const servers = await savedServers()
  return [
    ...pages(context),
    ...sections(context),
    ...account(context),
    ...instances(context),
    ...game(context),
    ...mods(context),
    ...serverCommands(context, servers),
    ...logs(context),
    ...themes(context),
    ...toggles(context),
    ...launcher(context),
  ]
}

/** If the back end doesn't answer, returns the servers that were known before. */
async function savedServers(): Promise<readonly ServerEntry[]> {
  const age = Date.now() - known.at
  // A list 19,999 ms old is used again, one of 20,000 ms is not. A negative age means that the
  // clock was set back; without the first test, the old list could then count as fresh for a long
  // time.
  if (age >= 0 && age < SERVERS_FRESH_MS) return known.list
  try {
    const reply = await getApi()?.servers.list()
    // The time moves only with a real answer. After a failure, or while there is no API yet, the
    // old time stays and the next opening asks again.
    if (reply) known = { at: Date.now(), list: reply.servers }
  } catch {
    // The palette asks again next time it opens.
  }
  return known.list
}

function pages({ go }: Context): Command[] {
  return navPages().map(({ id, label, title, icon, keywords }) => ({
    id: `page:${id}`,
    group: 'Pages',
    label,
    detail: title === label ? undefined : title,
    icon,
    keywords: `go open ${id} ${keywords}`,
    run: () => go(id),
  }))
}

function sections({ go }: Context): Command[] {
  // A section without an entry in `SECTION_WORDS` still gets its command, just with fewer search
  // words.
  return store.state.sections.map(({ id, label, blurb, icon }) => ({
    id: `settings:${id}`,
    group: 'Settings',
    label: `${label} settings`,
    detail: blurb,
    icon,
    keywords: `options preferences ${id} ${SECTION_WORDS[id] ?? ''}`,
    run: () => go('settings', { section: id }),
  }))
}

function account({ ui, toast }: Context): Command[] {
  const group = 'Account'
  const active = activeAccount()
  // Without an active account, signing in is the only command of this group, since the others need
  // an account to act on.
  if (!active) {
    return [
      {
        id: 'sign-in',
        group,
        label: 'Sign in',
        detail: 'With your Microsoft account',
        icon: 'user',
        keywords: 'login account microsoft',
        run: () => ui.signIn(),
      },
    ]
  }
  // Taken once, when the list is built, so that copying and signing out concern the account that
  // the palette showed, even if another one becomes active meanwhile.
  const { id, name, uuid } = active
  return [
    {
      id: 'copy-uuid',
      group,
      label: `Copy the id of ${name}`,
      icon: 'copy',
      keywords: 'uuid account clipboard',
      run: async () => {
        // Waits for the clipboard, so the toast appears only after the text has been written. If
        // writing is refused, the command rejects instead.
        await navigator.clipboard.writeText(uuid)
        // The name is escaped because the message of a toast is markup.
        toast.success('Copied', `The id of ${esc(name)} is in the clipboard.`)
      },
    },
    {
      id: 'switch-account',
      group,
      label: 'Switch account',
      detail: 'Play with another account, or add one',
      icon: 'user',
      keywords: 'change profile login sign in',
      run: () => ui.accountSwitcher(),
    },
    {
      id: 'skin',
      group,
      label: 'Change skin',
      detail: 'Choose how others see you',
      icon: 'palette',
      keywords: 'look cape picture',
      run: () => ui.skinChanger(),
    },
    {
      id: 'sign-out',
      group,
      label: 'Sign out',
      icon: 'logout',
      keywords: 'logout log out account remove',
      tone: 'danger',
      // Passes the id on purpose: without one, the dialog signs out whichever account is active by
      // then.
      run: () => ui.signOut(id),
    },
  ]
}

function instances({ ui }: Context): Command[] {
  const group = 'Instances'
  const { list, selectedId } = store.state.instances
  // The selected instance is left out, since selecting it again would change nothing.
  const others = list.filter(({ id }) => id !== selectedId)
  return [
    ...others.map(({ id, name, version, modCount }) => ({
      id: `instance:${id}`,
      group,
      label: `Select ${name}`,
      detail: `${version || 'No version yet'} · ${formatCount(modCount ?? 0, 'mod')}`,
      icon: 'cube',
      keywords: `instance switch ${id}`,
      run: () => selectInstance({ id, name }),
    })),
    {
      id: 'new-instance',
      group,
      label: 'New instance',
      detail: `With ${ownThings()}`,
      icon: 'plus',
      keywords: 'create add profile',
      run: () => ui.instanceCreator(),
    },
  ]
}

function game({ go, ui }: Context): Command[] {
  const group = 'Game'
  // May be missing. The play command is then left out, while those for the version and Java stay.
  const next = playInstance()
  // Entries with a condition become false or empty when it doesn't hold, and `offered` drops them.
  // Stop and play exclude each other: with a game running only stop is listed, otherwise only
  // play, and that only if there is an instance to play.
  return offered([
    store.state.play.running && {
      id: 'stop-game',
      group,
      label: 'Stop the game',
      icon: 'stop',
      keywords: 'quit end kill close',
      tone: 'danger',
      run: offerStop,
    },
    !store.state.play.running &&
      next && {
        id: 'play',
        group,
        label: `Play ${next.name}`,
        detail: next.version ? `Minecraft ${next.version}` : 'No version chosen yet',
        icon: 'play',
        keywords: 'start launch run minecraft',
        run: () => ui.togglePlay(),
      },
    {
      id: 'version',
      group,
      label: 'Change the game version',
      icon: 'download',
      keywords: 'minecraft release snapshot install update',
      run: () => ui.versionPicker(),
    },
    {
      id: 'java',
      group,
      label: 'Java and memory',
      detail: 'How much memory the game gets',
      icon: 'cpu',
      keywords: 'ram runtime heap',
      // Leads to the same place as the Java command of the Settings group, but is found under Game
      // and with other words.
      run: () => go('settings', { section: 'java' }),
    },
  ])
}

function mods({ api, toast }: Context): Command[] {
  const group = 'Mods'
  return [
    {
      id: 'reload-mods',
      group,
      label: 'Read the mods folder again',
      icon: 'refresh',
      keywords: 'refresh reload mods',
      run: async () => {
        // Counts what the back end has just read, not what the window knew before.
        const { mods } = await api.mods.refresh()
        toast.success('Mods folder read', `${formatCount(mods.length, 'mod')} found.`)
      },
    },
    {
      id: 'mods-folder',
      group,
      label: 'Open the mods folder',
      icon: 'folder',
      keywords: 'files show explorer',
      run: () => api.mods.revealFolder(),
    },
    {
      id: 'mods-on',
      group,
      label: 'Switch all mods on',
      icon: 'eye',
      keywords: 'enable',
      // Nothing is switched yet at this point: `switchAllMods` asks first and acts on the
      // confirmation.
      run: () => switchAllMods({ api }, true),
    },
    {
      id: 'mods-off',
      group,
      label: 'Switch all mods off',
      icon: 'eye-off',
      keywords: 'disable vanilla',
      run: () => switchAllMods({ api }, false),
    },
  ]
}

/**
 * `saved` comes from `savedServers`, so it can be up to 20 seconds old, or older if the back end
 * last failed to answer.
 */
function serverCommands({ api, go, ui, toast }: Context, saved: readonly ServerEntry[]): Command[] {
  const group = 'Servers'
  return [
    {
      id: 'add-server',
      group,
      label: 'Add a server',
      icon: 'plus',
      keywords: 'new save address',
      run: () => go('servers', { action: 'add' }),
    },
    {
      id: 'ping-servers',
      group,
      label: 'Ping all servers',
      icon: 'wifi',
      keywords: 'online refresh status',
      run: async () => {
        const { servers } = await api.servers.pingAll()
        // A server without a ping result counts as not online. With five servers, two of them
        // online and one without a result, the toast says “2 of 5 online.”
        const count = servers.filter(({ ping }) => ping?.online).length
        if (servers.length === 0) toast.info('No servers to ping', 'Add one first.')
        else toast.info('Servers pinged', `${count} of ${servers.length} online.`)
      },
    },
    ...saved.map(server => ({
      id: `server:${server.id}`,
      group,
      label: `Join ${server.name}`,
      detail: addressOf(server),
      icon: 'server',
      keywords: 'connect play',
      // Hands over the whole entry as it was when the list was built, so joining needs no second
      // look-up by id.
      run: () => ui.quickConnect(server),
    })),
  ]
}

function logs({ api, go }: Context): Command[] {
  return [
    {
      id: 'analyse',
      group: 'Logs',
      label: 'Find out why the game crashed',
      detail: 'Reads the latest log',
      icon: 'bug',
      keywords: 'crash analyse error help',
      run: () => go('logs', { analyse: true }),
    },
    {
      id: 'logs-folder',
      group: 'Logs',
      label: 'Open the logs folder',
      icon: 'folder',
      keywords: 'files show explorer',
      run: () => api.logs.reveal(),
    },
  ]
}

function themes({ toast }: Context): Command[] {
  // Read at each opening, so the theme in use is missing from the list and the one used before is
  // back in it.
  const current = settings('appearance.theme')
  return THEMES.filter(({ id }) => id !== current).map(({ id, label, blurb, kind }) => ({
    id: `theme:${id}`,
    group: 'Themes',
    label: `Use the ${label} theme`,
    detail: blurb,
    icon: kind === 'light' ? 'sun' : 'moon',
    keywords: `theme colour look ${kind} ${id}`,
    run: () => {
      // The theme is stored before the toast says that it is on.
      setSetting('appearance.theme', id, { immediate: true })
      toast.info(`${label} is on`)
    },
  }))
}

function toggles({ toast }: Context): Command[] {
  // The default of `on` applies where the row has no fifth element, which is the case for every
  // row but parallax.
  return TOGGLES.map(([id, noun, path, keywords, on = true]) => {
    // A function, not a value, because it is needed twice: for the label when the list is built,
    // and again when the command runs. For an amount, 0 counts as off and any other number as on.
    const isOn = () => Boolean(settings(path))
    // Keep the type of the stored value: some of these settings are amounts.
    const off = typeof on === 'number' ? 0 : false
    return {
      id: `toggle:${id}`,
      group: 'Switches',
      label: `${isOn() ? 'Switch off' : 'Switch on'} ${noun}`,
      icon: isOn() ? 'eye-off' : 'eye',
      keywords,
      run: () => {
        // Turns round the present value, not the one in the label. If the setting was changed
        // elsewhere while the palette was open, the toast still tells what really happened.
        const next = !isOn()
        // For an amount, switching off stores 0 and switching on stores the shared default,
        // whatever amount was set before. For the other rows it is false and true.
        setSetting(path, next ? on : off, { immediate: true })
        // Only the first letter is raised, so “low-memory mode” becomes “Low-memory mode: on”.
        toast.info(`${noun.charAt(0).toUpperCase()}${noun.slice(1)}: ${next ? 'on' : 'off'}`)
      },
    }
  })
}

function launcher({ api, toast, ui }: Context): Command[] {
  const group = 'Launcher'
  return [
    {
      id: 'updates',
      group,
      label: 'Check for updates',
      icon: 'rocket',
      keywords: 'version new upgrade',
      // This and the commands below hand over only the API, since the shared actions bring their
      // own toasts and dialogs.
      run: () => lookForUpdates({ api }),
    },
    {
      id: 'report',
      group,
      label: 'Save a diagnostics report',
      detail: 'A text file for anyone helping you',
      icon: 'scroll',
      keywords: 'support debug help',
      run: () => writeReport({ api }),
    },
    {
      id: 'clear-cache',
      group,
      label: 'Clear the caches',
      detail: 'Frees up space. Files come back when they’re needed.',
      icon: 'trash',
      keywords: 'delete disk storage space',
      tone: 'danger',
      run: () => clearCaches({ api }),
    },
    {
      id: 'export',
      group,
      label: 'Save your settings to a file',
      icon: 'upload',
      keywords: 'export backup',
      run: () => exportSettings({ api }),
    },
    {
      id: 'import',
      group,
      label: 'Load settings from a file',
      icon: 'download',
      keywords: 'import restore',
      run: () => importSettings({ api }),
    },
    {
      id: 'copy-id',
      group,
      label: 'Copy the installation number',
      detail: 'Says nothing about you',
      icon: 'copy',
      keywords: 'launcher clipboard',
      run: async () => {
        await navigator.clipboard.writeText(store.state.app.launcherId ?? '')
        toast.success('Installation number copied')
      },
    },
    {
      id: 'about',
      group,
      label: 'About PeltoLauncher',
      icon: 'info',
      keywords: 'version licence credits',
      run: () => ui.about(),
    },
    {
      id: 'relaunch',
      group,
      label: 'Restart the launcher',
      icon: 'refresh',
      keywords: 'relaunch again',
      run: () => api.app.relaunch(),
    },
    {
      id: 'quit',
      group,
      label: 'Quit',
      icon: 'logout',
      keywords: 'close exit end stop',
      tone: 'danger',
      // Decides when the command runs, not when the list is built: a game started in the meantime
      // still leads to `offerClose` instead of quitting at once.
      run: () => (store.state.play.running ? offerClose() : api.app.quit()),
    },
  ]
}

/** Leaves out commands that aren't available now. */
function offered(commands: readonly (Command | null | undefined | false)[]): Command[] {
  // The type guard tells the compiler that the empty entries are gone. A plain `filter(Boolean)`
  // may leave them in the type.
  return commands.filter((command): command is Command => Boolean(command))
}
