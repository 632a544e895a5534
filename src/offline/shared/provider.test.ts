import { IDBFactory, IDBTransaction } from 'fake-indexeddb'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import * as Y from 'yjs'
import { api } from '@/api'
import { base64ToBytes, bytesToBase64, realtimeClient, type YjsRefusal } from '@/api/realtime'
import type { Note } from '@/api/records'
import { ApiError } from '@/api/request'
import { pageId } from '../device/page'
import { getOfflineScope } from '../device/scope'
import { signIn } from '../testBench'
import { createDurabilityTracker } from './durability'
import { buildYjsDatabaseName, LocalCopy } from './localCopy'
import { YjsNoteProvider } from './provider'
import { countWaitingSharedNotes, sharedMarkerPrefix } from './sharedNotes'

/** Messages that the page has sent. */
let sent: { type: string; noteId: string; operationId?: string; update?: string }[]
let isOpen: boolean
let server: Y.Doc
let provider: YjsNoteProvider

const updates = () => sent.filter(({ type }) => type === 'y:update')

beforeEach(() => {
  signIn('u1')
  vi.stubGlobal('indexedDB', new IDBFactory())
  for (const method of ['warn', 'error'] as const) vi.spyOn(console, method).mockImplementation(() => {})
  sent = []
  isOpen = true
  server = new Y.Doc()
  server.getText('content').insert(0, 'stored')
  vi.spyOn(realtimeClient, 'isOpen').mockImplementation(() => isOpen)
  vi.spyOn(realtimeClient, 'connect').mockImplementation(() => {})
  vi.spyOn(realtimeClient as unknown as { sendRaw(message: object): boolean }, 'sendRaw').mockImplementation(
    (message) => {
      if (isOpen) sent.push(message as (typeof sent)[number])
      return isOpen
    },
  )
})

afterEach(() => {
  vi.useRealTimers()
  provider?.destroy()
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
  localStorage.clear()
})

async function open(): Promise<YjsNoteProvider> {
  provider = new YjsNoteProvider('n1', { userId: 'u1', username: 'ada' })
  if (isOpen) await vi.waitUntil(() => sent.some(({ type }) => type === 'y:join'))
  return provider
}

const answerJoin = () =>
  realtimeClient.emit('y:sync', { noteId: 'n1', state: bytesToBase64(Y.encodeStateAsUpdate(server)) })

/** After a reload, the text belongs to a closed page. */
function leaveMarkToEarlierPage(): void {
  for (const [key, mark] of Object.entries({ ...localStorage })) {
    if (!key.startsWith(sharedMarkerPrefix)) continue
    localStorage.removeItem(key)
    localStorage.setItem(key.replace(pageId, 'earlier'), String(mark).replace(pageId, 'earlier'))
  }
}

const refuse = (code: YjsRefusal) =>
  realtimeClient.emit('error', { noteId: 'n1', operationId: updates().at(-1)?.operationId, code })

it('sends each change, and reports it as saved once the server has stored it', async () => {
  await open()
  answerJoin()
  expect(provider.getDurabilityState().status).toBe('saved')
  expect(updates()).toHaveLength(0)
  provider.text.insert(6, ' words')
  expect(provider.getDurabilityState().status).toBe('saving')
  const { operationId, update = '' } = updates()[0]!
  realtimeClient.emit('y:ack', { noteId: 'n1', operationId: 'of another page' })
  expect(provider.getDurabilityState().dirty).toBe(true)
  realtimeClient.emit('y:ack', { noteId: 'n1', operationId })
  expect(provider.getDurabilityState()).toMatchObject({ status: 'saved', dirty: false })
  Y.applyUpdate(server, base64ToBytes(update))
  expect(server.getText('content').toString()).toBe('stored words')
})

it('keeps and counts offline changes, and sends them in one update, also after a reload', async () => {
  await open()
  answerJoin()
  isOpen = false
  realtimeClient.emit('close', {})
  provider.text.insert(6, ' away')
  provider.text.insert(0, 'far ')
  expect(provider.getDurabilityState().status).toBe('local')
  expect(countWaitingSharedNotes()).toBe(1)
  provider.destroy()
  leaveMarkToEarlierPage()
  isOpen = true
  sent = []
  await open()
  answerJoin()
  expect(updates()).toHaveLength(1)
  Y.applyUpdate(server, base64ToBytes(updates()[0]?.update ?? ''))
  expect(server.getText('content').toString()).toBe('far stored away')
  realtimeClient.emit('y:ack', { noteId: 'n1', operationId: updates()[0]?.operationId })
  expect(countWaitingSharedNotes()).toBe(0)
})

