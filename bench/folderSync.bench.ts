/*
 * Sends a thousand Markdown texts to a test server twice, once as files of a synchronised folder
 * and once as new notes, and compares the total time of each. They go in portions of 50, and the
 * two sides take turns at going first, so that neither always meets the smaller database.
 */
import { startTestServer } from '../server/tests/testServer'
import type { Notebook } from '../src/api/records'
import { markdownToPlainText } from '../src/content/markdownToPlainText'
import type { BenchRow } from './run'

const fileCount = 1000
const portion = 50

/** Text files of a synchronised folder, beside the same texts sent as new notes. */
export async function rows(): Promise<BenchRow[]> {
  const server = await startTestServer()
  try {
    const user = await server.signIn()
    const notebookId = (await user.ask<Notebook[]>('/notebooks')).body[0]?.id
    const times = { ours: 0, bare: 0 }
    // Adds up the time of a whole portion, sent one request after another.
    const send = async (side: keyof typeof times, path: string, bodies: object[]) => {
      const start = performance.now()
      for (const body of bodies) await user.ask(path, { method: 'POST', body })
      times[side] += performance.now() - start
    }
    const line = '- A line with **some** words about [the garden](https://garden.example) and `more`.\n'
    for (let from = 0; from < fileCount; from += portion) {
      const names = Array.from({ length: portion }, (_, index) => `Entry ${from + index}`)
      const textOf = (name: string) => `# ${name}\n\n${line.repeat(40)}`
      const files = names.map((name) => ({
        filename: `${name}.md`,
        relativePath: `${name}.md`,
        sourcePathHash: name,
        sha256: name,
        targetNotebookId: notebookId,
        conflictPolicy: 'protect',
        contentText: textOf(name),
      }))
      const notes = names.map((title) => {
        // The plain text is made before the clock starts, so the bare side does not pay for it.
        const content = textOf(title)
        return { title, notebookId, content, contentText: markdownToPlainText(content), contentFormat: 'markdown' }
      })
      // Portion 0 begins with ours, portion 1 with bare, and so on. Over 20 portions each side
      // goes first ten times.
      const steps = [() => send('ours', '/folder-sync/import-file', files), () => send('bare', '/notes', notes)]
      for (const step of (from / portion) % 2 ? steps.reverse() : steps) await step()
    }
    return [{ name: `Taking in ${fileCount} text files, beside as many new notes`, ...times, goal: 1.5, unit: 'ms' }]
  } finally {
    await server.close()
  }
}
