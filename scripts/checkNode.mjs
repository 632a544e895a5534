/** Ends this process if its version of Node.js is unsupported. `engines` in package.json has the same versions. */
export function checkNode() {
  const [major, minor] = process.versions.node.split('.').map(Number)
  if (major > 22 || (major === 22 && minor >= 12) || (major === 20 && minor >= 19)) return
  console.error(`sorna-note needs Node.js 20.19, or 22.12 or later; this is ${process.versions.node}.`)
  process.exit(1)
}
