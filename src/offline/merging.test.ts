/*
 * Plays whole editing sessions against a test server and compares the texts that are stored there
 * in the end, so merging, copies, queue and drafts are checked together. A test opens a page,
 * changes the note on the server as another device would, types on the text that the page was
 * shown, and syncs what is still queued. The order of these steps decides which text each edit is
 * based on and what the page knows of the server. Switches on the server take it down, lose one
 * response or intercept requests. A few tests call `mergeWithServerNote` directly, with bases and
 * sent texts of their own.
 */
import { IDBFactory } from 'fake-indexeddb'
import { openDB } from 'idb'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { Note } from '@/api/records'
import { deriveBlockId } from '@/content/derivedIds'
import type { RichTextDocument } from '@/content/formats'
import { closeAllPages, openPage, signIn, TestServer } from './testBench'

/*
 * This device and another one edit the same rich-text note. Texts are written as paragraphs with their ids: 'a:one
 * b:two'.
 */

let server: TestServer

/**
 * Spaces separate paragraphs and a colon ends the id, so a text can contain neither. This is why
 * the tests join words with hyphens or commas, as in 'b:two-four'.
 */
const rich = (text: string) => {
  const content = text.split(' ').map((part) => {
    const [blockId, text] = part.split(':')
    return { type: 'paragraph', attrs: { blockId }, content: [{ type: 'text', text }] }
  })
  return JSON.stringify({ type: 'doc', content })
}

/**
 * Reverses `rich`, but reads only the first text node of each paragraph. Tests of formatted text,
 * which is split into several nodes, have to look at the document itself. An empty document '{}'
 * gives undefined.
 */
const plain = (text: string) =>
  (JSON.parse(text) as RichTextDocument).content
    ?.map(({ attrs, content }) => `${attrs?.blockId}:${content?.[0]?.text}`)
    .join(' ')

const texts = () => server.texts().map(plain)