it('returns the part of the text that the server has stored', async () => {
  await open()
  expect(provider.readStoredText()).toBe(null)
  answerJoin()
  const undo = new Y.UndoManager(provider.text)
  const type = (at: number, key: string) => provider.text.insert(at, key)
  type(6, ' a')
  realtimeClient.emit('y:ack', { noteId: 'n1', operationId: updates()[0]?.operationId })
  type(8, 'b')
  type(9, 'c')
  provider.text.delete(0, 2)
  provider.text.delete(6, 1)
  server.getText('content').insert(0, 'Is ')
  const update = bytesToBase64(Y.encodeStateAsUpdate(server))
  realtimeClient.emit('y:update', { noteId: 'n1', update })
  refuse('other_format')
  type(0, 'late ')
  expect(provider.text.toString()).toBe('late Is ored ac')
  expect(provider.readStoredText()).toBe('Is stored a')
  undo.destroy()
})

it.each([
  ['forbidden', true],
  ['other_format', true],
  ['server_error', false],
  ['restoring', false],
] as const)('refused with "%s": final is %s', async (code, isFinal) => {
  await open()
  answerJoin()
  vi.useFakeTimers()
  provider.text.insert(6, '!')
  sent = sent.filter(({ type }) => type === 'y:update')
  refuse(code)
  vi.advanceTimersByTime(60_000)
  vi.useRealTimers()
  expect(provider.getRefusal()).toBe(isFinal ? code : null)
  expect(sent.some(({ type }) => type === 'y:join')).toBe(!isFinal)
  provider.text.insert(0, 'more')
  expect(updates()).toHaveLength(1)
})

it('joins again when the server lacks a change, and gives up only if that never helps', async () => {
  const joinAgain = () => {
    vi.advanceTimersByTime(2000)
    answerJoin()
  }
  await open()
  answerJoin()
  vi.useFakeTimers()
  sent = []
  for (const key of 'abc') provider.text.insert(6, key)
  const [first, ...rest] = updates()
  realtimeClient.emit('error', { noteId: 'n1', operationId: first?.operationId, code: 'server_error' })
  for (const { operationId } of rest) realtimeClient.emit('error', { noteId: 'n1', operationId, code: 'incomplete' })
  joinAgain()
  expect(sent.filter(({ type }) => type === 'y:join')).toHaveLength(1)
  refuse('incomplete')
  expect(provider.getRefusal()).toBe(null)
  joinAgain()
  refuse('incomplete')
  expect(provider.getRefusal()).toBe('incomplete')
})

it('has no text to save if it was refused without changes', async () => {
  await open()
  answerJoin()
  realtimeClient.emit('error', { noteId: 'n1', code: 'other_format' })
  expect([provider.getRefusal(), provider.getDurabilityState().dirty]).toEqual(['other_format', false])
})

it('works without a database, and reports that unsent text is only in memory', async () => {
  const open = () => {
    throw new Error('no room')
  }
  vi.stubGlobal('indexedDB', { open })
  provider = new YjsNoteProvider('n1', { userId: 'u1', username: 'ada' })
  await vi.waitUntil(() => sent.some(({ type }) => type === 'y:join'))
  answerJoin()
  expect(provider.isSafeToClose).toBe(true)
  provider.text.insert(0, 'new ')
  expect(provider.isSafeToClose).toBe(false)
  realtimeClient.emit('y:ack', { noteId: 'n1', operationId: updates()[0]?.operationId })
  expect(provider.isSafeToClose).toBe(true)
})

it('merges no document with another origin, and sends no update that is too large', async () => {
  await open()
  answerJoin()
  provider.text.insert(0, 'x'.repeat(2 ** 20 + 1))
  expect([provider.getRefusal(), updates().length]).toEqual(['too_large', 0])
  provider.destroy()
  sent = []
  await open()
  server = new Y.Doc()
  server.getText('content').insert(0, 'stored')
  answerJoin()
  expect(provider.getRefusal()).toBe('other_history')
  expect(provider.text.toString()).not.toContain('storedstored')
})

/** The note's text as stored in this browser for the next session. */
async function keptText(): Promise<string> {
  const doc = new Y.Doc()
  const copy = new LocalCopy(buildYjsDatabaseName('n1', 'u1'), doc)
  await copy.loaded
  copy.close()
  return doc.getText('content').toString()
}

it('treats its local copy as incomplete until the whole document could be stored', async () => {
  await open()
  answerJoin()
  isOpen = false
  realtimeClient.emit('close', {})
  // As with full storage, the error is only reported after the next change.
  vi.spyOn(IDBTransaction.prototype, 'commit').mockImplementationOnce(function (this: IDBTransaction) {
    this.abort()
  })
  provider.text.insert(0, 'large ')
  provider.text.insert(0, 'small ')
  await new Promise((resolve) => setTimeout(resolve, 20))
  expect(provider.isSafeToClose).toBe(false)
  provider.text.insert(0, 'next ')
  await vi.waitUntil(() => provider.isSafeToClose)
  expect(await keptText()).toBe('next small large stored')
})

