/*
 * Tests the offline queue from merging writes to sending them and settling what the server has
 * confirmed. Short `Write` tuples become requests through `write` and complete queue items through
 * `itemOf`. Merging is tested on plain arrays with `addWrite`; replays start from a stored queue,
 * get scripted answers from a fake transport, and are judged by the counts they return and by what
 * `loadOfflineQueue` reads afterwards. The stored queue belongs to the signed-in user, so `u1` is
 * signed in before each test, and switching the user switches the queue.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import type { NoteListItem } from '@/api/records'
import type { OfflineWrite } from '@/api/services'
import { subscribeToasts } from '@/shell/feedback/toasts'
import { deriveConflictCopyId } from '../conflicts/copyId'
import { pageId } from '../device/page'
import { getServerScope } from '../device/scope'
import { extendAncestry } from '../mergeBase/ancestry'
import { contentFingerprint } from '../mergeBase/snapshots'
import { listItemsWithUnsentText } from '../reading/notesWithUnsentText'
import { signIn } from '../testBench'
import { addWrite, enqueueOfflineWrite, settleQueuedText } from './coalesce'
import { recordOfflineIdMapping } from './idMap'
import { loadOfflineQueue, type OfflineQueueItem, persistQueue, queueKey, shouldQueueOffline } from './items'
import { replayOfflineQueue, type TransportAnswer } from './replay'
import { retryAllQueueItems, retryQueueItem } from './retry'

/**
 * The page matters only to `itemOf`, which falls back to 'A'. `write` ignores it, so enqueued
 * writes get their page from the queue code.
 */
type Write = [type: 'create' | 'update' | 'delete', body?: Record<string, unknown>, page?: string]

const verbs = { create: 'POST', update: 'PUT', delete: 'DELETE' } as const

/**
 * A create is sent to the collection and the rest to the note's own path: ['update', { isPinned: 1
 * }] with 'n2' becomes an `updateNote` with PUT /notes/n2.
 */
function write([type, body]: Write, noteId = 'n1'): OfflineWrite {
  const url = type === 'create' ? '/notes' : `/notes/${noteId}`
  return { type: `${type}Note`, noteId, url, method: verbs[type], body }
}

/**
 * Builds an item as if it had just been enqueued. `fields` is spread last, so a test can override
 * whatever it needs, such as the retry count, the note id or the times.
 */
function itemOf(entry: Write, fields: Partial<OfflineQueueItem> = {}): OfflineQueueItem {
  // A missing body becomes null, as queue items require; undefined would be dropped when the queue
  // is stored as JSON.
  const [now, { body = null, ...request }] = [Date.now(), write(entry)]
  // Random, because items built in the same millisecond must differ: patching or removing by id
  // affects each item that has it.
  const id = `oq_${Math.random()}`
  return { ...request, body, id, enqueuedAt: now, writtenAt: now, retryCount: 0, page: entry[2] ?? 'A', ...fields }
}

beforeEach(() => {
  signIn('u1')
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})