/** Doesn't create a new version. */
const lock = () => server.notes.set('n1', { ...(server.notes.get('n1') as Note), isLocked: 1 })

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  vi.spyOn(console, 'error').mockImplementation(() => {})
  signIn('u1')
  vi.stubGlobal('indexedDB', new IDBFactory())
  server = new TestServer()
  server.add({ id: 'n1', content: rich('a:one b:two c:three'), contentFormat: 'tiptap-json' })
})
// Pages are closed first, while the stubbed database and the silenced console are still in place
// for whatever they do on closing.
afterEach(() => {
  closeAllPages()
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

/**
 * The note read here stays the base of later edits, like in an editor that doesn't take in the
 * server's responses. However far the server has moved on, `type` passes this note unless it is
 * given another one.
 */
async function open() {
  const page = await openPage()
  const note = await page.api.getNote('n1')
  page.setMergeBaseToShown(note)

  // Takes the whole text of the editor, not a difference, so a paragraph left out of it is a
  // deletion. Pass `on` if the editor has since taken in another text, such as a saved one.
  async function type(text: string, on: Note = note) {
    const saved = await page.type(on, rich(text))
    // Edits never follow each other within the same millisecond.
    await new Promise((resolve) => setTimeout(resolve, 2))
    return saved
  }

  return { page, note, type }
}

it('merges changes of different blocks, even if the editor has newer text than the response', async () => {
  const { type } = await open()
  server.change('n1', { content: rich('a:ONE b:two c:three d:new') })
  // The edit is still based on the first text, whatever version the server has reached.
  const saves = [type('a:one b:two c:three!'), type('a:one b:two c:three!!')]
  // Both saves are started before either is awaited, so the second text is typed without knowing
  // the response to the first. The text after them still has 'a:one' and no 'd'. That must not
  // undo 'ONE' or delete 'd:new', because this editor has never shown them.
  await Promise.all(saves)
  await type('a:one b:two! c:three!!')
  expect(texts()).toEqual(['a:ONE b:two! c:three!! d:new'])
})

it.each([false, true])('merges changes of a device that was offline (reloaded: %s)', async (isReloaded) => {
  let { page, note, type } = await open()
  server.isDown = true
  await type('a:one b:two! c:three')
  if (isReloaded) {
    page.leave()
    page = await openPage()
    // The queued text brings along the version it was based on. With it, the next edit is again
    // declared as based on the text before 'two!', although the new page has not loaded that text
    // from the server.
    const waiting = page.takeOverQueuedText('n1')
    note = { ...note, ...waiting, version: waiting?.baseVersion ?? 0 }
    // The earlier `type` is bound to the page that has left, so it is replaced by one for the new
    // page.
    type = (text) => page.type(note, rich(text))
  }
  await type('a:one b:two! c:three!')
  server.isDown = false
  server.change('n1', { content: rich('a:ONE b:two c:three') })
  await page.syncNow()
  expect(texts()).toEqual(['a:ONE b:two! c:three!'])
  expect(page.countQueuedWrites()).toBe(0)
})

it('merges changes of an editor that stays on an old version while others keep writing', async () => {
  const { type, page } = await open()
  for (let step = 1; step < 20; step += 1) {
    server.change('n1', { content: rich(`a:${step} b:two c:three`) })
    // Gives the page the newest text without showing it in the editor. Each edit therefore still
    // says 'a:one', which must not undo the number that the other user has just written, while 'c'
    // has to go from the number of the previous round to that of this one.
    await page.api.getNote('n1')
    await type(`a:one b:two c:${step}`)
  }
  expect(texts()).toEqual(['a:19 b:two c:19'])
})

it('keeps the lines of two users who begin to write in the same new note', async () => {
  server.add({ id: 'n1', content: '', contentFormat: 'tiptap-json' })
  const { type } = await open()
  // Both lines are additions to an empty text, so no common paragraph tells where they belong. The
  // expected order puts this user's line first.
  server.change('n1', { content: rich('b:two') })
  await type('a:one')
  expect(texts()).toEqual(['a:one b:two'])
})

it('keeps the lines of both users if one of them has left the first line empty', async () => {
  // The empty line of a new note has the same id in all windows.
  const first = deriveBlockId('n1', 'paragraph ', 1)
  server.add({ id: 'n1', content: '', contentFormat: 'tiptap-json' })
  const { page, note } = await open()
  server.change('n1', { content: rich(`${first}:one`) })
  // For an empty text, `rich` writes a text node with an empty string, which the editor's document
  // model doesn't allow. An empty line is a paragraph without nodes, so the node is removed.
  await page.type(note, rich(`${first}: b:two`).replace('"content":[{"type":"text","text":""}]', '"content":[]'))
  expect(texts()).toEqual([`${first}:one b:two`])
})

it('recognises the user’s own text on the server after a lost response', async () => {
  const { type, page } = await open()
  // The server stores 'two!', but the page never learns of it. If it took that text for another
  // user's, both sides would have changed 'b', from 'two' to 'two!' and to 'two!!', which would be
  // a conflict instead of a continued edit.
  server.losesNextAnswer = true
  await type('a:one b:two! c:three')
  server.change('n1', { content: rich('a:ONE b:two! c:three') })
  await type('a:one b:two!! c:three')
  await page.syncNow()
  expect(texts()).toEqual(['a:ONE b:two!! c:three'])
})

// In the first case, the last text has 'b:two' again, just as the editor was opened. Compared with
// that text alone, nothing has changed and '-four' on the server would look like another user's
// addition. It can be removed only if it is recognised as the user's own text from the save
// without a response.
it.each([
  ['removes its last word', 'a:one b:two c:three', 'a:ONE b:two c:three'],
  ['corrects it', 'a:one b:two-for c:three', 'a:ONE b:two-for c:three'],
  ['splits the line before it', 'a:one b:two- x:new-four c:three', 'a:ONE b:two- x:new-four c:three'],
  ['joins the line to the next one', 'a:one c:two-four-three', 'a:ONE c:two-four-three'],
])('keeps the edit of a user who %s after a lost response, while others write', async (_, next, joined) => {
  const { type, page } = await open()
  server.losesNextAnswer = true
  await type('a:one b:two-four c:three')
  server.change('n1', { content: rich('a:ONE b:two-four c:three') })
  await type(next)
  await page.syncNow()
  expect(texts()).toEqual([joined])
})

// Each case lists the author's next text, what others have made of the note, and the result. In
// the first, others have joined 'x' to 'b' as 'twonew,words'. The author, who still has 'x', adds
// ',too'. This has to follow the words in 'b', and 'x' must not come back as a second copy of
// them.
it.each([
  [
    'writes on',
    'a:one b:two x:new,words,too c:three',
    'a:one b:twonew,words c:three',
    'a:one b:twonew,words,too c:three',
  ],
  [
    'leaves it so',
    'a:one b:two! x:new,words c:three',
    'a:one b:two,new,words c:three',
    'a:one b:two!,new,words c:three',
  ],
  [
    'takes in the next one',
    'a:one b:two x:new,wordsthree',
    'a:one b:two x:new,words c:three!',
    'a:one b:two x:new,wordsthree!',
  ],
])('does not duplicate a new line after a lost response when its author %s', async (_, next, others, joined) => {
  const { type, page } = await open()
  server.losesNextAnswer = true
  await type('a:one b:two x:new,words c:three')
  server.change('n1', { content: rich(others) })
  await type(next)
  await page.syncNow()
  expect(texts()).toEqual([joined])
})

it.each([
  ['deleted', 'a:one c:three'],
  ['joined to the one above', 'a:onetwo c:three'],
])('restores a paragraph that was %s when its author undoes that while others write', async (_, text) => {
  // The last text equals the one that the editor was opened with, so it looks like no edit at all,
  // although it has to bring 'b' back. In the first round, the page gets no response to the
  // removal. In the second, the removal has to be merged with 'THREE' before it is saved.
  for (const isAnswerLost of [true, false]) {
    server.add({ id: 'n1', content: rich('a:one b:two c:three'), contentFormat: 'tiptap-json' })
    const { type, page } = await open()
    server.losesNextAnswer = isAnswerLost
    if (!isAnswerLost) server.change('n1', { content: rich('a:one b:two c:THREE') })
    await type(text)
    server.change('n1', { content: rich(text.replace('three', 'THREE')) })
    await type('a:one b:two c:three')
    await page.syncNow()
    expect(texts()).toEqual(['a:one b:two c:THREE'])
  }
})

// The paragraph 'b' no longer exists on the server, yet each save still contains it in full. The
// signs of an earlier save must be replaced, not added to: appending '!', '!!' and '!!!' in turn
// would give six signs instead of three.
it('moves new text along when others have joined its paragraph to the one above', async () => {
  const { type } = await open()
  server.change('n1', { content: rich('a:onetwo c:three') })
  await type('a:one b:two! c:three')
  await type('a:one b:two!! c:three')
  await type('a:one b:two!!! c:THREE')
  expect(texts()).toEqual(['a:onetwo!!! c:THREE'])
})

it('applies a correction to a word that others have moved to the paragraph above', async () => {
  const { type, page } = await open()
  server.isDown = true
  await type('a:one b:two! c:three')
  server.isDown = false
  server.change('n1', { content: rich('a:ONE b:two c:three') })
  await type('a:one b:two!for c:three')
  await type('a:one b:two!five c:three')
  await page.syncNow()
  expect(texts()).toEqual(['a:ONE b:two!five c:three'])
})

it('removes a word that was saved without a response and deleted offline, though others have written since', async () => {
  const { page, type } = await open()
  server.losesNextAnswer = true
  await type('a:one b:two! c:three')
  server.isDown = true
  // Equals the text that the page was opened with, but must still be sent, as the server has
  // 'two!' by now. The page that sends it is a new one, so it depends on what this one has stored
  // to know that 'two!' was the user's own.
  await type('a:one b:two c:three')
  page.leave()
  server.isDown = false
  server.change('n1', { content: rich('a:ONE b:two! c:three') })
  await (await openPage()).syncNow()
  expect(texts()).toEqual(['a:ONE b:two c:three'])
})

it('does not restore an unsent word that was deleted after a reload', async () => {
  const first = await open()
  server.isDown = true
  await first.type('a:one b:two! c:three')
  first.page.leave()
  // The server is still down, so this page can only show what the device itself has stored.
  const { page, type } = await open()
  page.takeOverQueuedText('n1')
  await type('a:one b:two c:three')
  page.leave()
  server.isDown = false
  const last = await openPage()
  await last.syncNow()
  // An empty queue is not enough: a draft left behind could bring 'two!' back on a later start.
  await vi.waitFor(() => expect(last.loadDraft('n1')).toBeNull())
  expect(texts()).toEqual(['a:one b:two c:three'])
})

// Only the first case has a conflict in the text itself. In the other two, others have changed a
// different block, which could be merged if the note weren't locked or trashed.
it.each([
  ['the same block', 'a:one b:other c:three', {}],
  ['a note that was locked', 'a:ONE b:two c:three', { isLocked: 1 as const }],
  ['a note that was trashed', 'a:ONE b:two c:three', { isTrashed: 1 as const }],
])('%s becomes one copy', async (_, content, flags) => {
  const { type, page } = await open()
  server.change('n1', { content: rich(content), ...flags })
  await type('a:one b:mine c:three')
  // Has to end up in the copy that holds the first text. A copy for each save would leave three
  // notes instead of two.
  await type('a:one b:mine, c:three')
  await page.syncNow()
  expect(texts()).toEqual([content, 'a:one b:mine, c:three'].sort())
})

it.each(['a save', 'the queue', 'the queue of the next page'])(
  'if both changed one block, %s saves the whole text in a copy, then merges the other changes into the note',
  async (way) => {
    const { type, page } = await open()
    const theirs = 'a:one b:other c:three d:new'
    if (way !== 'a save') server.isDown = true
    else server.change('n1', { content: rich(theirs) })
    await type('a:ONE b:mine c:three')
    await type('a:ONE b:mine, c:three!')
    server.isDown = false
    if (way !== 'a save') server.change('n1', { content: rich(theirs) })
    server.requests.length = 0
    let changes = 1
    server.beforeRequest = ({ method, path }) => {
      // Two stored notes mean that the copy exists, so a PUT to the original can only carry the
      // rest of the text: 'ONE' and 'three!', without the disputed 'mine,'.
      const isRest = method === 'PUT' && path === '/notes/n1' && server.notes.size === 2
      // Another user writes at this moment.
      if (isRest && changes-- > 0) server.change('n1', { content: rich(`${theirs}er`) })
      return undefined
    }
    let last = page
    if (way.endsWith('page')) {
      page.leave()
      last = await openPage()
    }
    await last.syncNow()
    // The counter goes from 1 to 0 at the first such request, when the other user writes 'newer'.
    // It gets below 0 only if the rest is sent again, now merged with the newer text.
    expect(changes).toBeLessThan(0)
    expect(texts()).toEqual(['a:ONE b:mine, c:three!', 'a:ONE b:other c:three! d:newer'])
    expect(last.countQueuedWrites()).toBe(0)
  },
)

it('creates no copy of a text in which the user has written nothing', async () => {
  // In the first case, 'b' has only got a new id: its text 'two' was there before, so nothing of
  // the user's is lost if the note keeps 'two!'. In the second, '-more' is new and needs a copy.
  for (const [own, stored] of [
    ['a:one n:two c:three', ['a:one b:two! c:three']],
    ['a:one n:two-more c:three', ['a:one b:two! c:three', 'a:one n:two-more c:three']],
  ] as const) {
    server.add({ id: 'n1', content: rich('a:one b:two c:three'), contentFormat: 'tiptap-json' })
    const { type, page } = await open()
    server.change('n1', { content: rich('a:one b:two! c:three') })
    await type(own)
    await page.syncNow()
    expect(texts()).toEqual(stored)
    expect(page.countQueuedWrites()).toBe(0)
  }
})

it('keeps new text in a copy even if another line has the same text', async () => {
  server.add({ id: 'n1', content: rich('a:one b:two c:three'), contentFormat: 'tiptap-json' })
  const { type, page } = await open()
  server.change('n1', { content: rich('a:one b:two! c:three') })
  // The user has replaced 'two' by 'three', which conflicts with 'two!'. That 'c' says 'three' as
  // well must not make the new word pass for text that the note already has.
  await type('a:one b:three c:three')
  await page.syncNow()
  expect(texts()).toEqual(['a:one b:three c:three', 'a:one b:two! c:three'])
})

it('adds only the part of a second text that the note lacks to an existing copy', async () => {
  const { type, page } = await open()
  server.change('n1', { content: rich('a:one b:other c:three') })
  await type('a:one b:mine c:three')
  await page.syncNow()
  const note = await page.api.getNote('n1')
  server.change('n1', { content: rich('a:one b:other-more c:three') })
  // Typed on the note as it is after the first conflict, so a copy with 'mine' already exists.
  // 'ONE' and 'THREE' can be merged into the note. Only '-again' clashes with '-more', so it alone
  // is added to the copy.
  await type('a:ONE b:other-again c:THREE', note)
  await page.syncNow()
  // Cuts off the ids, so the test doesn't depend on which id the added paragraph gets.
  const words = texts().map((text) => text?.replace(/\S+:/g, ''))
  expect(words).toEqual(['one mine three -again', 'ONE other-more THREE'])
})

// Each pair runs in both directions, so either text can be the one that is on the server first.
// 'two-Ann' is the beginning of 'two-Anna-and-Bert' and could pass for an earlier state of it, but
// dropping it would lose a user's word. Both texts are kept, in two notes.
it.each(
  [
    ['words that begin alike', rich('a:one b:two-Ann c:three'), rich('a:one b:two-Anna-and-Bert c:three')],
    ['signs and words', rich('a:one b:two?! c:three'), rich('a:one b:two-more c:three')],
  ].flatMap(([name, one, two]) => [
    [name, one, two],
    [name, two, one],
  ]) as [string, string, string][],
)('keeps the text of two users who write %s in one paragraph', async (_, own, other) => {
  const { page, note } = await open()
  server.change('n1', { content: other })
  await page.type(note, own)
  await page.syncNow()
  expect(server.texts()).toEqual([own, other].sort())
})

it.each([false, true])(
  'keeps a word bold that others have formatted while its author keeps typing (response lost: %s)',
  async (isLost) => {
    const { type, page } = await open()
    const bold = rich('a:one b:two c:three').replace('"text":"two"', '"marks":[{"type":"bold"}],"text":"two"')
    server.change('n1', { content: bold })
    server.losesNextAnswer = isLost
    await type('a:one b:two-more c:three')
    await type('a:one b:two-more-words c:three')
    await page.syncNow()
    // Looks at the nodes of the second paragraph, since `plain` would show only the bold 'two'.
    // The expected list has one entry, so a copy would fail the test, as would '-more' being added
    // twice.
    const lines = server.texts().map((text) => (JSON.parse(text) as RichTextDocument).content?.[1]?.content)
    expect(lines).toEqual([
      [
        { type: 'text', marks: [{ type: 'bold' }], text: 'two' },
        { type: 'text', text: '-more-words' },
      ],
    ])
  },
)

it('moves a cut and pasted paragraph together with text that others have added to it', async () => {
  const { type } = await open()
  server.change('n1', { content: rich('a:one b:two! c:three') })
  // Pasting gives the paragraph a new id, so going by ids, 'b' is deleted and 'x' is new. The same
  // text 'two' shows that it was moved. The result therefore has the place of 'x', but the id and
  // the added sign of 'b'.
  await type('a:one c:three x:two')
  expect(texts()).toEqual(['a:one c:three b:two!'])
})

it('does the same if cut and paste are saved separately, in either order', async () => {
  const { page, type } = await open()
  const cut = (await type('a:one c:three')) as Note
  server.change('n1', { content: rich('a:one b:two! c:three') })
  // Based on the saved note without 'b', so for this edit the paragraph is a new one, while the
  // server has it again in its old place.
  await type('a:one c:three b:two', cut)
  expect(texts()).toEqual(['a:one c:three b:two!'])

  // Now both sides add 'b' to a text without it: others at the top with 'two!', this user at the
  // end with 'two!!'. It must appear once, in the place that the others chose and with the longer
  // text.
  server.change('n1', { content: rich('a:one c:three') })
  const seen = await page.api.getNote('n1')
  server.change('n1', { content: rich('b:two! a:one c:three') })
  await type('a:one c:three b:two!!', seen)
  expect(texts()).toEqual(['b:two!! a:one c:three'])
})

it.each(['the queue', 'the next save'])(
  'turns unsent text into one copy if the note was locked before %s sends it',
  async (way) => {
    const { type, page } = await open()
    server.isDown = true
    await type('a:one b:mine c:three')
    server.isDown = false
    // Locking leaves the version and the text unchanged, so the queued edit would still fit the
    // server's note. Only the flag shows that it has to go into a copy.
    lock()
    if (way === 'the next save') await type('a:one b:mine, c:three')
    await page.syncNow()
    const comma = way === 'the next save' ? ',' : ''
    expect(texts()).toEqual([`a:one b:mine${comma} c:three`, 'a:one b:two c:three'])
    expect(page.countQueuedWrites()).toBe(0)
  },
)

it('does not change a note that was locked before the rest of a text in conflict is sent', async () => {
  const { type, page } = await open()
  server.change('n1', { content: rich('a:one b:other c:three') })
  await type('a:ONE b:mine c:three')
  server.beforeRequest = ({ method, path }) => {
    // Locks the note when the rest is already on its way, after any check the page could have made
    // before sending. 'ONE' then stays out of the note but is not lost, because the copy has the
    // whole text.
    if (method === 'PUT' && path === '/notes/n1') lock()
    return undefined
  }
  await page.syncNow()
  expect(texts()).toEqual(['a:ONE b:mine c:three', 'a:one b:other c:three'])
})

it('saves text typed online, and an unsent title, in a note that is locked at the same moment', async () => {
  const { page, note, type } = await open()
  server.isDown = true
  await page.api.getNote('n1')
  server.isDown = false
  lock()
  const saved = (await type('a:one b:two! c:three')) as Note
  server.isDown = true
  await page.api.updateNote('n1', { title: 'Named', version: saved.version }).catch(() => {})
  server.isDown = false
  await page.api.updateNote('n1', { title: 'Named anew', version: saved.version }).catch(() => {})
  await page.syncNow()
  expect(note.isLocked).toBe(0)
  // One entry means that no copy was created, although the note was locked before the text
  // arrived. The second title replaces the queued 'Named' and is not joined to it.
  expect([...server.notes.values()].map(({ title, content }) => [title, plain(content)])).toEqual([
    ['Named anew', 'a:one b:two! c:three'],
  ])
})

it.each([
  ['rich text', 'tiptap-json', (text: string) => rich(`a:one b:${text.replaceAll(' ', '-')}`)],
  ['Markdown', 'markdown', (text: string) => `one\n\n${text}`],
] as const)('a late save of %s after newer ones undoes nothing', async (_, contentFormat, text) => {
  const { mergeWithServerNote } = await import('./merging/mergeWithServerNote')
  const [base, first, second] = ['two', 'two three', 'two three four'].map(text) as [string, string, string]
  const stored = { ...server.add({ id: 'n2', content: second.replace('one', 'ONE'), contentFormat }) }
  // The first text arrives late: the server already has the second, together with another user's
  // 'ONE'. Compared with the base, 'four' would look like an addition by others and 'three' like
  // one by both. As both texts are listed as sent, the late one counts as delivered and the stored
  // text stays as it is.
  const joined = mergeWithServerNote({ content: first, contentFormat }, stored, {
    base,
    sent: [first, second],
    typedTexts: [{ content: second, base }],
  })
  expect(joined).toMatchObject({ content: stored.content, isDelivered: true })
})

// Columns are base, own text, the other user's text and the result. In the second case the server
// already has the user's 'one two', so only 'more' differs and nothing is doubled. In the third,
// both replace 'red', and no merged text is returned.
it.each([
  ['one', 'one Ann', 'one Anna and Bert', 'one Anna and Bert Ann'],
  ['mid\n\nend', 'mid\n\nend one two ', 'mid more\n\nend one two', 'mid more\n\nend one two'],
  ['one red car', 'one blue car', 'one green car', undefined],
])(
  'merges Markdown "%s" changed to "%s" and "%s", unless both replace the same words',
  async (base, own, other, joined) => {
    const { mergeWithServerNote } = await import('./merging/mergeWithServerNote')
    const stored = { ...server.add({ id: 'n2', content: other }) }
    const result = mergeWithServerNote({ content: own, contentFormat: 'markdown' }, stored, { base, sent: [own] })
    expect(result?.content?.trim()).toBe(joined)
  },
)

it('recognises paragraphs by their text if a conversion to Markdown and back has changed their ids', async () => {
  const { mergeWithServerNote } = await import('./merging/mergeWithServerNote')
  const stored = { ...server.add({ id: 'n2', content: rich('x:one y:two! z:three'), contentFormat: 'tiptap-json' }) }
  const mine = { content: rich('a:one,more b:two c:three'), contentFormat: 'tiptap-json' } as const
  // No id of the server's text occurs in the base, so paragraphs can be paired only by what they
  // say. The result takes 'a' and 'c' from the user's text, and 'y' from the server's, where only
  // others have written.
  const joined = mergeWithServerNote(mine, stored, { base: rich('a:one b:two c:three'), sent: [] })
  expect(plain(joined?.content ?? '{}')).toBe('a:one,more y:two! c:three')
})

it('merges Markdown that was written offline without its shared document', async () => {
  server.add({ id: 'n2', content: 'one\n\ntwo' })
  const page = await openPage()
  const note = await page.api.getNote('n2')
  server.change('n2', { content: 'one and more\n\ntwo' })
  await page.type(note, 'one\n\ntwo, too')
  await page.syncNow()
  expect(server.notes.get('n2')?.content).toBe('one and more\n\ntwo, too')
  // These are the note from `beforeEach` and 'n2', so no copy was created.
  expect(server.notes.size).toBe(2)
})

it('completes a word whose first half the shared document has sent while the title was still queued', async () => {
  server.add({ id: 'n2', content: 'one' })
  const page = await openPage()
  const note = await page.api.getNote('n2')
  server.isDown = true
  await page.api.updateNote('n2', { title: 'Named', version: note.version }).catch(() => {})
  server.change('n2', { content: 'one tw' })
  // The local copy has them too, on the version that it knows.
  const shown = { ...note, title: 'Named', content: 'one tw' }
  // The server's title is put back here, because 'Named' is still queued and has not reached the
  // server. The content 'one tw' has, so 'one two' must complete that word instead of adding
  // another or conflicting with it.
  page.rememberServerText({ ...shown, title: note.title })
  await page.type(shown, 'one two')
  server.isDown = false
  await page.syncNow()
  expect(server.notes.get('n2')).toMatchObject({ title: 'Named', content: 'one two' })
  expect(server.notes.size).toBe(2)
})

it('merges text that continues a save with a lost response', async () => {
  const first = await open()
  server.losesNextAnswer = true
  await first.type('a:one! b:two c:three')
  // Loads what the save has stored, though the page got no response to the save itself. The next
  // page, opened without the server, thus starts from version 2.
  await first.page.api.getNote('n1')
  first.page.leave()
  server.isDown = true
  const { page, note, type } = await open()
  page.takeOverQueuedText('n1')
  expect(note.version).toBe(2)
  await type('a:one!! b:two c:three')
  server.isDown = false
  server.change('n1', { content: rich('a:one! b:two c:THREE') })
  await page.syncNow()
  expect(texts()).toEqual(['a:one!! b:two c:THREE'])
})

it('merges text that was typed on a merged text during a long time without a successful save', async () => {
  const { type, page } = await open()
  server.change('n1', { content: rich('a:ONE b:two c:three') })
  // The editor keeps showing 'a:one' after the first save was merged with 'ONE'. The six texts
  // that follow never reach the server, which still has 'two-0'. That must be recognised as an
  // earlier state of the user's own line, even after a reload.
  let text = 'a:one b:two-0'
  await type(`${text} c:three`)
  server.beforeRequest = ({ method }) => {
    if (method === 'PUT') throw new TypeError('Failed to fetch')
    return undefined
  }
  for (let step = 1; step < 7; step += 1) {
    text += `-${step}`
    await type(`${text} c:three`)
  }
  page.leave()
  server.beforeRequest = () => undefined
  server.change('n1', { content: rich('a:ONE b:two-0 c:THREE') })
  await (await openPage()).syncNow()
  expect(texts()).toEqual(['a:ONE b:two-0-1-2-3-4-5-6 c:THREE'])
})

it('merges text of a page that was closed before it had stored the merge base', async () => {
  const { page } = await open()
  const body = { content: rich('a:one! b:two c:three'), contentText: '', version: 1 }
  page.enqueueOfflineWrite({ type: 'updateNote', noteId: 'n1', url: '/notes/n1', method: 'PUT', body })
  page.leave()
  // Removes the stored merge base, as if the page had closed too early. The test waits until it
  // has been written, because clearing the store before that would leave the later entry in place.
  await vi.waitFor(async () => {
    const kept = await openDB('sorna-grown-from')
    expect(await kept.count('texts')).toBe(1)
    await kept.clear('texts')
    kept.close()
  })
  server.change('n1', { content: rich('a:one b:two c:THREE') })
  await (await openPage()).syncNow()
  expect(texts()).toEqual(['a:one! b:two c:THREE'])
})

it.each([
  ['a note', rich('a:one b:two c:three'), 'a:one! b:two c:three', 'a:one b:two c:THREE', 'a:one! b:two c:THREE'],
  ['an empty note', '', 'a:one', 'b:two', 'a:one b:two'],
])(
  'merges text that was being typed in %s when a newer text arrived and the page was reloaded',
  async (_, content, own, others, joined) => {
    server.add({ id: 'n1', content, contentFormat: 'tiptap-json' })
    const { page, note } = await open()
    const text = { title: note.title, content: rich(own), contentText: '' }
    page.saveDraft({ noteId: 'n1', editorMode: 'tiptap', ...text, baseVersion: 1, savedAt: Date.now() })
    server.change('n1', { content: rich(others) })
    await page.api.getNote('n1')
    // The local copy must have reached version 2 before the crash. After it, the draft, based on
    // version 1, no longer matches the text that the device has stored for the note.
    await vi.waitFor(async () => expect((await page.getNote('n1'))?.version).toBe(2))
    server.crashBrowser()
    await openPage()
    // Nothing calls `syncNow` here: opening a page has to be enough to find the draft and merge
    // it.
    await vi.waitFor(() => expect(texts()).toEqual([joined]))
  },
)

it('merges text that a closed page had stored only in its draft', async () => {
  const { page, type } = await open()
  // This request never ends, so the save neither succeeds nor fails. For the same reason the save
  // is not awaited; the test goes on as soon as the draft contains the text.
  server.beforeRequest = () => new Promise(() => {})
  void type('a:one! b:two c:three')
  await vi.waitFor(() => expect(page.readDraft('n1')?.content).toContain('one!'))
  server.crashBrowser()
  server.beforeRequest = () => undefined
  server.change('n1', { content: rich('a:one b:two c:THREE') })
  await openPage()
  await vi.waitFor(() => expect(texts()).toEqual(['a:one! b:two c:THREE']))
})

// Each case lists the texts stored in the end and what happened to the note, where null means that
// it was deleted. In the first case nobody else has written, but the lock alone requires a copy.
it.each<[string, string[], Partial<Note> | null]>([
  ['is locked', ['a:one! b:two c:three', 'a:one b:two c:three'], { isLocked: 1 }],
  ['is locked and was changed', ['a:ONE b:two c:three', 'a:one! b:two c:three'], { isLocked: 1, version: 2 }],
  ['is read-only', ['a:ONE b:two c:three', 'a:one! b:two c:three'], { permission: 'read', version: 2 }],
  ['is deleted', ['a:one! b:two c:three'], null],
])('turns an orphaned draft into a copy if the note %s by then', async (_, stored, changes) => {
  const { page, type } = await open()
  server.beforeRequest = () => new Promise(() => {})
  void type('a:one! b:two c:three')
  await vi.waitFor(() => expect(page.readDraft('n1')?.content).toContain('one!'))
  server.crashBrowser()
  server.beforeRequest = () => undefined
  const content = rich(changes?.version ? 'a:ONE b:two c:three' : 'a:one b:two c:three')
  if (changes) server.add({ ...server.notes.get('n1'), id: 'n1', content, ...changes })
  else server.notes.delete('n1')
  const next = await openPage()
  await vi.waitFor(async () => {
    // Syncs again on each attempt, since the page may queue the draft only some time after it was
    // opened.
    await next.syncNow()
    expect(texts()).toEqual(stored)
  })
  // A draft or a queued write that remained could create a second copy later.
  expect([next.loadDraft('n1'), next.countQueuedWrites()]).toEqual([null, 0])
})

it.each(['at once', 'without the server'])('creates no copy if the user deletes the note for good, %s', async (way) => {
  const { page, type } = await open()
  server.isDown = true
  void type('a:one! b:two c:three')
  await vi.waitFor(() => expect(page.readDraft('n1')?.content).toContain('one!'))
  // Leaves the draft as the only place with the unsent text. A page that finds it must not take it
  // for the orphan of a note that others have deleted.
  page.clearOfflineQueue()
  server.crashBrowser()
  const next = await openPage()
  if (way === 'at once') server.isDown = false
  await next.api.deleteNote('n1').catch(() => {})
  server.isDown = false
  await next.syncNow()
  // If the first run had queued a copy of the draft, this one would send it and the text would
  // show up on the server.
  await next.syncNow()
  expect([texts(), next.loadDraft('n1')]).toEqual([[], null])
})

it('still sends a queued title after its note was opened again', async () => {
  const { page, note } = await open()
  server.isDown = true
  await page.api.updateNote('n1', { title: 'Named', version: note.version }).catch(() => {})
  await vi.waitFor(async () => expect((await page.getNote('n1'))?.title).toBe('Named'))
  // The local copy already has the title 'Named', so the edits below don't appear to change the
  // title. Only the queued write shows that the server lacks it, so they must not displace it.
  const again = await page.api.getNote('n1')
  page.takeOverQueuedText('n1')
  await page.type(again, rich('a:one! b:two c:three'), 'Named')
  server.isDown = false
  server.change('n1', { content: rich('a:one b:two c:THREE') })
  await page.type(again, rich('a:one!! b:two c:three'), 'Named')
  await page.syncNow()
  expect([...server.notes.values()].map(({ title }) => title)).toEqual(['Named'])
  expect(texts()).toEqual(['a:one!! b:two c:THREE'])
})

it('keeps what others have added to a title when its author kept typing during the save', async () => {
  const { page, note } = await open()
  server.isDown = true
  await page.type(note, note.content, 'Title mine')
  server.isDown = false
  server.change('n1', { title: 'Title theirs' })
  let isFirst = true
  server.beforeRequest = async ({ method, body }) => {
    // Only a title that was already merged contains 'theirs', so this catches the save after the
    // merge. The author then types 'too' without having seen that result.
    if (method !== 'PUT' || !isFirst || !body.title?.includes('theirs')) return undefined
    // Reset before the `await`, because typing may send a request that gets here again.
    isFirst = false
    server.isDown = true
    await page.type(note, note.content, 'Title mine too')
    server.isDown = false
    return undefined
  }
  await page.syncNow()
  await page.syncNow()
  const [title = ''] = [...server.notes.values()].map(({ title }) => title)
  // Sorted, because the test leaves the order of the words open. A word that was lost or doubled
  // would still fail it.
  expect(title.split(' ').sort()).toEqual(['Title', 'mine', 'theirs', 'too'])
})

describe('a window opened without the server', () => {
  it('shows the unsent text of all other windows, and adds to it without duplicates in any order', async () => {
    const [first, second] = [await open(), await open()]
    server.isDown = true
    await first.type('a:one! b:two c:three d:four')
    await second.type('a:one b:two c:three!')
    const third = await open()
    expect(plain(third.note.content)).toBe('a:one! b:two c:three! d:four')
    await third.type('a:one!? b:two? c:three! d:four')
    await first.type('a:one! b:two c:three d:FOUR')
    server.isDown = false
    // This text contains what the first window has typed but may not have sent, such as 'one!' and
    // 'd:four'. When that window's queue follows, its 'one!' must not undo 'one!?', and its 'FOUR'
    // has to replace 'four' instead of adding a line.
    await third.type('a:one!? b:two?? c:three! d:four')
    await first.page.syncNow()
    expect(texts()).toEqual(['a:one!? b:two?? c:three! d:FOUR'])
  })

  it('does the same if the server responds but lacks that text, and may get the new text first', async () => {
    const [first, second] = [await open(), await open()]
    server.isDown = true
    await first.type('a:one! b:two c:three')
    await second.type('a:one b:two! c:three')
    server.isDown = false
    server.beforeRequest = ({ method, body }) => {
      // Only the third window writes 'two!!', so its text gets through first and the two texts
      // that it builds on arrive later. They must not bring back 'two' or 'two!'.
      if (method === 'PUT' && !body.content?.includes('two!!')) throw new TypeError('Failed to fetch')
      return undefined
    }
    const third = await open()
    expect(plain(third.note.content)).toBe('a:one! b:two! c:three')
    third.page.takeOverQueuedText('n1')
    server.change('n1', { content: rich('a:one b:two c:THREE') })
    await third.type('a:one! b:two!! c:three')
    server.beforeRequest = () => undefined
    await first.page.syncNow()
    await second.page.syncNow()
    expect(texts()).toEqual(['a:one! b:two!! c:THREE'])
  })

  it('keeps a new title that another window has not sent yet', async () => {
    const first = await open()
    server.isDown = true
    await first.page.type(first.note, rich('a:one! b:two c:three'), 'Named')
    const second = await open()
    await second.type('a:one! b:two! c:three')
    server.isDown = false
    await first.page.syncNow()
    await second.page.syncNow()
    // A single entry also shows that the second window's text, which already includes 'one!', has
    // not become a copy.
    expect([...server.notes.values()].map(({ title }) => title)).toEqual(['Named'])
  })

  it('removes no text of other windows if the note was also read for a menu', async () => {
    const [first, second] = [await open(), await open()]
    server.isDown = true
    await second.type('a:one b:two c:three!')
    // Reads the local copy, which may include the other window's 'three!', but the editor isn't
    // set to it. The 'c:three' typed next must therefore not count as a removal of the sign.
    await first.page.api.getNote('n1')
    await first.type('a:one! b:two c:three')
    server.isDown = false
    await first.page.syncNow()
    await second.page.syncNow()
    expect(texts()).toEqual(['a:one! b:two c:three!'])
  })
})
