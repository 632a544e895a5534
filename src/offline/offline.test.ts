/*
 * Runs the offline note client against an in-memory server and checks what survives when
 * connections, pages or storage fail. A typical case opens one or more pages, loads `note`, sets
 * up trouble through `server` (`isDown`, `losesNextAnswer`, `beforeRequest` or `change`), types
 * text and calls `syncNow()`. It then compares the server's notes with what is left in the queue
 * and the drafts. Pages of one test share local storage and the database, so closing a page and
 * opening another stands for a reload. `server` and `note` are module variables set anew before
 * each test, and `type` is given a note whose `version` decides what the text counts as based on,
 * so passing an outdated `note` is often deliberate.
 */
import { IDBFactory } from 'fake-indexeddb'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { Note } from '@/api/records'
import type { ConflictResolvedDetail } from './conflicts/resolve'
import { closeAllPages, fillStorage, openPage, signIn, TestServer, usedStorage } from './testBench'

let server: TestServer
let note: Note

// A new `IDBFactory` means that no cached note from an earlier test is found. The server starts
// with the single note n1 holding T0 at version 1, which the version numbers in the tests count
// from.
beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  vi.spyOn(console, 'error').mockImplementation(() => {})
  signIn('u1')
  vi.stubGlobal('indexedDB', new IDBFactory())
  server = new TestServer()
  note = server.add({ id: 'n1', content: 'T0' })
})

