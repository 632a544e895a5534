/*
 * Runs an editor pane against a simulated server and checks that typed text and titles survive
 * failed requests, edits by others, format changes and closed windows. Text goes from the editor
 * to a draft or the offline queue on this device, and from there to the server's notes. The server
 * and the browser storage outlive a page within one test, so opening a second page acts as a
 * reload or as another window. Code that belongs to a page is imported after that page is opened,
 * and mocks of it are registered before. Tests first break or hold the server, then type, and wait
 * for the pane to settle before they compare the results.
 */
import { act, cleanup } from '@testing-library/react'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { Note } from '@/api/records'
import type { RichTextNode } from '@/content/formats'
import { closeAllPages, openPage, signIn, TestServer } from '@/offline/testBench'

let server: TestServer

beforeEach(() => {
  server = new TestServer()
  signIn('u1')
  // Many tests provoke failed requests on purpose, so warnings and errors are silenced. When a
  // test fails unexpectedly, remove these two mocks first, because they also hide useful messages.
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  vi.spyOn(console, 'error').mockImplementation(() => {})
})
afterEach(() => {
  // Real timers come back first, so that the cleanup after them does not run on a fake clock.
  // restoreAllMocks does not undo vi.doMock, which is why tests that replace a module call
  // vi.doUnmock themselves.
  vi.useRealTimers()
  cleanup()
  closeAllPages()
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

const rich = (id: string, content: string) => server.add({ id, content, contentFormat: 'tiptap-json' })

/** Opens a page with a note in its pane. */
async function openNote(id = 'n1', content = 'old') {
  // A note that the test has already put on the server is reused, and content is ignored then.
  // This lets a second openNote act as a later visit to the same note instead of resetting it.
  const note = server.notes.get(id) ?? rich(id, content)
  const page = await openPage()
  const { openPane } = await import('./testPane')
  const { realtimeClient } = await import('@/api/realtime')
  const pane = await openPane(await page.api.getNote(note.id))
  // The note is read from the server when the event is sent, so call this after server.change. The
  // given fields change only the announcement: with { isLocked: 1 } the pane hears of a lock while
  // the server's own note stays unlocked.
  const notify = (fields: Partial<Note> = {}) =>
    realtimeClient.emit('note:list-updated', { note: { ...server.notes.get(id)!, ...fields } })
  return { page, pane, tell: notify }
}

function makeGate() {
  // The Promise constructor runs its callback at once, so the empty function has been replaced by
  // the real resolver before makeGate returns. The promise resolves to undefined, the same value
  // with which the request handlers here let a request pass.
  let open = () => {}
  const opened = new Promise<undefined>((resolve) => {
    open = () => resolve(undefined)
  })
  return { open, opened }
}

/** Blocks the next write until it is released. */
function holdNextWrite(): () => void {
  const { open, opened } = makeGate()
  // Reads pass and do not use up the hold. This replaces the server's current request handler, so
  // a test that needs both has to set its own one later.
  server.beforeRequest = async ({ method }) => {
    if (method === 'GET') return undefined
    // The handler removes itself before it waits. A second write therefore passes while the first
    // is still held, and just one write is delayed for each call of holdNextWrite.
    server.beforeRequest = () => undefined
    return opened
  }
  return open
}

describe('writing', () => {
  it('saves what was typed and says so', async () => {
    const { pane, page } = await openNote()
    expect(await pane.type('new')).toBe(true)
    expect(server.notes.get('n1')).toMatchObject({ content: 'new', version: 2 })
    expect(pane.state).toMatchObject({ syncStatus: 'saved', activeNote: { content: 'new', version: 2 } })
    expect(page.loadDraft('n1')).toBeNull()
  })

  it.each([
    ['closes a note that the user lost access to', '', undefined],
    ['keeps such a note open while the user is typing', 'old, and a sentence that', 'n1'],
  ])('%s', async (_, text, shown) => {
    const { pane } = await openNote()
    const { realtimeClient } = await import('@/api/realtime')
    // The note is removed from the server directly, so the pane still shows it and can learn of
    // the loss only by asking for it again.
    server.notes.delete('n1')
    if (text) pane.editor.type(text)
    // While the write is held, the typed text gets no answer of its own. What happens to the pane
    // is then decided by the check alone.
    const letGo = holdNextWrite()
    const before = server.requests.length
    realtimeClient.emit('notes:imported', { reason: 'rights-changed' })
    // Requests made while the note was being opened are cut off by the slice, so the count shows
    // only checks caused by the event.
    const checks = () => server.requests.slice(before).filter((request) => request === 'GET /notes/n1')
    await vi.waitFor(() => expect(checks()).toHaveLength(1), { timeout: 10_000 })
    // A timeout lets pending promise callbacks run first, and act applies the state changes they
    // cause. Without this step the assertion could read the state before the answer to the check
    // has been handled, and the second case would pass too early.
    await act(() => new Promise((resolve) => setTimeout(resolve)))
    expect(pane.state.activeNote?.id).toBe(shown)
    letGo()
  })

  it('stores a draft of the latest text while an earlier save is pending', async () => {
    const { pane, page } = await openNote()
    const letGo = holdNextWrite()
    const first = pane.type('one')
    // The first save has to be on its way and held before the next text is typed. Otherwise both
    // texts could go out in one save and the case would not arise.
    await pane.settled()
    pane.editor.type('one two')
    pane.editor.flushSave()
    // There is no await between flushSave and this line, so the draft must be written before
    // flushSave returns. It has to contain 'one two', although the pending request still carries
    // 'one'.
    expect(page.loadDraft('n1')?.content).toBe('one two')
    letGo()
    await first
    await pane.settled()
  })

  it('keeps text that was submitted while the server added to the note', async () => {
    const { pane, page } = await openNote()
    const rooms = await import('@/shell/openNotes')
    await rooms.openNotes.flushEdits('n1')
    // The time is taken before typing starts. mergeAddition thus gets a server note that was asked
    // for earlier than the text 'old and new' was written, and must not put it in the place of
    // that text.
    const askedAt = Date.now()
    const marked = { ...server.notes.get('n1')!, content: 'old ^m', version: 2 }
    server.notes.set('n1', marked)
    server.isDown = true
    await pane.type('old and new')
    await act(async () => rooms.openNotes.mergeAddition(marked, askedAt))
    expect(pane.editor.content).toBe('old and new')
    expect(page.loadDraft('n1')?.content).toBe('old and new')
    // The queued write still names version 1, although the server is at 2. The text was typed
    // without the added '^m', so naming version 2 would present it as a text that already takes
    // the addition into account.
    expect(page.loadOfflineQueue()).toMatchObject([{ body: { content: 'old and new', version: 1 } }])
  })

  it('keeps text typed while a response is delayed', async () => {
    const { pane, page } = await openNote()
    const letGo = holdNextWrite()
    const first = pane.type('one')
    await pane.settled()
    expect(page.loadDraft('n1')).toMatchObject({ content: 'one' })
    // Both fields change while the save of 'one' is held. Its late response must neither reset
    // them to the values that were sent nor mark them as saved.
    pane.editor.typeTitle('Other title')
    pane.editor.type('one two')
    letGo()
    await first
    expect(pane.editor).toMatchObject({ content: 'one two', title: 'Other title' })
    await pane.type('one two')
    // Version 3 comes from two writes: the note starts at 1, 'one' makes it 2, and the later text
    // goes out together with the new title as 3.
    expect(server.notes.get('n1')).toMatchObject({ content: 'one two', title: 'Other title', version: 3 })
  })

  it('keeps additions of other users to the title while the user is typing in it', async () => {
    const { pane } = await openNote()
    server.change('n1', { title: 'Title theirs' })
    const letGo = holdNextWrite()
    pane.editor.typeTitle('Title mine')
    const first = pane.type('one')
    await pane.settled()
    pane.editor.typeTitle('Title mine too')
    letGo()
    await first
    await pane.type('one two')
    // The words are sorted because the order of the additions does not matter here. From 'Title',
    // one side adds 'theirs' and the other adds 'mine' and then 'too'; each word must appear
    // exactly once. Capitals sort before small letters, so 'Title' comes first.
    expect(server.notes.get('n1')?.title.split(' ').sort()).toEqual(['Title', 'mine', 'theirs', 'too'])
  })

  it('shows text that is still being saved when the user returns to the note', async () => {
    const { pane, page } = await openNote()
    // This copy is read before anything is typed, so it contains 'old'. Opening it later hands the
    // pane an outdated note, and the pane has to prefer the text whose save is still pending.
    const before = await page.api.getNote('n1')
    const letGo = holdNextWrite()
    pane.editor.type('last words')
    await pane.open(rich('n2', 'other'))
    expect(pane.editor.content).toBe('other')
    await pane.open(before)
    expect(pane.editor.content).toBe('last words')
    letGo()
    await pane.settled()
    expect(server.notes.get('n1')).toMatchObject({ content: 'last words' })
    // Version 1 shows that the second note was never written to, so the text held back for the
    // first note did not end up in the note that was open meanwhile.
    expect(server.notes.get('n2')).toMatchObject({ content: 'other', version: 1 })
    expect(pane.state).toMatchObject({ syncStatus: 'saved', activeNote: { id: 'n1', version: 2 } })
  })

  it('stores a draft of an unfinished title, and deletes it when the change is undone', async () => {
    const { pane, page } = await openNote()
    pane.editor.typeTitle('Plan for')
    pane.controller.onTitleTyping()
    expect(page.loadDraft('n1')).toMatchObject({ title: 'Plan for', content: 'old' })
    // An unfinished title is kept on this device only. No PUT may go out for it, or others would
    // see half a title.
    expect(server.requests.filter((request) => request.startsWith('PUT'))).toEqual([])
    // 'Title' is the title the note started with, so nothing differs from the note any more. A
    // draft left behind would later look like unsent work.
    pane.editor.typeTitle('Title')
    pane.controller.onTitleTyping()
    expect(page.loadDraft('n1')).toBeNull()
  })

  it.each([
    ['server stopped', () => Object.assign(server, { isDown: true }), 'queued'],
    ['server refuses', () => (server.beforeRequest = () => ({ status: 403, body: { error: 'no' } })), 'error'],
    [
      'notes are disabled',
      () => (server.beforeRequest = () => ({ status: 403, body: { error: 'no', code: 'FEATURE_DISABLED' } })),
      'queued',
    ],
  ] as const)('%s: keeps the text on this device', async (_case, breakServer, syncStatus) => {
    const { pane, page } = await openNote()
    // The server is broken only after the note is open, because two of the three cases answer
    // reads with 403 as well.
    breakServer()
    expect(await pane.type('kept')).toBe(false)
    // A plain 403 is a refusal and is shown as an error. The same status with the code
    // FEATURE_DISABLED counts as waiting, like a stopped server, because the text can be sent
    // later.
    expect(pane.state.syncStatus).toBe(syncStatus)
    // type returned false because the server lacks the text, but the text is in the offline queue.
    // hasUnstoredText concerns text that is stored nowhere, so both results are right together.
    expect(pane.controller.hasUnstoredText).toBe(false)
    expect(page.loadOfflineQueue()).toMatchObject([{ noteId: 'n1', body: { content: 'kept' } }])
  })

  it('reports why a proxy rejects a long text, and sends it once the proxy accepts it', async () => {
    const { pane, page } = await openNote()
    const [{ toast }, { t }] = await Promise.all([import('@/shell/feedback'), import('@/i18n')])
    const told = vi.spyOn(toast, 'error')
    // The response has an empty body, so the status 413 alone must lead to the message about the
    // proxy. Reads pass, which leaves the write as the only request that meets the limit.
    server.beforeRequest = ({ method }) => (method === 'GET' ? undefined : { status: 413, body: {} })
    await pane.type('a long text')
    expect(told).toHaveBeenCalledWith(t('api.proxyLimit'))
    server.beforeRequest = () => undefined
    await page.syncNow()
    expect(server.notes.get('n1')?.content).toBe('a long text')
  })

  it('reports no failure while notes are disabled, and saves the text once they are enabled', async () => {
    const { pane, page } = await openNote()
    server.beforeRequest = () => ({ status: 403, body: { error: 'no', code: 'FEATURE_DISABLED' } })
    await pane.type('kept')
    const isWaiting = () => page.loadOfflineQueue().map(page.isFeatureDisabledItem)
    expect(isWaiting()).toEqual([true])
    const seen: boolean[] = []
    // Each change of the queue is recorded, not just the final state. An entry that lost its
    // waiting mark for a moment while 'kept' was replaced by 'kept on' would add false to the
    // list.
    page.subscribeOfflineQueue(() => seen.push(...isWaiting()))
    await pane.type('kept on')
    // An empty set would not equal this one, so the line also proves that the listener was called
    // while an entry was queued.
    expect(new Set(seen)).toEqual(new Set([true]))
    expect(await page.syncNow()).toMatchObject({ ok: false, pending: 1 })
    expect([isWaiting(), page.getSyncSummary().lastError]).toEqual([[true], null])
    server.beforeRequest = () => undefined
    await page.sendWaitingNotes()
    expect(server.texts()).toEqual(['kept on'])
    expect(page.countQueuedWrites()).toBe(0)
  })

  it('does not adopt the version of a saved title while the shared text is disconnected', async () => {
    const { pane, page } = await openNote()
    const { allSessions } = await import('./state')
    const state = { isDirty: true, isSending: false, isStored: true, isSynced: false }
    // The stub claims to have unsent edits and no connection, and its methods do nothing. Whatever
    // changes in the note's state afterwards therefore comes from saving the title.
    allSessions()[0]!.collaboration = {
      ...state,
      copyTextToNote() {},
      applyVersion() {},
      prepareForServerText() {},
      async sendUnsentText() {},
    }
    page.setEditedInDocument('n1', true)
    server.change('n1', { content: 'theirs' })
    pane.editor.typeTitle('Renamed')
    pane.editor.flushSave()
    await vi.waitFor(() => expect(server.notes.get('n1')).toMatchObject({ title: 'Renamed', content: 'theirs' }))
    await pane.settled()
    // The server's version has risen twice, through the foreign text and through the title. The
    // pane still lacks 'theirs', so it must stay at version 1; with the newer number, its next
    // save would seem to be based on text it has never shown.
    expect(pane.state.activeNote).toMatchObject({ title: 'Renamed', version: 1 })
  })

  it('notices when the offline queue has delivered its text', async () => {
    const { pane, page } = await openNote()
    server.isDown = true
    await pane.type('kept')
    server.isDown = false
    await page.syncNow()
    await pane.settled()
    expect(pane.state).toMatchObject({ syncStatus: 'saved', activeNote: { content: 'kept', version: 2 } })
    // The follow-up checks that the pane really continues from version 2. If it still counted from
    // version 1, its own delivered text could look like a foreign change, and a second text could
    // appear on the server.
    await pane.type('kept and more')
    expect(server.texts()).toEqual(['kept and more'])
  })

  it('confirms drafts of earlier visits, too, when it notices that the server has their continued text', async () => {
    const earlier = await openNote()
    server.isDown = true
    await earlier.pane.type('old wor')
    // The pane is unmounted before its page leaves, so 'old wor' remains only in what that page
    // stored on the device.
    cleanup()
    earlier.page.leave()

    const page = await openPage()
    const { openPane } = await import('./testPane')
    const { realtimeClient } = await import('@/api/realtime')
    const pane = await openPane(server.notes.get('n1')!)
    await pane.type('old words')
    // The server gets it, but its response is lost.
    server.change('n1', { content: 'old words' })
    server.isDown = false
    await act(async () => realtimeClient.emit('note:list-updated', { note: server.notes.get('n1')! }))
    await pane.settled()
    cleanup()
    page.leave()
    // A third page is opened to read the storage afresh. Both the draft with 'old wor' and the one
    // with 'old words' must be gone, since the server's text continues the first and equals the
    // second.
    expect((await openPage()).loadDraft('n1')).toBeNull()
  })

  it('queues text again that another window has overwritten in the queue', async () => {
    const { pane, page } = await openNote()
    server.isDown = true
    await pane.type('kept')
    // The queue is emptied while the server is still down, as if another window had written its
    // own state over it. Nothing is typed afterwards, so the pane has to notice the loss by
    // itself, for which waitFor allows four seconds.
    page.clearOfflineQueue()
    await vi.waitFor(() => expect(page.loadOfflineQueue()).toMatchObject([{ body: { content: 'kept' } }]), 4000)
  })

  it('warns about text that is stored nowhere, asks before closing, and saves it when the server is back', async () => {
    const { pane } = await openNote()
    server.isDown = true
    // Replacing the method on the prototype makes every write to localStorage and sessionStorage
    // fail. With the server down as well, the editor is the only place that holds the text.
    const full = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
      throw new DOMException('full', 'QuotaExceededError')
    })
    expect(await pane.type('precious')).toBe(false)
    expect(pane.controller.hasUnstoredText).toBe(true)
    // The event must be cancelable, or preventDefault would have no effect and defaultPrevented
    // would stay false. A prevented beforeunload is what makes a browser ask before it closes the
    // page.
    const leaving = new Event('beforeunload', { cancelable: true })
    window.dispatchEvent(leaving)
    expect(leaving.defaultPrevented).toBe(true)

    server.isDown = false
    // Storage is still full at this point. The text therefore has to go straight from the editor
    // to the server and cannot take the way through the queue.
    window.dispatchEvent(new Event('online'))
    await pane.settled()
    expect(server.texts()).toEqual(['precious'])
    expect(pane.controller.hasUnstoredText).toBe(false)
    full.mockRestore()
    const again = new Event('beforeunload', { cancelable: true })
    window.dispatchEvent(again)
    expect(again.defaultPrevented).toBe(false)
  })
})

