/*
 * Runs whole imports of in-memory files with the server's methods replaced, and checks the notes
 * sent, the links in them and the report. The import tests spy on `api` with fakes that keep what
 * they receive, read their files into records, pass these to `importNotes` and inspect what was
 * kept. Note ids arise during the run, so the expected links are built from the captured notes
 * instead of constants. The last test needs no import and compares summary texts only.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { api } from '@/api'
import type { ImportNote } from '@/api/importBatches'
import { ApiError } from '@/api/request'
import { runConversion } from '@/content/runConversion'
import { startI18n } from '@/i18n'
import { importNotes, summarizePackageImport } from './importFiles'
import { readMarkdownFiles } from './readers/readFiles'

startI18n()
// Without this, the fake server of one test would still answer in the next one.
afterEach(() => vi.restoreAllMocks())

/**
 * Has only the members of `File` listed here, hence the cast. Path, size and time stay the same
 * between two imports of the same records, which the check for equal ids relies on.
 */
const file = (path: string, text = '') =>
  ({
    name: path.split('/').at(-1),
    size: text.length,
    lastModified: 1,
    webkitRelativePath: path,
    type: '',
    arrayBuffer: async () => new TextEncoder().encode(text).buffer,
  }) as unknown as File

it('links imported notes, and reports rejected notes, missing images and unused files', async () => {
  const sent: ImportNote[] = []
  vi.spyOn(api, 'importNotes').mockImplementation(async (notes) => {
    // One refused note fails its whole batch, so notes that share a batch with it are stored only
    // if they are sent again without it.
    if (notes.some(({ title }) => title === 'refused (1)')) throw new ApiError('This is too large.', { status: 422 })
    sent.push(...notes)
    const created = notes.map(({ id = '' }, index) => ({ id, version: 1, sortOrder: index }))
    return { success: true, count: notes.length, notebookId: 'n', notes: created }
  })
  // Answers with the notes as they were sent; an unknown id gives undefined.
  vi.spyOn(api, 'getNote').mockImplementation(async (id) => sent.find((note) => note.id === id) as never)
  const update = vi.spyOn(api, 'updateNote').mockResolvedValue({} as never)
  const records = await readMarkdownFiles([
    file('Desk/first.md', 'See [next](note%202.md), [nothing](gone.md) and ![lost](lost.png)'),
    file('Desk/note 2.md', 'Back to [the first](first.md), not to [this](<refused (1).md>)'),
    file('Desk/refused (1).md', 'x'),
    file('Desk/plain.txt', '[first](first.md)'),
    file('Desk/clip.mp4'),
    file('Desk/.DS_Store'),
  ])
  const result = await importNotes(records, undefined, undefined, { targetContentFormat: 'markdown' })
  // The three are `first`, `note 2` and `plain`: one Markdown note is refused, and the video and
  // the hidden file are no notes.
  expect(result).toMatchObject({ success: true, count: 3 })
  const find = (title: string) => sent.find((note) => note.title === title)
  // The link is final when `first` is sent, although `note 2` comes later, because ids are
  // reserved before the first conversion.
  expect(find('first')?.content).toContain(`[next](note:${find('note 2')?.id})`)
  // Only `note 2` needs a second write: it was sent with a link to a note that was then refused,
  // so that link goes back to the file's path.
  expect(update.mock.calls).toEqual([
    [
      find('note 2')?.id,
      expect.objectContaining({
        content: `Back to [the first](note:${find('first')?.id}), not to [this](refused%20%281%29.md)`,
      }),
    ],
  ])
  expect(find('plain')?.contentText).toBe('[first](first.md)')
  // In order of discovery: missing targets during conversion, then the refusal, then the link to
  // the refused note, and unused files last.
  expect(result.problems).toEqual([
    'first.md → gone.md',
    'first.md → lost.png',
    'refused (1).md: This is too large.',
    'note 2.md → refused (1).md',
    expect.stringMatching(/^clip\.mp4: /),
  ])

  // The server skips notes that it already has: only the rejected one is stored by a second attempt.
  const firstId = find('first')?.id
  // Empties the array that the fakes hold, so that `first` is found below only if the second run
  // sends it again.
  sent.length = 0
  await importNotes(records, undefined, undefined, { targetContentFormat: 'markdown' })
  expect(find('first')?.id).toBe(firstId)
})

