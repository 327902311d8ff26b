/** The last lines of crashed games, one example for each kind of crash that the launcher recognises. */
export const CRASHES: Record<string, readonly string[]> = {
  'insufficient-memory': [
    'Exception in thread "Render thread" java.lang.OutOfMemoryError: Java heap space',
    '\tat java.base/java.util.Arrays.copyOf(Arrays.java:3537)',
  ],
  'mixin-failure': [
    '[12:00:01] [main/ERROR]: Mixin apply failed lanterns.mixins.json:ChunkMixin -> net.minecraft.class_2818',
    'org.spongepowered.asm.mixin.injection.throwables.InvalidInjectionException: Critical injection failure',
  ],
  'repeated-mods': [
    '[12:00:01] [main/ERROR]: Found a duplicate mod lanterns at [mods/lanterns-1.jar, mods/lanterns-2.jar]',
    'cpw.mods.fml.common.DuplicateModsFoundException: null',
  ],
  'unmet-dependency': [
    'net.fabricmc.loader.impl.FormattedException: Some of your mods are incompatible with the game or each other!',
    "\t - Mod 'Lanterns' (lanterns) 2.1.0 requires any version of fabric-api, which is missing!",
  ],
  'mismatched-version': [
    'net.fabricmc.loader.impl.FormattedException: Some of your mods are incompatible with the game or each other!',
    "\t - Mod 'Lanterns' (lanterns) 2.1.0 requires version 1.20.4 of 'Minecraft', but only 1.21.11 is present!",
  ],
  'graphics-driver': [
    'java.lang.IllegalStateException: GLFW error before init: [0x10008]WGL: The driver does not appear to support OpenGL',
  ],
  'stale-method': [
    "java.lang.NoSuchMethodError: 'void net.minecraft.class_332.method_25294(int, int, int, int, int)'",
    '\tat com.example.lanterns.LanternScreen.method_25394(LanternScreen.java:41)',
  ],
  'mod-load-error': [
    "java.lang.RuntimeException: Could not execute entrypoint stage 'main' due to errors, provided by 'lanterns'!",
    '\tat net.fabricmc.loader.impl.util.ExceptionUtil.gatherExceptions(ExceptionUtil.java:33)',
  ],
  'optifine-conflict': [
    '\t- optifabric 1.14.3',
    '\t- sodium 0.5.3',
    'java.lang.NoClassDefFoundError: net/optifine/Config',
  ],
  'broken-registry-remap': [
    'java.lang.NullPointerException: Registry Object not present: lanterns:copper_lantern',
    '\tat java.base/java.util.Objects.requireNonNull(Objects.java:334)',
  ],
  'file-locked': [
    'java.nio.file.FileSystemException: saves\\World\\session.lock: The process cannot access the file because it is being used by another process',
  ],
  'lost-connection': [
    'Internal Exception: java.io.IOException: An existing connection was forcibly closed by the remote host',
  ],
  'shader-error': ['java.lang.RuntimeException: Failed to compile shader: shaders/core/terrain.fsh'],
  'jvm-start-failure': [
    "Unrecognized VM option 'UseConcMarkSweepGC'",
    'Error: Could not create the Java Virtual Machine.',
    'Error: A fatal exception has occurred. Program will exit.',
  ],
  'tick-loop-entity': [
    '---- Minecraft Crash Report ----',
    '// Oops.',
    'Description: Ticking entity',
    'java.lang.NullPointerException: Cannot invoke "net.minecraft.class_1297.method_5628()" because "entity" is null',
  ],
  'uncaught-exception': [
    'java.lang.IllegalArgumentException: Value -1 outside of range [0:15]',
    '\tat net.minecraft.class_2689.method_11657(class_2689.java:120)',
  ],
}