describe('changes made elsewhere', () => {
  it('appear in an idle editor', async () => {
    const { pane, tell: notify } = await openNote()
    server.change('n1', { content: 'from afar', title: 'Far' })
    notify()
    await pane.settled()
    expect(pane.editor).toMatchObject({ content: 'from afar', title: 'Far' })
  })

  it('are requested until they arrive, and the note does not count as synced meanwhile', async () => {
    const { pane, tell: notify } = await openNote()
    // Only the two timeout functions are faked. The async way of advancing them lets promises
    // settle between timers, so a failed request can schedule its next attempt within the same
    // step.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    const pass = (time: number) => act(() => vi.advanceTimersByTimeAsync(time))
    server.change('n1', { content: 'from afar' })
    server.isDown = true
    notify()
    await pass(2000)
    // Two seconds after the announcement the missing text is not reported yet. Ten seconds later
    // the status must change to 'offline', so that the note does not look up to date.
    expect(pane.state.syncStatus).toBe('idle')
    await pass(10_000)
    expect(pane.state.syncStatus).toBe('offline')
    server.requests.length = 0
    await pass(600_000)
    // The request list was emptied before these 600 seconds. Fewer than 25 requests means at most
    // 24, or one in 25 seconds on average, so the attempts have to become rare while the server is
    // down.
    expect(server.requests.length).toBeLessThan(25)
    server.isDown = false
    await pass(60_000)
    expect(pane.editor.content).toBe('from afar')
    expect(pane.state.syncStatus).toBe('idle')
  })

  it('never replace what is being typed; both texts are kept', async () => {
    const { pane, tell: notify, page } = await openNote()
    server.change('n1', { content: 'from afar' })
    pane.editor.type('typed here')
    notify()
    await pane.settled()
    // The announcement reached the pane while it held unsaved text, so the foreign text must not
    // be shown yet.
    expect(pane.editor.content).toBe('typed here')
    await pane.type('typed here, too')
    expect(pane.editor.content).toBe('typed here, too')
    // No failure is reported: both texts are merged automatically.
    expect(pane.state.syncStatus).toBe('queued')

    await page.syncNow()
    await pane.settled()
    // These texts have no blocks by which they could be matched, so both are kept whole: the note
    // keeps 'from afar', and the typed text goes into a second note. After that the pane may show
    // the server's text.
    expect(server.texts()).toEqual(['from afar', 'typed here, too'])
    expect(pane.editor.content).toBe('from afar')
  })

  it('to the same text keep the title that the user has given the note meanwhile', async () => {
    const { pane, page } = await openNote()
    server.change('n1', { content: 'from afar' })
    pane.editor.typeTitle('Title mine')
    await pane.type('typed here')
    // 'Title mine' was saved along with the text, and ', half' is typed after that. The sync
    // replaces the text in the editor, but must leave this unfinished title alone and must not
    // send it either.
    pane.editor.typeTitle('Title mine, half')
    await page.syncNow()
    await pane.settled()
    expect(pane.editor).toMatchObject({ content: 'from afar', title: 'Title mine, half' })
    expect(server.texts()).toEqual(['from afar', 'typed here'])
    expect(server.notes.get('n1')?.title).toBe('Title mine')
  })

  it('to the title keep an added word that is also the beginning of a word being typed here', async () => {
    const { pane, tell: notify } = await openNote()
    server.change('n1', { title: 'Title Ann' })
    // At this moment both titles read 'Title Ann', although here it is only a stage on the way to
    // 'Title Anna'. If the pane took them for the same change, the longer word would later replace
    // the other user's 'Ann'; the expected result keeps both words.
    pane.editor.typeTitle('Title Ann')
    notify()
    await pane.settled()
    pane.editor.typeTitle('Title Anna')
    pane.editor.flushSave()
    await pane.settled()
    expect(server.notes.get('n1')?.title).toBe('Title Ann Anna')
    expect(pane.editor.title).toBe('Title Ann Anna')
  })

  it('that conflict in one line keep all other text, also text typed while the copy is created', async () => {
    const write = (...lines: string[]) => {
      // Each line gets a fixed block id from its position, line0 to line2, so the two versions can
      // be compared line by line. The only line changed on both sides is line1.
      const content = lines.map((text, at) => {
        return { type: 'paragraph', attrs: { blockId: `line${at}` }, content: [{ type: 'text', text }] }
      })
      return JSON.stringify({ type: 'doc', content })
    }
    const read = (text = '') => JSON.parse(text).content.map((line: RichTextNode) => line.content?.[0]?.text)
    const { pane, page } = await openNote('n1', write('one', 'two', 'three'))
    server.change('n1', { content: write('one', 'theirs', 'three') })
    await pane.type(write('one', 'mine', 'three'))
    await pane.type(write('one more', 'mine', 'three'))
    server.beforeRequest = ({ method }) => {
      // The POST creates the copy, so this typing falls exactly between the decision to make a
      // copy and its completion. Lines 'one less' and 'three, too' conflict with nothing and must
      // reach both the note and the copy.
      if (method === 'POST') pane.editor.type(write('one less', 'mine', 'three, too'))
      return undefined
    }
    // Text typed during the first round can go out only afterwards, so a second round is needed
    // before the results are compared.
    for (let round = 0; round < 2; round += 1) {
      await act(() => page.syncNow())
      await pane.settled()
    }
    expect(read(server.notes.get('n1')?.content)).toEqual(['one less', 'theirs', 'three, too'])
    expect(pane.editor.content).toBe(server.notes.get('n1')?.content)
    expect([...server.notes.values()].map(({ content }) => read(content))).toContainEqual([
      'one less',
      'mine',
      'three, too',
    ])
    // Two notes mean one original and one copy. The later typing has to update the copy that
    // exists instead of creating another.
    expect(server.notes.size).toBe(2)
  })

  it.each(['isLocked', 'isTrashed'])('keep text typed just before: %s', async (flag) => {
    const { pane, tell: notify } = await openNote()
    pane.editor.type('just before')
    // Only the announcement carries the flag, so the server still accepts the write. The pane has
    // to send 'just before' and become read-only as well, not drop the text because editing has
    // ended.
    notify({ [flag]: 1 })
    await pane.settled()
    expect(pane.controller).toMatchObject({ isReadOnly: true, isEditable: false })
    expect(server.notes.get('n1')).toMatchObject({ content: 'just before' })
  })

  it.each([
    ['locked', { isLocked: 1 as const }],
    ['read-only', { permission: 'read' as const }],
  ])('keep the title if the note is %s before the local text and title arrive', async (_, changes) => {
    const { pane, page } = await openNote()
    server.isDown = true
    pane.editor.typeTitle('Mine')
    await pane.type('words')
    // The note is written into the map directly, which leaves its version unchanged. The local
    // changes are then kept out by the lock or the permission and not by a version conflict.
    server.notes.set('n1', { ...(server.notes.get('n1') as Note), ...changes })
    server.beforeRequest = ({ method, path }) => {
      // Only the read-only case carries a permission, so only there does the server refuse to
      // update the original. Creating a new note remains possible.
      const isRefused = 'permission' in changes && method === 'PUT' && path === '/notes/n1'
      return isRefused ? { status: 403, body: { code: 'FORBIDDEN' } } : undefined
    }
    server.isDown = false
    for (let round = 0; round < 2; round += 1) {
      await act(() => page.syncNow())
      await pane.settled()
    }
    // Anything from ' (' onwards is cut off, so the test does not depend on what is appended to a
    // copy's title. What counts is that 'Mine' and 'words' stay together in the same note.
    const names = [...server.notes.values()].map(({ title, content }) => [title.replace(/ \(.*/, ''), content])
    expect(names).toEqual([
      ['Title', 'old'],
      ['Mine', 'words'],
    ])
    expect(page.countQueuedWrites()).toBe(0)
  })

  it('revoke write access only after pending text is saved', async () => {
    const { pane } = await openNote()
    const letGo = holdNextWrite()
    const typed = pane.type('words')
    await pane.settled()
    server.notes.set('n1', { ...(server.notes.get('n1') as Note), permission: 'read' })
    const ask = () => {
      window.dispatchEvent(new Event('online'))
      return pane.settled()
    }
    await ask()
    // The pane has asked again by now and the server answers with read access, but the write is
    // still held. Ending the editing here could strand 'words'; the same question after the save
    // ends it.
    expect(pane.controller.isEditable).toBe(true)
    letGo()
    await typed
    await ask()
    expect([pane.controller.isEditable, pane.editor.content, ...server.texts()]).toEqual([false, 'words', 'words'])
  })

  it('to flags do not change the text', async () => {
    const { pane, tell: notify } = await openNote()
    pane.editor.type('typing')
    // The announcement repeats the server's text 'old' along with the flag. The pane must take
    // over the flag and still ignore that text, because 'typing' has not been saved.
    notify({ isPinned: 1 })
    await pane.settled()
    expect(pane.state.activeNote?.isPinned).toBe(1)
    expect(pane.editor.content).toBe('typing')
  })
})

describe('closing the page', () => {
  it.each([
    ['text', (pane: { editor: { type(text: string): void } }) => pane.editor.type('last'), { content: 'last' }],
    ['a title alone', (pane: { editor: { typeTitle(t: string): void } }) => pane.editor.typeTitle('T'), { title: 'T' }],
  ])('sends %s at the next start, without opening the note', async (_case, write, expected) => {
    const { pane } = await openNote()
    server.isDown = true
    write(pane)
    // A closing page cannot wait for promises, so whatever the next page needs must be in storage
    // when this event has been handled. The next page then sends it without any pane being open.
    window.dispatchEvent(new Event('pagehide'))
    const next = await openPage()
    server.isDown = false
    await next.syncNow()
    expect(server.notes.get('n1')).toMatchObject(expected)
  })
})

describe('a draft of a closed page', () => {
  const draft = { noteId: 'n1', editorMode: 'tiptap' as const, title: 'Title', contentText: '', savedAt: Date.now() }

  async function openWithDraft(content: string, discards: boolean, newTitle?: string) {
    const before = await openPage()
    // In the title case the note has to exist on the server and be read before the draft is saved.
    // In the other cases openNote creates it later.
    if (newTitle) await before.api.getNote(rich('n1', 'old').id)
    // Without a new title this is undefined, and spreading undefined adds nothing, so the draft
    // keeps the title 'Title'. With one, isTitleAlone marks the draft's text as not being an edit.
    const title = newTitle && { title: newTitle, isTitleAlone: true as const }
    before.saveDraft({ ...draft, content, baseVersion: 1, ...title })
    if (newTitle) server.change('n1', { title: newTitle })
    const slot = Object.keys(localStorage).find((key) => key.startsWith('sorna-draft-n1')) ?? ''
    // The page that wrote the draft is still open in this test. Putting an unknown page id into
    // the stored value makes the draft look like one left by a closed window; the storage key
    // stays the same.
    localStorage.setItem(slot, (localStorage.getItem(slot) ?? '').replace(before.pageId, 'a-closed-page'))
    // The mock applies to imports that follow, so it must be registered before openNote.
    // Everything else in the module is kept from the original, and only the user's answer is
    // fixed.
    vi.doMock('@/shell/feedback', async (original) => ({
      ...(await original<object>()),
      showConfirmDialog: vi.fn(async () => discards),
    }))
    const opened = await openNote()
    await opened.pane.settled()
    // The mocked function is fetched while the mock is still registered. Its number of calls is
    // the number of questions the user was asked.
    const { showConfirmDialog } = await import('@/shell/feedback')
    vi.doUnmock('@/shell/feedback')
    return { ...opened, asked: vi.mocked(showConfirmDialog).mock.calls.length }
  }

  it.each([
    ['restored', 'lost words', false, 1, 'lost words'],
    ['discarded', 'lost words', true, 1, 'old'],
    ['the same as the note', 'old', true, 0, 'old'],
  ])('%s', async (_case, content, discards, questions, shown) => {
    const { pane, page, asked } = await openWithDraft(content, discards)
    expect(asked).toBe(questions)
    expect(pane.editor.content).toBe(shown)
    expect(pane.controller.isEditable).toBe(true)
    expect(server.texts()).toEqual([shown])
    expect(page.loadDraft('n1')).toBeNull()
  })

  it('with a title that the server has by now is not asked about', async () => {
    // The draft's text differs from the note, which would normally lead to a question. As the
    // draft is for the title alone and the server already has 'Plan', nothing is left to restore.
    expect((await openWithDraft('old, written differently', false, 'Plan')).asked).toBe(0)
  })

  it('is merged before the text is shown, and is sent to the server at once', async () => {
    rich('n1', inBlocks('a:one b:two'))
    const [before, page] = [await openPage(), await openPage()]
    await before.api.getNote('n1')
    before.saveDraft({ ...draft, content: inBlocks('a:mine b:two'), baseVersion: 1 })
    // Otherwise the queue might send the text before the pane does.
    const isOnline = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false)
    before.leave()
    // Other pages notice a closed one with some delay. The draft counts as abandoned only when its
    // page is no longer open, so the pane must not be opened earlier.
    await vi.waitFor(() => expect(page.isOtherPageOpen(before.pageId)).toBe(false))
    isOnline.mockRestore()
    const { openPane } = await import('./testPane')
    const note = await page.api.getNote('n1')
    const { open, opened } = makeGate()
    // Reads are blocked only after the note itself has been fetched; otherwise getNote above would
    // wait for a gate that nobody has opened yet.
    server.beforeRequest = ({ method }) => (method === 'GET' ? opened : undefined)
    const pane = await openPane(note)
    // The text is hidden until the merge has finished.
    expect(pane.controller).toMatchObject({ isHeldBack: true, isEditable: false })
    open()
    await vi.waitFor(() => expect(wordsOf(pane.editor.content)).toBe('mine two'))
    expect(pane.controller).toMatchObject({ isHeldBack: false, isEditable: true })
    await vi.waitFor(() => expect(server.texts().map(wordsOf)).toEqual(['mine two']))
  })

  it('is removed from the queue and the editor when the user discards it', async () => {
    const before = await openPage()
    const note = rich('n1', 'old')
    server.isDown = true
    await before.type(note, 'lost words')
    before.leave()
    server.isDown = false
    vi.doMock('@/shell/feedback', async (original) => ({
      ...(await original<object>()),
      showConfirmDialog: vi.fn(async () => true),
    }))
    const page = await openPage()
    const { openPane } = await import('./testPane')
    // As this device had kept it.
    const pane = await openPane({ ...note, content: 'lost words', contentText: 'lost words' })
    await pane.settled()
    vi.doUnmock('@/shell/feedback')
    expect(pane.editor.content).toBe('old')
    // If the discarded text were still queued, this sync would send it, and the server would no
    // longer have 'old' alone.
    await page.syncNow()
    expect(server.texts()).toEqual(['old'])
  })

  it('becomes a copy when the note has changed since', async () => {
    rich('n1', 'old')
    server.change('n1', { content: 'newer' })
    const { pane, page } = await openWithDraft('lost words', false)
    await page.syncNow()
    await pane.settled()
    // The draft is based on version 1, but 'newer' has raised the note to version 2. Restoring the
    // draft must not overwrite that text, so the server ends up with two notes.
    expect(server.texts()).toEqual(['lost words', 'newer'])
  })
})

