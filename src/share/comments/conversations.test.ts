/*
 * Tests loading, drafting, sending and rescuing comments, with spies in place of the API. Where
 * the order of responses matters, a promise settled by hand holds one of them back. Drafts go to
 * `localStorage`, so a second `createConversations()` stands in for a page that was loaded again.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { api } from '@/api'
import type { Note } from '@/api/records'
import type { NoteComment } from '@/api/routes/sharing'
import { leaveClosedSpaces } from '@/offline'
import { closeAllPages, openPage, signIn } from '@/offline/testBench'
import { commentDrafts, createConversations, isCountKnown } from './conversations'
import { startComments } from './start'

const comment = (id: string, fields: Partial<NoteComment> = {}) =>
  ({ id, content: id, parentId: null, anchorData: null, isResolved: 0, ...fields }) as NoteComment

/** A promise that the test settles. */
function later<T>() {
  // The executor of a promise runs synchronously, so this is assigned before `later` returns, and
  // the `!` below holds.
  let settle: { resolve(result: T): void; reject(error: Error): void } | undefined
  const promise = new Promise<T>((resolve, reject) => {
    settle = { resolve, reject }
  })
  return { promise, ...settle! }
}

// Drafts and mocked responses of one test would otherwise turn up in the next.
beforeEach(() => {
  vi.restoreAllMocks()
  localStorage.clear()
})

it('assigns late responses to the note they were requested for', async () => {
  const slow = later<NoteComment[]>()
  vi.spyOn(api, 'getNoteComments').mockImplementation((id) =>
    id === 'a' ? slow.promise : Promise.resolve([comment('of b')]),
  )
  const conversations = createConversations()
  // Not awaited, because its response is released only after that of `b`.
  const loading = conversations.load('a')
  await conversations.load('b')
  slow.resolve([comment('of a')])
  await loading
  expect(conversations.get('a').comments.map(({ id }) => id)).toEqual(['of a'])
  expect(conversations.get('b').comments.map(({ id }) => id)).toEqual(['of b'])
})

it('reports a failure instead of an empty list when comments can’t be loaded again', async () => {
  const ask = vi.spyOn(api, 'getNoteComments').mockResolvedValue([])
  const conversations = createConversations()
  await conversations.load('a', false)
  expect(isCountKnown(conversations.get('a'))).toBe(true)
  ask.mockRejectedValue(new TypeError('offline'))
  await expect(conversations.open('a')).rejects.toThrow()
  // The empty list from the first load must not pass for a known count of zero after the second
  // one has failed.
  expect([conversations.get('a').state, isCountKnown(conversations.get('a'))]).toEqual(['failed', false])
})

it('sends a comment once, to its own note, and keeps the draft when that fails', async () => {
  const answer = later<NoteComment>()
  vi.spyOn(api, 'getNoteComments').mockResolvedValue([comment('new')])
  const add = vi
    .spyOn(api, 'addNoteComment')
    .mockReturnValueOnce(answer.promise)
    .mockRejectedValueOnce(new Error('away'))
  const conversations = createConversations()
  conversations.updateDraft('a', { text: ' For a ', replyTo: 'thread' })
  conversations.updateDraft('b', { text: 'For b' })
  const sending = conversations.send('a')
  // The first request is still pending, so this call returns null and sends nothing.
  expect(await conversations.send('a')).toBeNull()
  // Typing goes on right behind the sent text, which is still in the field.
  conversations.updateDraft('a', { text: ' For aAnd more' })
  answer.resolve(comment('new', { content: 'For a' }))
  await sending
  // One call, although `send('a')` ran twice. The blank before the text isn't sent.
  expect(add.mock.calls).toMatchObject([['a', { content: 'For a', parentId: 'thread' }]])
  // Only the sent `For a` is taken out of the field. What was typed behind it stays, as a reply to
  // the same thread.
  expect(conversations.get('a')).toMatchObject({ isSending: false, draft: { text: 'And more', replyTo: 'thread' } })

  await expect(conversations.send('b')).rejects.toThrow('away')
  expect(conversations.get('b')).toMatchObject({ comments: [], isSending: false, draft: { text: 'For b' } })
  // A new instance finds the text of the failed comment in storage.
  expect(createConversations().get('b').draft.text).toBe('For b')
})