it.each([
  ['is merged and sent', false],
  ['is left unchanged if the document has another origin', true],
])('a local copy that opens late %s', async (_, isRestored) => {
  await open()
  answerJoin()
  isOpen = false
  realtimeClient.emit('close', {})
  provider.text.insert(0, 'away ')
  await vi.waitUntil(async () => (await keptText()) === 'away stored')
  provider.destroy()
  if (isRestored) {
    server = new Y.Doc()
    server.getText('content').insert(0, 'stored')
  }
  isOpen = true
  sent = []
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  provider = new YjsNoteProvider('n1', { userId: 'u1', username: 'ada' })
  vi.advanceTimersByTime(3000)
  vi.useRealTimers()
  for (let turn = 0; turn < 10; turn += 1) await Promise.resolve()
  answerJoin()
  expect(provider.text.toString()).toBe('stored')
  await provider.copy.loaded.catch(() => {})
  await new Promise((resolve) => setTimeout(resolve))
  if (sent.filter(({ type }) => type === 'y:join').length > 1) answerJoin()
  expect(updates()).toHaveLength(isRestored ? 0 : 1)
  expect([provider.text.toString(), await keptText()]).toEqual([isRestored ? 'stored' : 'away stored', 'away stored'])
})

it('counts changes that the server has not stored', () => {
  const tracker = createDurabilityTracker()
  const states = [
    tracker.markLocalChange(2.7),
    tracker.markSent('a', { localChanges: 5 }),
    tracker.markLocalChange(),
    tracker.acknowledge('unknown', 'now'),
    tracker.acknowledge('a', 'then'),
    tracker.fail('a', 'server_error'),
    tracker.markDisconnected(),
    tracker.markSent('b', { coversAllLocalChanges: true }),
    tracker.fail('b', 'ack_timeout'),
    tracker.markServerBaseline('later'),
  ]
  expect(states.map(({ status, dirty, lastPersistedAt }) => [status, dirty, lastPersistedAt])).toEqual([
    ['local', true, null],
    ['saving', true, null],
    ['saving', true, null],
    ['saving', true, null],
    ['local', true, 'then'],
    ['error', true, 'then'],
    ['local', true, 'then'],
    ['saving', true, 'then'],
    ['error', true, 'then'],
    ['saved', false, 'later'],
  ])
})

it('sends text that another window has written offline in the same note before it closed', async () => {
  await open()
  answerJoin()
  isOpen = false
  realtimeClient.emit('close', {})
  const beside = new Y.Doc()
  const copy = new LocalCopy(buildYjsDatabaseName('n1', 'u1'), beside)
  await copy.loaded
  Y.applyUpdate(beside, Y.encodeStateAsUpdate(server), copy)
  beside.getText('content').insert(6, ' beside')
  await new Promise((resolve) => setTimeout(resolve, 50))
  copy.close()
  expect(provider.hasUnreadText).toBe(false)

  const mark = { noteId: 'n1', page: 'closed', isWaiting: true }
  localStorage.setItem(`${sharedMarkerPrefix}${getOfflineScope()}:n1:closed`, JSON.stringify(mark))
  expect(provider.hasUnreadText).toBe(true)
  await provider.loadUnreadText()
  expect(provider.text.toString()).toBe('stored beside')
  isOpen = true
  realtimeClient.emit('open', {})
  answerJoin()
  const { operationId, update = '' } = updates().at(-1)!
  Y.applyUpdate(server, base64ToBytes(update))
  expect(server.getText('content').toString()).toBe('stored beside')
  realtimeClient.emit('y:ack', { noteId: 'n1', operationId })
  expect(countWaitingSharedNotes()).toBe(0)
})

it('sends text by request if no WebSocket opens, and counts text typed meanwhile as unsent', async () => {
  await open()
  answerJoin()
  isOpen = false
  realtimeClient.emit('close', {})
  provider.text.insert(6, ' away')
  server.getText('content').insert(0, 'Others: ')
  const typed = [' and on', '']
  const note = { id: 'n1', version: 2, updatedAt: 'now' } as Note
  const exchange = vi.spyOn(api, 'exchangeYjsDocument').mockImplementation(async (_, update) => {
    Y.applyUpdate(server, base64ToBytes(update))
    const stateBase64 = bytesToBase64(Y.encodeStateAsUpdate(server))
    provider.text.insert(provider.text.length, typed.shift() ?? '')
    return { note, stateBase64 }
  })
  expect(await provider.syncByRequest()).toBe(note)
  expect(exchange).toHaveBeenCalledTimes(2)
  expect([provider.text.toString(), server.getText('content').toString()]).toEqual(
    Array(2).fill('Others: stored away and on'),
  )
  expect(provider.getDurabilityState().dirty).toBe(false)
  expect(countWaitingSharedNotes()).toBe(0)

  provider.text.insert(0, 'Later. ')
  exchange.mockRejectedValue(new ApiError('Not found', { status: 404 }))
  expect([await provider.syncByRequest(), provider.getDurabilityState().dirty]).toEqual([null, true])
  // The server may have the text although its response was lost: saving it in another way would duplicate it.
  exchange.mockRejectedValue(new TypeError('Failed to fetch'))
  await expect(provider.syncByRequest()).rejects.toThrow('Failed to fetch')
})