describe('coalescing', () => {
  // Texts share version 1 unless a row says otherwise, so rows about merging don't depend on
  // versions by accident.
  const text = (content: string, version = 1) => ({ content, version })
  // Each row lists the writes in the order they are made and the queue expected afterwards, also
  // in order. With two pages, A2 takes the place of A1 at the front while B1 stays behind it. With
  // versions, text on 2 goes before queued text on 3, but a queued title on 3 merges with text on
  // 2 into one update on version 2.
  it.each<[string, Write[], Write[]]>([
    [
      'updates merge field by field',
      [
        ['update', text('T1')],
        ['update', { isPinned: 1 }],
      ],
      [['update', { ...text('T1'), isPinned: 1 }]],
    ],
    [
      'a trashed note keeps its text',
      [
        ['update', text('T1')],
        ['update', { isTrashed: 1 }],
      ],
      [['update', { ...text('T1'), isTrashed: 1 }]],
    ],
    [
      'a create includes later updates',
      [
        ['create', { title: 'New' }],
        ['update', text('T1')],
      ],
      [['create', { title: 'New', content: 'T1' }]],
    ],
    [
      'a delete removes updates, but not the create',
      [['create', {}], ['update', text('T1'), 'B'], ['delete']],
      [['create', {}], ['delete']],
    ],
    [
      'two pages keep their texts apart',
      [
        ['update', text('A1')],
        ['update', text('B1'), 'B'],
        ['update', text('A2')],
      ],
      [
        ['update', text('A2')],
        ['update', text('B1')],
      ],
    ],
    [
      'text based on a newly read note is queued separately',
      [
        ['update', text('T1')],
        ['update', text('X1', 5)],
      ],
      [
        ['update', text('T1')],
        ['update', text('X1', 5)],
      ],
    ],
    [
      'text based on an older version is queued before newer text',
      [
        ['update', text('T1', 3)],
        ['update', text('T2', 2)],
      ],
      [
        ['update', text('T2', 2)],
        ['update', text('T1', 3)],
      ],
    ],
    [
      'a version reached by the title alone is no base for the text',
      [
        ['update', { title: 'New', version: 3 }],
        ['update', text('T2', 2)],
      ],
      [['update', { title: 'New', ...text('T2', 2) }]],
    ],
  ])('%s', (_case, writes, expected) => {
    // Starts with an empty queue and passes each result on to the next write. The arrow function
    // around `itemOf` keeps `map` from passing the index as `fields`.
    const queue = writes.map((entry) => itemOf(entry)).reduce(addWrite, [])
    // Ids and times differ on each run, so just type and body are compared.
    expect(queue.map(({ type, body }) => [type, body])).toEqual(
      expected.map(([type, body]) => [`${type}Note`, body ?? null]),
    )
  })
})

it('bases text that continues queued text on the version that it has reached', () => {
  const queued = itemOf(['update', { content: 'T1', version: 3 }])
  // The ancestry marks T2 as a continuation of T1. Without it, the same two texts on versions 3
  // and 2 stay separate items, as the row about an older version shows.
  const next = itemOf(['update', { content: 'T2', version: 2 }], {
    ancestry: extendAncestry(undefined, { content: 'T1' }),
  })
  expect([queued, next].reduce(addWrite, [])).toMatchObject([{ body: { content: 'T2', version: 3 } }])
})

