/**
 * Makes a world offer Java runtimes as the game maker does: the list, each runtime's list of files, and the
 * files. Their `java` is a script that prints its version like a real one.
 */
import type { World } from './file-server.js'
import { sha1Of } from './game-files.js'

export interface JavaOptions {
  /** Version of each runtime. */
  versions?: Record<string, string>
  /** Files that every runtime has besides its `java`, by path. */
  files?: Record<string, Buffer | string>
}

export interface JavaServices {
  /** Addresses of a runtime's files by path. `list` is the address of its list of files. */
  addresses(component: string): { list: string; files: Record<string, string> }
  /** Replaces the files of a runtime, on all platforms or on a single one. */
  publish(component: string, version: string, entries: Record<string, object>, platform?: string): void
  /** Creates the entry for an ordinary file, and serves the file from then on. */
  file(path: string, content: Buffer | string, executable?: boolean): object
}

export const RUNTIMES_URL =
  'https://piston-meta.mojang.com/v1/products/java-runtime/2ec0cc96c44e5a76b9c8b7c39df7210883d12871/all.json'

const VERSIONS = {
  'jre-legacy': '1.8.0_202',
  'java-runtime-alpha': '16.0.1',
  'java-runtime-gamma': '17.0.15',
  'java-runtime-delta': '21.0.7',
  'java-runtime-epsilon': '25.0.1',
}
const FILES = { 'lib/modules': 'all the modules', 'conf/security/java.security': 'strict' }
/** With the processor that the Java on each platform reports. The script itself runs on all of them. */
const PLATFORMS = { 'mac-os': 'x86_64', 'mac-os-arm64': 'aarch64', linux: 'amd64' }

/** A program that prints its version like Java. `otherwise` is what it does for any other command line. */
export function javaScript(version: string, otherwise = 'exit 1', processor = 'amd64'): string {
  return `#!/bin/sh
if [ "$2" = -version ]; then
  cat >&2 <<'END'
Property settings:
    java.vendor.url = https://adoptium.example/
    os.arch = ${processor}

openjdk version "${version}" 2026-04-21 LTS
OpenJDK Runtime Environment (build ${version}+9-LTS)
OpenJDK 64-Bit Server VM (build ${version}+9-LTS, mixed mode, sharing)
END
  exit 0
fi
${otherwise}
`
}

export function playJava(
  world: World,
  { versions = VERSIONS, files = FILES }: JavaOptions = {},
): JavaServices {
  const offers = new Map(Object.keys(PLATFORMS).map(platform => [platform, new Map<string, object[]>()]))
  const lists = new Map<string, { list: string; files: Record<string, string> }>()
  world.route(RUNTIMES_URL, () => ({
    body: {
      gamecore: {},
      ...Object.fromEntries([...offers].map(([platform, list]) => [platform, Object.fromEntries(list)])),
    },
    gzip: true,
  }))

  const services: JavaServices = {
    addresses(component) {
      const known = lists.get(component)
      if (!known) throw new Error(`There is no runtime ${component}`)
      return known
    },
    file(path, content, executable = false) {
      const body = Buffer.from(content)
      const sha1 = sha1Of(body)
      const url = `https://piston-data.mojang.com/v1/objects/${sha1}/${path.split('/').pop()}`
      world.route(url, { body })
      return { downloads: { raw: { sha1, size: body.length, url } }, executable, type: 'file' }
    },
    publish(component, version, entries, only) {
      const body = Buffer.from(JSON.stringify({ files: entries }))
      const sha1 = sha1Of(body)
      const url = `https://piston-meta.mojang.com/v1/packages/${sha1}/manifest.json`
      world.route(url, { body, gzip: true })
      lists.set(component, {
        list: url,
        files: Object.fromEntries(
          Object.entries(entries).map(([path, entry]) => [path, Object(entry).downloads?.raw.url]),
        ),
      })
      const offer = {
        availability: { group: 1, progress: 100 },
        manifest: { sha1, size: body.length, url },
        version: { name: version, released: '2026-04-21T08:00:00+00:00' },
      }
      for (const [platform, list] of offers) if (!only || only === platform) list.set(component, [offer])
    },
  }

  for (const [component, version] of Object.entries(versions)) {
    for (const [platform, processor] of Object.entries(PLATFORMS)) {
      const entries = {
        bin: { type: 'directory' },
        'bin/java': services.file('bin/java', javaScript(version, 'exit 1', processor), true),
        'legal/notice': { target: '../conf/security/java.security', type: 'link' },
        ...Object.fromEntries(
          Object.entries(files).map(([path, content]) => [path, services.file(path, content)]),
        ),
      }
      services.publish(component, version, entries, platform)
    }
  }
  return services
}
