/*
 * Checks which local copies stay on a device after a sign-out, after the loss of a workspace and
 * after a sweep of old merge bases. The tests first load two notes so that their local copies
 * exist, then change a condition and look at what is left in IndexedDB and local storage. The note
 * `read` is never edited, while `written` gets unsent text where a test needs a copy that must
 * survive.
 */
import { openDB } from 'idb'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { closeAllPages, openPage, signIn, TestServer } from '../testBench'

let server: TestServer

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  signIn('u1')
  server = new TestServer()
  server.add({ id: 'read', content: 'Salaries' })
  server.add({ id: 'written', content: 'Minutes' })
})
afterEach(() => {
  closeAllPages()
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

const databases = async () => (await indexedDB.databases()).map(({ name = '' }) => name).sort()
/**
 * The cleanup cuts the account's prefix off such a name and takes the rest as the note id, so
 * `…-u1-read` belongs to `read`.
 */
const document = (noteId: string) => `sorna-y-v2-http___localhost_3000-u1-${noteId}`

async function openNotes() {
  const page = await openPage()
  const [, written] = [await page.api.getNote('read'), await page.api.getNote('written')]
  await vi.waitFor(async () => expect(await page.getNote('written')).toBeDefined())
  // Opening creates an empty database, which is enough because the cleanup goes by name. It is
  // closed at once, since an open connection would block the deletion.
  for (const id of ['read', 'written']) (await openDB(document(id))).close()
  localStorage.setItem('sorna-task-offline:v2:same-origin:u1:team', '{}')
  return { page, written }
}

const signOut = async () => localStorage.removeItem('sorna-token')

it.each(['a device', 'a full device'])('deletes all data of a signed-out user from %s', async (device) => {
  const { page } = await openNotes()
  // Taken before the spy is installed: calling the method by name inside the mock would recurse
  // without end.
  const store = Storage.prototype.setItem
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(function (this: Storage, key, value) {
    // The list of signed-out accounts can't be stored then, so the account is kept in memory and
    // the deletion has to work from there.
    if (device === 'a full device') throw new DOMException('full', 'QuotaExceededError')
    store.call(this, key, value)
  })
  await page.signOutAndDeleteLocalData(signOut)
  expect((await databases()).filter((name) => name.includes('u1'))).toEqual([])
  expect(Object.keys(localStorage).filter((key) => key.includes('u1'))).toEqual([])
})

it('keeps unsent text, and only the notes that it belongs to', async () => {
  const { page, written } = await openNotes()
  server.isDown = true
  await page.type(written, 'Minutes, and more')
  await page.signOutAndDeleteLocalData(signOut)
  expect((await databases()).filter((name) => name.startsWith('sorna-y'))).toEqual([document('written')])
  signIn('u1')
  server.isDown = false
  const next = await openPage()
  expect(await next.getNote('read')).toBeUndefined()
  await next.syncNow()
  expect(server.texts()).toEqual(['Minutes, and more', 'Salaries'])
})

it('deletes the notes and tasks of a workspace that the user was removed from', async () => {
  const { page } = await openNotes()
  await page.api.getNote(server.add({ id: 'plan', workspaceId: 'team', content: 'Plan' }).id)
  ;(await openDB(document('plan'))).close()
  server.notes.delete('plan')
  server.beforeRequest = ({ path }) =>
    path === '/knowledge-tree/shared-with-me' ? { status: 200, body: { nodes: [] } } : undefined
  page.setMemberships([], ['team'])
  await vi.waitFor(async () => {
    expect(await page.getNote('plan')).toBeUndefined()
    expect((await databases()).filter((name) => name.startsWith('sorna-y'))).toEqual(['read', 'written'].map(document))
    expect(localStorage.getItem('sorna-task-offline:v2:same-origin:u1:team')).toBeNull()
  })
  // Wait until the cleanup itself has finished.
  await page.syncNow({ isWished: true })
})

it('deletes merge bases once the text is on the server', async () => {
  const { page, written } = await openNotes()
  server.isDown = true
  await page.type(written, 'Minutes, and more')
  const db = await openDB('sorna-grown-from')
  // Both bases are eight days old, so only the unsent text of `written` can make the difference.
  const texts = { fingerprint: '1', content: 'old', keptAt: Date.now() - 8 * 86_400_000 }
  for (const noteId of ['read', 'written']) await db.put('texts', { ...texts, noteId }, `${noteId}:old`)
  await (await import('./forgetAccounts')).forgetOldTexts()
  expect(await db.getAllKeys('texts')).toContain('written:old')
  expect(await db.getAllKeys('texts')).not.toContain('read:old')
  db.close()
})