/**
 * Works on the JSON string itself and collects the values of its "text" fields. With inBlocks,
 * 'a:mine b:two' gives 'mine two'. A match ends at the first quotation mark, so test words must
 * not contain any.
 */
const wordsOf = (content = '') => [...content.matchAll(/"text":"([^"]*)"/g)].map(([, word]) => word).join(' ')

/** The blocks with their ids, as in 'a:one b:two'. */
const inBlocks = (text: string) => {
  const content = text.split(' ').map((part) => {
    // Spaces separate the blocks and a colon ends the id, so a block's text can contain neither.
    // That is why the tests append with commas, as in 'a:one,x b:two'.
    const [blockId, text] = part.split(':')
    return { type: 'paragraph', attrs: { blockId }, content: [{ type: 'text', text }] }
  })
  return JSON.stringify({ type: 'doc', content })
}

describe('unsent text of a note that other users have edited', () => {
  const meetings = {
    'the connection opens': () => window.dispatchEvent(new Event('online')),
    'the page is closed': () => window.dispatchEvent(new Event('pagehide')),
  }
  it.each(Object.entries(meetings))(
    'is never taken for a newer version when %s before both are merged',
    async (_case, meet) => {
      const before = await openPage()
      rich('n1', inBlocks('a:one b:two'))
      const note = await before.api.getNote('n1')
      server.isDown = true
      await before.type(note, inBlocks('a:mine b:two'))
      before.leave()
      server.isDown = false
      server.change('n1', { content: inBlocks('a:one b:theirs') })
      const page = await openPage()
      const { openPane } = await import('./testPane')
      const opening = openPane(await page.api.getNote('n1'))
      // The pane is deliberately not awaited yet. Sending the event and then yielding for one
      // microtask, fifty times over, makes it arrive at many different moments of the opening,
      // including those before the merge.
      for (let moment = 0; moment < 50; moment += 1) {
        meet()
        await Promise.resolve()
      }
      const pane = await opening
      await pane.settled()
      await page.syncNow()
      await pane.settled()
      const [text] = server.texts()
      // One text that contains both words means that the edits were merged in the note itself. A
      // lost word would mean that one side was taken as newer, and a second text that a copy was
      // made.
      expect([text?.includes('mine'), text?.includes('theirs'), server.texts().length]).toEqual([true, true, 1])
    },
  )

  it('remembers after a reload which of its parts were sent without a response', async () => {
    const { pane, page } = await openNote('n1', inBlocks('a:one b:two'))
    // The server stores this write, but the pane gets no response. It must treat 'one,x' as unsent
    // although the server already has it as version 2.
    server.losesNextAnswer = true
    await pane.type(inBlocks('a:one,x b:two'))
    await page.api.getNote('n1')
    await vi.waitFor(async () => expect((await page.getNote('n1'))?.version).toBe(2))
    // This change of the second block becomes version 3, on top of the write whose response was
    // lost.
    server.change('n1', { content: inBlocks('a:one,x b:theirs') })
    server.beforeRequest = ({ method, body: { version, content } }) => {
      // This runs before each request and sets the flag anew each time. Only a PUT of text based
      // on version 3 loses its response, which is the write that merges 'one,x,y' with 'theirs'.
      server.losesNextAnswer = method === 'PUT' && version === 3 && content !== undefined
      return undefined
    }
    await pane.type(inBlocks('a:one,x,y b:two'))
    expect(server.texts().map(wordsOf)).toEqual(['one,x,y theirs'])
    server.isDown = true
    await pane.type(inBlocks('a:one,x,y,z b:two'))
    page.leave()
    const next = await openNote()
    await next.pane.settled()
    // For a while, the note had no ids.
    server.change('n1', { content: inBlocks('c:one,x,y d:theirs') })
    server.isDown = false
    // The blocks on the server now have the ids c and d, so they cannot be matched by id. The
    // stored record of what was sent tells that 'one,x,y' is this device's own text; only ',z!' is
    // new and 'theirs' belongs to someone else.
    await next.pane.type(inBlocks('a:one,x,y,z! b:two'))
    await next.page.syncNow()
    expect(server.texts().map(wordsOf)).toEqual(['one,x,y,z! theirs'])
  })

  it('is shown offline and can be edited even if closed windows left it only in drafts', async () => {
    rich('n1', inBlocks('a:one b:two c:three'))
    const texts = ['a:mine b:two c:three', 'a:one b:too c:three'].map(inBlocks)
    const left = [await openPage(), await openPage()]
    for (const window of left) await window.api.getNote('n1')
    server.isDown = true
    for (const [index, window] of left.entries()) {
      const text = { title: 'Title', content: texts[index]!, contentText: '' }
      // Saving drafts directly leaves the queue empty, so the text can be found nowhere else. Each
      // draft changes a different block of version 1: 'mine' in a and 'too' in b, which together
      // give 'mine too three'.
      window.saveDraft({ noteId: 'n1', editorMode: 'tiptap', ...text, baseVersion: 1, savedAt: Date.now() })
      window.leave()
    }
    const page = await openPage()
    const { openPane } = await import('./testPane')
    // The server is down, so the note has to come from what this device has stored.
    const pane = await openPane(await page.api.getNote('n1'))
    await vi.waitFor(() => expect(wordsOf(pane.editor.content)).toBe('mine too three'))
    expect(pane.controller.isEditable).toBe(true)
    await pane.type(inBlocks('a:mine, b:too c:three!'))
    server.isDown = false
    await page.syncNow()
    await pane.settled()
    await vi.waitFor(() => expect(server.texts().map(wordsOf)).toEqual(['mine, too three!']))
  })

  it('of an earlier visit reaches the server before an older version is restored', async () => {
    const earlier = await openNote()
    server.isDown = true
    await earlier.pane.type('old and new')
    cleanup()
    earlier.page.leave()

    const { page, pane } = await openNote()
    expect(pane.state.activeNote?.content).toBe('old and new')
    server.isDown = false
    // Nothing has been typed during this visit. The call still has to send what the earlier page
    // left in the queue, because restoring an old version first would leave that text behind.
    await act(() => pane.controller.saveAllToServer())
    expect([server.texts(), page.loadOfflineQueue()]).toEqual([['old and new'], []])
  })

  it('of an earlier visit is still sent if the server already has the title typed since', async () => {
    const earlier = await openNote()
    server.isDown = true
    await earlier.pane.type('old and new')
    cleanup()
    earlier.page.leave()

    const { page, pane, tell } = await openNote()
    pane.editor.typeTitle('Named')
    await act(async () => pane.editor.flushSave())
    await pane.settled()
    // The server gets the title, but its response is lost.
    server.change('n1', { title: 'Named' })
    server.isDown = false
    // The pane hears that the server has its title 'Named'. It may count only the title as
    // delivered; if it dropped the whole queued change, 'old and new' from the earlier visit would
    // be lost.
    await act(async () => tell())
    await pane.settled()
    await act(() => page.syncNow())
    expect(server.notes.get('n1')).toMatchObject({ title: 'Named', content: 'old and new' })
  })

  it('stays visible while the server announces a newer version without it', async () => {
    const note = rich('n1', inBlocks('a:one b:two'))
    const before = await openPage()
    await before.api.getNote('n1')
    server.isDown = true
    // The call fails because the server is down, and the rejection is expected. The title has been
    // kept for sending all the same, which the later checks on the editor and the server confirm.
    await before.api.updateNote('n1', { title: `${note.title} mine`, version: 1 }).catch(() => {})
    before.leave()
    const { page, pane, tell: notify } = await openNote()
    server.isDown = false
    server.change('n1', { content: inBlocks('a:one b:theirs') })
    notify()
    await pane.settled()
    // The announced note carries the new text but the old title. Showing it unchanged would make
    // the user's own title vanish until the queue has been sent.
    expect(pane.editor.title).toBe(`${note.title} mine`)
    await page.syncNow()
    await pane.settled()
    await vi.waitFor(() => expect(wordsOf(pane.editor.content)).toBe('one theirs'))
    expect([pane.editor.title, server.notes.get('n1')?.title]).toEqual(Array(2).fill(`${note.title} mine`))
  })

  it('is shown merged with unsent text of other windows, and each window sends its own', async () => {
    rich('n1', inBlocks('a:one b:two c:three'))
    const [beside, before] = [await openPage(), await openPage()]
    const notes = [await beside.api.getNote('n1'), await before.api.getNote('n1')] as const
    server.isDown = true
    await beside.type(notes[0], inBlocks('a:one b:theirs c:three'))
    await before.type(notes[1], inBlocks('a:mine b:two c:three'))
    before.leave()
    const page = await openPage()
    await vi.waitFor(() => expect(page.isOtherPageOpen(before.pageId)).toBe(false))
    const { openPane } = await import('./testPane')
    const pane = await openPane(await page.api.getNote('n1'))
    await vi.waitFor(() => expect(wordsOf(pane.editor.content)).toBe('mine theirs three'))
    await pane.type(inBlocks('a:mine, b:theirs c:three'))
    // The other window changes its block again while this pane still shows 'theirs' there. The
    // pane must send only the blocks changed here, a and c, or its outdated view of b would
    // overwrite 'changed'.
    await beside.type(notes[0], inBlocks('a:one b:changed c:three'))
    server.isDown = false
    await pane.type(inBlocks('a:mine, b:theirs c:three!'))
    await page.syncNow()
    await pane.settled()
    expect(server.texts().map(wordsOf)).toEqual(['mine, changed three!'])
  })

  it('of two killed windows is merged into a Markdown note at once, each part where it was typed', async () => {
    server.add({ id: 'n1', content: 'one\n\ntwo\n\nthree' })
    const [first, second] = [await openPage(), await openPage()]
    const old = await second.api.getNote('n1')
    const saved = (await first.type(await first.api.getNote('n1'), 'one, saved\n\ntwo\n\nthree')) as Note
    server.isDown = true
    await first.type(saved, 'one, saved\n\ntwo, mine\n\nthree')
    // This window typed on the first version and never saw ', saved'. Each text must be compared
    // with the version it was based on; otherwise the plain 'one' here would look like a
    // deliberate removal of ', saved'.
    await second.type(old, 'one\n\ntwo\n\nthree, mine')
    for (const window of [first, second]) window.leave()
    const page = await openPage()
    await vi.waitFor(() => expect(page.areOtherPagesOpen()).toBe(false))
    const { openPane } = await import('./testPane')
    const pane = await openPane(await page.api.getNote('n1'))
    await vi.waitFor(() => expect(pane.editor.content).toBe('one, saved\n\ntwo, mine\n\nthree, mine'))
  })

  it('is complete even if the other window closes while the note is being opened', async () => {
    rich('n1', inBlocks('a:one b:two c:three'))
    const [first, second] = [await openPage(), await openPage()]
    const notes = [await first.api.getNote('n1'), await second.api.getNote('n1')] as const
    server.isDown = true
    await first.type(notes[0], inBlocks('a:mine b:two c:three'))
    await second.type(notes[1], inBlocks('a:one b:later c:three'))
    first.leave()
    const page = await openPage()
    await vi.waitFor(() => expect(page.isOtherPageOpen(first.pageId)).toBe(false))
    const { openPane } = await import('./testPane')
    const note = await page.api.getNote('n1')
    // The second window closes between reading the note and opening the pane. Its 'later' must
    // then be picked up during the opening, since no other window will send it.
    second.leave()
    await vi.waitFor(() => expect(page.isOtherPageOpen(second.pageId)).toBe(false))
    const pane = await openPane(note)
    await vi.waitFor(() => expect(wordsOf(pane.editor.content)).toBe('mine later three'))
    await pane.type(inBlocks('a:mine b:later c:three!'))
    pane.editor.flushSave()
    // The page leaves with the server still down. The complete text must now be on this device,
    // because the next page has nothing else from which to rebuild it.
    page.leave()
    // A page opened later also shows the complete text.
    const next = await openPage()
    await vi.waitFor(() => expect(next.isOtherPageOpen(page.pageId)).toBe(false))
    const { openPane: openNext } = await import('./testPane')
    const again = await openNext(await next.api.getNote('n1'))
    await vi.waitFor(() => expect(wordsOf(again.editor.content)).toBe('mine later three!'))
    server.isDown = false
    await next.syncNow()
    await again.settled()
    expect(server.texts().map(wordsOf)).toEqual(['mine later three!'])
  })

  it('is complete even if another reopened window continues with a part of it', async () => {
    rich('n1', inBlocks('a:one b:two c:three'))
    const [first, second] = [await openPage(), await openPage()]
    const notes = [await first.api.getNote('n1'), await second.api.getNote('n1')] as const
    server.isDown = true
    await first.type(notes[0], inBlocks('a:mine b:two c:three'))
    await second.type(notes[1], inBlocks('a:one b:later c:three'))
    for (const window of [first, second]) window.leave()
    const [faster, page] = [await openPage(), await openPage()]
    await vi.waitFor(() => expect(page.isOtherPageOpen(second.pageId)).toBe(false))
    const { openPane } = await import('./testPane')
    // Both pages read the note, so that each knows it, but only the first result is needed. The
    // pane therefore opens with a note read before the other window takes over a part.
    const [note] = [await page.api.getNote('n1'), await faster.api.getNote('n1')]
    // The reopened window takes over the second window's text only, so 'mine' is missing from it.
    // The pane in the other page must still join both parts and not accept this one as complete.
    expect(wordsOf(faster.takeOverQueuedText('n1')?.content ?? '')).toBe('one later three')
    const pane = await openPane(note)
    await vi.waitFor(() => expect(wordsOf(pane.editor.content)).toBe('mine later three'))
  })
})