describe('a replay', () => {
  // Runs one replay with scripted answers. `first` is the head of the queue afterwards: the tested
  // item if it is still queued, otherwise whatever is left.
  const answers = async (item: OfflineQueueItem | undefined, ...row: (TransportAnswer | Error)[]) => {
    // The deletion of n2 shows whether the run went on after the tested item: it is sent if the
    // run continues, and still counts as remaining if the run stops.
    if (item) persistQueue([item, itemOf(['delete'], { noteId: 'n2', url: '/notes/n2' })])
    const transport = vi.fn(async () => {
      // When the script is used up, requests succeed, so rows needn't list an answer for n2. The
      // empty `data` matters: a 200 without data is not taken as a confirmation.
      const answer = row.shift() ?? { ok: true, status: 200, data: {} }
      // A thrown error stands for a request that got no answer, as when `fetch` fails.
      if (answer instanceof Error) throw answer
      return answer
    })
    const result = await replayOfflineQueue(transport)
    return { result, sent: transport.mock.calls.length, first: loadOfflineQueue()[0] }
  }
  // `data` is present even if empty, which marks the refusal as the server's own. A 404 with data
  // turns text into a conflict, while a 404 without it stops the run and leaves the item
  // unblocked.
  const refusal = (status: number, data = {}) => ({ ok: false, status, data })
  const update = (fields?: Partial<OfflineQueueItem>) => itemOf(['update', { content: 'T1', version: 1 }], fields)
  // Equals the maximum age in `items.ts`, 604,800,000 ms. An item of exactly this age has expired,
  // as the comparison there is `>=`. The row about the pin replaces the whole body, because an
  // item with text would never expire.
  const week = 7 * 24 * 3600 * 1000

  // Columns are the name, the first item, the answers in order and the expected outcome. `sent`
  // includes the request for n2: a new note refused with 404 for its folder is sent again without
  // it, and n2 follows, which makes 3. The retry limit is 10, so a server error at `retryCount` 9
  // blocks the item, while an unreachable server at the same count does not.
  it.each<[string, OfflineQueueItem, (TransportAnswer | Error)[], { sent: number; result: object; first?: object }]>([
    [
      'stops at a server error',
      update(),
      [refusal(503)],
      {
        sent: 1,
        result: { success: 0, failed: 1, remaining: 2 },
        first: { errorCode: 'HTTP_503', retryCount: 1, blocked: false },
      },
    ],
    [
      'stops if the server is unreachable, without blocking the item',
      update({ retryCount: 9 }),
      [new TypeError('Failed to fetch')],
      { sent: 1, result: { remaining: 2 }, first: { errorCode: 'NETWORK_ERROR', blocked: false } },
    ],
    [
      'does not treat a web page as a confirmation',
      update(),
      [{ ok: true, status: 200 }],
      { sent: 1, result: { success: 0, remaining: 2 }, first: { errorCode: 'NETWORK_ERROR', body: { content: 'T1' } } },
    ],
    [
      'does not treat a web page as a refusal',
      update(),
      [{ ok: false, status: 404 }],
      { sent: 1, result: { remaining: 2 }, first: { errorCode: 'HTTP_404', blocked: false, body: { content: 'T1' } } },
    ],
    [
      'gives up after ten server errors',
      update({ retryCount: 9 }),
      [refusal(500)],
      { sent: 1, result: { remaining: 2 }, first: { errorCode: 'MAX_RETRY_REACHED', blocked: true } },
    ],
    [
      'keeps everything queued when the session has expired',
      update(),
      [refusal(401)],
      { sent: 1, result: { success: 0, failed: 0, remaining: 2 }, first: { retryCount: 0 } },
    ],
    [
      'keeps everything queued for a disabled account',
      update(),
      [refusal(403, { code: 'ACCOUNT_DISABLED' })],
      { sent: 1, result: { failed: 0, remaining: 2 }, first: { retryCount: 0 } },
    ],
    [
      'blocks a refused item and continues',
      update(),
      [refusal(413, { error: 'too large' })],
      {
        sent: 2,
        result: { success: 1, failed: 1, remaining: 1 },
        first: { errorCode: 'HTTP_413', message: 'HTTP 413: too large', retryable: false },
      },
    ],
    [
      'reports a size limit of a proxy as retryable',
      update(),
      [refusal(413)],
      { sent: 2, result: { failed: 1 }, first: { message: expect.stringContaining('proxy'), retryable: true } },
    ],
    [
      'turns text for a deleted note into a conflict',
      update(),
      [refusal(404)],
      { sent: 2, result: { remaining: 1 }, first: { conflict: true, body: { content: 'T1' } } },
    ],
    [
      'turns text into a conflict when write access was lost',
      update(),
      [refusal(403, { code: 'FORBIDDEN' })],
      { sent: 2, result: { remaining: 1 }, first: { conflict: true, body: { content: 'T1' } } },
    ],
    [
      'keeps text queued while notes are disabled in its workspace, and continues',
      update(),
      [refusal(403, { code: 'FEATURE_DISABLED' })],
      { sent: 2, result: { success: 1, failed: 0, remaining: 1 }, first: { retryCount: 0, body: { content: 'T1' } } },
    ],
    [
      'sends a note without its folder if that was deleted',
      itemOf(['create', { title: 'New', notebookId: 'gone' }]),
      [refusal(404), { ok: true, status: 200, data: { version: 1 } }],
      { sent: 3, result: { success: 2, remaining: 0 } },
    ],
    [
      'keeps the folder of a new note if the note above it was deleted',
      itemOf(['create', { title: 'New', notebookId: 'nb', parentId: 'note:gone' }], { merged: true }),
      [refusal(404), refusal(500)],
      { sent: 2, result: { failed: 1 }, first: { body: { title: 'New', notebookId: 'nb' } } },
    ],
    [
      'moves a new note to the personal space if write access to its workspace was lost',
      itemOf(['create', { title: 'New', notebookId: 'closed', workspaceId: 'team' }]),
      [
        refusal(403, { code: 'FORBIDDEN' }),
        refusal(403, { code: 'FORBIDDEN' }),
        { ok: true, status: 200, data: { version: 1 } },
      ],
      { sent: 4, result: { success: 2, remaining: 0 } },
    ],
    [
      'reports that a note can not be moved to an inaccessible folder',
      itemOf(['update', { notebookId: 'closed' }]),
      [refusal(403, { code: 'FORBIDDEN' })],
      {
        sent: 2,
        result: { failed: 1, remaining: 1 },
        first: { errorCode: 'FORBIDDEN', body: { notebookId: 'closed' } },
      },
    ],
    [
      'turns text for a note that was deleted with its folder into a conflict',
      itemOf(['update', { content: 'T1', version: 1, notebookId: 'gone' }]),
      [refusal(404), refusal(404), refusal(404)],
      { sent: 4, result: { remaining: 1 }, first: { conflict: true, body: { content: 'T1' } } },
    ],
    [
      'counts the deletion of an already deleted note as sent',
      itemOf(['delete']),
      [refusal(404)],
      { sent: 2, result: { success: 2, remaining: 0 } },
    ],
    [
      'counts a create that the server already has as sent',
      itemOf(['create', { title: 'New' }]),
      [refusal(409, { code: 'NOTE_ID_CONFLICT' })],
      { sent: 2, result: { success: 2, remaining: 0 } },
    ],
    [
      'does not send a pin after a week',
      { ...update({ enqueuedAt: Date.now() - week, writtenAt: Date.now() - week }), body: { isPinned: 1 } },
      [],
      { sent: 1, result: { failed: 1, remaining: 1 }, first: { errorCode: 'QUEUE_ITEM_EXPIRED', retryable: true } },
    ],
    [
      'sends text of any age',
      update({ enqueuedAt: 0, writtenAt: 0, blocked: true, errorCode: 'QUEUE_ITEM_EXPIRED' }),
      [{ ok: true, status: 200, data: { version: 2 } }],
      { sent: 2, result: { success: 2, remaining: 0 } },
    ],
    [
      'skips a conflict',
      update({ conflict: true, blocked: true }),
      [],
      { sent: 1, result: { success: 1, failed: 0, remaining: 1 } },
    ],
  ])('%s', async (_case, item, row, { sent, result, first }) => {
    const outcome = await answers(item, ...row)
    expect(outcome.sent).toBe(sent)
    expect(outcome.result).toMatchObject(result)
    // Rows without `first` expect an empty queue or a skipped conflict, so a leftover of another
    // kind fails here.
    if (first) expect(outcome.first).toMatchObject(first)
    else if (outcome.first) expect(outcome.first.conflict).toBe(true)
  })

  it('notifies the user if a note could not be moved because the folder was deleted', async () => {
    const notified: string[] = []
    const stop = subscribeToasts((toasts) => notified.push(...toasts.map(({ message }) => message)))
    const note = { ok: true, status: 200, data: { version: 1, title: 'Barrel' } }
    // The queued body has no title, so the name in the message comes from the server's answer.
    // Three requests concern this note, the first of them refused, and the fourth deletes n2.
    const { sent, result } = await answers(itemOf(['update', { notebookId: 'gone' }]), refusal(404), note, note)
    // Unsubscribes before the assertions, so that a failing one doesn't leave the listener behind
    // for later tests.
    stop()
    expect({ sent, result }).toMatchObject({ sent: 4, result: { success: 2, remaining: 0 } })
    expect(notified.at(-1)).toContain('“Barrel” stays where it was')
  })

  // The second row continues the first: after the 404 the note is sent without its folder, and
  // after the 403 without its workspace too. The message names the place where the note finally
  // ended up.
  it.each([
    ['is at the top level', [refusal(404)]],
    ['personal space', [refusal(404), refusal(403, { code: 'FORBIDDEN' })]],
  ])('notifies the user that a new note %s', async (message, refusals) => {
    const notified: string[] = []
    const stop = subscribeToasts((toasts) => notified.push(...toasts.map(({ message }) => message)))
    const item = itemOf(['create', { title: 'New', notebookId: 'gone', workspaceId: 'team' }])
    await answers(item, ...refusals, { ok: true, status: 200, data: { version: 1 } })
    stop()
    expect(notified.at(-1)).toContain(message)
  })

  it('notifies the user if text was saved in a trashed note, unless they have trashed it themselves', async () => {
    const notified: string[] = []
    const stop = subscribeToasts((toasts) => notified.push(...toasts.map(({ message }) => message)))
    // Both answers report a trashed note, so the difference must come from the queued body: the
    // first item sets `isTrashed` itself, the second contains just text.
    const arrived = (title: string) => ({ ok: true, status: 200, data: { version: 2, title, isTrashed: 1 } })
    await answers(itemOf(['update', { content: 'Words', isTrashed: 1 }]), arrived('Own'))
    await answers(update(), arrived('Barrel'))
    stop()
    // One message for two saves proves that the user's own trashing stayed silent; the next line
    // proves which note was reported.
    expect(notified.filter((message) => message.includes('trash'))).toHaveLength(1)
    expect(notified.at(-1)).toContain('“Barrel” was moved to the trash')
  })

  it('keeps the folder that was chosen while the first one turned out to be deleted', async () => {
    enqueueOfflineWrite(write(['create', { title: 'New', notebookId: 'gone' }]))
    const sent: unknown[] = []
    await replayOfflineQueue(async (_path, _method, body) => {
      sent.push((body as { notebookId?: string }).notebookId)
      if (sent.length > 1) return { ok: true, status: 200, data: { id: 'n1', version: 1 } }
      // Arrives while the create is still on its way, so the 404 below refers to a folder that the
      // queued item no longer has. Dropping the folder at that point would lose the user's new
      // choice.
      enqueueOfflineWrite(write(['update', { notebookId: 'picked' }]))
      return refusal(404)
    })
    // Further requests are ignored here; what counts is that the second one carries the picked
    // folder.
    expect(sent.slice(0, 2)).toEqual(['gone', 'picked'])
  })

  it('sends text that was merged in during the request with the next run, on the confirmed version', async () => {
    enqueueOfflineWrite(write(['update', { content: 'T1', version: 1 }]))
    // T2 is merged into the item while T1 is being sent. The answer confirms T1 as version 2, so
    // the item must stay queued with its newer text.
    const transport = vi.fn(async () => {
      enqueueOfflineWrite(write(['update', { content: 'T2', version: 1 }]))
      return { ok: true, status: 200, data: { id: 'n1', title: '', content: 'T1', version: 2 } }
    })
    const [one, two] = [replayOfflineQueue(transport), replayOfflineQueue(transport)]
    // A call during a run returns the promise of that run. A second run would send the same item
    // twice.
    expect(one).toBe(two)
    await one
    expect(transport).toHaveBeenCalledTimes(1)
    // T2 was written on version 1 but continues the confirmed T1, so it moves to version 2. Left
    // on 1, it would look outdated to the server.
    expect(loadOfflineQueue()).toMatchObject([{ body: { content: 'T2', version: 2 }, page: pageId }])
  })

  it('never sends one user’s text with another user’s session', async () => {
    // Stored directly, so the two updates of the same note are not merged and a second request
    // would be due.
    persistQueue([update(), update()])
    const transport = vi.fn(async () => {
      // The user changes while the first request is running, so the next one would already use the
      // session of u2.
      signIn('u2')
      return { ok: true, status: 200, data: { id: 'n1', version: 2 } }
    })
    await replayOfflineQueue(transport)
    expect(transport).toHaveBeenCalledTimes(1)
    signIn('u1')
    // The confirmed item was removed from the queue of u1 although u2 was signed in when the
    // answer arrived; the unsent one is still there.
    expect(loadOfflineQueue()).toHaveLength(1)
  })
})

