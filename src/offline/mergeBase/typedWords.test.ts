/*
 * Checks how titles are merged when a word typed here is a prefix of one already on the server.
 * The outcome depends on who typed the longer word: another user, or a second window of this
 * device.
 */
import { IDBFactory } from 'fake-indexeddb'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { closeAllPages, openPage, signIn, TestServer } from '../testBench'

let server: TestServer
beforeEach(() => {
  vi.stubGlobal('indexedDB', new IDBFactory())
  localStorage.clear()
  signIn('u1')
  server = new TestServer()
  server.add({ id: 'n1', title: 'Plan', content: 'text' })
})
afterEach(() => {
  closeAllPages()
  vi.unstubAllGlobals()
})

/** A window that shows the note. */
async function open() {
  const { api, rememberNewTitle } = await openPage()
  const { title: shown, version } = await api.getNote('n1')
  return async (title: string) => {
    rememberNewTitle('n1', version, shown, title)
    await api.updateNote('n1', { title, version }).catch(() => {})
  }
}

it('keeps the words of both users who rename a note at once, even if one is a prefix of the other', async () => {
  const name = await open()
  server.change('n1', { title: 'Plan Anna' })
  await name('Plan Ann')
  expect(server.notes.get('n1')?.title).toBe('Plan Anna Ann')
})

it('removes an incomplete word that another window of the same device has completed', async () => {
  // Both windows open before either types, so both start from 'Plan', and the first one sends
  // 'Ann' without having seen 'Anna'.
  const [first, second] = [await open(), await open()]
  await second('Plan Anna')
  await first('Plan Ann')
  expect(server.notes.get('n1')?.title).toBe('Plan Anna')
})