describe('converting', () => {
  it('includes the latest typed text', async () => {
    const { pane } = await openNote('n1', 'old')
    pane.editor.type('# Typed')
    // The typed text has not been saved when the conversion starts. The conversion has to save it
    // first, or it would convert 'old' and lose '# Typed'.
    await pane.controller.convertFormat('markdown')
    await pane.settled()
    expect(server.notes.get('n1')).toMatchObject({ content: '# Typed', contentFormat: 'markdown' })
    expect(pane.state.activeNote?.contentFormat).toBe('markdown')
  })

  it('does nothing if the note already has the format', async () => {
    const { pane } = await openNote('n1', inBlocks('a:one b:two'))
    server.change('n1', { content: '# Theirs', contentFormat: 'markdown' })
    await pane.controller.convertFormat('markdown')
    await pane.settled()
    // The other device's change made version 2, and the pane was not told about it. An unchanged
    // version proves that the conversion found the format already in place and wrote nothing.
    expect(server.notes.get('n1')?.version).toBe(2)
    expect(pane.state.activeNote).toMatchObject({ content: '# Theirs', contentFormat: 'markdown' })
  })

  it.each(['typed on', 'reloaded', 'never opened again'])(
    'on another device keeps unsent text of this device: %s',
    async (way) => {
      const { pane, page } = await openNote('n1', inBlocks('a:one b:two'))
      server.isDown = true
      await pane.type(inBlocks('a:one,mine b:two'))
      server.change('n1', { content: '# Theirs\n\none\n\ntwo', contentFormat: 'markdown' })
      if (way !== 'typed on') page.leave()
      server.isDown = false
      // In the third case there is a page but no pane, so the offline queue has to merge the text
      // into the Markdown note on its own.
      const next =
        way === 'typed on' ? { pane, page } : way === 'reloaded' ? await openNote() : { page: await openPage() }
      if (way === 'typed on') pane.editor.type(inBlocks('a:one,mine,more b:two'))
      await next.page.syncNow()
      const more = way === 'typed on' ? ',more' : ''
      await vi.waitFor(() => expect(server.texts()).toEqual([`# Theirs\n\none,mine${more}\n\ntwo`]))
      await next.pane?.settled()
      // The second sync shows that nothing is left to send: there is still one note, so no copy
      // was made, and the queue is empty.
      await next.page.syncNow()
      expect([server.notes.size, next.page.countQueuedWrites()]).toEqual([1, 0])
    },
  )

  it.each<[string, Partial<Note>]>([
    ['locked', { isLocked: 1 }],
    ['in the trash', { isTrashed: 1 }],
    ['read-only', { permission: 'read' }],
  ])('on another device, where the note is then %s, saves unsent text as a copy', async (_, changes) => {
    const { pane, page, tell: notify } = await openNote('n1', inBlocks('a:one b:two'))
    server.change('n1', { content: 'one\n\ntwo', contentFormat: 'markdown', ...changes })
    server.beforeRequest = ({ method, path }) => {
      const isRefused = changes.permission && method === 'PUT' && path === '/notes/n1'
      return isRefused ? { status: 403, body: { code: 'FORBIDDEN' } } : undefined
    }
    // In the read-only case the text is typed while the server is down, so it is queued first and
    // refused later. In the other two cases the server can be reached all the time.
    server.isDown = changes.permission !== undefined
    await pane.type(inBlocks('a:one,mine b:two'))
    server.isDown = false
    notify()
    await pane.settled()
    // The number of syncs needed is not fixed, so each attempt of waitFor starts another one. The
    // copy must keep the block format in which the text was typed, although the note itself is
    // Markdown by now.
    await vi.waitFor(async () => {
      await page.syncNow()
      expect(server.texts()).toEqual(['one\n\ntwo', inBlocks('a:one,mine b:two')])
    })
    await pane.settled()
    await page.syncNow()
    expect([server.notes.size, page.countQueuedWrites()]).toEqual([2, 0])
  })

  it('on another device does not prevent saving a title that is being typed here', async () => {
    const { pane, page } = await openNote('n1', inBlocks('a:one'))
    const waiting: number[] = []
    page.subscribeOfflineQueue((count) => waiting.push(count))
    pane.editor.typeTitle('Title mine')
    server.change('n1', { title: 'Their title', content: 'one', contentFormat: 'markdown' })
    window.dispatchEvent(new Event('online'))
    await vi.waitFor(() => expect(pane.state.activeNote?.contentFormat).toBe('markdown'))
    await pane.settled()
    // Compared with the original 'Title', only 'mine' was added here, while the other device made
    // it 'Their title'. The result contains both changes, and the Markdown text stays untouched.
    expect(server.notes.get('n1')).toMatchObject({ title: 'Their title mine', content: 'one' })
    // The listener recorded the length of the queue at each change. A maximum of 0 means that the
    // title never had to wait there. The extra 0 is needed because Math.max of an empty list is
    // -Infinity.
    expect(Math.max(0, ...waiting)).toBe(0)
  })

  it('on another device does not restore a word that was corrected during a slow save', async () => {
    const { pane, page } = await openNote('n1', inBlocks('a:one b:two'))
    server.isDown = true
    await pane.type(inBlocks('a:one,m b:two'))
    server.change('n1', { content: 'one\n\ntwo', contentFormat: 'markdown' })
    const [editor, answer] = [makeGate(), makeGate()]
    // Loading this module waits for the gate, which stops the merge with the converted note
    // halfway. The user can then type a wrong word and correct it while the merge is still
    // unfinished.
    vi.doMock('@/offline/merging/mergeWithConvertedNote', async (load) => {
      await editor.opened
      return load()
    })
    server.isDown = false
    // The sync is not awaited because it cannot finish before the gate is opened further down.
    // Awaiting it would block the test for good.
    void page.syncNow()
    await pane.settled()
    server.beforeRequest = () => answer.opened
    pane.editor.type(inBlocks('a:one,mien b:two'))
    void pane.editor.pause()
    await pane.settled()
    // 'mien' has been handed to a save that is now held, and this text replaces it. When the gates
    // open, the pending save and the merge both know the wrong word, but only 'mine' may remain.
    pane.editor.type(inBlocks('a:one,mine b:two'))
    editor.open()
    await vi.waitFor(() => expect(pane.state.activeNote?.contentFormat).toBe('markdown'))
    answer.open()
    await vi.waitFor(() => expect(server.notes.get('n1')?.version).toBeGreaterThan(2))
    await pane.settled()
    await page.syncNow()
    vi.doUnmock('@/offline/joining/otherFormat')
    expect([server.texts(), page.countQueuedWrites()]).toEqual([['one,mine\n\ntwo'], 0])
  })

  it('succeeds even if only the response is lost', async () => {
    const { pane } = await openNote('n1', 'old')
    const { toast } = await import('@/shell/feedback')
    const [told, failed] = [vi.spyOn(toast, 'success'), vi.spyOn(toast, 'error')]
    server.beforeRequest = ({ method, body }) => {
      if (method !== 'PUT') return undefined
      server.beforeRequest = () => undefined
      // The server carries out the conversion before the request fails, and the handler has
      // removed itself by then. The pane sees a network error, must find out that the note already
      // has the new format, and reports success instead of a failure.
      server.change('n1', body)
      throw new TypeError('Failed to fetch')
    }
    await pane.controller.convertFormat('markdown')
    await vi.waitFor(() => expect(told).toHaveBeenCalled())
    expect(pane.state.activeNote).toMatchObject({ content: 'old', contentFormat: 'markdown' })
    expect(failed).not.toHaveBeenCalled()
  })

  it('does not change the note while its text cannot be saved', async () => {
    const { pane } = await openNote()
    server.isDown = true
    pane.editor.type('typed')
    await pane.controller.convertFormat('markdown')
    await pane.settled()
    expect(pane.state.activeNote).toMatchObject({ content: 'typed', contentFormat: 'tiptap-json' })
    // The conversion also has to end when it gives up. The note keeps its old format, because
    // converting it without the unsaved 'typed' would leave that text behind.
    expect(pane.controller.isConverting).toBe(false)
  })
})

