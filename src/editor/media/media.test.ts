/*
 * Runs `insertFiles` on a test editor with the upload API mocked, and checks the progress reports,
 * the resulting order of files and a case where no upload may happen. The last test covers
 * `classifyMediaFiles` alone, without an editor. Mocks are restored after each test, so each test
 * sets up its own.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { api } from '@/api'
import type { Attachment, Note } from '@/api/records'
import * as serverNote from '@/offline/reading/serverNote'
import { block, doc, openEditor, outline, p, select } from '../testEditor'
import { insertFiles } from './insertFiles'
import { classifyMediaFiles } from './mediaFiles'

afterEach(() => vi.restoreAllMocks())

const photo = (name: string, type = 'image/png') => new File(['picture'], name, { type })

/** A test server that refuses uploads with the given names. */
function takeFiles(...refused: string[]) {
  return vi.spyOn(api.attachments, 'upload').mockImplementation(async (_noteId, file) => {
    if (refused.includes(file.name)) throw new Error('full')
    // The category `file` doesn't turn pictures into links, because `uploadAsContent` ignores it
    // for images that can be shown.
    return { url: `/api/attachments/${file.name}`, category: 'file' } as Attachment
  })
}

it('reports each file, and a failed one can be retried alone at its own position', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { editor, session } = openEditor(doc(p('a')))
  select(editor, 'a')
  const upload = takeFiles('2.png')
  // The third file has no MIME type and an upper-case extension, so `image/heic` in the upload
  // proves that the type was filled in.
  const files = [photo('1.png'), photo('2.png'), photo('3.HEIC', '')]
  const notified: string[] = []
  const onProgress = (file: File, state: string, error = '') =>
    void notified.push(`${file.name} ${state}${error && `: ${error}`}`)
  const shown = () => {
    const sources: string[] = []
    // Cuts off `/api/attachments/`, which is 17 characters long.
    editor.state.doc.descendants(({ attrs }) => void (attrs.src && sources.push(attrs.src.slice(17))))
    return sources
  }
  const targetNote = { noteId: 'n1', schema: editor.schema, retryAnchors: new Map() }
  await insertFiles(session, files, 'editor', { onProgress, targetNote })
  expect(shown()).toEqual(['1.png', '3.HEIC'])
  expect(upload.mock.lastCall?.[1].type).toBe('image/heic')
  // Skips the three `waiting` reports, which are sent for the whole batch before the first upload.
  expect(notified.slice(3)).toEqual([
    '1.png uploading',
    '1.png done',
    '2.png uploading',
    expect.stringMatching(/^2.png failed: .*full/),
    '3.HEIC uploading',
    '3.HEIC done',
  ])
  takeFiles()
  // The same `targetNote` is passed again because its map holds the anchor saved for 2.png.
  await insertFiles(session, files.slice(1, 2), 'editor', { onProgress, targetNote })
  expect(shown()).toEqual(['1.png', '2.png', '3.HEIC'])
  expect(notified.at(-1)).toBe('2.png done')
})

it('is inserted at its position even if another note is open by then', async () => {
  const { editor, session } = openEditor(doc(p('a'), p('b')))
  select(editor, 'a')
  editor.commands.insertContent('c') // blocks get their ids with the first change
  const blocks = editor.getJSON().content ?? []
  // This link mentions the first block's id earlier in the JSON than the block itself, so a plain
  // text search for the id would find the wrong position.
  const link = { type: 'link', attrs: { href: `note:n1#blk:${blocks[0]?.attrs?.blockId}` } }
  const linking = block('paragraph', { type: 'text', text: 'link', marks: [link] })
  const note = { id: 'n1', content: JSON.stringify(doc(linking, ...blocks)), version: 1 } as Note
  // Reads hand out a copy and updates are merged into `note`, so the second file is added to text
  // that already holds the first.
  vi.spyOn(serverNote, 'readNoteFromServer').mockImplementation(async () => ({ ...note }))
  vi.spyOn(api, 'updateNoteConfirmed').mockImplementation(async (_id, change) => Object.assign(note, change) as Note)
  vi.spyOn(api.attachments, 'upload').mockImplementation(async (_noteId, { name }) => {
    // Losing the anchors during the upload forces the path through the stored note, although n1
    // stays open. The editor's own document must therefore remain unchanged.
    session.anchors.releaseAll()
    return { url: `/api/attachments/${name}` } as Attachment
  })
  const onProgress = vi.fn()
  await insertFiles(session, [photo('1.png'), photo('2.png')], 'editor', {
    onProgress,
    targetNote: { noteId: 'n1', schema: editor.schema, retryAnchors: new Map() },
  })
  expect(onProgress).toHaveBeenLastCalledWith(expect.anything(), 'done')
  expect(outline(editor)).toBe('paragraph("ac"), paragraph("b")')
  expect(note.content.match(/"text":"\w+"|(?<=attachments\/)\d.png/g)).toEqual([
    '"text":"link"',
    '"text":"ac"',
    '1.png',
    '2.png',
    '"text":"b"',
  ])
})

it('uploads nothing without an editable note', async () => {
  const upload = takeFiles()
  const { editor, session } = openEditor(doc(p('a')), false)
  const onProgress = vi.fn()
  await insertFiles(session, [photo('1.png')], 'editor', { onProgress })
  // Exactly one report means that not even `waiting` was sent: the check comes before it.
  expect(onProgress).toHaveBeenCalledExactlyOnceWith(expect.anything(), 'failed', expect.stringMatching(/./))
  expect(upload).not.toHaveBeenCalled()
  expect(outline(editor)).toBe('paragraph("a")')
})

it('refuses files other than images and videos before the upload', () => {
  const sized = (name: string, size: number) => Object.defineProperty(photo(name, ''), 'size', { value: size })
  // 1.5 GiB is over the maximum of 1 GiB, while 150 MiB is accepted with the warning for files
  // above 100 MiB. The 30 small files bring the batch to 35, of which the last five are cut off.
  const files = [
    sized('a.heic', 10),
    sized('a.txt', 10),
    sized('a.png', 0),
    sized('a.mov', 1.5 * 2 ** 30),
    sized('b.MP4', 150 * 2 ** 20),
    ...Array.from({ length: 30 }, () => sized('c.png', 1)),
  ]
  const items = classifyMediaFiles(files)
  expect(items).toHaveLength(30)
  expect(items.slice(0, 5).map(({ kind, isRefused, warning }) => [kind, isRefused, warning !== undefined])).toEqual([
    ['image', false, false],
    [null, true, false],
    ['image', true, false],
    ['video', true, false],
    ['video', false, true],
  ])
})