it('allows manual retries of everything except conflicts', () => {
  // The first item has reached the retry limit and is blocked; a manual retry must clear both the
  // count and the block.
  const [failed, conflict] = [
    itemOf(['update'], { blocked: true, retryCount: 10 }),
    itemOf(['update'], { conflict: true }),
  ]
  persistQueue([failed, conflict])
  expect([retryQueueItem(conflict.id), retryQueueItem('none'), retryQueueItem(failed.id)]).toEqual([false, false, true])
  expect(loadOfflineQueue()[0]).toMatchObject({ retryCount: 0 })
  expect(loadOfflineQueue()[0]!.blocked).toBeUndefined()
  // Nothing is left to retry: the failed item was reset above, and conflicts are excluded.
  expect(retryAllQueueItems()).toBe(0)
})

it('gives notes of earlier clients their server id', () => {
  persistQueue([itemOf(['update'], { noteId: 'local-1', url: '/notes/local-1' })])
  // Both the note id and the id inside the url must change, or the item would still be sent to
  // /notes/local-1.
  recordOfflineIdMapping('local-1', 's1')
  expect(loadOfflineQueue()).toMatchObject([{ noteId: 's1', url: '/notes/s1' }])
})

it('hands the queue of earlier clients to the first user who signs in', () => {
  // Earlier clients stored no `writtenAt`; reading the queue fills it in from `enqueuedAt`, which
  // is checked below.
  const { writtenAt: _time, ...old } = itemOf(['update', { content: 'T1' }])
  localStorage.setItem('sorna-offline-queue', JSON.stringify([old]))
  // An anonymous scope gets nothing and leaves the old queue in place for the first real user.
  expect(loadOfflineQueue('server:anonymous')).toEqual([])
  // As long as the user has a queue of their own, the old one is not looked at. It is adopted at
  // the first read after that queue is empty.
  persistQueue([itemOf(['create'])])
  expect(loadOfflineQueue()).toMatchObject([{ type: 'createNote' }])
  persistQueue([])
  expect(loadOfflineQueue()).toMatchObject([{ body: { content: 'T1' }, writtenAt: old.enqueuedAt }])
  signIn('u2')
  // Adoption removed the unscoped key, so the next user can't receive the same items again.
  expect(loadOfflineQueue()).toEqual([])
})