it('keeps a new comment when an older list arrives after it', async () => {
  const old = later<NoteComment[]>()
  vi.spyOn(api, 'getNoteComments')
    .mockReturnValueOnce(old.promise)
    .mockResolvedValue([comment('old'), comment('new')])
  vi.spyOn(api, 'addNoteComment').mockResolvedValue(comment('new'))
  const conversations = createConversations()
  const loading = conversations.load('a')
  conversations.updateDraft('a', { text: 'new' })
  await conversations.send('a')
  // This list was requested before the comment was sent and doesn't contain it, so taking it as it
  // is would make the new comment vanish.
  old.resolve([comment('old')])
  await loading
  // Polls, since the complete list may arrive after `loading` has settled.
  await vi.waitFor(() => expect(conversations.get('a').comments.map(({ id }) => id)).toEqual(['old', 'new']))
})

it('repeats a comment with the same id after a lost response, and clears the field once the list contains it', async () => {
  const list = vi.spyOn(api, 'getNoteComments').mockResolvedValue([])
  const add = vi.spyOn(api, 'addNoteComment').mockRejectedValue(new Error('away'))
  const conversations = createConversations()
  conversations.updateDraft('a', { text: 'Once' })
  for (let time = 0; time < 2; time += 1) await conversations.send('a').catch(() => {})
  const [first, second] = add.mock.calls.map(([, { id }]) => id)
  // The id stays with the draft across attempts, which is how a repeated request can be told from
  // a second comment.
  expect([typeof first, second]).toEqual(['string', first])
  // The first attempt did arrive, as the list now shows. `Once` is therefore taken out of `Once
  // and again`, and `and again` remains to be sent.
  list.mockResolvedValue([comment(first!, { content: 'Once' })])
  conversations.updateDraft('a', { text: 'Once and again' })
  await conversations.load('a')
  expect(conversations.get('a').draft.text).toBe('and again')
})

it('recognizes a comment by its id after a crash that lost its last characters', async () => {
  const add = vi.spyOn(api, 'addNoteComment').mockRejectedValueOnce(new Error('away'))
  const list = vi.spyOn(api, 'getNoteComments').mockResolvedValue([])
  const conversations = createConversations()
  conversations.updateDraft('a', { text: 'Once' })
  // Storage as it was before the last characters were typed. Putting it back later imitates a
  // crash in which ` upon` wasn't saved.
  const kept = { ...localStorage }
  conversations.updateDraft('a', { text: 'Once upon' })
  await conversations.send('a').catch(() => {})
  const id = add.mock.calls[0]?.[1].id ?? ''
  Object.assign(localStorage, kept)

  // The list contains the comment.
  const next = createConversations()
  expect(next.get('a').draft).toMatchObject({ id, text: 'Once' })
  list.mockResolvedValue([comment(id, { content: 'Once upon' })])
  await next.load('a')
  // The draft says `Once` and the stored comment `Once upon`. The texts differ, but the id shows
  // that the draft was sent, so it is emptied.
  expect(next.get('a').draft).toMatchObject({ id: '', text: '' })

  // The server has stored this id with a shorter text.
  const last = createConversations()
  last.updateDraft('a', { text: 'Once upon a time' })
  // Call 1 was the rejected one above. Call 2 answers with a shorter text than was sent, so the
  // missing `a time` has to follow as a comment of its own in call 3.
  add.mockImplementation(async (_, { id = '', content }) =>
    comment(id, { content: add.mock.calls.length === 2 ? 'Once upon' : content }),
  )
  await last.send('a')
  expect(add.mock.calls.slice(1).map(([, { content }]) => content)).toEqual(['Once upon a time', 'a time'])
})

