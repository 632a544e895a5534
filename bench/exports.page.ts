/*
 * Runs the real export over made-up notes, with its two calls to the server replaced. One hands
 * over the notes, the other stops the clock and breaks off the export. Beside it the same notes go
 * through the bare conversion in a single loop. An observer notes the longest task of the page,
 * and the bench reads everything through window.measureExport.
 */
import { api } from '@/api'
import type { ExportedNote } from '@/api/routes/transfer'
import { htmlToMarkdown } from '@/content/htmlToMarkdown'
import { richTextToHtml } from '@/content/richTextHtml'
import { exportAllNotes } from '@/export/space'
import { startI18n } from '@/i18n'

/* The page of `exports.bench.ts`: a space of rich text on its way to the server, which is not there. */

startI18n()

const paragraph = (text: string) => ({
  type: 'paragraph',
  content: [
    { type: 'text', text: `${text} ` },
    { type: 'text', marks: [{ type: 'bold' }], text: 'and bold' },
    { type: 'text', text: ' words about the harbour, the weather and what to buy for dinner.' },
  ],
})

function makeNotes(count: number): ExportedNote[] {
  return Array.from({ length: count }, (_, index) => {
    const list = { type: 'bulletList', content: [{ type: 'listItem', content: [paragraph('An item')] }] }
    // Ten blocks in each note: a paragraph, a list and eight more paragraphs.
    const content = [paragraph(`Note ${index}`), list, ...Array.from({ length: 8 }, () => paragraph('Some'))]
    return {
      id: String(index),
      title: `Note ${index}`,
      notebookName: 'All',
      createdAt: '',
      updatedAt: '',
      content: JSON.stringify({ type: 'doc', content }),
      contentText: '',
    }
  })
}

async function measureExport(count: number) {
  let longestTask = 0
  // The browser reports only tasks of 50 ms and more, so 0 means that none was that long.
  new PerformanceObserver((list) => {
    for (const { duration } of list.getEntries()) longestTask = Math.max(longestTask, duration)
  }).observe({ entryTypes: ['longtask'] })

  const notes = makeNotes(count)
  const bare: number[] = []
  const ours: number[] = []
  let longest = 0
  for (let round = 0; round < 3; round += 1) {
    let start = performance.now()
    for (const { content } of notes) htmlToMarkdown(richTextToHtml(JSON.parse(content)))
    bare.push(performance.now() - start)

    // Entries reach the observer late. The bare loop may be one long task itself, so the page
    // waits for its entry and then resets the value; otherwise it would count against the export.
    await new Promise((resolve) => setTimeout(resolve, 200))
    longestTask = 0
    api.getExportNotes = async () => ({ notes: [...notes], lockedCount: 0 })
    start = performance.now()
    // By the time the export asks for a job, the conversion is done. Throwing here ends the round,
    // since there is no server to go on with.
    api.createMarkdownExportJob = async () => {
      ours.push(performance.now() - start)
      throw new Error('far enough')
    }
    await exportAllNotes()
    await new Promise((resolve) => setTimeout(resolve, 200))
    longest = Math.max(longest, longestTask)
  }
  // The quickest of three rounds stands for the time, but the worst round for the longest task.
  return { ours: Math.min(...ours), bare: Math.min(...bare), longestTask: longest }
}

Object.assign(window, { measureExport })
