/*
 * Runs the unsent store in simulated windows that share one local storage and one set of
 * databases, and checks which texts and files outlast closed windows, crashes and full storage.
 * Most tests save through one page, change the shared state behind it, and expect the same or
 * another page to find the text. The copy on disk, the deletion of files and news of other windows
 * arrive later than the calls that cause them, so they are polled with `vi.waitFor`. The end
 * covers the window lock.
 */
import { openDB } from 'idb'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { closeAllPages, fillStorage, openPage, signIn, usedStorage } from '../testBench'

beforeEach(() => signIn('u1'))
afterEach(() => {
  closeAllPages()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

const shelfOf = (page: Awaited<ReturnType<typeof openPage>>) => page.openUnsentStore<{ text: string }>('moments')
const textsOf = (records: { content: { text: string } }[]) => records.map(({ content }) => content.text)

it('keeps one record per window, and lists those of closed windows', async () => {
  const first = await openPage()
  const second = await openPage()
  shelfOf(first).save('personal', { text: 'of the first' })
  shelfOf(second).save('personal', { text: 'of the second' })
  // Until the second window knows that the first is open, the first one's record counts as
  // orphaned. An empty list shows that they have met.
  await vi.waitFor(() => expect(shelfOf(second).listOrphaned()).toEqual([]))
  first.leave()
  await vi.waitFor(() => expect(textsOf(shelfOf(second).listOrphaned('personal'))).toEqual(['of the first']))
  const [left] = shelfOf(second).listOrphaned()
  // The window's own record isn't overwritten.
  expect(shelfOf(second).takeOver(left!)).toBe(false)
  shelfOf(second).delete('personal')
  // With its own record gone, the window can store the content under its own page id, and the
  // first window's key is removed. The list below therefore has one record, not two.
  expect(shelfOf(second).takeOver(left!)).toBe(true)
  expect([shelfOf(second).read('personal'), shelfOf(second).list()]).toMatchObject([
    { text: 'of the first' },
    [{ page: second.pageId }],
  ])
  // The key of a record contains the scope of the signed-in user, so the record is still stored
  // but no longer listed.
  signIn('u2')
  expect(shelfOf(second).list()).toEqual([])
  // Open windows take care of a closed one's records: close them before the next test.
  await new Promise((resolve) => setTimeout(resolve, 200))
})

it('restores text after a browser crash before local storage was written to the disk', async () => {
  const page = await openPage()
  shelfOf(page).save('a', { text: 'typed' })
  await vi.waitFor(async () => expect(await readDisk()).toContain('typed'))
  localStorage.clear()
  signIn('u1')
  const next = await openPage()
  await vi.waitFor(() => expect(textsOf(shelfOf(next).list('a'))).toEqual(['typed']))
})

it('restores the newest text even if the clock was set back and another window stored an earlier time', async () => {
  const timeKey = 'sorna-disk-copy-at'
  localStorage.setItem(timeKey, String(Date.now() + 1_000_000))
  const store = shelfOf(await openPage())
  const read = localStorage.getItem(timeKey)!
  for (const text of ['first', 'second', 'third']) store.save('a', { text })
  await vi.waitFor(async () => expect(await readDisk()).toContain('third'))
  // Puts back the time read before the three saves, as a window with an outdated value would. The
  // next save must reach the database all the same.
  localStorage.setItem(timeKey, read)
  store.save('a', { text: 'last' })
  await vi.waitFor(async () => expect(await readDisk()).toContain('last'))
})

it('restores lost text even if the database opens late', async () => {
  const page = await openPage()
  for (const id of ['a', 'b']) shelfOf(page).save(id, { text: `first ${id}` })
  await vi.waitFor(async () => expect(await readDisk()).toMatch(/first a.*first b|first b.*first a/s))
  localStorage.clear()
  signIn('u1')
  const db = await openDB('sorna-disk-copy')
  // A read-write transaction on both stores makes later ones on them wait, so the next page can't
  // read the copies yet.
  const busy = db.transaction(['texts', 'times'], 'readwrite')
  const next = openPage()
  let isOpen = false
  void next.then(() => {
    isOpen = true
  })
  // IndexedDB completes a transaction once it has no more requests. These reads of a missing key
  // keep it active until the page has opened, so opening must not depend on the copies.
  while (!isOpen) await busy.objectStore('texts').get('nothing')
  const store = shelfOf(await next)
  expect(store.list()).toEqual([])
  db.close()
  await vi.waitFor(() => expect(textsOf(store.list()).sort()).toEqual(['first a', 'first b']))
}, 10_000)

it('restores as much as fits when storage is full, and the rest at a later start', async () => {
  const store = shelfOf(await openPage())
  store.save('removed', { text: 'x'.repeat(1000) })
  // This state has the record of 1000 characters, but neither `a` nor `b`. It is put back below as
  // a local storage that is older than the database.
  const onDisk = { ...localStorage }
  store.delete('removed')
  store.save('a', { text: 'y'.repeat(900) })
  store.save('b', { text: 'z'.repeat(900) })
  await vi.waitFor(async () => expect(await readDisk()).toMatch(/y{900}.*z{900}/s))
  localStorage.clear()
  for (const [key, text] of Object.entries(onDisk)) localStorage.setItem(key, text)
  // Leaves room for 50 more. Dropping the deleted record frees a little over 1000, enough for one
  // text of 900 but not for both.
  const full = fillStorage(usedStorage() + 50)
  const idsOf = (page: Awaited<ReturnType<typeof openPage>>) =>
    shelfOf(page)
      .list()
      .map(({ id }) => id)
      .sort()
  expect(idsOf(await openPage())).toEqual(['a'])
  full.mockRestore()
  expect(idsOf(await openPage())).toEqual(['a', 'b'])
})

it('copies text to the database at the next start if the page was closed during a write', async () => {
  const page = await openPage()
  shelfOf(page).save('a', { text: 'first' })
  await vi.waitFor(async () => expect(await readDisk()).toContain('first'))
  // The page is closed before the text is written to the database.
  const [key = ''] = Object.keys(localStorage).filter((one) => one.startsWith('sorna-kept:v1:'))
  // Writing directly to local storage bypasses `writeKey`, which would also have passed the text
  // on to the database. That still has `first`.
  localStorage.setItem(key, localStorage.getItem(key)!.replace('first', 'last'))
  localStorage.setItem('sorna-disk-copy-at', String(Date.now() + 1000))
  // The first write of the next page must not hide that the earlier one is missing.
  shelfOf(await openPage()).save('b', { text: 'next' })
  await vi.waitFor(async () => expect(await readDisk()).toMatch(/last.*next|next.*last/s))
})

async function readDisk(): Promise<string> {
  const db = await openDB('sorna-disk-copy')
  const texts = await db.getAll('texts')
  db.close()
  return texts.join()
}

it('keeps a file as long as its record exists', async () => {
  const store = shelfOf(await openPage())
  expect(await store.saveFile('a', 'photo', new Blob(['pixels']))).toBe(true)
  store.save('a', { text: 'with a photo' })
  expect(await store.readFile('a', 'photo')).not.toBeNull()
  store.delete('a')
  await vi.waitFor(async () => expect(await store.readFile('a', 'photo')).toBeNull())
})

it('keeps a file that another window has just stored, before its record exists', async () => {
  const first = await openPage()
  const second = await openPage()
  // If the first window didn't know that the second is open, it would delete the new file along
  // with its own.
  await vi.waitFor(() => expect([first, second].every((page) => page.areOtherPagesOpen())).toBe(true))
  shelfOf(first).save('m', { text: 'sent' })
  await shelfOf(first).saveFile('m', 'old', new Blob(['old']))
  await shelfOf(second).saveFile('m', 'new', new Blob(['new']))
  shelfOf(first).delete('m')
  // One transaction visits both files in the order of their keys, `new` before `old`. Once `old`
  // is gone, `new` has been passed over, because its window is open and it is younger than 60
  // seconds.
  await vi.waitFor(async () => expect(await shelfOf(first).readFile('m', 'old')).toBeNull())
  expect(await shelfOf(second).readFile('m', 'new')).not.toBeNull()
})

it('removes cached server data to make room for unsent text', async () => {
  const page = await openPage()
  localStorage.setItem('mirror', 'x'.repeat(1000))
  page.onStorageFull(() => localStorage.removeItem('mirror'))
  const store = Storage.prototype.setItem
  // Every write fails while the mirror exists. `storeText` fails at first, and again after looking
  // for conflict texts, then calls the cleaner and succeeds.
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(function (this: Storage, key, value) {
    if (localStorage.getItem('mirror')) throw new DOMException('full', 'QuotaExceededError')
    store.call(this, key, value)
  })
  expect(shelfOf(page).save('a', { text: 'kept' })).toBe(true)
})

it('remembers which notes have unsent text even if storage is full', async () => {
  const store = Storage.prototype.setItem
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(function (this: Storage, key, value) {
    if (/shared-text|disk-copy-at/.test(key)) throw new DOMException('full', 'QuotaExceededError')
    store.call(this, key, value)
  })
  async function open() {
    const page = await openPage()
    return { ...page, ...(await import('../shared/sharedNotes')) }
  }
  const first = await open()
  first.markSharedNote('n1', true)
  expect([...first.listWaitingSharedNotes()]).toEqual(['n1'])
  await vi.waitFor(async () => expect(await readDisk()).toContain('"n1"'))
  first.leave()
  const next = await open()
  expect([...next.listOrphanedSharedNotes().keys()]).toEqual(['n1'])
  next.unmarkSharedNote('n1', next.listOrphanedSharedNotes().get('n1'))
  await vi.waitFor(async () => expect(await readDisk()).not.toContain('"n1"'))
})

it('runs work in one window at a time without the Web Locks API', async () => {
  const pages = [await openPage(), await openPage()]
  let inside = 0
  let most = 0
  const work = async () => {
    inside += 1
    most = Math.max(most, inside)
    await new Promise((resolve) => setTimeout(resolve, 20))
    inside -= 1
  }
  // Each window calls twice, since a lease belongs to a claim and not to a window: calls in the
  // same window must take turns too.
  await Promise.all(
    pages.flatMap((page) => [page.withWindowLock('sending', work), page.withWindowLock('sending', work)]),
  )
  expect(most).toBe(1)
  // If there is no room to store the lease, the work runs anyway.
  fillStorage(0)
  // Passes if the calls finish at all: a lease that can't be written has to end the waiting loop,
  // not repeat it.
  await Promise.all(pages.map((page) => page.withWindowLock('sending', work)))
})
