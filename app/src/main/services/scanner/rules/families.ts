/*
 * Turns single findings into a name for what a mod does, by listing which rules must have found
 * something together. The code here is pure data: the rules and this table are linked by nothing
 * but the ids, which must be spelled as in the rule tables. Each entry demands high confidence, so
 * weak hints don't add up to an accusation. Several entries can fit the same mod, and then their
 * order counts: `launcher-accounts` with `discord-webhook` fits both `session-thief` and
 * `webhook-stealer`, and the first of these stands higher. A new entry therefore has to be placed
 * with care, not simply added at the end.
 */
import type { Confidence, Severity } from '../../../../shared/records/scan.js'

/**
 * Read `requires` as "and" between the groups and "or" within one. For `miner`, `crypto-miner`
 * alone is not enough; it takes one of the second group too, such as `raw-sockets`. More ids in a
 * group make a family easier to match, more groups make it harder, and an empty group could never
 * be met. The same id may stand in two groups: `clipboard-write` fills both of `clipboard-thief`,
 * so it needs no partner there, while `clipboard-read` does. Ids are plain strings, so a misspelt
 * one compiles and simply never matches.
 */
export interface MalwareFamily {
  id: string
  label: string
  severity: Severity
  /** A family is only named if it is at least this certain. */
  confidenceFloor?: Confidence
  /** Groups of rule ids. At least one rule of each group must have found something. */
  requires: string[][]
  /**
   * Tells the player what the mod does, as a plain fact and without "maybe". It must therefore
   * hold for each combination that `requires` allows, not just for the usual one. `login-thief`
   * speaks of Discord and of websites because its first group holds `discord-token-store` and
   * `browser-credentials`; another id in that group would call for other words. Check this text
   * whenever a group changes.
   */
  blurb: string
  /** It is the name of one published malware. All others are kinds, which new malware can belong to. */
  isKnown?: boolean
}

/**
 * Kinds of malicious mods, each recognised by rules that match together. Naming one is an accusation, so each
 * needs at least one finding without a harmless explanation. The report is headed with the first that matches, so
 * those that say what is done to the player come before those that only say how.
 */

