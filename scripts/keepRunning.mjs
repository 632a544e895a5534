import { spawn } from 'node:child_process'

/** What ends a server so often within this time would do so for ever. */
const maxEnds = 5
const endsCountFor = 10 * 60_000

/**
 * Starts a server, and has it back when a fault has ended it: not one that never came to run (it says so by a message), and
 * not one that was told to end. With the last one, this process ends.
 */
export function keepRunning(args, options) {
  let server
  let hasRun = false
  let isStopped = false
  let ends = []

  function start() {
    server = spawn(process.execPath, args, { ...options, stdio: ['inherit', 'inherit', 'inherit', 'ipc'] })
    server.on('message', () => {
      hasRun = true
    })
    server.on('exit', (code, signal) => {
      if (isStopped || code === 0 || !hasRun) process.exit(code ?? (isStopped ? 0 : 1))
      const now = Date.now()
      ends = [...ends.filter((at) => now - at < endsCountFor), now]
      const why = signal ? `by ${signal}, from outside or for want of memory` : `by a fault (exit code ${code})`
      const isLast = ends.length >= maxEnds
      const then = isLast ? `That was the ${maxEnds}th time within ten minutes: it stays off.` : 'It starts again.'
      console.error(
        `${new Date().toLocaleString('sv-SE')} The server was ended ${why}; lines above may say more. ${then}`,
      )
      if (isLast) process.exit(1)
      start()
    })
  }

  start()
  return {
    kill(signal) {
      isStopped = true
      server.kill(signal)
    },
  }
}
