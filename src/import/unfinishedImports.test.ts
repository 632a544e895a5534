import { Blob } from 'node:buffer'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { closeAllPages, openPage, signIn } from '@/offline/testBench'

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

async function openImport(trashedIds: readonly string[] = []) {
  const page = await openPage()
  const { reserveIds } = await import('./unfinishedImports')
  vi.spyOn(page.api, 'getNotes').mockResolvedValue(trashedIds.map((id) => ({ id })) as never)
  return {
    ...page,
    async reserve(...files: string[]) {
      const { ids, release } = await reserveIds(files, 'personal')
      return { ids: files.map((file) => ids.get(file) as string), release }
    },
  }
}

it('continues an import whose window was closed with the same ids, until it is finished', async () => {
  const first = await openImport()
  const [a, b] = (await first.reserve('a', 'b')).ids
  expect((await first.reserve('b')).ids).toEqual([b])

  const other = await openImport()
  expect((await other.reserve('a')).ids).not.toEqual([a])
  other.leave()
  const afterwards = await openImport()
  await vi.waitFor(() => expect(afterwards.isOtherPageOpen(first.pageId)).toBe(true))
  first.leave()
  await vi.waitFor(() => expect(afterwards.isOtherPageOpen(first.pageId)).toBe(false))

  signIn('u2')
  expect((await afterwards.reserve('a', 'b')).ids).not.toContain(b)
  signIn('u1')
  const repeated = await (await openImport([a as string])).reserve('a', 'b', 'c')
  expect(repeated.ids[0]).not.toBe(a)
  expect(repeated.ids[1]).toBe(b)
  repeated.release()
  expect((await (await openImport()).reserve('b')).ids).not.toEqual([b])
})
