/*
 * Starts the app's own steps and installers without its interface, then puts `measureTransfer` on
 * `window`, where the benchmark calls it. The backup it imports was collected from the same tasks
 * a moment before, which is why it holds nothing new.
 */
import { installers } from '@/app/startup/installers'
import { startupSteps } from '@/app/startup/steps'
import { collectTaskBackupV2 } from '@/tasks/transfer/collect'
import { importTaskBackupV2 } from '@/tasks/transfer/import'
import { openTaskServer } from '@/tasks/transfer/taskServer'

/* The page of `transfer.bench.ts`: it reads all tasks, and takes in a file that holds nothing new. */

for (const step of startupSteps) step()
for (const install of installers) install()

async function timeOf(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

async function measureTransfer() {
  const backup = await collectTaskBackupV2()
  const server = await openTaskServer()
  const read = () => Promise.all([server.tasks(), server.projects(), server.dependencies()])
  // This read isn't timed: it takes the cost of the first requests, which would otherwise make
  // `bare` look slower.
  await read()
  const bare = await timeOf(read)
  const ours = await timeOf(() => importTaskBackupV2(backup))
  return { ours, bare }
}

Object.assign(window, { measureTransfer })
