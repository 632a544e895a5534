/*
 * Covers the three steps of a large import: splitting notes into batches, sending them, and
 * merging the answers. The senders are stubs that fail by batch size or by status, so the order
 * and number of their calls show how a batch is divided.
 */
import { expect, it, vi } from 'vitest'
import { type ImportNote, mergeImportResults, sendInBatches, splitImportBatches } from './importBatches'

const notes = (count: number, content = ''): ImportNote[] =>
  Array.from({ length: count }, (_, index) => ({ title: String(index), content, contentText: '' }))

const sizes = (batches: ImportNote[][]) => batches.map((batch) => batch.length)

it('splits by count and size, but never within a note', () => {
  expect(sizes(splitImportBatches(notes(45)))).toEqual([20, 20, 5])
  // Two of these notes together are too large for one batch, so each travels alone. The single
  // larger note below still gets its batch, since a note can't be divided.
  expect(sizes(splitImportBatches(notes(3, 'x'.repeat(5_000_000))))).toEqual([1, 1, 1])
  expect(sizes(splitImportBatches(notes(1, 'x'.repeat(9_000_000))))).toEqual([1])
  expect(splitImportBatches([])).toEqual([])
})

it('splits a batch that is too large in halves, keeps the order, and fails for a single note', async () => {
  const tooLarge = Object.assign(new Error('no'), { status: 413 })
  const send = vi.fn(async (batch: ImportNote[]) => {
    if (batch.length > 2) throw tooLarge
    return { count: batch.length }
  })
  expect(await sendInBatches(notes(5), send)).toEqual([{ count: 2 }, { count: 1 }, { count: 2 }])
  // 5 is refused and becomes 3 and 2. The 3 is refused too and becomes 2 and 1, both sent before
  // the remaining 2, which keeps the order.
  expect(sizes(send.mock.calls.map(([batch]) => batch))).toEqual([5, 3, 2, 1, 2])
  await expect(sendInBatches(notes(1), () => Promise.reject(tooLarge))).rejects.toBe(tooLarge)
  const broken = vi.fn().mockRejectedValue(Object.assign(new Error('broken'), { status: 500 }))
  await expect(sendInBatches(notes(4), broken)).rejects.toThrow('broken')
  // Only status 413 leads to smaller batches, so another error ends the import after one call.
  expect(broken).toHaveBeenCalledTimes(1)
})

it('merges the results of all batches', () => {
  expect(mergeImportResults([])).toEqual({ success: true, count: 0, notebookId: '', notes: [] })
  const first = {
    success: true,
    count: 2,
    notebookIds: ['a', 'b'],
    notes: [{ id: '1', version: 1 }],
    workspaceId: null,
  }
  const second = { success: true, notebookIds: ['b', 'c'], notes: [{ id: '2', version: 1 }], workspaceId: 'w' }
  // The second result has no `count` and adds nothing to the 2. 'b' appears once, and the first
  // `workspaceId` stays even though it is null.
  expect(mergeImportResults([first, second])).toEqual({
    success: true,
    count: 2,
    notebookId: 'a',
    notebookIds: ['a', 'b', 'c'],
    notes: [...first.notes, ...second.notes],
    workspaceId: null,
  })
})