export const FAMILIES: readonly MalwareFamily[] = [
  {
    id: 'silentnet',
    label: 'SilentNet',
    severity: 'critical',
    confidenceFloor: 'high',
    requires: [['silentnet-credential-theft']],
    isKnown: true,
    blurb: 'It recognises your computer, waits for orders and takes your accounts.',
  },
  {
    id: 'session-thief',
    label: 'Session thief',
    severity: 'critical',
    confidenceFloor: 'high',
    requires: [
      ['launcher-accounts'],
      ['data-upload', 'remote-control-pairs', 'discord-webhook', 'telegram-bot'],
    ],
    blurb: 'It takes the key of your Minecraft session and sends it to someone who then plays as you.',
  },
  {
    id: 'webhook-stealer',
    label: 'Account thief',
    severity: 'critical',
    confidenceFloor: 'high',
    requires: [
      ['discord-webhook', 'telegram-bot', 'telegram-token'],
      ['launcher-accounts', 'browser-credentials', 'discord-token-store', 'remote-control-pairs'],
    ],
    blurb: 'It collects accounts from your computer and posts them into a chat of the thief.',
  },
  {
    id: 'data-thief',
    label: 'Password thief',
    severity: 'critical',
    confidenceFloor: 'high',
    requires: [
      [
        'browser-credentials',
        'discord-token-store',
        'crypto-wallets',
        'messenger-sessions',
        'game-platform-sessions',
      ],
      ['file-enumeration', 'user-folder-paths'],
      ['data-upload', 'url-connection', 'raw-sockets', 'discord-webhook', 'telegram-bot'],
    ],
    blurb: 'It searches your folders for passwords and logins and sends away what it finds.',
  },
  {
    id: 'login-thief',
    label: 'Login thief',
    severity: 'critical',
    confidenceFloor: 'high',
    requires: [
      ['discord-token-store', 'browser-credentials'],
      ['data-upload', 'discord-webhook'],
    ],
    blurb: 'It takes what keeps you signed in to Discord and to websites, and needs no password for it.',
  },
  {
    id: 'spy',
    label: 'Spy',
    severity: 'critical',
    confidenceFloor: 'high',
    requires: [
      [
        'screen-capture',
        'webcam-microphone',
        'sound-upload',
        'keyboard-hook',
        'input-robot',
        'clipboard-read',
      ],
      [
        'discord-webhook',
        'telegram-bot',
        'file-drop-hosts',
        'panel-urls',
        'remote-control-pairs',
        'defence-tampering',
        'scheduled-startup',
      ],
    ],
    blurb: 'It watches what you see, type, copy or say, and someone else gets to know it.',
  },
  {
    id: 'destroyer',
    label: 'File destroyer',
    severity: 'critical',
    confidenceFloor: 'high',
    requires: [['file-destruction']],
    blurb: 'It removes or locks the files that are dear to you. Some malware then asks for money.',
  },
  {
    id: 'clipboard-thief',
    label: 'Clipboard thief',
    severity: 'critical',
    confidenceFloor: 'high',
    requires: [
      ['clipboard-write', 'clipboard-read'],
      ['clipboard-write', 'crypto-wallets', 'discord-webhook', 'telegram-bot', 'scheduled-startup'],
    ],
    blurb: 'It waits until you copy an address for a payment, and replaces it with the thief’s.',
  },
  {
    id: 'miner',
    label: 'Crypto miner',
    severity: 'critical',
    confidenceFloor: 'high',
    requires: [
      ['crypto-miner'],
      [
        'process-execution',
        'native-library-load',
        'executable-entries',
        'download-and-execute',
        'raw-sockets',
      ],
    ],
    blurb: 'It uses your computer to mine cryptocurrency for someone else.',
  },
  {
    id: 'remote-control',
    label: 'Remote control',
    severity: 'critical',
    confidenceFloor: 'high',
    requires: [
      ['remote-control-pairs', 'silentnet-markers', 'panel-urls', 'tunnel-hosts', 'onion-address'],
      [
        'shell-commands',
        'keyboard-hook',
        'input-robot',
        'screen-capture',
        'defence-tampering',
        'download-and-execute',
      ],
    ],
    blurb: 'Someone far away can see and do things on your computer.',
  },
  {
    id: 'infector',
    label: 'Mod infector',
    severity: 'critical',
    confidenceFloor: 'high',
    requires: [
      ['bytecode-manipulation', 'mod-infection'],
      ['defence-tampering', 'scheduled-startup', 'disguised-entries', 'mod-infection'],
    ],
    blurb: 'It can write itself into your other mods, so deleting one file doesn’t help.',
  },
  {
    id: 'armed-intruder',
    label: 'Intruder',
    severity: 'critical',
    confidenceFloor: 'high',
    requires: [
      ['defence-tampering'],
      [
        'download-and-execute',
        'browser-credentials',
        'discord-token-store',
        'launcher-accounts',
        'scheduled-startup',
        'write-and-execute',
        'shell-commands',
        'executable-entries',
      ],
    ],
    blurb: 'It turns off what protects your computer and then does as it likes.',
  },
  {
    id: 'lodger',
    label: 'Program that stays',
    severity: 'critical',
    confidenceFloor: 'high',
    requires: [
      ['scheduled-startup', 'registry-autostart'],
      ['process-execution', 'shell-commands', 'write-and-execute', 'defence-tampering', 'archive-writing'],
    ],
    blurb: 'It installs itself on your computer and keeps running, even if you delete the mod.',
  },
  {
    id: 'hidden-loader',
    label: 'Hidden second mod',
    severity: 'critical',
    confidenceFloor: 'high',
    requires: [
      ['disguised-entries'],
      ['runtime-class-definition', 'process-execution', 'native-library-load', 'reflective-lookup'],
    ],
    blurb: 'It contains a program under a false name, and the mod is able to start it.',
  },
  {
    id: 'secret-program',
    label: 'Secret program',
    severity: 'high',
    confidenceFloor: 'high',
    requires: [
      ['reflective-lookup', 'cipher-base64'],
      [
        'runtime-class-definition',
        'disguised-entries',
        'download-and-execute',
        'write-and-execute',
        'defence-tampering',
        'scheduled-startup',
      ],
    ],
    blurb: 'It runs a program and hides which one, so that nobody can check it.',
  },
  {
    id: 'dropper',
    label: 'Door opener',
    severity: 'critical',
    confidenceFloor: 'high',
    requires: [
      [
        'download-and-execute',
        'write-and-execute',
        'shell-commands',
        'runtime-class-definition',
        'encoded-blob',
      ],
      [
        'process-execution',
        'write-and-execute',
        'disguised-entries',
        'defence-tampering',
        'runtime-class-definition',
      ],
    ],
    blurb: 'The mod itself does little. It brings in a second program, and that one does the harm.',
  },
]