// Pages are closed while the stubbed database is still in place. Restoring the mocks also ends
// spies that a test leaves active, such as a frozen `Date.now`, which would otherwise affect the
// next test.
afterEach(() => {
  closeAllPages()
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

/**
 * Counts everything except n1 as a copy, so a test that adds other notes can't use it unchanged.
 * The map keeps insertion order, which makes `copies()[0]` the copy created first.
 */
const copies = () => [...server.notes.values()].filter(({ id }) => id !== 'n1')

it('shows the local copy while the server does not respond, and then its response', async () => {
  const page = await openPage()
  await page.api.getNote('n1')
  await page.syncNow()
  server.change('n1', { title: 'Changed elsewhere' })
  // The resolver is taken out of the promise so that the test decides when the server answers. The
  // empty function is only a starting value; the promise's executor replaces it synchronously.
  let speak = () => {}
  const silence = new Promise<undefined>((resolve) => {
    speak = () => resolve(undefined)
  })
  // Every request now waits for the same promise, and once it resolves with undefined each is
  // handled normally.
  server.beforeRequest = () => silence
  const titles = (notes: { title: string }[]) => notes.map(({ title }) => title)
  const late = vi.fn()
  const whole = page.api.getNotes()
  // The second argument makes the difference: with it, the call returns the local list at once and
  // hands over a promise of the server's response. `whole` was requested without it and is still
  // pending.
  expect(titles(await page.api.getNotes({}, (coming) => coming.then(late)))).toEqual(['Title'])

  // A caller that can't use a late response waits longer, until the server is considered offline.
  const isThere = vi.fn()
  void whole.then(isThere)
  // One timer turn lets all pending promise callbacks run, so a premature answer to `whole` would
  // have shown up by now.
  await new Promise((resolve) => setTimeout(resolve))
  expect(isThere).not.toHaveBeenCalled()
  // Declaring the server offline is what ends the wait: `whole` then settles with the local list,
  // which still has the old title.
  page.isServerOffline.set(true)
  expect(titles(await whole)).toEqual(['Title'])
  expect(await page.api.getNote('n1')).toMatchObject({ title: 'Title' })

  speak()
  await vi.waitFor(() => expect(late).toHaveBeenCalled())
  expect(titles(late.mock.lastCall?.[0])).toEqual(['Changed elsewhere'])
  // The late response does more than deliver data. It also proves that the server is reachable, so
  // the offline flag set above has to be cleared.
  expect([page.isServerOffline.get(), page.isOfflineDataMode()]).toEqual([false, false])
})

it('reports that a note is not on this device only if the connection failed', async () => {
  const page = await openPage()
  // Turns a failure into its message. A call that succeeded would return a note instead, which
  // fails the comparisons below.
  const open = (before: TestServer['beforeRequest']) => {
    server.beforeRequest = before
    return page.api.getNote('never opened').catch(({ message }: Error) => message)
  }
  expect(await open(() => ({ status: 500, body: { error: 'A fault of the server' } }))).toBe('A fault of the server')
  // A plain `Error`, unlike the `TypeError` that `fetch` rejects with when the connection fails.
  // Its message must reach the caller unchanged.
  const foreign = () => Promise.reject(new Error('Something else has answered'))
  expect(await open(foreign)).toBe('Something else has answered')
  server.isDown = true
  // The hook is the same as in the previous call, but now the server is down, and this alone
  // changes the message.
  expect(await open(foreign)).toMatch(/this device/)
})

it('sends a new note before requests that name it, while the user writes and opens other notes', async () => {
  const page = await openPage()
  const { uploadAttachment } = await import('@/api/apiExtensions')
  const { requestJson } = await import('@/api/plainRequest')
  let respond = () => {}
  const response = new Promise<undefined>((resolve) => {
    respond = () => resolve(undefined)
  })
  // Holds back only the creation of the note; other requests go through, which shows what waits
  // for it and what doesn't.
  server.beforeRequest = ({ method, path }) => (`${method} ${path}` === 'POST /notes' ? response : undefined)
  const created = await page.createNoteAtOnce({ notebookId: 'nb', title: 'New', contentFormat: 'markdown' })
  const { id } = created
  const post = (path: string, body: object) => requestJson(path, { method: 'POST', body: JSON.stringify(body) })
  // Each of these names the new note in another place: the path, the body of an upload, a field of
  // JSON, or an id with the prefix `note:`. The server can't know the id before the creation is
  // answered, so none of them may be sent yet.
  const waiting = [
    page.api.getNoteHeadings(id),
    page.api.updateNote(id, { isFavorite: 1 }),
    uploadAttachment(id, new File(['x'], 'x.txt')),
    post('/shares', { noteId: id }),
    post('/move', { parentId: `note:${id}` }),
  ]
  // Typing doesn't wait for the creation. The text goes into the queue, and the note can be read
  // and listed from local data.
  expect(await page.type(created, 'T1')).toBe('OFFLINE_WRITE_QUEUED')
  expect(await page.api.getNote(id)).toMatchObject({ title: 'New' })
  const listed = (await page.api.getNotes()).map((row) => row.id)
  // The new note's id occurs here only inside the text of n1. Such a mention must not hold the
  // save back, so `PUT /notes/n1` is expected among the requests sent before `respond()`.
  await page.type(await page.api.getNote('n1'), `[New](note:${id})`)
  expect(listed).toEqual([id, 'n1'])
  // Drops requests for the tree and for the list of notes, whose number and timing don't matter
  // here. The `$` keeps `GET /notes/n1` in the result.
  const requests = server.requests.filter((request) => !/knowledge-tree|GET .notes$/.test(request))
  expect(requests).toEqual(['POST /notes', 'GET /notes/n1', 'PUT /notes/n1'])
  respond()
  // The outcomes of the waiting calls are not checked, only that their requests arrive later.
  // `allSettled` keeps a rejected one from ending the test.
  await Promise.allSettled(waiting)
  await page.syncNow()
  expect(server.notes.get(id)).toMatchObject({ content: 'T1', isFavorite: 1 })
  const later = [`GET /notes/${id}/headings`, `PUT /notes/${id}`, 'POST /attachments', 'POST /shares', 'POST /move']
  expect(server.requests).toEqual(expect.arrayContaining(later))
})

describe('one user', () => {
  it('keeps text typed offline after a reload, without asking', async () => {
    const first = await openPage()
    note = await first.api.getNote('n1')
    server.isDown = true
    expect(await first.type(note, 'T1')).toBe('OFFLINE_WRITE_QUEUED')
    expect(await first.type(note, 'T2')).toBe('OFFLINE_WRITE_QUEUED')
    // T2 has replaced T1 in the queue instead of joining it, since both come from one page and
    // concern the same note.
    expect(first.countQueuedWrites()).toBe(1)

    first.leave()
    const next = await openPage()
    // The base is still version 1 because the server has confirmed nothing since the note was
    // loaded.
    expect(next.takeOverQueuedText('n1')).toMatchObject({ content: 'T2', baseVersion: 1 })
    server.isDown = false
    expect(await next.syncNow()).toMatchObject({ ok: true, pending: 0 })
    expect(server.texts()).toEqual(['T2'])
    expect(next.loadDraft('n1')).toBeNull()
  })

  // Each case leaves T1 on the server, or on its way there, while `note` still says version 1. The
  // next save therefore looks outdated, and only recognising T1 as the user's own text prevents a
  // copy.
  it.each([
    [
      'the response to a save is lost',
      async (page: Awaited<ReturnType<typeof openPage>>) => {
        // T1 is sent, but the page gets no answer, so it can't tell whether the server has stored
        // it.
        server.losesNextAnswer = true
        await page.type(note, 'T1')
      },
    ],
    [
      'the queue is sent while the user keeps typing',
      async (page: Awaited<ReturnType<typeof openPage>>) => {
        // T1 is queued while offline and sent by `syncNow()`, not by the save itself, so the new
        // version is learned by the queue and not by the pane.
        server.isDown = true
        await page.type(note, 'T1')
        server.isDown = false
        await page.syncNow()
      },
    ],
    [
      'a save is sent twice',
      async (page: Awaited<ReturnType<typeof openPage>>) => {
        await page.type(note, 'T1')
      },
    ],
  ])('never causes a conflict with their own text: %s', async (_case, happen) => {
    const page = await openPage()
    note = await page.api.getNote('n1')
    await happen(page)
    // The pane doesn't know of it and continues on the old version.
    expect(await page.type(note, 'T1 and more')).toMatchObject({ content: 'T1 and more' })
    await page.syncNow()
    expect(server.texts()).toEqual(['T1 and more'])
    expect(page.countQueuedWrites()).toBe(0)
  })

  it('recognises the user’s own text after a reload', async () => {
    const first = await openPage()
    note = await first.api.getNote('n1')
    // The server gets T1 but the page hears nothing, then T2 is queued while offline. The next
    // page has to find out from stored data alone that the T1 it meets on the server is not
    // somebody else's.
    server.losesNextAnswer = true
    await first.type(note, 'T1')
    server.isDown = true
    await first.type(note, 'T2')
    const next = await openPage()
    server.isDown = false
    await next.syncNow()
    expect(server.texts()).toEqual(['T2'])
  })

  it('recognises the user’s own text if it was sent after the page had stored newer text', async () => {
    const page = await openPage()
    note = await page.api.getNote('n1')
    const sent = new Promise<void>((resolve) => {
      // The executor resolves `sent` as soon as a PUT arrives, and the PUT itself is never
      // answered. This gives the test a moment at which T1 is known to be under way.
      server.beforeRequest = ({ method }) => (method === 'PUT' ? new Promise(() => resolve()) : undefined)
    })
    void page.type(note, 'T1')
    await sent
    void page.type(note, 'T2')
    const body = { title: 'Title', content: 'T3', contentText: 'T3', version: 1 }
    // T3 is put straight into the queue while T1 is unanswered and T2 was typed after it, so the
    // stored text is newer than both saves.
    page.enqueueOfflineWrite({ type: 'updateNote', noteId: 'n1', url: '/notes/n1', method: 'PUT', body })
    server.crashBrowser()
    server.beforeRequest = () => undefined
    // Both saves take effect after the crash, one version each. The next page finds T2 on the
    // server and T3 in its queue, and has to see T2 as an earlier state of its own text.
    server.change('n1', { content: 'T1' })
    server.change('n1', { content: 'T2' })
    await (await openPage()).syncNow()
    expect(server.texts()).toEqual(['T3'])
  })

  it('keeps the newest text in the queue when an older save follows it', async () => {
    const page = await openPage()
    note = await page.api.getNote('n1')
    let answer = () => {}
    const waits = new Promise<undefined>((resolve) => {
      answer = () => resolve(undefined)
    })
    const died = new Promise<void>((resolve) => {
      // The save of T1 waits for `answer()`. The next PUT to arrive, that of T2, crashes the
      // browser, so whatever is stored at that moment is all that the next page has.
      server.beforeRequest = ({ method, body }) => {
        if (method !== 'PUT' || body.content === 'T1') return method === 'PUT' ? waits : undefined
        server.crashBrowser()
        resolve()
        return undefined
      }
    })
    void page.type(note, 'T1')
    void page.type(note, 'T2')
    const body = { title: 'Title', content: 'T3', contentText: 'T3', version: 1 }
    // T3 has to be queued before T1 is answered. T2's save starts after that and would put older
    // text over T3 if it replaced the queued entry without comparing them.
    page.enqueueOfflineWrite({ type: 'updateNote', noteId: 'n1', url: '/notes/n1', method: 'PUT', body })
    answer()
    await died
    server.beforeRequest = () => undefined
    await (await openPage()).syncNow()
    expect(server.texts()).toEqual(['T3'])
  })

  it('keeps no older text in the queue when its save fails and the next one succeeds at once', async () => {
    const page = await openPage()
    note = await page.api.getNote('n1')
    // Freezes the clock, so both saves carry the same time and their order can't be derived from
    // timestamps.
    vi.spyOn(Date, 'now').mockReturnValue(Date.now())
    let isFirst = true
    // Only the first PUT fails, with the kind of error `fetch` gives for a lost connection. T1 is
    // then due to be queued just as the longer text succeeds, and a leftover T1 would later be
    // sent over it.
    server.beforeRequest = ({ method }) => {
      if (method !== 'PUT' || !isFirst) return undefined
      isFirst = false
      throw new TypeError('Failed to fetch')
    }
    await Promise.all([page.type(note, 'T1'), page.type(note, 'T1 T2')])
    expect(server.notes.get('n1')?.content).toBe('T1 T2')
    expect(page.loadOfflineQueue()).toEqual([])
  })

  it('restores the newest text even if a save of older text has failed after it', async () => {
    const page = await openPage()
    note = await page.api.getNote('n1')
    let fail: ((reason: Error) => void) | undefined
    // Each request stays open and leaves its rejection in `fail`, so the test can let the save of
    // T1 fail after newer text has been stored.
    server.beforeRequest = () => new Promise((_, reject) => (fail = reject))
    const saving = page.type(note, 'T1')
    await vi.waitFor(() => expect(fail).toBeDefined())
    const text = { title: note.title, content: 'T2', contentText: 'T2' }
    page.saveDraft({ noteId: 'n1', editorMode: 'tiptap', ...text, baseVersion: 1, savedAt: Date.now() })
    const body = { ...text, version: 1 }
    page.enqueueOfflineWrite({ type: 'updateNote', noteId: 'n1', url: '/notes/n1', method: 'PUT', body })
    // The clock moves on, so the failure of T1 comes later than T2's timestamp. Choosing by the
    // time of queueing would restore T1.
    await new Promise((resolve) => setTimeout(resolve, 5))
    fail?.(new TypeError('Failed to fetch'))
    await saving
    page.leave()
    const next = await openPage()
    expect(next.takeOverQueuedText('n1')).toMatchObject({ content: 'T2' })
  })

  it('keeps text typed during a save as a draft on the version just confirmed', async () => {
    const page = await openPage()
    note = await page.api.getNote('n1')
    // While the PUT of T1 is under way, newer text is stored as a draft on version 1. Confirming
    // T1 makes version 2, and the draft has to be moved to that version without losing its text.
    server.beforeRequest = async ({ method }) => {
      if (method !== 'PUT') return undefined
      await new Promise((resolve) => setTimeout(resolve, 5))
      const text = { title: 'Title', content: 'T1+', contentText: 'T1+' }
      page.saveDraft({ noteId: 'n1', editorMode: 'md', ...text, baseVersion: 1, savedAt: Date.now() })
      return undefined
    }
    await page.type(note, 'T1')
    page.leave()

    const next = await openPage()
    const draft = next.loadDraft('n1')!
    // At version 2 the server has T1 and the draft T1+, so there is something to restore.
    expect(next.shouldOfferRestore(draft, 2, '', 'T1', 'Title')).toBe(true)
    server.beforeRequest = () => undefined
    next.takeOverDraft(draft)
    // The save uses the draft's own base version. Had it stayed at 1, the user's own T1 could look
    // like another person's change.
    expect(await next.type({ ...note, version: draft.baseVersion }, draft.content)).toMatchObject({ content: 'T1+' })
  })

  it('keeps an unsent title when the note is renamed from the server’s title', async () => {
    const page = await openPage()
    server.isDown = true
    await page.type(note, 'T0', 'Title mine')
    server.isDown = false
    const listed = await page.api.getNote('n1')
    // The unsent title and the new one both start from "Title". "Title mine" and "Title listed"
    // are expected to give a title with the words Title, listed and mine; sorting them leaves
    // their order open.
    const title = page.mergeTitleWithUnsent(listed, 'Title listed')
    await page.api.updateNote('n1', { title, version: listed.version })
    await page.syncNow()
    expect(server.notes.get('n1')?.title.split(' ').sort()).toEqual(['Title', 'listed', 'mine'])
  })

  it('restores a note after moving it to the trash, also if an answer is lost', async () => {
    const page = await openPage()
    const trash = (isTrashed: 0 | 1) => page.api.updateNote('n1', { isTrashed })
    let isFirst = true
    server.beforeRequest = async () => {
      // Delays only the first request, so that moving to the trash would finish last if both were
      // sent side by side. The final state must follow the order of the calls.
      if (isFirst) await new Promise((resolve) => setTimeout(resolve, 20))
      isFirst = false
      return undefined
    }
    await Promise.all([trash(1), trash(0)])
    expect(server.notes.get('n1')?.isTrashed).toBe(0)
    server.losesNextAnswer = true
    // The answer is lost, so this call may fail although the note is in the trash. The sync after
    // the restoring call must not send the older change again.
    await trash(1).catch(() => {})
    await trash(0)
    await page.syncNow()
    expect(server.notes.get('n1')?.isTrashed).toBe(0)
  })

  it('does not drop newer text when an earlier save fails', async () => {
    const page = await openPage()
    note = await page.api.getNote('n1')
    let refusals = 1
    // `refusals--` is reached for a PUT only, because `&&` stops earlier for other methods. The
    // first PUT finds 1 and is refused, the second finds 0 and passes.
    server.beforeRequest = ({ method }) =>
      method === 'PUT' && refusals-- > 0 ? { status: 413, body: { error: 'too large' } } : undefined
    // Both calls start before either is answered. `Promise.all` returns the results in the order
    // of the calls, so the refusal belongs to the text and the success to the title.
    const outcomes = await Promise.all([
      page.api.updateNote('n1', { content: 'T1', contentText: 'T1', version: 1 }).catch(() => 'refused'),
      page.api.updateNote('n1', { title: 'New', version: 1 }),
    ])
    expect(outcomes).toEqual(['refused', expect.objectContaining({ title: 'New' })])
  })
})

/**
 * Builds one paragraph whose block id depends only on `at`. Paragraphs with the same number
 * therefore count as the same block in two versions of a document, whatever their text.
 */
const line = (text: string, at: number) => {
  const attrs = { blockId: `blk_line${at}` }
  return { type: 'paragraph', attrs, content: [{ type: 'text', text }] }
}

describe('the draft of a page that has crashed', () => {
  /** The newest text is only in its draft. */
  const die = async (content: string) => {
    const page = await openPage()
    note = await page.api.getNote('n1')
    await page.type(note, 'T1')
    // T1 has been saved as version 2. From here on requests stay unanswered, so the new text can't
    // be confirmed.
    server.beforeRequest = () => new Promise(() => {})
    void page.type({ ...note, version: 2 }, content)
    // The crash must wait until the draft is written; before that the newest text would be stored
    // nowhere.
    await vi.waitFor(() => expect(page.readDraft('n1')?.content).toBe(content))
    server.crashBrowser()
    server.beforeRequest = () => undefined
  }

  it('is sent once, even if the note is not opened', async () => {
    await die('T1 and the last words')
    // Opening a page is enough; no call opens n1 or starts a sync.
    const next = await openPage()
    await vi.waitFor(() => expect(server.texts()).toEqual(['T1 and the last words']))
    await vi.waitFor(() => expect(next.countQueuedWrites()).toBe(0))
    expect(next.loadDraft('n1')).toBeNull()
    // T0 is version 1, T1 version 2 and the draft version 3. Sending the draft twice would have
    // raised the number further.
    expect(server.notes.get('n1')?.version).toBe(3)
  })

  it('is converted to the format that the note has now', async () => {
    await die('T1 and the last words')
    const content = JSON.stringify({ type: 'doc', content: [line('T1', 1), line('theirs', 2)] })
    // The server now has two blocks, of which the first still says T1, the text the draft is based
    // on. The draft's change can thus be merged: its words go to the first block and "theirs"
    // stays.
    server.change('n1', { content, contentFormat: 'tiptap-json' })
    const next = await openPage()
    await vi.waitFor(() => expect(server.notes.get('n1')?.contentText).toMatch(/^T1 and the last words\s+theirs$/))
    await vi.waitFor(() => expect(next.countQueuedWrites()).toBe(0))
    expect([server.notes.size, next.loadDraft('n1')]).toEqual([1, null])
    // The other user's block has to come through with its id, not only with its text.
    expect(JSON.parse(server.notes.get('n1')?.content ?? '').content[1]).toEqual(line('theirs', 2))
  })

  it('is kept for the author’s decision if another user has changed the same text', async () => {
    await die('mine')
    server.change('n1', { content: 'theirs' })
    // Empties the log of requests, so that the `GET /notes/n1` awaited below must come from the
    // new page. Only then has it had a chance to compare the draft with the server.
    server.requests.length = 0
    const next = await openPage()
    await vi.waitFor(() => expect(server.requests).toContain('GET /notes/n1'))
    await next.syncNow()
    expect(server.texts()).toEqual(['theirs'])
    expect(next.loadDraft('n1')).toMatchObject({ content: 'mine' })
  })
})

describe('another device', () => {
  it('causes a copy only if both changed the same text', async () => {
    const page = await openPage()
    note = await page.api.getNote('n1')
    const events: unknown[] = []
    const listen = (event: Event) => events.push((event as CustomEvent).detail.resolvedLocal.content)
    window.addEventListener('sorna:note-conflict-auto-resolved', listen)

    server.change('n1', { content: 'X' })
    // The server is at version 2 with X while this text is based on version 1 and T0, so the same
    // text has changed on both sides.
    expect(await page.type(note, 'T1')).toBe('VERSION_CONFLICT')
    // The note is still open: later text belongs to the same conflict.
    expect(await page.type(note, 'T1 and more')).toBe('OFFLINE_WRITE_QUEUED')
    expect(page.loadDraft('n1')).toBeNull()
    await page.syncNow()
    window.removeEventListener('sorna:note-conflict-auto-resolved', listen)

    // T1 never becomes a note of its own: the later text replaced it in the same conflict before
    // the sync made the copy.
    expect(server.texts()).toEqual(['T1 and more', 'X'])
    expect(copies()[0]!.title).toMatch(/^Title.*\d{4}-\d\d-\d\d \d\d:\d\d.$/)
    expect(events).toEqual(['T1 and more'])
    expect(page.hasOpenConflict('n1')).toBe(false)
  })

  it('changed the text while the user here keeps typing: one copy contains all of it', async () => {
    const page = await openPage()
    note = await page.api.getNote('n1')
    server.change('n1', { content: 'X' })
    await page.type(note, 'T1')
    server.isDown = true
    // Puts a write without text between the saves of one conflict. It must not split the conflict
    // into several entries.
    await page.api.updateNote('n1', { isPinned: 1 }).catch(() => {})
    server.isDown = false
    await page.type(note, 'T1 on')
    await page.type(note, 'T1 on and')
    expect(page.loadOfflineQueue().filter(page.isVersionConflictItem)).toHaveLength(1)
    // Like the pane, for text typed while the copy was being created.
    const keepShowing = (event: Event) => {
      const { note: remote, copy } = (event as CustomEvent).detail
      page.recordVersionConflict('n1', { title: 'Title', content: 'T1 2 3' }, 1, remote, copy)
    }
    window.addEventListener('sorna:note-conflict-auto-resolved', keepShowing, { once: true })
    // The hook removes itself first and then types while the creation of the copy is held. "T1 2"
    // thus arrives between the moment the copy's text was sent and the moment it is confirmed.
    server.beforeRequest = async ({ method }) => {
      if (method !== 'POST') return undefined
      server.beforeRequest = () => undefined
      await page.type(note, 'T1 2')
    }
    await page.syncNow()
    // The first sync creates the copy, and its event records newer text. The second one has to
    // bring that text into the same copy.
    await page.syncNow()
    await page.type(note, 'T1 2 3 4')
    await page.syncNow()
    expect(server.texts()).toEqual(['T1 2 3 4', 'X'])

    // Another user edits the copy: their text stays, and this user's is appended.
    await page.type(note, 'T2')
    server.change(copies()[0]!.id, { content: 'edited copy' })
    await page.syncNow()
    // This user's text is joined by an empty line, with the other user's text first, because
    // replacing the copy would lose "edited copy".
    expect(server.texts()).toEqual(['X', 'edited copy\n\nT2'])
  })

  // `map` passes the index to `line` as well, so the first paragraph has the block id `blk_line0`,
  // the second `blk_line1`, and so on. All versions built here therefore share ids by position.
  const rich = (...lines: string[]) => JSON.stringify({ type: 'doc', content: lines.map(line) })
  const plain = (...lines: string[]) => lines.join('\n\n')
  // Reduces both formats to one string, such as `Head|a1|a2`, so Markdown and rich text can have
  // the same expected result.
  function linesOf({ content, contentFormat }: Note): string {
    if (contentFormat === 'markdown') return content.split('\n\n').join('|')
    return JSON.parse(content)
      .content.map((block: ReturnType<typeof line>) => block.content[0]!.text)
      .join('|')
  }
  const nothing = () => {}
  const lostAnswer = () => {
    server.losesNextAnswer = true
  }
  // This and the helpers below that change `copies()[0]` need an existing copy. They can run in
  // round 1 at the earliest, because the first copy is made by the sync that ends round 0.
  const edit = () => server.change(copies()[0]!.id, { content: rich('edited') })
  const trash = () => server.change(copies()[0]!.id, { isTrashed: 1 })
  const lock = () => server.change(copies()[0]!.id, { isLocked: 1 })
  const move = () => server.change(copies()[0]!.id, { notebookId: 'elsewhere' })
  const age = () => server.change(copies()[0]!.id, { updatedAt: '2026-01-01 00:00:00' })
  const refuse = (status: number) => () => {
    const path = `/notes/${copies()[0]!.id}`
    // Refuses only writes to the copy that exists now, as `path` is worked out once. Creating
    // another copy or writing to it still works.
    server.beforeRequest = (request) =>
      request.method === 'PUT' && request.path === path ? { status, body: { code: 'FORBIDDEN' } } : undefined
  }
  const rename = () => server.change(copies()[0]!.id, { title: 'Leftovers' })
  // Just before this page's copy is created, a note with the same id appears that belongs to u2.
  // The creation then meets a note that exists already, and the text has to be added to it: the
  // expected result has u1's lines below a line `u1:`.
  const makeTheirs = () => {
    server.beforeRequest = ({ path, method, body: { id = '' } }) => {
      const isCopy = method === 'POST' && path === '/notes'
      const updatedAt = new Date().toISOString()
      const theirs = { id, userId: 'u2', content: rich('Head', 'b1'), contentFormat: 'tiptap-json', updatedAt } as const
      if (isCopy) server.add(theirs)
      if (isCopy) server.beforeRequest = () => undefined
      return undefined
    }
  }
  const editUnheard = () => {
    lostAnswer()
    server.beforeRequest = ({ method, path }) => {
      const { id, content } = copies()[0]!
      // Waits for the page to read the copy after its save has arrived unheard: the flag is
      // cleared and the copy contains a2. Only then is b2 added, so the page sees its own
      // unconfirmed text and another user's line together and must keep both.
      if (method !== 'GET' || path !== `/notes/${id}` || server.losesNextAnswer || !content.includes('a2'))
        return undefined
      server.beforeRequest = () => undefined
      const { content: blocks } = JSON.parse(content)
      server.change(id, { content: JSON.stringify({ type: 'doc', content: [...blocks, line('b2', 9)] }) })
      return undefined
    }
  }

  // The columns are the name, the format, the function that writes it, the round in which
  // something happens, what happens, and the expected copies. One string means that all rounds
  // used the same copy; two mean that the first copy was left alone from round 1 on, as when it
  // was moved: `Head|a1`, then `Head|a2|a3`.
  it.each([
    ['a rich text', 'tiptap-json', rich, 0, nothing, ['Head|a1|a2|a3']],
    ['Markdown', 'markdown', plain, 0, nothing, ['Head|a1|a2|a3']],
    ['a rich text, first response lost', 'tiptap-json', rich, 0, lostAnswer, ['Head|a1 on|a2|a3']],
    ['a rich text, later response lost', 'tiptap-json', rich, 1, lostAnswer, ['Head|a1|a2 on|a3']],
    ['a rich text whose copy is edited', 'tiptap-json', rich, 1, edit, ['edited|a2|a3']],
    [
      'a rich text, later response lost, whose copy is edited',
      'tiptap-json',
      rich,
      1,
      editUnheard,
      ['Head|a1|a2 on|b2|a3'],
    ],
    [
      'a rich text for which another user creates a copy at the same time',
      'tiptap-json',
      rich,
      0,
      makeTheirs,
      ['Head|b1|u1:|a1|a2|a3'],
    ],
    ['a rich text whose copy is renamed', 'tiptap-json', rich, 1, rename, ['Head|a1|a2|a3']],
    ['a rich text whose copy is moved', 'tiptap-json', rich, 1, move, ['Head|a1', 'Head|a2|a3']],
    ['a rich text whose copy is an old one', 'tiptap-json', rich, 1, age, ['Head|a1', 'Head|a2|a3']],
    ['a rich text whose copy is trashed', 'tiptap-json', rich, 1, trash, ['Head|a1', 'Head|a2|a3']],
    ['a rich text whose copy is locked', 'tiptap-json', rich, 1, lock, ['Head|a1', 'Head|a2|a3']],
    ['a rich text whose copy is inaccessible', 'tiptap-json', rich, 1, refuse(403), ['Head|a1', 'Head|a2|a3']],
    ['a rich text whose copy is full', 'tiptap-json', rich, 1, refuse(413), ['Head|a1', 'Head|a2|a3']],
  ] as const)(
    'changes the same paragraph whenever the user pauses: %s',
    async (_, contentFormat, write, at, meanwhile, expected) => {
      // Takes the place of the plain n1 from the setup, so that the note has the format of this
      // case.
      server.add({ id: 'n1', content: write('Head', 'old'), contentFormat })
      const page = await openPage()
      for (const [round, own] of ['a1', 'a2', 'a3'].entries()) {
        // The note is loaded again in each round, so every conflict is a new one. In round 0 the
        // base is "old", the server gets "their1" and the user types "a1", all in the second
        // paragraph.
        note = await page.api.getNote('n1')
        server.change('n1', { content: write('Head', `their${round + 1}`) })
        expect(await page.type(note, write('Head', own))).toBe('VERSION_CONFLICT')
        if (round === at) {
          meanwhile()
          await page.syncNow()
          // Entries are left if the sync couldn't confirm its write, for instance after a lost
          // response. The user then types on, which is why "a1 on" or "a2 on" appears in some
          // expected results.
          if (page.countQueuedWrites() > 0) await page.type(note, write('Head', `${own} on`))
        }
        await page.syncNow()
      }
      expect(copies().map(linesOf)).toEqual(expected)
      // All copies are beside the note, or where a user has moved them.
      expect(copies().map(({ notebookId }) => notebookId)).not.toContain('')
      expect(page.countQueuedWrites()).toBe(0)
    },
  )

  it.each([
    ['a rich text', 'tiptap-json', rich, []],
    ['a rich text that another user extends at once', 'tiptap-json', rich, ['b1']],
    ['Markdown that another user extends at once', 'markdown', plain, ['b1']],
  ] as const)(
    'causes a copy that the browser sends twice, and the author is notified: %s',
    async (_, contentFormat, write, theirs) => {
      server.add({ id: 'n1', content: write('Head', 'old', 'end'), contentFormat })
      const page = await openPage()
      note = await page.api.getNote('n1')
      server.change('n1', { content: write('Head', 'theirs', 'end') })
      server.beforeRequest = ({ method, path, body }) => {
        if (method !== 'POST' || path !== '/notes') return undefined
        const updatedAt = new Date().toISOString()
        // Stores the copy under the id in the request before the request itself is handled, as if
        // it had arrived once already. In two of the cases the stored copy also has the line b1
        // from another user.
        server.add({ ...body, id: body.id!, updatedAt, content: write('Head', 'Bert n', 'end', ...theirs) })
        return undefined
      }
      const kept: ConflictResolvedDetail[] = []
      const listen = (event: Event) => kept.push((event as CustomEvent).detail)
      window.addEventListener('sorna:note-conflict-auto-resolved', listen, { once: true })
      await page.type(note, write('Head', 'Bert n', 'end'))
      await page.syncNow()
      const { copyNotices } = await import('./conflicts/copyNotices')
      expect(copyNotices.list()).toMatchObject([{ id: copies()[0]?.id }])
      // Like the pane, for text typed since.
      const content = write('Head', 'Bert naps', 'end')
      // "Bert n" in the copy is the user's own earlier text, so "Bert naps" has to replace it.
      // Treating it as foreign would leave both lines, and overwriting the whole copy would lose
      // b1.
      page.recordVersionConflict('n1', { title: 'Title', content, contentFormat }, 1, kept[0]!.note, kept[0]!.copy)
      await page.syncNow()
      expect(copies().map(linesOf)).toEqual([['Head', 'Bert naps', 'end', ...theirs].join('|')])
    },
  )

  it('may rename the note while its text is edited here', async () => {
    const page = await openPage()
    note = await page.api.getNote('n1')
    // The server's version rises although its text is still T0. The save from version 1 can be
    // merged, with the new title from one side and the text from the other.
    server.change('n1', { title: 'Renamed' })
    const saved = (await page.type(note, 'T1')) as Note
    expect(saved).toMatchObject({ title: 'Renamed', content: 'T1' })
    // A later title by this user is saved, even if it is the old one.
    await page.type(saved, 'T2', 'Title')
    expect(server.notes.get('n1')).toMatchObject({ title: 'Title', content: 'T2' })
    expect(copies()).toEqual([])
  })

  it('keeps its text when only the title was changed here', async () => {
    const page = await openPage()
    note = await page.api.getNote('n1')
    server.change('n1', { content: 'X' })
    // Sends only a title based on version 1, while the server has X at version 2. The two don't
    // touch the same field, so no copy is needed.
    const renamed = page.api.updateNote('n1', { title: 'Mine', version: 1, contentFormat: 'markdown' })
    await expect(renamed).rejects.toMatchObject({ code: 'OFFLINE_WRITE_QUEUED' })
    // The title is saved at once.
    await vi.waitFor(() => expect(server.notes.get('n1')).toMatchObject({ title: 'Mine', content: 'X' }))
    // The editor still shows T0: its next save must not count as based on X.
    expect(await page.type(note, 'T1')).toBe('VERSION_CONFLICT')
    await page.syncNow()
    expect(server.texts()).toEqual(['T1', 'X'])
  })

  it('deleted the note: the text becomes a new note', async () => {
    const page = await openPage()
    note = await page.api.getNote('n1')
    server.change('n1', { content: 'X' })
    await page.type(note, 'T1')
    // The conflict is already queued when the note disappears. The sync finds no note to compare
    // with, yet T1 must not be dropped with it.
    server.notes.delete('n1')
    await page.syncNow()
    expect(server.texts()).toEqual(['T1'])
    expect(page.loadOfflineQueue()).toEqual([])
  })

  it('removed write access: the note keeps the server’s text, and the new text becomes a note elsewhere', async () => {
    const page = await openPage()
    note = await page.api.getNote('n1')
    server.change('n1', { permission: 'read', workspaceId: 'w1' })
    // The first part decides what is refused, the second with which status: 403 for n1 itself and
    // 500 for the rest, including a copy in workspace w1. The text can only be stored by a new
    // note outside that workspace.
    server.beforeRequest = ({ method, path, body }) =>
      method === 'PUT' || body.workspaceId === 'w1'
        ? { status: path === '/notes/n1' ? 403 : 500, body: { code: 'FORBIDDEN' } }
        : undefined
    await page.type(note, 'A sentence')
    await page.syncNow()
    expect(server.texts()).toEqual(['A sentence', note.content])
    expect(page.loadOfflineQueue()).toEqual([])
  })

  it('removed write access, and the user’s copy was moved to a team: later text goes to a new private copy', async () => {
    const page = await openPage()
    note = await page.api.getNote('n1')
    server.change('n1', { permission: 'read' })
    server.beforeRequest = ({ path, method }) =>
      method === 'PUT' && path === '/notes/n1' ? { status: 403, body: { code: 'FORBIDDEN' } } : undefined
    // `copies()[0]` is the first copy in both rounds, so only "One" is moved to the team. "Two"
    // must not follow it there, where others could read it, and becomes a copy without a
    // workspace.
    for (const text of ['One', 'Two']) {
      await page.type(note, text)
      await page.syncNow()
      server.change(copies()[0]!.id, { workspaceId: 'team' })
    }
    expect(copies().map(({ content, workspaceId }) => [content, workspaceId ?? null])).toEqual([
      ['One', 'team'],
      ['Two', null],
    ])
  })

  it('removed write access of two users: each gets a separate copy', async () => {
    server.change('n1', { permission: 'read' })
    server.beforeRequest = ({ path, method }) =>
      method === 'PUT' && path === '/notes/n1' ? { status: 403, body: { code: 'FORBIDDEN' } } : undefined
    // Both users work on the same device one after the other. The second must not be led to the
    // first one's copy by data that is still stored.
    for (const writer of ['u1', 'u2']) {
      signIn(writer)
      const page = await openPage(writer)
      await page.type(await page.api.getNote('n1'), `A sentence of ${writer}`)
      await page.syncNow()
      page.leave()
    }
    expect(server.texts()).toEqual(['A sentence of u1', 'A sentence of u2', 'T0'])
  })

  it('removed write access after only the title was changed here: no copy is created', async () => {
    const page = await openPage()
    note = await page.api.getNote('n1')
    server.beforeRequest = ({ method }) => (method === 'PUT' ? { status: 403, body: { code: 'FORBIDDEN' } } : undefined)
    // The refusal reaches the caller as it is. A lost title is not worth a note of its own, in
    // contrast to text.
    const named = page.api.updateNote('n1', { title: 'Mine', version: 1, contentFormat: 'markdown' })
    await expect(named).rejects.toMatchObject({ code: 'FORBIDDEN' })
    await page.syncNow()
    expect(copies()).toEqual([])
  })

  it('allows writing only in this note: conflicting text becomes a note elsewhere', async () => {
    const page = await openPage()
    note = await page.api.getNote('n1')
    server.change('n1', { content: 'X' })
    // Refuses new notes that name a notebook, so a copy beside n1 is impossible. The text is
    // stored only if the creation is tried again without one.
    server.beforeRequest = ({ method, body }) =>
      method === 'POST' && body.notebookId ? { status: 403, body: { code: 'FORBIDDEN' } } : undefined
    await page.type(note, 'T1')
    await page.syncNow()
    expect(server.texts()).toEqual(['T1', 'X'])
  })

  it('disabled notes for a while: the text stays queued, and no copy is created', async () => {
    const page = await openPage()
    note = await page.api.getNote('n1')
    // The status is 403 as for missing write access, and only the code differs. This one is
    // temporary, so the text has to wait instead of moving to a copy.
    server.beforeRequest = ({ method }) =>
      method === 'PUT' ? { status: 403, body: { code: 'FEATURE_DISABLED' } } : undefined
    expect(await page.type(note, 'T1')).toBe('FEATURE_DISABLED')
    server.beforeRequest = () => undefined
    await page.type(note, 'T1 2')
    await page.syncNow()
    expect(server.texts()).toEqual(['T1 2'])
  })

  it('changed the text before a conflict was resolved: reopening the note starts from the server’s text', async () => {
    const page = await openPage()
    note = await page.api.getNote('n1')
    server.change('n1', { content: 'X' })
    await page.type(note, 'T1')
    const reopened = await page.api.getNote('n1')
    // The queued T1 belongs to a conflict with X. Offering it here would put it over the server's
    // text that the user has just opened.
    expect(page.takeOverQueuedText('n1')).toBeNull()
    // This save is based on version 2 and must go through although an unresolved conflict for the
    // same note is in the queue.
    expect(await page.type(reopened, 'X and more')).toMatchObject({ content: 'X and more' })
    await page.syncNow()
    expect(server.texts()).toEqual(['T1', 'X and more'])
  })
})

describe('two windows', () => {
  it('both keep their text written offline', async () => {
    const [a, b] = [await openPage(), await openPage()]
    note = await a.api.getNote('n1')
    await b.api.getNote('n1')
    server.isDown = true
    await a.type(note, 'from A')
    await b.type(note, 'from B')
    await a.type(note, 'more from A')
    // Three saves leave two entries: the second text of A replaces A's first one, but not that of
    // B, which exists nowhere else.
    expect(a.countQueuedWrites()).toBe(2)

    server.isDown = false
    const next = await openPage()
    await next.syncNow()
    expect(server.texts()).toEqual(['from B', 'more from A'].sort())
    expect(next.countQueuedWrites()).toBe(0)
  })

  it('both keep their text in a note that was created offline', async () => {
    const [a, b] = [await openPage(), await openPage()]
    server.isDown = true
    const created = (await a.api.createNote({ notebookId: 'nb', title: 'New', content: '', contentText: '' })) as Note
    await a.type(created, 'from A')
    await b.type(created, 'from B')
    server.isDown = false
    // B sends the entries of both pages. The creation has to go first, as the texts need the note;
    // then one text stays in it and the other becomes a copy. T0 is the unrelated n1.
    await b.syncNow()
    expect(server.texts()).toEqual(['T0', 'from A', 'from B'])
  })

  it('one shows the other’s unsent text, and changes it', async () => {
    const [a, b] = [await openPage(), await openPage()]
    note = await a.api.getNote('n1')
    server.isDown = true
    await a.type(note, 'T1')
    // As long as page A is open it may still change its text, so B must not take it over.
    expect(b.takeOverQueuedText('n1')).toBeNull()
    a.leave()
    // B learns of the closing with some delay, and the text can be taken over only after that.
    await vi.waitFor(() => expect(b.isOtherPageOpen(a.pageId)).toBe(false))
    const text = b.takeOverQueuedText('n1')!
    server.isDown = false
    expect(await b.type({ ...note, version: text.baseVersion! }, 'T1, changed')).toMatchObject({
      content: 'T1, changed',
    })
    await b.syncNow()
    expect(server.texts()).toEqual(['T1, changed'])
  })

  it('may write the queue at once and restore a resolved conflict: only one copy is created', async () => {
    const page = await openPage()
    note = await page.api.getNote('n1')
    server.change('n1', { content: 'X' })
    await page.type(note, 'T1')
    const key = Object.keys(localStorage).find((name) => name.startsWith('sorna-offline-queue')) ?? ''
    const older = page.loadOfflineQueue()
    await page.type(note, 'T1 2')
    // Puts back the entry with T1 beside the one with "T1 2", as can happen if two windows write
    // the stored queue at the same time. Both entries belong to one conflict and may produce only
    // one copy.
    localStorage.setItem(key, JSON.stringify([...older, ...page.loadOfflineQueue()]))
    await page.syncNow()
    expect(server.texts()).toEqual(['T1 2', 'X'])
  })

  it('notifies the page whose conflict another one has resolved', async () => {
    const [a, b] = [await openPage(), await openPage()]
    note = await a.api.getNote('n1')
    server.change('n1', { content: 'X' })
    await a.type(note, 'T1')
    // The listener is added before B syncs, as the event is not repeated. If it never came, `told`
    // would stay pending and the test would time out.
    const told = new Promise((resolve) =>
      window.addEventListener('sorna:note-conflict-auto-resolved', resolve, { once: true }),
    )
    await b.syncNow()
    await told
    expect(server.texts()).toEqual(['T1', 'X'])
  })
})

describe('the device', () => {
  it('reports that storage is full, and removes nothing that exists only here', async () => {
    const page = await openPage()
    note = await page.api.getNote('n1')
    server.isDown = true
    await page.type(note, 'kept')
    // A text of 3000 characters can't fit under this limit, whatever is removed.
    const full = fillStorage(2000)
    const long = 'x'.repeat(3000)
    // Since the text could not be queued, the caller gets the connection's error and not
    // `OFFLINE_WRITE_QUEUED`, which would claim that the text is kept.
    expect(await page.type(note, long)).toMatch(/TypeError/)
    expect(page.isTextStored('n1', { content: long })).toBe(false)
    expect(page.isTextStored('n1', { content: 'kept' })).toBe(true)
    // The draft has newer text than the save.
    page.saveDraft({
      noteId: 'n1',
      editorMode: 'tiptap',
      title: note.title,
      content: 'kept, and more',
      contentText: '',
      baseVersion: note.version,
      savedAt: Date.now(),
    })
    // The draft has moved on to newer text, but the queue still holds "kept", so this text still
    // counts as stored.
    expect(page.isTextStored('n1', { content: 'kept' })).toBe(true)
    full.mockRestore()
    server.isDown = false
    expect(await page.type(note, long)).toMatchObject({ content: long })
  })

  it('makes room by removing confirmed drafts and duplicate texts', async () => {
    const page = await openPage()
    note = await page.api.getNote('n1')
    const long = 'x'.repeat(1000)
    // This save is confirmed, so its draft is only a spare copy of what the server has and may go
    // when n2 needs the room.
    await page.type(note, long)
    server.add({ id: 'n2', content: 'T0' })
    const other = await page.api.getNote('n2')
    server.isDown = true
    fillStorage(4500)
    expect(await page.type(other, `${long}y`)).toBe('OFFLINE_WRITE_QUEUED')
    expect(page.isTextStored('n2', { content: `${long}y` })).toBe(true)
  })

  it('doesn’t bring back a confirmed draft as unsent text if storage stays full', async () => {
    const page = await openPage()
    note = await page.api.getNote('n1')
    const saved = (await page.type(note, 'Saved')) as Note
    const body = { title: saved.title, content: 'Saved', contentText: 'x'.repeat(9000), version: saved.version }
    // Leaves room for 100 more, far too little for the 9000 characters in `contentText`, so the
    // write can't be queued even after cleaning up.
    fillStorage(usedStorage() + 100)
    const write = { type: 'updateNote', noteId: 'n1', url: '/notes/n1', method: 'PUT', body } as const
    // The elements are evaluated in order, so the draft is read after the failed write. "Saved" is
    // on the server already; a draft that lost its confirmation would later be offered as unsent.
    expect([page.enqueueOfflineWrite(write), page.readDraft('n1')]).toEqual([false, null])
  })

  it('makes room by removing texts of conflict records, and reports when later text does not fit', async () => {
    const page = await openPage()
    note = await page.api.getNote('n1')
    server.change('n1', { content: 'X' })
    const long = 'x'.repeat(1000)
    await page.type(note, long)
    fillStorage(usedStorage() + 500)
    const text = { title: 'Title', content: long, contentText: '' }
    // The draft needs at least 1000 characters but only 500 are free. It fits because texts in
    // conflict records can be given up.
    expect(page.saveDraft({ noteId: 'n2', editorMode: 'md', ...text, baseVersion: 1, savedAt: Date.now() })).toBe(true)
    // The constant is the number 22, the legacy code of the browser's error for full storage. A
    // save that can't be kept must end with it and not look queued.
    expect(await page.type(note, long.repeat(9))).toBe(DOMException.QUOTA_EXCEEDED_ERR)
  })

  it('keeps a draft until its text is in the queue, even if storage is full', async () => {
    const page = await openPage()
    const text = { title: 'Title', content: 'x'.repeat(1000), contentText: '' }
    const draft = { noteId: 'n1', editorMode: 'md', ...text, baseVersion: 1, savedAt: Date.now() } as const
    const body = { ...text, version: 1 }
    const seen = new Set<string>()
    // Raises the limit in steps of 50 to pass through each stage, from no room at all to enough
    // for both the draft and the queue.
    for (let room = 0; room < 4000; room += 50) {
      const full = fillStorage(room)
      const isDraft = page.saveDraft(draft)
      const isQueued = page.enqueueOfflineWrite({
        type: 'updateNote',
        noteId: 'n1',
        url: '/notes/n1',
        method: 'PUT',
        body,
      })
      // Whatever the limit, the answer must agree with what the two writes reported, so a failed
      // queue write must not have removed the draft.
      expect(page.isTextStored('n1', text)).toBe(isDraft || isQueued)
      // A conflict record only refers to text in the queue.
      expect(page.recordVersionConflict('n1', body, 1, null)).toMatchObject({ noteId: 'n1' })
      seen.add(`${isDraft} ${isQueued}`)
      // The limit is lifted before clearing, and both stores are emptied, so each round starts
      // from the same state.
      full.mockRestore()
      page.forceClearDraft('n1')
      page.clearOfflineQueue()
    }
    // A set keeps the order in which values first occur: nothing fits, then only the draft, then
    // both. "false true" is missing, as the queue never gets the text without the draft having
    // fitted.
    expect([...seen]).toEqual(['false false', 'true false', 'true true'])
  })

  it('never removes a long draft to make room for its own change', async () => {
    const page = await openPage()
    note = await page.api.getNote('n1')
    // 21 characters repeated 3000 times make 63,000, so a second draft of this size can't fit
    // beside the first.
    const long = 'A line of a journal. '.repeat(3000)
    const saved = (await page.type(note, long)) as Note
    // The new draft adds only four characters to each of its two texts. It fits in the remaining
    // 100 if it takes the place of the old draft, and cleaning up must not remove the one just
    // written.
    fillStorage(usedStorage() + 100)
    const text = { title: note.title, content: `${long}More`, contentText: `${long}More` }
    const draft = { noteId: 'n1', editorMode: 'md', ...text, baseVersion: saved.version, savedAt: Date.now() } as const
    expect([page.saveDraft(draft), page.readDraft('n1')?.content === text.content]).toEqual([true, true])
  })

  it('removes the draft of a saved text if there is no room to mark it as confirmed', async () => {
    const page = await openPage()
    note = await page.api.getNote('n1')
    server.beforeRequest = ({ method }) => {
      // Storage becomes full while the save is on its way, after the draft was written. Marking
      // the draft as confirmed then fails, and one left unmarked would look like unsent text, so
      // it has to be removed.
      if (method === 'PUT') fillStorage(0)
      return undefined
    }
    await page.type(note, 'T1')
    expect(page.readDraft('n1')).toBeNull()
  })

  it('queues the newest text for the user who typed it', async () => {
    const page = await openPage()
    note = await page.api.getNote('n1')
    // The token is gone before the text is typed, as after signing out in another window. The page
    // must still file the text under u1, for whom it was opened.
    localStorage.removeItem('sorna-token')
    server.isDown = true
    await page.type(note, 'last words')

    signIn('u2')
    const other = await openPage('u2')
    expect(other.countQueuedWrites()).toBe(0)
    expect(other.loadDraft('n1')).toBeNull()
    server.isDown = false
    // u2's sync must neither send u1's text nor delete it; the last step shows that it is still
    // there for u1.
    await other.syncNow()
    expect(server.texts()).toEqual(['T0'])

    signIn('u1')
    await (await openPage()).syncNow()
    expect(server.texts()).toEqual(['last words'])
  })
})

describe('a pull', () => {
  it('keeps the previous text of a note that was changed elsewhere', async () => {
    const page = await openPage()
    await page.api.getNote('n1')
    server.change('n1', { content: 'T1', title: 'Renamed' })
    await page.syncNow()
    server.isDown = true
    // The pull has noticed the change but not loaded the new text. Offline, the note must be shown
    // as one consistent state, so title and version stay old along with T0.
    expect(await page.api.getNote('n1')).toMatchObject({ content: 'T0', title: 'Title', version: 1 })
    server.isDown = false
    // Opening the note online loads its text, which is what makes the new state available offline.
    await page.api.getNote('n1')
    server.isDown = true
    expect(await page.api.getNote('n1')).toMatchObject({ content: 'T1', title: 'Renamed', version: 2 })
  })

  it('is not needed to show saved text whose page was closed before the response', async () => {
    const first = await openPage()
    const note = await first.api.getNote('n1')
    const before = await first.getNote('n1')
    await first.type(note, 'T1')
    // Puts the old record back, which gives the state of a page that closed after the save was
    // confirmed but before the local note was updated.
    await first.putNote(before!)
    first.leave()
    server.isDown = true
    // Two visits, because the first could show T1 from a leftover that it uses up, and the second
    // would then fall back to T0.
    for (const _visit of [1, 2]) {
      const next = await openPage()
      expect(await next.api.getNote('n1')).toMatchObject({ content: 'T1', version: 2 })
      expect(next.takeOverQueuedText('n1')).toBeNull()
      next.leave()
    }
  })

  it('deletes nothing because of local data, and keeps notes with queued writes', async () => {
    const page = await openPage()
    await page.api.getNote('n1')
    const gone = server.add({ id: 'n3', content: 'only here' })
    await page.api.getNote('n3')
    // The note is stored locally some time after `getNote` has returned, so the test waits for it
    // before deleting the note on the server.
    await vi.waitFor(async () => expect(await page.getNote('n3')).toBeDefined())
    server.notes.delete('n3')

    // The list of notes can't be fetched, so the absence of n3 is not known. A failed pull must
    // not be taken for an empty list.
    server.beforeRequest = ({ path }) => (path.startsWith('/notes') ? { status: 503, body: {} } : undefined)
    expect(await page.syncNow()).toMatchObject({ ok: false })
    expect(await page.getNote('n3')).toMatchObject({ content: 'only here' })

    // Now the list arrives without n3, but the write stays queued because each PUT fails. That
    // entry is what keeps the local note.
    server.beforeRequest = ({ method }) => (method === 'PUT' ? { status: 503, body: {} } : undefined)
    await page.type(gone, 'more')
    await page.syncNow()
    expect(await page.getNote('n3')).toBeDefined()
    // Without the queued write nothing protects n3, and the next successful pull removes it. n1 is
    // still listed and keeps its cached text.
    page.clearOfflineQueue()
    server.beforeRequest = () => undefined
    await page.syncNow()
    expect(await page.getNote('n3')).toBeUndefined()
    expect(await page.getNote('n1')).toMatchObject({ content: 'T0', __detailCached: true })
  })

  it('keeps the notes of others for as long as they are shared', async () => {
    const page = await openPage()
    server.add({ id: 'n4', userId: 'somebody else', content: 'theirs' })
    await page.api.getNote('n4')
    await vi.waitFor(async () => expect(await page.getNote('n4')).toBeDefined())
    let shared = { status: 200, body: { nodes: [{ resourceId: 'n4' }] } as object }
    // The list of the user's own notes is empty in each round, so the list of shared notes alone
    // decides whether n4 stays.
    server.beforeRequest = ({ path, method }) => {
      if (path === '/knowledge-tree/shared-with-me') return shared
      return path === '/notes' && method === 'GET' ? { status: 200, body: [] } : undefined
    }
    await page.syncNow()
    // A failed request says nothing about sharing, so n4 stays. Only the successful empty list
    // below means that it is no longer shared.
    shared = { status: 503, body: {} }
    await page.syncNow()
    expect(await page.getNote('n4')).toMatchObject({ content: 'theirs' })
    shared = { status: 200, body: { nodes: [] } }
    await page.syncNow()
    expect(await page.getNote('n4')).toBeUndefined()
  })
})