it('keeps labels of links between notes in rich text and back, and adds titles to links without one', async () => {
  const sent = new Map<string, ImportNote>()
  vi.spyOn(api, 'importNotes').mockImplementation(async (notes) => {
    for (const note of notes) sent.set(note.id ?? '', note)
    const created = notes.map(({ id = '' }, index) => ({ id, version: 1, sortOrder: index }))
    return { success: true, count: notes.length, notebookId: 'n', notes: created }
  })
  vi.spyOn(api, 'getNote').mockImplementation(async (id) => sent.get(id) as never)
  // Unlike in the test above, updates are written back, so the checks below see the content after
  // all corrections.
  vi.spyOn(api, 'updateNote').mockImplementation(async (id, { content = '', contentText }) => {
    Object.assign(sent.get(id) ?? {}, { content, contentText })
    return {} as never
  })
  vi.spyOn(api, 'resolveNoteLink').mockImplementation(async (href) => {
    const { id = '', title = '' } = sent.get(href.replace('note:', '')) ?? {}
    return { note: { id, title }, block: null }
  })
  const records = await readMarkdownFiles([
    file('Desk/a.md', 'accents [first, **then** more](b.md), see [](b.md)\n\n| | A |\n| - | - |\n| $x^2$ | B |'),
    file('Desk/b.md', 'x'),
    file('Desk/c.html', '<p>a page <a href="d.html">beside</a></p>'),
    file('Desk/d.html', '<p>x</p>'),
  ])
  await importNotes(records, undefined, undefined, { targetContentFormat: 'tiptap-json' })
  const find = (title: string) => [...sent.values()].find((note) => note.title === title)
  // Converts the stored rich text back to Markdown, so that one comparison covers both directions.
  const asMarkdown = (title: string) => runConversion({ text: find(title)?.content ?? '', to: 'markdown' }).content
  const b = `note:${find('b')?.id}`
  // The link `[](b.md)` has no label, so the title of its target becomes its text.
  expect(find('a')?.content).toContain('"text":"b"')
  expect(find('a')?.contentText).toBe('accents first, then more, see b\n\nA\nx^2\nB')
  expect(asMarkdown('a')).toBe(
    `accents [first, **then** more](${b}), see [[${b}]]\n\n|  | A |\n| --- | --- |\n| $x^2$ | B |`,
  )
  // The plain label comes back inside double brackets, whereas the partly bold one in `a` comes
  // back as an ordinary link.
  expect(asMarkdown('c')).toBe(`a page [[note:${find('d')?.id}|beside]]`)
})

it.each<[Parameters<typeof summarizePackageImport>[0]['strategy'], string]>([
  ['sync', 'In step: 3 new, 1 updated, 4 unchanged; 2 changes made here kept'],
  ['merge', 'Imported 3 notes, 1 folder reused; 1 note numbered, as the name was taken'],
  ['copy', 'Imported 3 notes; 1 thing to check'],
])('summarizes a package import by %s', (strategy, text) => {
  // Each strategy gets all counts, so that the expected texts also show which ones it leaves out:
  // the warning, for example, appears for `copy` only.
  const counts = {
    notes: 3,
    updatedNotes: 1,
    unchangedNotes: 4,
    localConflicts: 2,
    mergedNotebooks: 1,
    renamedNotes: 1,
  }
  expect(
    summarizePackageImport({ success: true, strategy, counts, warnings: [{ message: 'A file is missing' }] }),
  ).toBe(text)
})
