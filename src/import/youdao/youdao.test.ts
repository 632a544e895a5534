import { expect, it, vi } from 'vitest'
import { api } from '@/api'
import type { ImportNote } from '@/api/importBatches'
import { startI18n } from '@/i18n'
import { importYoudaoExport } from './importYoudao'
import { scanYoudaoExport } from './scanYoudao'
import { bookmarksToMarkdown, cleanYoudaoHtml, documentPlainText, htmlTitleOf, htmlToDocumentJson } from './youdaoTexts'

startI18n()

function file(path: string, text = 'x'): File {
  const made = new File([text], path.split('/').at(-1) ?? '')
  const bytes = new TextEncoder().encode(text)
  return Object.defineProperties(made, {
    webkitRelativePath: { value: path },
    arrayBuffer: { value: async () => bytes.buffer },
  })
}

it('sorts an export by names', () => {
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
  expect(stats).toEqual({ notes: 3, attachments: 2, totalBytes: 5 })
  expect(entries[4]?.notebookPath).toEqual(['有道', '旅行 2024'])
})

it('reads bookmarks and pages, and runs nothing of them', () => {
  const bookmarks = `<!DOCTYPE NETSCAPE-Bookmark-file-1><DL><p><DT><H3>A</H3><DL><p>
    <DT><A HREF="page-1">x[1]</A></DL><p></DL>`
  expect(bookmarksToMarkdown(bookmarks)).toBe('## A\n\n- [x［1］](page-1)')
  const page = `<html><head><title> My page </title><style>p{}</style></head><body onload="a()"><!-- no -->
    <p class="x" style="y">Hello</p><pre><code>&lt;p class="x"&gt;</code></pre>
    <a href="java&#10;script:alert(1)">go</a><script>alert(2)</script></body></html>`
  expect(htmlTitleOf(page, 'file')).toBe('My page')
  const content = htmlToDocumentJson(cleanYoudaoHtml(page))
  expect(content).not.toMatch(/alert|no -->/)
  expect(documentPlainText(content)).toBe('Hello <p class="x"> go')
})

it('brings texts and files, and leaves no note without its file', async () => {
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
  const scan = scanYoudaoExport([
    file('有道/a.md', '# One\n\n![](pics/a.png) ![](旅行/photo.png) ![](https://a.example/b.png)'),
    file('有道/旅行/photo.png'),
    file('有道/report.pdf'),
  ])
  const result = await importYoudaoExport(scan, { rootName: ' ' })
  expect(result).toEqual({
    noteCount: 2,
    attachmentCount: 1,
    errors: ['有道/report.pdf: too large'],
    missingReferences: ['有道/a.md → pics/a.png'],
    stored: ['有道/a.md', '有道/旅行/photo.png'],
  })
  expect(sent[0]?.content).toContain('pics/a.png')
  expect(update).toHaveBeenCalledWith('photo', expect.objectContaining({ contentText: 'photo.png', version: 1 }))
  expect(remove.mock.calls).toEqual([['report']])
})
