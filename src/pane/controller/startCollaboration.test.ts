/*
 * Checks that text typed into a shared document survives lost connections, rejected requests,
 * closed pages and replaced versions without being dropped or doubled. Two stores take part: the
 * note records of the test server and the shared documents, which a test can change or cut off
 * separately. `openSharedNote` brings a pane into the document, then a test types through `write`,
 * causes a failure and compares the document, the server's texts and the offline queue. Tests that
 * reopen the note close the first page beforehand and import the modules again after `openPage`.
 */
import { act, cleanup } from '@testing-library/react'
import { IDBFactory } from 'fake-indexeddb'
import { afterEach, expect, it, vi } from 'vitest'
import type { Note } from '@/api/records'
import { TestDocuments } from '@/offline/shared/testDocuments'
import { closeAllPages, openPage, signIn, TestServer } from '@/offline/testBench'

// Restoring mocks doesn't undo the `indexedDB` stub, so globals are reset separately. Without that
// and the cleared local storage, stored text could reach the next test.
afterEach(() => {
  cleanup()
  closeAllPages()
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
  localStorage.clear()
})

/** Opens a Markdown note with a realtime connection. */
async function openSharedNote() {
  // The failures caused here are logged on purpose, for example by a rejected save, and would
  // clutter the test output.
  for (const method of ['warn', 'error'] as const) vi.spyOn(console, method).mockImplementation(() => {})
  vi.stubGlobal('indexedDB', new IDBFactory())
  signIn('u1')
  const server = new TestServer()
  server.add({ id: 'n1', content: 'last line' })
  const documents = new TestDocuments()
  documents.create('n1', 'last line')
  const page = await openPage()
  const { openPane } = await import('./testPane')
  const { realtimeClient } = await import('@/api/realtime')
  const { openSharedNote } = await import('@/offline/shared/openNotes')
  const pane = await openPane(await page.api.getNote('n1'))
  // Set before connecting, so that the editor already agrees to join when the connection comes up.
  pane.editor.startCollaboration = () => true
  realtimeClient.connect()
  await act(() => vi.waitUntil(() => page.isEditedInDocument('n1')))
  const { text } = openSharedNote('n1')!
  // Reads the length at each call, so text is always appended, and goes into the shared text
  // directly instead of through the editor.
  const write = (content: string) => act(async () => text.insert(text.length, content))
  return { server, documents, page, pane, realtimeClient, write }
}

it.each([
  ['the page knows the first version alone', false],
  ['the page has heard of a newer one with a letter on its way', true],
])('keeps each character once when notes are disabled during continuous typing: %s', async (_, isTold) => {
  const { server, documents, page, pane, realtimeClient, write } = await openSharedNote()
  // Eight separate insertions, one for each character, as in continuous typing.
  for (const key of ' v0 v1 v') await write(key)
  await vi.waitUntil(() => documents.text('n1') === 'last line v0 v1 v')
  await pane.settled()
  // The server's record lags behind the document: it lacks the final " v" and gets version 2.
  server.change('n1', { content: 'last line v0 v1' })
  let operationId = ''
  // Claims that the update was sent although it goes nowhere, and keeps its id so that the
  // rejection below can name it.
  vi.spyOn(realtimeClient, 'yUpdate').mockImplementation((_noteId, _update, id) => {
    operationId = id
    return true
  })
  await write('2')
  // Comes before the next server change, so the page hears of version 2 but not of the one after
  // it.
  if (isTold) await act(async () => realtimeClient.emit('note:list-updated', { note: server.notes.get('n1')! }))
  server.change('n1', { content: documents.text('n1') })
  server.beforeRequest = () => ({ status: 403, body: { error: 'off', code: 'FEATURE_DISABLED' } })
  await act(async () => realtimeClient.emit('error', { noteId: 'n1', operationId, code: 'not_found' }))
  await pane.settled()
  // The queued text is complete, but its base is the version this page knew. The server already
  // has "last line v0 v1 v", so a careless merge with the older base would repeat characters.
  expect(page.loadOfflineQueue()).toMatchObject([{ body: { content: 'last line v0 v1 v2', version: isTold ? 2 : 1 } }])
  await pane.type('last line v0 v1 v2 v3')
  // Returning undefined lets requests through to the test server again.
  server.beforeRequest = () => undefined
  await page.sendWaitingNotes()
  // A single text also proves that no conflict copy was created.
  expect(server.texts()).toEqual(['last line v0 v1 v2 v3'])
})

