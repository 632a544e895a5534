/*
 * Runs the import of a share into a note against an in-memory server, and checks the text that is
 * written. A map plays the server: reads, creation, saving and deletion all go through it, while
 * the phone's upload and completion calls are mocks. Most retry cases import the same share id
 * again, because the stored progress is found by that id. The later cases call the text builders
 * directly, without any server.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { api } from '@/api'
import type { Note } from '@/api/records'
import type { ShareImportPayload } from '@/platform/shareImport'
import { deleteShareProgress, importShareIntoNote, NothingImportedError } from './importShare'
import { buildShareAppend, defaultShareTitle } from './shareText'

/**
 * Hoisted, because vi.mock factories run before the module's ordinary constants exist.
 */
const phone = vi.hoisted(() => ({ upload: vi.fn(), complete: vi.fn() }))
vi.mock('@/platform/shareImport', () => ({ uploadShareItem: phone.upload, completeShareItems: phone.complete }))
// Only the read is replaced; the module's other exports stay real. The map is looked up at call
// time, so it may be declared further down. An unknown id gives an empty object instead of an
// error.
vi.mock('@/offline/reading/serverNote', async (load) => ({
  ...(await load<object>()),
  readNoteFromServer: async (id: string) => ({ ...notes.get(id) }),
}))

const notes = new Map<string, Note>()
/**
 * Each share gets a new id, so progress kept in memory by an earlier test is not continued by the
 * next one.
 */
let shares = 0
const file = (id: string) => ({ id, status: 'ready', name: `${id}.pdf` })
const share = (given: Partial<ShareImportPayload>): ShareImportPayload => ({
  id: `share-${++shares}`,
  action: 'android.intent.action.SEND',
  items: [],
  ...given,
})

const inNew = { kind: 'new', workspaceId: 'personal', notebookId: 'book', title: 'Trip' } as const
const inOld = { kind: 'existing', workspaceId: 'personal', noteId: 'old' } as const
/**
 * Returns the whole map, as Map.set does, which is why callers chain a get.
 */
const markdown = (id: string, content: string) =>
  notes.set(id, { id, content, contentText: content, contentFormat: 'markdown', version: 1 } as Note)

/** A server that rejects saves with an outdated version. */
const save = vi.fn(async (id: string, change: Partial<Note>) => {
  const note = notes.get(id) as Note
  // The version must equal the stored one, and each accepted save raises it by one.
  if (change.version !== note.version) {
    throw Object.assign(new Error('newer'), { status: 409, code: 'VERSION_CONFLICT' })
  }
  notes.set(id, { ...note, ...change, version: note.version + 1 })
  return notes.get(id) as Note
})

beforeEach(() => {
  vi.restoreAllMocks()
  vi.clearAllMocks()
  // uploadItem reports an item as failed without calling the phone if there is no token or the
  // server address isn't http(s).
  localStorage.setItem('sorna-token', 'token')
  localStorage.setItem('sorna-server-url', 'https://notes.example')
  notes.clear()
  markdown('old', 'before')
  phone.complete.mockResolvedValue(undefined)
  phone.upload.mockImplementation(async ({ itemId }) => ({ response: { id: itemId, filename: `${itemId}.pdf` } }))
  // The new note is always `made` and has no title here, so a title seen later must come from the
  // save that appends the share.
  vi.spyOn(api, 'createNoteConfirmed').mockImplementation(async () => markdown('made', '').get('made') as Note)
  vi.spyOn(api, 'updateNoteConfirmed').mockImplementation(save)
  vi.spyOn(api, 'deleteNote').mockImplementation(async (id) => {
    notes.delete(id)
    return { success: true }
  })
})

it('continues after a failure with the same note and the uploaded files', async () => {
  // Attempt one uploads only `b` and fails to save. Attempt two uploads `a`, saves both, and fails
  // when it tells the phone. Attempt three finds the text already in the note and only repeats
  // that last call.
  const payload = share({ text: 'words', items: [file('a'), file('b')] })
  phone.upload.mockRejectedValueOnce(new Error('offline'))
  save.mockRejectedValueOnce(new Error('offline'))
  await expect(importShareIntoNote(payload, inNew, () => {})).rejects.toThrow('offline')
  expect(phone.complete).not.toHaveBeenCalled()
  phone.complete.mockRejectedValueOnce(new Error('phone'))
  await expect(importShareIntoNote(payload, inNew, () => {})).rejects.toThrow('phone')
  expect(await importShareIntoNote(payload, inNew, () => {})).toEqual({ noteId: 'made', saved: 2, failed: 0 })
  expect(api.createNoteConfirmed).toHaveBeenCalledOnce()
  // `b` is missing from the retry because its upload was remembered although the save failed.
  expect(phone.upload.mock.calls.map(([{ itemId }]) => itemId)).toEqual(['a', 'b', 'a'])
  // The files follow the order of the share, not the order in which their uploads succeeded.
  expect(notes.get('made')?.content.match(/words|📎 ..pdf/g)).toEqual(['words', '📎 a.pdf', '📎 b.pdf'])
})

