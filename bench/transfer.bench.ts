/*
 * Creates 5,000 tasks in one project through the API, then opens the measuring page as the same
 * user and has it time itself. The result is one row with the time of the import beside that of a
 * plain read.
 */
import type { TaskProject } from '@/api/routes/tasks'
import { withServer } from './benchPage'
import type { BenchRow } from './run'

const tasks = 5000

/** Finding out that a file brings nothing new, beside reading what is there. */
export function rows(): Promise<BenchRow[]> {
  return withServer('transfer.html', async (browser, server) => {
    const user = await server.signIn()
    const project = await user.ask<TaskProject>('/task-projects', { method: 'POST', body: { name: 'All' } })
    // Each batch of 50 requests must be answered before the next begins. The last starts at 4950
    // and ends with "Task 4999", so `tasks` has to stay a multiple of 50.
    for (let at = 0; at < tasks; at += 50) {
      const few = Array.from({ length: 50 }, (_, index) => ({
        title: `Task ${at + index}`,
        projectId: project.body.id,
      }))
      await Promise.all(few.map((body) => user.ask('/tasks', { method: 'POST', body })))
    }
    const page = await browser.newPage()
    // An init script runs before the page's own scripts, so the token is there when the app
    // starts. It has to be added before `goto`.
    await page.addInitScript((token) => localStorage.setItem('sorna-token', token), user.token)
    await page.goto(`${server.url}/bench/transfer.html`)
    const times = await page.evaluate(() =>
      (window as unknown as { measureTransfer(): Promise<{ ours: number; bare: number }> }).measureTransfer(),
    )
    return [{ name: 'Importing 5,000 tasks again, beside reading them', ...times, goal: 3, unit: 'ms' }]
  })
}