it('uses a shared document with unsent text although the server returns a newer version', async () => {
  const { server, documents, page, write } = await openSharedNote()
  await act(() => vi.waitUntil(() => documents.text('n1') === 'last line'))
  // Goes down before the connections are closed, so that reconnecting can't deliver the text typed
  // next.
  documents.isDown = true
  documents.closeConnections()
  await write(', and hal')
  cleanup()
  page.leave()
  // Changes only the record. The shared document still says "last line".
  server.change('n1', { content: 'Others: last line' })

  const next = await openPage()
  const { openPane } = await import('./testPane')
  const { openSharedNote: openDocument } = await import('@/offline/shared/openNotes')
  const { loadNoteCachedFirst } = await import('@/notes/noteLoadSource')
  const { applyRevalidated } = await import('@/notes/useNoteLoader')
  // Collects the revalidated pairs, since they may arrive before there is a pane to apply them to.
  const answers: Note[][] = []
  const fetchRemote = () => next.api.getNote('n1')
  const onRevalidated = (...both: Note[]) => answers.push(both)
  const opened = await loadNoteCachedFirst({ noteId: 'n1', fetchRemote, onRevalidated })
  const reopened = await openPane(opened)
  await act(() => vi.waitUntil(() => answers.length > 0))
  for (const [remote, cached] of answers) {
    await act(async () => applyRevalidated(reopened.actions, () => reopened.state, remote!, cached!))
  }
  // The note keeps the older version: with the newer one, other users' text would look deleted here.
  const asTyped = { content: 'last line, and hal', version: 1 }
  expect(reopened.state.activeNote).toMatchObject(asTyped)
  // The page is online, yet the pane stays locked until the shared document is open, which the
  // editor accepts only from the next line on.
  expect([next.isOfflineDataMode(), reopened.controller.isEditable]).toEqual([false, false])
  reopened.editor.startCollaboration = () => true
  // The documents are still down, so the pane has to join with what this device has stored.
  await act(() => vi.waitUntil(() => next.isEditedInDocument('n1')))
  expect(reopened.controller.isEditable).toBe(true)
  expect(reopened.state.activeNote).toMatchObject(asTyped)

  const { text } = openDocument('n1')!
  await act(async () => text.insert(text.length, 'f'))
  documents.isDown = false
  await act(() => vi.waitUntil(() => documents.text('n1') === 'last line, and half', 10_000))
  // The text travelled through the document alone: nothing is queued, and the record keeps the
  // other users' text.
  expect([next.loadOfflineQueue(), server.texts()]).toEqual([[], ['Others: last line']])
})

it('keeps unsent text of another window when a version is restored without a realtime connection', async () => {
  const { server, documents, write } = await openSharedNote()
  const restoring = await openPage()
  const { openPane } = await import('./testPane')
  const { realtimeClient } = await import('@/api/realtime')
  const pane = await openPane(await restoring.api.getNote('n1'))
  pane.editor.startCollaboration = () => true
  realtimeClient.connect()
  await act(() => vi.waitUntil(() => restoring.isEditedInDocument('n1')))
  documents.isDown = true
  documents.closeConnections()
  // `write` still belongs to the first window, so the restoring window's pane isn't where this is
  // typed.
  await write(', and more')
  server.change('n1', { content: 'first line' })
  // Confirms the restored text and clears the note's draft, which must not take the other window's
  // unsent text along.
  await act(async () => pane.controller.showReplacedText(server.notes.get('n1')!, 'restored'))
  await pane.settled()
  cleanup()
  server.crashBrowser()

  documents.isDown = false
  const next = await openPage()
  const { realtimeClient: line } = await import('@/api/realtime')
  line.connect()
  const { deliverSharedNotes } = await import('@/offline/shared/deliver')
  // No pane is open on this page, so the text has to come from storage.
  await deliverSharedNotes()
  await vi.waitUntil(() => documents.text('n1') === 'last line, and more')
  expect(next.loadOfflineQueue()).toEqual([])
})

it('joins the shared document at once while a new title is still unsent', async () => {
  const { server, documents, page, write } = await openSharedNote()
  documents.isDown = true
  documents.closeConnections()
  server.isDown = true
  // Fails because the server is down. The title is then expected in the queue, without any
  // content.
  await page.api.updateNote('n1', { title: 'Named', version: 1 }).catch(() => {})
  await write(', and hal')
  cleanup()
  page.leave()

  const next = await openPage()
  const { openPane } = await import('./testPane')
  const pane = await openPane(await next.api.getNote('n1'))
  pane.editor.startCollaboration = () => true
  await act(() => vi.waitUntil(() => next.isEditedInDocument('n1'), 6000))
  expect(pane.state.activeNote).toMatchObject({ title: 'Named', content: 'last line, and hal' })
  // One entry without content: the text is left to the shared document, and only the title waits
  // for a request.
  expect(next.loadOfflineQueue().map(({ body }) => body?.content)).toEqual([undefined])
})

