/** Servers that a mod could contact, and keys and passwords that it carries. */

import { faint, isInCode, place, sure } from './evidence.js'
import type { ScanRule } from './rule.js'
import { sendsLogins } from './trails.js'

/**
 * The order inside a test matters: the narrow, telling pattern comes first, and a looser one is
 * tried after it. A plain list of texts keeps the ratings written in the entry. An object replaces
 * those that it names, so `{ evidence, confidence: 'low' }` changes the confidence and leaves the
 * severity alone. Other tables refer to the ids as plain strings, so renaming one here breaks them
 * without an error from the compiler.
 */
export const ENDPOINT_RULES: readonly ScanRule[] = [
  {
    id: 'discord-webhook',
    name: 'Can post into a Discord channel',
    category: 'endpoint',
    severity: 'critical',
    confidence: 'high',
    kind: 'suspicious',
    why: 'Whoever owns the channel gets whatever the mod sends there. It is the usual way to hand over stolen accounts.',
    test: ({ marks }) => {
      // Deliberately loose: five digits are enough and the part after them may be missing, so an
      // address that is cut off or put together later is found too. How real it looks is decided
      // further down.
      const found = marks(/\bdiscord(?:app)?\.com\/api\/(?:v\d+\/)?webhooks\/\d{5,}(?:\/[\w-]{20,})?/gi)
      if (!found) return null
      // Settings files of harmless mods contain an example of such an address.
      const isReal = found.some(address => /\d{17,20}\/[\w-]{60,}/.test(address))
      // One address with 17 to 20 digits and at least 60 characters after the slash is enough to
      // keep the high confidence for the whole list. If all are shorter, such as one that ends
      // after `webhooks/12345`, they are still reported, but with low confidence.
      return isReal ? found : { evidence: found, confidence: 'low' }
    },
  },
  {
    id: 'telegram-bot',
    name: 'Can write to a Telegram bot',
    category: 'endpoint',
    severity: 'critical',
    confidence: 'high',
    kind: 'suspicious',
    why: 'Whoever owns the bot gets whatever the mod sends it. Stolen accounts often travel this way.',
    test: ({ marks }) => {
      // At least six digits, a colon and 30 more characters: with these the address is complete
      // and could be used as it stands, so the finding keeps the high confidence of the entry.
      const withKey = marks(/api\.telegram\.org\/bot\d{6,}:[\w-]{30,}/g)
      if (withKey) return withKey
      // Stops right after `bot`, so it also finds an address whose key is stored elsewhere and
      // added while the mod runs. That says less, hence the medium confidence.
      const evidence = marks(/api\.telegram\.org\/bot/gi)
      return evidence && { evidence, confidence: 'medium' }
    },
  },
  {
    id: 'file-drop-hosts',
    name: 'Names a site for anonymous uploads',
    category: 'endpoint',
    severity: 'medium',
    confidence: 'medium',
    kind: 'suspicious',
    why: 'Files can be left there without an account. Honest mods hardly need that; thieves use it for what they took.',
    // `\b` also matches after a dot, so a subdomain of these sites counts as well. At the end it
    // keeps `temp.sh` from matching the start of a longer ending.
    test: ({ marks }) =>
      marks(
        /\b(?:gofile\.io|transfer\.sh|anonfiles\.com|bayfiles\.com|catbox\.moe|0x0\.st|tmpfiles\.org|temp\.sh|uguu\.se|pixeldrain\.com|filebin\.net|oshi\.(?:at|ec))\b/gi,
      ),
  },
  {
    id: 'paste-sites',
    name: 'Names a site for sharing texts',
    category: 'endpoint',
    severity: 'medium',
    confidence: 'low',
    kind: 'suspicious',
    why: 'Many mods share error reports there. Others fetch the address of their real server from such a page.',
    // Matches the name of the site and not the page behind it, so a link to an error report and a
    // link to a hidden server address look the same here. That is why the confidence is low.
    test: ({ strings }) =>
      strings(
        /\b(?:pastebin\.com|hastebin\.com|paste\.ee|rentry\.(?:co|org)|ghostbin\.com|controlc\.com|pastes\.io)\b/gi,
      ),
  },
  {
    id: 'tunnel-hosts',
    name: 'Leads to a computer behind a tunnel',
    category: 'endpoint',
    severity: 'medium',
    confidence: 'medium',
    kind: 'suspicious',
    why: 'Behind such an address stands somebody’s own computer, and nobody can tell whose.',
    // Starts at the beginning of the name, not at every dash in it: long chains of dashes would take minutes.
    test: ({ marks }) =>
      marks(
        /(?<![a-z0-9-])[a-z0-9-]+\.(?:ngrok(?:-free)?\.(?:io|app)|trycloudflare\.com|loca\.lt|serveo\.net|localhost\.run|portmap\.io)\b/gi,
      ),
  },
  {
    id: 'onion-address',
    name: 'Leads into the Tor network',
    category: 'endpoint',
    severity: 'high',
    confidence: 'medium',
    kind: 'suspicious',
    why: 'Servers in this network can’t be traced. A mod has no honest reason to talk to one.',
    test: ({ marks, strings, analysedClasses }) => {
      // Names in this network use the letters a to z and the digits 2 to 7. The range covers the
      // old length of 16 and the present one of 56.
      const pattern = /\b[a-z2-7]{16,56}\.onion\b/gi
      const evidence = marks(pattern)
      if (!evidence) return null
      // Both must hold to call it a mere list: the text is found among the strings, and no
      // analysed class has it in its literals. A single address that occurs in code keeps the
      // medium confidence for all of them.
      const isListed = strings(pattern, 1) !== null && !isInCode(evidence, analysedClasses)
      return isListed ? { evidence, confidence: 'low' } : evidence
    },
  },
  {
    id: 'raw-ip-port',
    name: 'Names a server by its IP address',
    category: 'endpoint',
    severity: 'medium',
    confidence: 'low',
    kind: 'suspicious',
    cap: 'endpoint',
    why: 'Honest services have a name. An address without one is common for servers that change often, or hide.',
    test: ({ strings }) =>
      strings(
        /\b(?!127\.|0\.0\.0\.0)(?:(?:25[0-5]|2[0-4]\d|1?\d?\d)\.){3}(?:25[0-5]|2[0-4]\d|1?\d?\d)(?::\d{2,5})\b/g,
        4,
      ),
  },
  {
    id: 'websocket-url',
    name: 'Keeps a line open to a server',
    category: 'endpoint',
    severity: 'low',
    confidence: 'medium',
    kind: 'suspicious',
    cap: 'endpoint',
    why: 'Through an open line a server can send orders at any time. Chat and voice mods need one too.',
    // The name must end in a dot and at least two letters, so a bare IP address doesn't match
    // here. What follows is taken up to a space, quote or angle bracket, and 60 characters at
    // most, which keeps the evidence short.
    test: ({ strings }) =>
      strings(/\bwss?:\/\/(?!localhost\b|127\.0\.0\.1\b)[a-z0-9.-]+\.[a-z]{2,}[^\s"'`<>]{0,60}/gi, 4),
  },
  {
    id: 'remote-hosts',
    name: 'Web addresses in it',
    category: 'endpoint',
    severity: 'info',
    confidence: 'high',
    kind: 'informational',
    cap: 'endpoint',
    points: 0,
    why: 'Nearly every mod names some, such as its own page.',
    test: ({ strings }) => {
      const addresses = strings(/https?:\/\/([a-z0-9.-]+\.[a-z]{2,})/gi, 12) ?? []
      // Takes the host out of each address in small letters, so that the same site with `http` and
      // `https`, or with capitals, is listed once. An address without a host adds an empty list,
      // which `flatMap` drops.
      const hosts = new Set(
        addresses.flatMap(
          address => /https?:\/\/([a-z0-9.-]+\.[a-z]{2,})/i.exec(address)?.[1]?.toLowerCase() ?? [],
        ),
      )
      // A set keeps the order in which hosts were added, so these are the first six different
      // ones. Without any address the result is an empty list, not null.
      return [...hosts].slice(0, 6).map(host => `names ${host}`)
    },
  },
  {
    id: 'suspicious-tld',
    name: 'Names a site with a cheap address',
    category: 'endpoint',
    severity: 'low',
    confidence: 'low',
    kind: 'informational',
    cap: 'endpoint',
    why: 'Addresses that end like this cost little or nothing, so throw-away sites often have them.',
    // Starts at the beginning of the name, as above. Without `http`, it is mostly the name of something in
    // code.
    test: ({ strings }) => {
      const evidence = strings(
        /(?<![a-z0-9-])[a-z0-9-]{2,}\.(?:tk|ml|ga|cf|gq|xyz|top|buzz|click|rest|cyou|sbs|icu)\b/gi,
        3,
      )
      const isAddress = strings(
        /https?:\/\/[a-z0-9.-]+\.(?:tk|ml|ga|cf|gq|xyz|top|buzz|click|rest|cyou|sbs|icu)\b/gi,
        1,
      )
      // One real address anywhere keeps the low severity for all the evidence. Without one,
      // something like `config.top` is probably a field, and the finding drops to info.
      return evidence && (isAddress ? evidence : { evidence, severity: 'info' })
    },
  },
  {
    id: 'crypto-miner',
    name: 'Mines cryptocurrency',
    category: 'endpoint',
    severity: 'critical',
    confidence: 'high',
    kind: 'confirmed',
    why: 'Your computer would earn money for someone else: the game stutters and your power bill grows.',
    test: ({ strings }) => {
      // This scheme is what miners use to talk to their pool, so it alone is enough for the
      // confirmed, critical finding. Names of mining programs are tried only if it is missing.
      const pools = strings(/stratum\+(?:tcp|ssl):\/\//gi, 3)
      if (pools) return pools
      const evidence =
        strings(
          /\b(?:xmrig|nicehash|moneroocean|minexmr|supportxmr|nanopool|cryptonight|randomx|minerd|cpuminer)\b/gi,
          3,
        ) ?? strings(/\b(?:xmrig|xmr-stak|nicehash|cpuminer|minerd)\b/i)
      // Code that places things at random uses this word as well.
      if (evidence?.every(text => /^randomx$/i.test(text))) return null
      // A name proves less than a pool address, since a text may merely mention it. If nothing was
      // found, `evidence` is null here and is passed on.
      return evidence && { evidence, confidence: 'medium', kind: 'suspicious' }
    },
  },
  {
    id: 'url-open',
    name: 'Opens web addresses',
    category: 'endpoint',
    severity: 'info',
    confidence: 'high',
    kind: 'informational',
    cap: 'endpoint',
    why: 'Mods do this to look for updates, for example.',
    test: ({ calls }) => {
      // One place is enough to show that it happens, so the other calls are ignored. `^send`
      // covers both `send` and `sendAsync` of the HTTP client; without any call `first` is
      // undefined and the test gives null.
      const [first] = calls({
        ownerRe: /^java\/net\/(?:URL|http\/HttpClient)$/,
        nameRe: /openStream|openConnection|^send/,
      })
      return first ? [`${place(first)} opens a web address`] : null
    },
  },
  {
    id: 'discord-token',
    name: 'Carries a Discord account key',
    category: 'credential',
    severity: 'critical',
    confidence: 'medium',
    kind: 'suspicious',
    why: 'With such a key anyone can use the Discord account or bot it belongs to, without a password.',
    // Two shapes: `mfa.` with 84 characters, or three parts joined by dots, with 24, 6 and 27 to
    // 38 characters. The fixed lengths keep ordinary dotted names from matching.
    test: ({ strings }) => strings(/\b(?:mfa\.[\w-]{84}|[MN][A-Za-z\d]{23}\.[\w-]{6}\.[\w-]{27,38})\b/g),
  },
  {
    id: 'telegram-token',
    name: 'Carries the key of a Telegram bot',
    category: 'credential',
    severity: 'high',
    confidence: 'medium',
    kind: 'suspicious',
    why: 'The mod can send messages and files to the owner of the bot.',
    // Finds the key without the address of the service, so it still matches where `telegram-bot`
    // sees only an address without a key.
    test: ({ strings }) => strings(/\b\d{8,10}:[A-Za-z0-9_-]{33,35}\b/g),
  },
  {
    id: 'cloud-api-keys',
    name: 'Carries the key of an online service',
    category: 'credential',
    severity: 'medium',
    confidence: 'medium',
    kind: 'suspicious',
    why: 'Such keys are secret. The author was careless, or the mod uses one that was stolen.',
    // Each alternative starts with a fixed prefix and demands a minimum length. Capitals matter,
    // so don't add the `i` flag: the prefixes would then match far more ordinary text.
    test: ({ strings }) =>
      strings(
        /\b(?:AKIA[0-9A-Z]{16}|gh[pousr]_[A-Za-z0-9]{36,}|github_pat_[A-Za-z0-9_]{22,}|AIza[0-9A-Za-z_-]{35}|sk_live_[0-9A-Za-z]{20,}|xox[baprs]-[0-9A-Za-z-]{10,})\b/g,
      ),
  },
  {
    id: 'private-key-block',
    name: 'Contains a private key',
    category: 'credential',
    severity: 'medium',
    confidence: 'low',
    kind: 'suspicious',
    why: 'A private key opens a server or signs files. Programs that read such keys know this line as well.',
    test: ({ strings }) => {
      const begin = /-----BEGIN (?:(?:RSA|EC|DSA|OPENSSH|PGP) )?PRIVATE KEY(?: BLOCK)?-----/
      // The header must be followed by at least 16 Base64 characters, which tells a real key from
      // code that only knows the header. The line break between them may be a real one, or a
      // backslash and an `n` as in settings written on one line.
      const keys = strings(new RegExp(`${begin.source}\\s*(?:\\\\n)?[A-Za-z0-9+/]{16}`, 'g'))
      // With the header alone, the finding is turned into a calm note without points. If that is
      // missing too, the note has an empty list as evidence.
      return keys ?? faint(strings(begin) ?? [], 'Can read private keys', 'Safe connections need them.')
    },
  },
  {
    id: 'credential-files',
    name: 'Knows where developers keep passwords',
    category: 'credential',
    severity: 'high',
    confidence: 'low',
    kind: 'suspicious',
    why: 'These files open servers and online accounts. No mod needs them.',
    takes: 'the keys of your servers',
    test: context => {
      // `$` ties the name to the end of the text: `id_rsa` counts, but the public half
      // `id_rsa.pub` doesn't.
      const files = context.marks(/\bid_(?:rsa|ed25519)$|(?<!\w)\.git-credentials$/g)
      // The file name alone is not reported from here. Only together with `sendsLogins` does it
      // become a confirmed, critical finding; otherwise the paths below decide.
      if (files && sendsLogins(context)) return { ...sure(files), severity: 'critical' }
      const evidence = context.strings(
        /[\\/]\.env\b|[\\/]\.aws[\\/]credentials|[\\/]\.ssh[\\/](?:id_rsa|id_ed25519)|[\\/]\.npmrc\b|[\\/]\.git-credentials\b/g,
      )
      // The first word of a path stands for its kind: `/.ssh/id_rsa` gives `ssh` and
      // `/.aws/credentials` gives `aws`. Two different keys in `.ssh` are therefore one kind, and
      // it takes a second kind to raise the confidence to high.
      const kinds = new Set(evidence?.map(path => /\w+/.exec(path)?.[0]))
      return evidence && (kinds.size > 1 ? { evidence, confidence: 'high' } : evidence)
    },
  },
  {
    id: 'hardcoded-password',
    name: 'Contains a password',
    category: 'credential',
    severity: 'low',
    confidence: 'low',
    kind: 'informational',
    why: 'Often just an example, but sometimes it opens one of the author’s servers.',
    // Needs a quoted value of at least six characters, so `password = "abc"` and a bare mention of
    // the word are passed over.
    test: ({ strings }) =>
      strings(/\b(?:password|passwd|secret|api[_-]?key|auth[_-]?token)\s*[=:]\s*["'][^"']{6,}["']/gi, 3),
  },
]
