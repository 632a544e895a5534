/*
 * Tests how text left in the local document of a shared note reaches the server or the offline
 * queue. Each test writes into a document opened through openSharedNote, then runs the full-save
 * fallback or the delivery of orphaned notes. The setup gives every test a new database, a closed
 * WebSocket and a stubbed server, so the fallback is the default path, and the last test overrides
 * this to take the connected one.
 */
import { IDBFactory } from 'fake-indexeddb'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { realtimeClient } from '@/api/realtime'
import type { LocalNote } from '@/api/services'
import { getOfflineScope } from '../device/scope'
import { ancestryOf, descendsFrom } from '../mergeBase/ancestry'
import { enqueueOfflineWrite } from '../queue/coalesce'
import { loadOfflineQueue } from '../queue/items'
import { setCurrentUser } from '../store/db'
import { getNote, putNote } from '../store/notes'
import { signIn } from '../testBench'
import { deliverSharedNotes, fallBackToFullSave } from './deliver'
import { closeSharedNote, openSharedNote } from './openNotes'
import { YjsNoteProvider } from './provider'
import { hasUnsentSharedText, sharedMarkerPrefix } from './sharedNotes'

beforeEach(() => {
  signIn('u1')
  setCurrentUser('u1')
  vi.stubGlobal('indexedDB', new IDBFactory())
  // A network that blocks only WebSocket connections.
  vi.spyOn(realtimeClient, 'isOpen').mockReturnValue(false)
  // Without an open event from here, only the mocked isOpen decides whether there is a connection.
  vi.spyOn(realtimeClient, 'connect').mockImplementation(() => {})
  const note = { id: 'n1', title: 'Title', content: 'stored', contentText: 'stored', version: 3 }
  // For example because it is too large for the document.
  vi.stubGlobal('fetch', async (address: string | Request) => {
    // The exchange is refused with 409, while any other request gets the note with the text
    // 'stored'. That differs from 'left here', so the fallback has something to queue.
    const isExchange = String(address instanceof Request ? address.url : address).endsWith('/yjs/exchange')
    return isExchange ? Response.json({ error: 'Refused' }, { status: 409 }) : Response.json(note)
  })
})

afterEach(() => {
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
  localStorage.clear()
})

it.each([false, true])(
  'saves the full text if the document can not be synced, unless it is open (%s)',
  async (isWrittenIn) => {
    const provider = openSharedNote('n1')!
    await provider.copy.loaded
    provider.text.insert(0, 'left here')
    const leaving = fallBackToFullSave(provider, { isFromEarlierSession: false })
    // The fallback is still waiting at its first await here, so this second opening comes before
    // it checks whether the document is used elsewhere.
    if (isWrittenIn) openSharedNote('n1')
    expect(await leaving).toBe(!isWrittenIn)
    expect(loadOfflineQueue().map(({ body }) => body?.content)).toEqual(isWrittenIn ? [] : ['left here'])
    // Balances the second openSharedNote call.
    if (isWrittenIn) await closeSharedNote(provider)
    await closeSharedNote(provider)
  },
)

it('does not replace newer text of this page by text of an earlier session', async () => {
  const provider = openSharedNote('n1')!
  await provider.copy.loaded
  provider.text.insert(0, 'left here')
  const body = { content: 'written since', version: 3 }
  enqueueOfflineWrite({ type: 'updateNote', noteId: 'n1', url: '/notes/n1', method: 'PUT', body })
  expect(await fallBackToFullSave(provider, { isFromEarlierSession: true })).toBe(true)
  const queue = loadOfflineQueue()
  // Both texts stay in the queue as separate items, the earlier session's after the newer one.
  expect(queue.map((item) => item.body?.content)).toEqual(['written since', 'left here'])
  // Neither text may count as based on the other, or one could replace the other without a
  // conflict being noticed.
  expect(descendsFrom(queue[1]?.ancestry, 'content', 'written since')).toBe(false)
  expect(descendsFrom(ancestryOf('n1', 3), 'content', 'left here')).toBe(false)
  await closeSharedNote(provider)
})

it('updates the local copy with sent text before the server has updated the note', async () => {
  const provider = openSharedNote('n1')!
  await provider.copy.loaded
  provider.text.insert(0, 'left here')
  // This read has to wait for the write transaction that the insert started, so the text is in the
  // database before the document is closed.
  await provider.copy.loadNewUpdates()
  await closeSharedNote(provider)
  // A page id other than this page's makes the text count as left by an earlier session.
  const mark = { noteId: 'n1', page: 'a-closed-page', isWaiting: true }
  localStorage.setItem(`${sharedMarkerPrefix}${getOfflineScope()}:n1:a-closed-page`, JSON.stringify(mark))
  const note = {
    id: 'n1',
    title: 'Title',
    content: 'stored',
    contentText: 'stored',
    contentFormat: 'markdown',
    version: 3,
  }
  await putNote({ ...note, __detailCached: true } as LocalNote)
  vi.spyOn(realtimeClient, 'isOpen').mockReturnValue(true)
  // Waits for the stored updates, since keepText reads the document's text right afterwards and
  // would otherwise find it empty.
  vi.spyOn(YjsNoteProvider.prototype, 'whenStored').mockImplementation(async function (this: YjsNoteProvider) {
    await this.copy.loaded
    return true
  })
  vi.spyOn(YjsNoteProvider.prototype, 'hasReadCopy', 'get').mockReturnValue(true)
  await deliverSharedNotes()
  // The stubbed server still answers 'stored', so 'left here' can only come from the document.
  expect([hasUnsentSharedText('n1'), (await getNote('n1'))?.content]).toEqual([false, 'left here'])
})