describe('a clipped page', () => {
  const html = '<p>Clip</p>'
  const openClip = async () => {
    server.add({ id: 'n1', content: html, contentFormat: 'html' })
    return openNote()
  }

  it('is read-only until the user accepts losing some of its formatting', async () => {
    vi.doMock('@/shell/feedback', async (original) => ({
      ...(await original<object>()),
      showConfirmDialog: vi.fn(async () => true),
    }))
    const { pane } = await openClip()
    expect(pane.controller).toMatchObject({ isHtmlView: true, isEditable: false })
    await act(() => pane.controller.toggleHtmlView())
    vi.doUnmock('@/shell/feedback')
    expect(pane.controller).toMatchObject({ isHtml: true, isHtmlView: false, isEditable: true })
    // Leaving the HTML view only makes the note editable. Version 1 shows that nothing was
    // written, so a user who just looks around keeps the clip as it was.
    expect(server.notes.get('n1')).toMatchObject({ content: html, contentFormat: 'html', version: 1 })

    const { editor } = pane
    await pane.type('{"type":"doc","content":[]}')
    expect(server.notes.get('n1')).toMatchObject({ contentFormat: 'tiptap-json', version: 2 })
    expect(pane.controller).toMatchObject({ isHtml: false, isEditable: true })
    // The first edit changes the stored format, but toBe requires the very same editor object.
    // Replacing it at that moment would interrupt the user's typing.
    expect(pane.editor).toBe(editor)
  })

  it('keeps its format when only its title changes', async () => {
    const { pane } = await openClip()
    // The update names only the title. The format must not change along with it, because the HTML
    // content has not been edited.
    await act(() => pane.controller.handleUpdate({ title: 'Renamed', _noteId: 'n1' }))
    expect(server.notes.get('n1')).toMatchObject({ title: 'Renamed', content: html, contentFormat: 'html' })
  })
})

