// Loaded into a server that a test attacks: tells for how long its thread was taken at once since it was last asked, in
// milliseconds of work, and how many bytes its heap holds.
import { readFileSync } from 'node:fs'

const timeWorked = () => Number(readFileSync('/proc/thread-self/schedstat', 'utf8').split(' ')[0]) / 1e6
let last = timeWorked()
let longest = 0

function look() {
  const now = timeWorked()
  longest = Math.max(longest, now - last)
  last = now
}

setInterval(look, 2).unref()
process.on('message', () => {
  look()
  globalThis.gc()
  last = timeWorked()
  process.send({ longest, heap: process.memoryUsage().heapUsed })
  longest = 0
})
