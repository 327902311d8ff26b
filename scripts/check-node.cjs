// Loaded first, and written for every Node.js there is: many systems still bring one that is too old.
const { node } = process.versions
if (Number(node.split('.')[0]) < 20) {
  console.error(
    `PeltoLauncher needs Node.js 20 or newer, and this is ${node}. Get it from https://nodejs.org`,
  )
  process.exit(1)
}
