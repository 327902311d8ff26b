// Loaded first, and written for every Node.js there is: many systems still bring one that is too old.
const { node } = process.versions
const [major, minor] = node.split('.').map(Number)
if (major < 20 || (major === 20 && minor < 18)) {
  console.error(
    `PeltoLauncher needs Node.js 20.18 or newer, and this is ${node}. Get it from https://nodejs.org`,
  )
  process.exit(1)
}