describe('two notes side by side', () => {
  async function openBoth() {
    const opened = await openNote()
    const note = rich('n2', 'other')
    const show = (id: string) =>
      act(async () => opened.pane.actions.splitEditor({ noteId: id, direction: 'right', note }))
    await show('n2')
    return opened
  }

  it('are both saved when they swap panes and the page is closed while the server is down', async () => {
    const { pane } = await openBoth()
    server.isDown = true
    pane.editor.type('left')
    await act(() => pane.sidePane.editor.pause())
    pane.sidePane.editor.type('right')
    const { settleAll: flushAllEdits } = await import('.')
    await act(flushAllEdits)
    const { activeNote, editorSplit } = pane.state
    // Both actions run inside one act, so the panes exchange their notes in one step. Each pane
    // then has to show the other one's unsent text, although the server still has the old texts.
    await act(async () => {
      pane.actions.setActiveNote(editorSplit!.note!)
      pane.actions.splitEditor({ noteId: 'n1', direction: 'right', note: activeNote! })
    })
    expect([pane.editor.content, pane.sidePane.editor.content]).toEqual(['right', 'left'])
    pane.editor.type('right, later')
    pane.sidePane.editor.type('left, later')
    // Both panes must store their latest text during this one event. The texts on the server later
    // show that neither was lost and that each was sent once.
    window.dispatchEvent(new Event('pagehide'))

    const next = await openPage()
    server.isDown = false
    await next.syncNow()
    expect(server.texts()).toEqual(['left, later', 'right, later'])
  })

  it.each([
    [false, 'saved'],
    [true, 'queued'],
  ])('show the right status when both are saved at the same time (offline: %s)', async (isOffline, status) => {
    const { pane } = await openBoth()
    // Only the browser's online state changes here; the server would still answer. Being offline
    // is enough to queue both texts.
    vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(!isOffline)
    pane.editor.type('left')
    pane.sidePane.editor.type('right')
    const { settleAll: flushAllEdits } = await import('.')
    await act(flushAllEdits)
    expect(pane.state.syncStatus).toBe(status)
  })

  it('report unsaved text in the other pane', async () => {
    const { pane } = await openBoth()
    server.beforeRequest = ({ path }) => (path.endsWith('n2') ? { status: 503, body: {} } : undefined)
    pane.sidePane.editor.type('waits')
    await act(() => pane.sidePane.editor.pause())
    // This save succeeds while the other pane's text is still waiting. The status is shared by
    // both panes, so the success must not turn 'queued' into 'saved'.
    await pane.type('saved')
    expect(server.texts()).toEqual(['other', 'saved'])
    expect(pane.state.syncStatus).toBe('queued')
  })

  it('show the latest text of the second note when it moves to the main editor', async () => {
    const { pane } = await openBoth()
    const letGo = holdNextWrite()
    pane.sidePane.editor.type('just written')
    const { openNote: open } = await import('@/notes/commands/openNote')
    const context = { app: pane.actions, getState: () => pane.state, loader: {} as never, hasTabs: () => false }
    await act(async () => open(context, 'n2'))
    // The write is still held, so the server's copy does not have this text yet. The main editor
    // has to get it from the pane in which it was typed.
    expect(pane.editor.content).toBe('just written')
    await act(async () => letGo())
    // The replaced note is saved completely, too.
    expect(pane.state).toMatchObject({ activeNote: { id: 'n2' }, editorSplit: { noteId: 'n2' } })

    await pane.type('and on')
    await pane.open(server.notes.get('n1')!)
    // The text was typed in the main editor, which now shows the first note again. The side pane
    // still shows the second note and must have received 'and on' as well.
    expect(pane.sidePane.editor.content).toBe('and on')
    await pane.settled()
    expect(server.texts()).toEqual(['and on', 'old'])
  })

  it('mirror typing if both panes show the same note', async () => {
    const { pane } = await openBoth()
    const { readEditorSplitMirrorUpdate, requestEditorSplitMirror } = await import('@/shell/store')
    const heard: unknown[] = []
    const hear = (event: Event) => heard.push(readEditorSplitMirrorUpdate(event)?.update.content)
    window.addEventListener('sorna:update-editor-split-mirror', hear)
    pane.editor.type('now')
    requestEditorSplitMirror('n1')
    requestEditorSplitMirror('n2')
    window.dispatchEvent(new CustomEvent('sorna:update-editor-split-mirror', { detail: { noteId: 'n1', update: {} } }))
    window.removeEventListener('sorna:update-editor-split-mirror', hear)
    // Two entries from three attempts: the first note is mirrored with its text, and the request
    // for the second note sends no event. The event made by hand is heard but carries no content,
    // so it yields undefined.
    expect(heard).toEqual(['now', undefined])
  })
})

describe('manual sync', () => {
  it.each([
    ['takes a newer copy', null, 'newer', ['newer']],
    ['never overwrites one', 'mine', 'newer', ['mine', 'newer']],
    ['sends unsaved text', 'mine', null, ['mine']],
  ])('%s', async (_case, typed, remote, texts) => {
    const { pane, page } = await openNote()
    if (remote) server.change('n1', { content: remote })
    if (typed) pane.editor.type(typed)
    await pane.controller.manualSync()
    await page.syncNow()
    await pane.settled()
    expect(server.texts()).toEqual(texts)
    // The status must not remain at 'saving' after a manual sync, whichever side had the newer
    // text.
    expect(pane.state.syncStatus).not.toBe('saving')
  })
})
