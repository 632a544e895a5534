/*
 * Plays through imports that are interrupted, repeated or partly stored, and compares the note ids
 * that they receive. Each simulated page reserves ids for file names, may release them with the
 * files that were stored, and may be closed in between. Equal ids mean that an import was
 * continued, different ones that it counts as new.
 */
import { Blob } from 'node:buffer'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { closeAllPages, fillStorage, openPage, signIn } from '@/offline/testBench'

beforeEach(() => {
  signIn('u1')
  // The test's page can't store its own.
  vi.stubGlobal('Blob', Blob)
})
afterEach(() => {
  closeAllPages()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

/**
 * Opens a page and loads the module after it. `trashedIds` are the notes that the mocked server
 * reports as being in the trash.
 */
async function openImport(trashedIds: readonly string[] = []) {
  const page = await openPage()
  const { reserveIds } = await import('./unfinishedImports')
  vi.spyOn(page.api, 'getNotes').mockResolvedValue(trashedIds.map((id) => ({ id })) as never)
  return {
    ...page,
    // Returns the ids in the order of `files`. Releasing without an argument reports all files of
    // this call as stored.
    async reserve(...files: string[]) {
      const { ids, release } = await reserveIds(files, 'personal')
      return { ids: files.map((file) => ids.get(file) as string), release: (stored = files) => release(stored) }
    },
  }
}

it('continues an import whose window was closed with the same ids, until it is finished', async () => {
  const first = await openImport()
  const [a, b] = (await first.reserve('a', 'b')).ids
  expect((await first.reserve('b')).ids).toEqual([b])

  const other = await openImport()
  // The first window is still open, so its import isn't taken over.
  expect((await other.reserve('a')).ids).not.toEqual([a])
  other.leave()

  signIn('u2')
  // Another user doesn't receive the ids of the first one.
  expect((await (await openImport()).reserve('a', 'b')).ids).not.toContain(b)
  signIn('u1')
  // 'a' is in the trash and must get a new id, while 'b' keeps its own.
  const next = await openImport([a as string])
  await vi.waitFor(() => expect(next.isOtherPageOpen(first.pageId)).toBe(true))
  first.leave()
  // Not awaited yet, so that the next check runs while the first page still counts as open.
  // Reserving has to ask again before it decides.
  const repeating = next.reserve('a', 'b', 'c')
  // The message that the window was closed hasn't arrived yet.
  expect(next.isOtherPageOpen(first.pageId)).toBe(true)
  const repeated = await repeating
  expect(repeated.ids[0]).not.toBe(a)
  expect(repeated.ids[1]).toBe(b)
  await repeated.release()
  expect((await (await openImport()).reserve('b')).ids).not.toEqual([b])
})

it('keeps the ids of an interrupted import if storage is full when it is repeated', async () => {
  const first = await openImport()
  const { ids } = await first.reserve('a', 'b')
  first.leave()
  const second = await openImport()
  // The second import can't save its own record, so the first one's must survive for the third
  // page.
  const full = fillStorage(0)
  expect((await second.reserve('a', 'b')).ids).toEqual(ids)
  full.mockRestore()
  second.leave()
  const third = await openImport()
  const repeated = await third.reserve('a', 'b')
  expect(repeated.ids).toEqual(ids)
  await repeated.release()
  expect((await third.reserve('a')).ids).not.toContain(ids[0])
})

it('continues an import until all of its files are stored, and imports stored files alone as new notes', async () => {
  const first = await openImport()
  const whole = await first.reserve('a', 'b', 'c')
  // Leaves 'b' and 'c' unfinished.
  await whole.release(['a'])
  const [b] = whole.ids.slice(1)
  // Continues the whole import, although it names one file; 'c' is still open after its release.
  const one = await first.reserve('b')
  expect(one.ids).toEqual([b])
  await one.release()
  // Both files are stored by now, so this is a new import, even though the earlier one still waits
  // for 'c'.
  const copy = await first.reserve('a', 'b')
  expect(whole.ids).not.toContain(copy.ids[0])
  expect(copy.ids).not.toContain(b)
  await copy.release()
  first.leave()

  // From here on, which files are finished has to come from the stored record.
  const next = await openImport()
  const alone = await next.reserve('a')
  expect(alone.ids).not.toContain(whole.ids[0])
  await alone.release()
  // 'c' is unfinished, so the import continues, and the stored 'a' and 'b' get their old ids back
  // too.
  const rest = await next.reserve('a', 'b', 'c')
  expect(rest.ids).toEqual(whole.ids)
  await rest.release()
  expect((await next.reserve('c')).ids).not.toEqual(whole.ids.slice(2))
})