// A 429 is an answer below 500 and therefore not queued. The headings path has a second segment
// after the id, which the note route doesn't allow, GET is no write, and an aborted request was
// stopped on purpose.
it.each([
  ['/notes', 'POST', new TypeError('offline'), true],
  ['/notes/n1', 'PUT', { status: 503 }, true],
  ['/notes/n1', 'PUT', { status: 429 }, false],
  ['/notes/n1/headings', 'PUT', new TypeError('x'), false],
  ['/notes/n1', 'GET', new TypeError('x'), false],
  ['/notes/n1', 'DELETE', new DOMException('stop', 'AbortError'), false],
])('queues %s %s after %o: %s', (path, method, error, queued) => {
  expect(shouldQueueOffline(path, method, error)).toBe(queued)
})

// These values end up in stored data. If one of them changed, queues already on a device would not
// be found under their key, and stored fingerprints would no longer match their texts.
it('keeps its storage format', () => {
  expect([contentFingerprint('abc'), contentFingerprint('')]).toEqual(['3:1a47e90b', '0:811c9dc5'])
  expect(deriveConflictCopyId('abc')).toBe('440edf40-be20-475c-b3cc-a02be83790f2')
  localStorage.setItem('sorna-server-url', 'https://Notes.example.org/')
  // The host is in lower case and the trailing slash is gone, so both spellings of the address
  // lead to the same queue.
  expect(queueKey()).toBe('sorna-offline-queue:v2:https%3A%2F%2Fnotes.example.org:u1')
  vi.stubGlobal('sornaDesktop', { isDesktop: true })
  localStorage.setItem('sorna-server-url', 'http://127.0.0.1:4000')
  // In the desktop app with a local server, the scope is a fixed name that doesn't contain the
  // address or its port.
  expect(getServerScope()).toBe('local-desktop')
  vi.unstubAllGlobals()
})

