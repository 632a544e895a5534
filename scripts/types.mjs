#!/usr/bin/env node
// `npm run typecheck`: all types at once, and once more for the page and for the server alone, each with the names that
// it really has: no `process` in src/, no `window` in server/.
import { execFile } from 'node:child_process'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'

const root = join(fileURLToPath(import.meta.url), '../..')

// The server reads parts of src/ that know of the page, too: about these the page's own check has the word.
const reports = await Promise.all([check('.'), check('src'), check('server', (fault) => !fault.startsWith('src/'))])
const faults = new Set(reports.flat())
for (const fault of faults) console.log(fault)
process.exitCode = faults.size > 0 ? 1 : 0

function check(project, concerns = () => true) {
  const compiler = join(root, 'node_modules/typescript/bin/tsc')
  const args = [compiler, '--noEmit', '--pretty', 'false', '-p', project]
  return new Promise((resolve) => {
    execFile(process.execPath, args, { cwd: root, maxBuffer: 2 ** 26 }, (error, stdout, stderr) => {
      // Further lines of a fault are indented.
      const found = stdout.trimEnd().split(/\n(?=\S)/)
      resolve(error && !stdout ? [stderr || String(error)] : found.filter((fault) => fault && concerns(fault)))
    })
  })
}
