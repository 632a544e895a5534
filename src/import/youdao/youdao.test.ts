/*
 * Runs the Youdao import on small made-up exports, from sorting files by name to the requests that
 * create notes and upload attachments. The first two tests make no requests: one checks the scan,
 * the other the conversion of bookmarks and pages. The last test hands a scan to the importer with
 * the API methods mocked. Its mocks use a note's title as its server id, so later calls can be
 * traced back to a note by name.
 */
import { expect, it, vi } from 'vitest'
import { api } from '@/api'
import type { ImportNote } from '@/api/importBatches'
import { startI18n } from '@/i18n'
import { importYoudaoExport } from './importYoudao'
import { scanYoudaoExport } from './scanYoudao'
import { bookmarksToMarkdown, cleanYoudaoHtml, documentPlainText, htmlTitleOf, htmlToDocumentJson } from './youdaoTexts'

startI18n()

/**
 * A `File` built by hand has an empty `webkitRelativePath`, so the path is set on the object
 * itself. `arrayBuffer` stays configurable because the last test redefines it to fail.
 */
function file(path: string, text = 'x'): File {
  const made = new File([text], path.split('/').at(-1) ?? '')
  const bytes = new TextEncoder().encode(text)
  return Object.defineProperties(made, {
    webkitRelativePath: { value: path },
    arrayBuffer: { value: async () => bytes.buffer, configurable: true },
  })
}

it('classifies the files of an export by name', () => {
  const names = ['.DS_Store', '._x.md', '导出失败文档解决方案(1).TXT', 'my-bookmarks.htm', 'a.b.md', 'p.PNG', 'x.bin']
  const { entries, stats } = scanYoudaoExport(names.map((name) => file(`有道/旅行: 2024/.../${name}`)))
  expect(entries.map(({ kind }) => kind)).toEqual([
    'skipped',
    'skipped',
    'note-failure-notice',
    'note-bookmark',
    'note-md',
    'image',
    'attachment',
  ])
  // Seven files of one byte each: the two skipped ones count nowhere, which leaves three notes,
  // two attachments and 5 bytes.
  expect(stats).toEqual({ notes: 3, attachments: 2, totalBytes: 5 })
  // The colon goes from the folder name, and the folder `...` disappears.
  expect(entries[4]?.notebookPath).toEqual(['有道', '旅行 2024'])
})

it('converts bookmarks and pages, without scripts', () => {
  const bookmarks = `<!DOCTYPE NETSCAPE-Bookmark-file-1><DL><p><DT><H3>A</H3><DL><p>
    <DT><A HREF="page-1">x[1]</A></DL><p></DL>`
  // The folder is at depth 1 and so gets two `#`. Full-width brackets keep the `[1]` from being
  // read as part of the link syntax.
  expect(bookmarksToMarkdown(bookmarks)).toBe('## A\n\n- [x［1］](page-1)')
  const page = `<html><head><title> My page </title><style>p{}</style></head><body onload="a()"><!-- no -->
    <p class="x" style="y">Hello 10<b style="vertical-align:super">8</b></p><pre><code>&lt;p class="x"&gt;</code></pre>
    <a href="java&#10;script:alert(1)">go</a><script>alert(2)</script></body></html>`
  expect(htmlTitleOf(page, 'file')).toBe('My page')
  const content = htmlToDocumentJson(cleanYoudaoHtml(page))
  // `&#10;` puts a line break into `javascript:`, which browsers ignore in a URL, so this target
  // has to go as well as the script element.
  expect(content).not.toMatch(/alert|no -->/)
  expect(documentPlainText(content)).toBe('Hello 10⁸ <p class="x"> go')
})

it('imports texts and files, and deletes notes whose file could not be uploaded', async () => {
  const sent: ImportNote[] = []
  vi.spyOn(api, 'importNotes').mockImplementation(async (notes) => {
    sent.push(...notes)
    const created = notes.map(({ title }) => ({ id: title, version: 1, sortOrder: 0 }))
    return { success: true, count: notes.length, notebookId: 'n', notes: created }
  })
  vi.spyOn(api.attachments, 'upload').mockImplementation(async (id) => {
    if (id === 'report') throw new Error('too large')
    return { url: '/api/attachments/1' } as never
  })
  const update = vi.spyOn(api, 'updateNote').mockResolvedValue({} as never)
  vi.spyOn(api, 'getNote').mockImplementation(async (id) => sent.find(({ title }) => title === id) as never)
  const remove = vi.spyOn(api, 'deleteNote').mockResolvedValue({} as never)
  const unreadable = Object.defineProperty(file('有道/c.md'), 'arrayBuffer', {
    value: () => Promise.reject(new Error('unreadable')),
  })
  const scan = scanYoudaoExport([
    file(
      '有道/a.md',
      '# One\n\n![](pics/a.png) ![](旅行/shown.png) ![](https://a.example/b.png) [b](旅行/b.txt) [c](c.md)',
    ),
    file('有道/旅行/b.txt'),
    unreadable,
    file('有道/旅行/photo.png'),
    file('有道/旅行/shown.png'),
    file('有道/report.pdf'),
  ])
  // The three remaining notes are a, b and photo: c can't be read, and report is deleted after its
  // upload fails.
  const result = await importYoudaoExport(scan, { rootName: ' ' })
  // The order of requests may vary.
  expect({ ...result, storedPaths: new Set(result.storedPaths) }).toEqual({
    noteCount: 3,
    attachmentCount: 2,
    errors: ['有道/c.md: unreadable', '有道/report.pdf: too large'],
    missingReferences: ['有道/a.md → pics/a.png', '有道/a.md → c.md'],
    storedPaths: new Set(['有道/旅行/shown.png', '有道/a.md', '有道/旅行/b.txt', '有道/旅行/photo.png']),
  })
  const [first, second] = ['a', 'b'].map((name) => sent.find(({ title }) => title === name))
  expect(first?.content).toContain(`"note:${second?.id}"`)
  const texts = update.mock.calls.filter(([id]) => id === 'a').map(([, { content }]) => content)
  // The missing picture keeps its path, while shown.png, which comes after it, already has its
  // uploaded address.
  expect(texts[0]).toMatch(/pics\/a\.png.*"\/api\/attachments\/1"/)
  expect(texts[1]).toContain('"c.md"')
  expect(update).toHaveBeenCalledWith('photo', expect.objectContaining({ contentText: 'photo.png', version: 1 }))
  expect(remove.mock.calls).toEqual([['report']])
})