describe('after a confirmed save', () => {
  // Written one second after the time that `settled` passes on, so it counts as text that the
  // confirmed request didn't include.
  const waiting = (body: Record<string, unknown>) => itemOf(['update', body, pageId], { writtenAt: Date.now() + 1000 })
  const server = { id: 'n1', version: 5, title: 'Title', content: 'a' }
  const settled = (item: OfflineQueueItem, confirmed: typeof server, sent: object) =>
    settleQueuedText([item], confirmed, sent, Date.now(), pageId).map(({ body }) => body)
  it('keeps later text queued on the version that it is based on', () => {
    const later = waiting({ title: 'Title', content: 'ab', version: 4 })
    // The server holds exactly the text that was sent, so 'ab' may move from version 4 to 5.
    expect(settled(later, server, { content: 'a' })).toEqual([{ title: 'Title', content: 'ab', version: 5 }])
    // The server has merged it with others' changes, which the later text lacks.
    expect(settled(later, { ...server, content: 'a, theirs' }, { content: 'a' })).toMatchObject([{ version: 4 }])
  })

  it('does not confirm the text when only the title was saved', () => {
    const later = waiting({ title: 'Title', content: 'ab', version: 4 })
    // The request contained no text, so 'theirs' is someone else's. On version 5, 'ab' would
    // replace it without a conflict being noticed.
    expect(settled(later, { ...server, content: 'theirs' }, { title: 'Title' })).toMatchObject([{ version: 4 }])
  })
})

