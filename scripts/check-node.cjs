// Loaded first, and written so that even very old versions of Node.js can run it, because many systems still
// come with one.
const { node } = process.versions
const [major, minor] = node.split('.').map(Number)
if (major < 20 || (major === 20 && minor < 18)) {
  console.error(
    `PeltoLauncher needs Node.js 20.18 or newer, and this is ${node}. Get it from https://nodejs.org`,
  )
  process.exit(1)
}