it('remembers the merge base of text typed right before the page was closed', async () => {
  const { documents, write } = await openSharedNote()
  documents.isDown = true
  await write(', and mo')
  window.dispatchEvent(new Event('pagehide'))
  const { recallSharedMergeBase } = await import('@/offline/mergeBase/mergeBases')
  // The base is the text before ", and mo" was typed. It has to be stored within half a second of
  // the page being hidden.
  await vi.waitUntil(async () => (await recallSharedMergeBase('n1')) === 'last line', 500)
})

it('stays in the shared document if only the realtime connection is blocked and a response is lost', async () => {
  const { server, documents, page, pane, write } = await openSharedNote()
  // Plays the server's side of the exchange by request. The record changes only if the document's
  // text differs, so a repeated update doesn't create another version.
  server.beforeRequest = ({ path, body }) => {
    if (!path.endsWith('/yjs/exchange')) return
    const stateBase64 = documents.syncByRequest('n1', (body as { updateBase64: string }).updateBase64)
    const content = documents.text('n1')
    if (content !== server.notes.get('n1')?.content) server.change('n1', { content })
    return { status: 200, body: { note: server.notes.get('n1'), stateBase64 } }
  }
  documents.isDown = true
  documents.closeConnections()
  await write(', and more')
  // The server applies the update, but the page never learns of it.
  server.losesNextAnswer = true
  // The page sends the same once more.
  await act(() => pane.controller.saveAllToServer())
  await write(' of it')
  // From then on, no request is needed.
  await act(() => vi.waitUntil(() => documents.text('n1') === 'last line, and more of it', 8000))
  await act(() => vi.waitUntil(() => pane.state.activeNote?.version === server.notes.get('n1')?.version))
  expect([page.isEditedInDocument('n1'), page.loadOfflineQueue()]).toEqual([true, []])
  // A PUT would mean that the pane had fallen back to saving the whole text outside the document.
  expect(server.requests.filter((request) => request.startsWith('PUT'))).toEqual([])
  expect(pane.state.activeNote?.content).toBe('last line, and more of it')
})

it('keeps text that a crashed server has lost, although it had announced a newer version', async () => {
  const { server, documents, page, pane, realtimeClient, write } = await openSharedNote()
  // The page believes its update was sent, while the documents never receive it.
  vi.spyOn(realtimeClient, 'yUpdate').mockReturnValue(true)
  await write(', and more')
  server.change('n1', { content: 'last line, and' })
  await act(async () => realtimeClient.emit('note:list-updated', { note: server.notes.get('n1')! }))
  documents.isDown = true
  documents.closeConnections()
  // The same content again, but as a newer version than the announced one.
  server.change('n1', { content: 'last line, and' })
  server.beforeRequest = ({ path }) =>
    path.endsWith('/yjs/exchange') ? { status: 409, body: { error: 'refused' } } : undefined
  // With the exchange refused, `saveAllToServer` may throw because the text hasn't arrived. The
  // test goes on either way.
  await act(() => pane.controller.saveAllToServer().catch(() => {}))
  await pane.settled()
  await act(() => page.syncNow())
  await vi.waitFor(() => expect(server.texts()).toEqual(['last line, and more']))
})

it.each([
  ['its flags but not its text', 'markdown', { content: 'last line', isPinned: 1 }],
  ['everything if it was converted', 'tiptap-json', { content: '{"type":"doc"}' }],
] as const)('a note in a shared document takes from a newer copy %s', async (_, contentFormat, expected) => {
  const { pane } = await openSharedNote()
  const { applyRevalidated } = await import('@/notes/useNoteLoader')
  await pane.settled()
  const cached = pane.state.activeNote!
  // For Markdown, the newer copy carries a text that must not show up, as the expected content
  // remains "last line".
  const content = contentFormat === 'markdown' ? 'newer than the document here' : expected.content
  const remote = { ...cached, version: cached.version + 1, isPinned: 1 as const, contentFormat, content }
  await act(async () => applyRevalidated(pane.actions, () => pane.state, remote, cached))
  expect(pane.state.activeNote).toMatchObject({ ...expected, contentFormat })
})
