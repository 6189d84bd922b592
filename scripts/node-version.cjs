// Loaded before anything else, so all of it must be known to the oldest Node.js that a system may still install.
const { engines } = require('../package.json')

const needed = engines.node.replace('>=', '')
const [major, minor] = needed.split('.').map(Number)
const [ownMajor, ownMinor] = process.versions.node.split('.').map(Number)
if (ownMajor < major || (ownMajor === major && ownMinor < minor)) {
  console.error(`Orvane needs Node.js ${needed} or later; this is ${process.versions.node}.`)
  process.exit(1)
}
