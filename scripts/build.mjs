/*
 * Builds the launcher and its tests, after ensuring the packages are there.
 */
import { build, ensurePackages } from './prepare.mjs'

ensurePackages()
await build({ tests: true })