// The second text has a newer base and no ancestry, so page A has gone on from a newly read note.
// The first item is detached from the page, and later saves of A can't raise its version.
it('does not confirm a text that its page no longer continues', () => {
  const queue = addWrite(
    [itemOf(['update', { content: 'a', version: 2 }])],
    itemOf(['update', { content: 'b', version: 3 }]),
  )
  expect(queue.map(({ page }) => page)).toEqual(['none', 'A'])
})

it('applies unsent changes to the rows that the server lists', () => {
  const row = { id: 'n1', title: 'Harbour', contentText: 'old words', textLength: 9, version: 1 } as NoteListItem
  const other = { ...row, id: 'n2' }
  enqueueOfflineWrite(write(['update', { content: 'new words', contentText: 'new words', version: 1 }]))
  enqueueOfflineWrite(write(['update', { isPinned: 1 }], 'n2'))
  // The queued body of n1 has no title, so the listed one stays. The listed length belongs to the
  // old text and is therefore cleared.
  const [shown, same] = listItemsWithUnsentText([row, other])
  expect(shown).toMatchObject({ title: 'Harbour', contentText: 'new words', textLength: undefined })
  // A queued pin changes no text, so the very same row object is returned.
  expect(same).toBe(other)
  enqueueOfflineWrite(write(['update', { isTrashed: 1 }], 'n2'))
  const trashed = { ...other, isTrashed: 1 } as const
  // Both rows have the id n2. The one the server doesn't list as trashed yet is hidden, while the
  // one it already lists as trashed stays.
  expect(listItemsWithUnsentText([other, trashed])).toEqual([trashed])
})
