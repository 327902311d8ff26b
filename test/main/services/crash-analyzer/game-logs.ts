/**
 * Writes logs like those of real modded games: long, and full of names that have nothing to do with the
 * crash.
 */
import type { SuspectMod } from '#app/main/services/crash-analyzer/directory.js'

const DAY_MS = 24 * 60 * 60 * 1000

/** Like those of real mods, many of these ids are also ordinary words. */
export const MODS: readonly SuspectMod[] = [
  mod('fabric-api', 'Fabric API'),
  mod('create', 'Create'),
  mod('sounds', 'Sounds'),
  mod('entity_shadows', 'Entity Shadows'),
  mod('client-tweaks', 'Client Tweaks'),
  mod('lantern', 'Lantern'),
  mod('lantern-extra', 'Lantern Extra'),
  mod('mossyminimap', "Mossy's Minimap"),
  mod('mossyworldmap', "Mossy's World Map"),
  mod('wolfpack', 'Wolf Pack'),
  mod('wardrobe', 'Wardrobe'),
  mod('clothlib', 'Cloth Lib'),
  mod('quickitems', 'Really Easy Items'),
  ...Array.from({ length: 150 }, (_, i) => mod(`filler${i}`, `Filler ${i}`)),
]

export function mod(modId: string, displayName: string, more: Partial<SuspectMod> = {}): SuspectMod {
  return {
    fileName: `${modId}-fabric-1.4.2+mc1.20.1.jar`,
    displayName,
    modId,
    loader: 'fabric',
    flagged: null,
    enabled: true,
    modified: Date.now() - 100 * DAY_MS,
    ...more,
  }
}

/** The whole log of a game: its mods, an hour of play with harmless errors, then `ending`. */
export function gameLog(ending: string): string {
  return [
    line('INFO', `Loading ${MODS.length} mods:`),
    ...MODS.map(({ modId }) => `\t- ${modId} 1.4.2`),
    line(
      'WARN',
      'Mixin apply for mod wardrobe failed wardrobe.mixins.json:CapeMixin from mod wardrobe -> gone',
    ),
    ...Array.from({ length: 2500 }, (_, i) =>
      line('INFO', `Saved chunk ${i} of level create:void, sounds ok`),
    ),
    line('ERROR', 'Could not look for updates'),
    trace('java.net.UnknownHostException: updates.example', ['org.wolfpack.update.Checker.run']),
    ...Array.from({ length: 500 }, (_, i) =>
      line('INFO', `[CHAT] <Player${i % 9}> the wardrobe mod: Game crashed, it has crashed`),
    ),
    ending,
  ].join('\n')
}

/** The content of one of the game's crash reports. */
export function crashReport(description: string, trace: string, details = ''): string {
  return `---- Minecraft Crash Report ----
// Everything is fine. Mostly.

Time: 2026-12-31 09:00:00
Description: ${description}

${trace}

A detailed walkthrough of the error, its code path and all known details is as follows:
---------------------------------------------------------------------------------------

-- Head --
Thread: Render thread
Stacktrace:
	at knot//net.minecraft.class_310.method_1574(class_310.java:1955)

${details}

-- System Details --
Details:
	Minecraft Version: 1.20.1
	Backend API: Some Card GL version 4.6.0, OpenGL
	Fabric Mods: 
${MODS.map(({ modId, displayName }) => `\t\t${modId}: ${displayName} 1.4.2`).join('\n')}
`
}

export function line(level: string, text: string, thread = 'Render thread'): string {
  return `[09:00:00] [${thread}/${level}]: ${text}`
}

/** An error with the places in the code that led to it, followed by the game's own. */
export function trace(error: string, places: readonly string[] = [], cause = ''): string {
  const frames = [
    'java.base/java.util.Objects.requireNonNull',
    ...places,
    'net.minecraft.class_310.handler$zdk000$fabric-lifecycle-events-v1$onTick',
    'knot//net.minecraft.client.render.entity.EntityRenderer.render',
    'knot//net.minecraft.class_310.method_1514',
    'net.fabricmc.loader.impl.launch.knot.Knot.launch',
  ]
  return [
    error,
    ...frames.map(place => `\tat ${place}(Some.java:12)`),
    ...(cause ? [`Caused by: ${cause}`] : []),
  ].join('\n')
}