it('adds files that failed at first to the same new note', async () => {
  const payload = share({ text: 'words', items: [file('a'), file('b')] })
  phone.upload.mockRejectedValueOnce(new Error('offline'))
  expect(await importShareIntoNote(payload, inNew, () => {})).toMatchObject({ saved: 1, failed: 1 })
  // Spreading the payload keeps the share id, which leads to the stored note. The text is empty
  // because the first import has already written it.
  const rest = { ...payload, text: '', items: [file('a')] }
  expect(await importShareIntoNote(rest, { ...inNew, title: 'a' }, () => {})).toMatchObject({ saved: 1 })
  expect(api.createNoteConfirmed).toHaveBeenCalledOnce()
  // The title is sent only with the first content of a new note, so the second target's `a`
  // doesn't replace it.
  expect(notes.get('made')).toMatchObject({ title: 'Trip' })
  expect(notes.get('made')?.content.match(/words|📎 ..pdf/g)).toEqual(['words', '📎 b.pdf', '📎 a.pdf'])
})

it('adds the text once, despite concurrent edits and a lost response', async () => {
  const payload = share({ text: 'words' })
  // First save: someone else's edit lands just before it, so it is rejected and the share has to
  // be appended to the newer text.
  save.mockImplementationOnce(async (id) => {
    markdown(id, 'before, and since').get(id)!.version = 2
    throw Object.assign(new Error('newer'), { status: 409, code: 'VERSION_CONFLICT' })
  })
  // Second save: the server stores the text but the answer never arrives. The next import must
  // recognise its own text by the fingerprints recorded before sending.
  save.mockImplementationOnce(async (id, change) => {
    notes.set(id, { ...(notes.get(id) as Note), ...change, version: 3 })
    throw new Error('lost')
  })
  await expect(importShareIntoNote(payload, inOld, () => {})).rejects.toThrow('lost')
  await importShareIntoNote(payload, inOld, () => {})
  expect(notes.get('old')?.content).toBe('before, and since\n\nwords')
})

it('reports an import without any result, keeps the share, and deletes the empty note', async () => {
  // Stays rejected for both imports below, unlike the single failures in the other tests.
  phone.upload.mockRejectedValue(new Error('offline'))
  const payload = share({ items: [file('a')] })
  await expect(importShareIntoNote(payload, inOld, () => {})).rejects.toThrow(NothingImportedError)
  await expect(importShareIntoNote(payload, inNew, () => {})).rejects.toThrow(NothingImportedError)
  expect([...notes.keys()]).toEqual(['old'])

  const worded = share({ text: 'words' })
  // The failed save leaves an empty `made` behind for a retry; giving up the share is what removes
  // it.
  save.mockRejectedValueOnce(new Error('offline'))
  await expect(importShareIntoNote(worded, inNew, () => {})).rejects.toThrow('offline')
  await deleteShareProgress(worded.id)
  expect([...notes.keys()]).toEqual(['old'])
  expect(phone.complete).not.toHaveBeenCalled()
})

const address = 'https://a.example/?b=1&c=2'
/**
 * The brackets need escaping in a Markdown label but not in an HTML attribute.
 */
const picture = { url: '/api/attachments/1', filename: 'a[1].png', category: 'image' } as const

it.each([
  ['markdown', 'old\n\n', `old\n\nSee\n\n${address}\n\n![a\\[1\\].png](/api/attachments/1)`],
  ['markdown', '', `See\n\n${address}\n\n![a\\[1\\].png](/api/attachments/1)`],
  [
    'html',
    '<p>old</p>',
    `<p>old</p>\n<p>See</p>\n<p><a href="https://a.example/?b=1&amp;c=2">https://a.example/?b=1&amp;c=2</a></p>\n<p><img src="/api/attachments/1" alt="a[1].png"></p>`,
  ],
] as const)('writes %s behind %j', (contentFormat, content, expected) => {
  // The address is removed from the text, leaving `See`, which equals the subject and is dropped
  // too. Each result therefore contains both just once.
  const payload = { subject: 'See', text: `See ${address}`, url: address }
  expect(buildShareAppend({ content, contentText: '', contentFormat }, payload, [picture]).content).toBe(expected)
})

it('links text that is only a URL, and puts images into paragraphs', () => {
  const note = { content: '', contentText: '', contentFormat: 'tiptap-json' } as const
  // The words after the address make this ordinary text, so no link mark may appear.
  const { content } = buildShareAppend(note, { text: `${address} is good`, url: '' }, [picture])
  expect(JSON.parse(content).content).toMatchObject([
    { type: 'paragraph', content: [{ type: 'text', text: `${address} is good` }] },
    { type: 'paragraph', content: [{ type: 'image', attrs: { src: '/api/attachments/1' } }] },
  ])
  expect(content).not.toContain('"link"')
  // Cut-off JSON must raise an error, or the existing note would be replaced.
  expect(() => buildShareAppend({ ...note, content: '{"type":"doc"' }, { text: 'a' }, [])).toThrow()
})

// The third case skips a first line that is a link and takes the file name without its extension.
// The fourth keeps a name whose only dot comes first.
it.each([
  [{ subject: 'Two\nlines' }, 'Two lines'],
  [{ subject: 'x'.repeat(200) }, 'x'.repeat(120)],
  [{ text: `${address}\nmore`, items: [file('report')] }, 'report'],
  [{ items: [{ ...file(''), name: '.profile' }] }, '.profile'],
  [{ url: 'https://www.example.com/page' }, 'example.com'],
])('titles %j', (payload, title) => expect(defaultShareTitle(payload)).toBe(title))
