import type { LaunchSpec } from '#app/main/services/minecraft/types.js'
import { paths } from '#app/main/services/paths.js'
import type { InstanceView } from '#app/shared/records/instances.js'

/** Describes a launch for `startGame`: a program in place of Java, with these arguments. */
export function specFor(instance: InstanceView, java: string, args: string[]): LaunchSpec {
  const installation = {
    path: java,
    version: '21.0.7',
    major: 21,
    vendor: 'OpenJDK',
    arch: '64-bit' as const,
    bundled: false,
    source: 'LTS',
  }
  return {
    instanceId: instance.id,
    instance,
    versionId: '1.21.11',
    version: {
      id: '1.21.11',
      type: 'release',
      inheritsFrom: null,
      chain: ['1.21.11'],
      libraries: [],
      arguments: { game: [], jvm: [] },
      legacyArguments: null,
      logging: null,
      mainClass: 'net.minecraft.client.main.Main',
      jar: null,
      assets: null,
      assetIndex: null,
      javaVersion: null,
      downloads: {},
      complianceLevel: 1,
      releaseTime: null,
      gameReleaseTime: null,
      time: null,
      rootDocumentPath: '',
      sourceSha1: null,
    },
    javaResolution: { java: installation, reason: '', requiredMajor: 21 },
    gameDirectory: instance.gameDir,
    nativesDir: paths.instanceNatives(instance.id),
    memory: { minMb: 256, maxMb: 512 },
    resolution: { width: 1280, height: 720, fullscreen: false },
    account: { name: 'Anna', accessToken: '' },
    entries: [],
    args,
    demo: false,
    demoIgnored: false,
    featuredServer: { file: '', entries: 0, changed: false, reason: 'disabled' },
  }
}