// `First` has been stored, but its response was lost. It is cut from the new text only where it
// ends at a word boundary: `First of all` leaves `of all`, while `Firsthand` is a different word
// and is sent whole.
it.each([
  ['Second', 'Second'],
  ['Firsthand', 'Firsthand'],
  ['First of all', 'of all'],
  ['F', 'F'],
])('keeps the text when %j is typed before the response arrives', async (typed, message) => {
  const conversations = createConversations()
  const stored: NoteComment[] = []
  const add = vi.spyOn(api, 'addNoteComment').mockImplementation(async (_, { id = '', content }) => {
    const known = stored.find((one) => one.id === id)
    // Stores the comment before the first call fails, as when only the response gets lost. A known
    // id adds nothing and returns the comment stored earlier.
    if (!known) stored.push(comment(id, { content }))
    if (add.mock.calls.length === 1) throw new TypeError('Failed to fetch')
    return known ?? comment(id, { content })
  })
  const remove = vi.spyOn(api, 'deleteNoteComment')
  vi.spyOn(api, 'getNoteComments').mockImplementation(async () => [...stored])
  conversations.updateDraft('a', { text: 'First' })
  await conversations.send('a').catch(() => {})
  conversations.updateDraft('a', { text: typed })
  await conversations.load('a')
  await conversations.send('a')
  expect(stored.map(({ content }) => content)).toEqual(['First', message])
  // The comment that arrived stays; the new text is added beside it, not put in its place.
  expect(remove).not.toHaveBeenCalled()
  expect(conversations.get('a').draft.text).toBe('')
})

it('turns an unsent comment into a personal note once its author loses access', async () => {
  const closed = Object.assign(new Error('Gone'), { status: 404 })
  // A note without `permission` is the user's own and stays open, while `read` doesn't allow
  // comments. A 404 means that access is gone, but a failed fetch proves nothing, so the draft for
  // `silent` must stay.
  vi.spyOn(api, 'getNoteSlim').mockImplementation(async (id) => {
    if (id === 'open') return {} as Note
    if (id === 'read only') return { permission: 'read' } as Note
    throw id === 'closed' ? closed : new TypeError('Failed to fetch')
  })
  const make = vi.spyOn(api, 'createNoteConfirmed').mockResolvedValue({} as Note)
  const conversations = createConversations()
  const ids = ['open', 'closed', 'silent', 'read only']
  for (const id of ids) conversations.updateDraft(id, { text: `For ${id}`, noteTitle: 'Beds' })
  const { id } = conversations.get('closed').draft
  // Types on while the note is being created. `For closed` is in that note already, so `doors` is
  // left as a draft.
  make.mockImplementationOnce(async () => {
    conversations.updateDraft('closed', { text: 'For closed doors' })
    return {} as Note
  })
  startComments()
  await leaveClosedSpaces()
  // The second round picks up `doors`, and must not create the other notes again.
  await leaveClosedSpaces()
  expect(make.mock.calls).toMatchObject([
    [{ id, title: 'Comment on “Beds”', content: 'For closed', workspaceId: null }],
    [{ content: 'For read only' }],
    [{ content: 'doors' }],
  ])
  expect(conversations.get('closed').draft.text).toBe('')
  // The drafts that remain are those whose notes are open or couldn't be checked.
  expect(commentDrafts.list().map((draft) => draft.id)).toEqual(['open', 'silent'])
})

it('takes over an orphaned draft when the comment panel opens, not when only the note does', async () => {
  signIn('u1')
  const page = await openPage()
  // Saved by a page that then leaves, so the draft has no open page it belongs to.
  page.openUnsentStore('comments').save('a', { text: 'Half a comment', anchor: null, replyTo: null })
  page.leave()
  await openPage()
  const { createConversations } = await import('./conversations')
  const conversations = createConversations()
  const look = (isSeen: boolean) => conversations.load('a', isSeen).catch(() => {}) // there is no server
  // A load for the note alone must not claim the draft, as the user wouldn't see it there.
  await look(false)
  expect(conversations.get('a').draft.text).toBe('')
  await look(true)
  expect(conversations.get('a').draft.text).toBe('Half a comment')
  await closeAllPages()
})
