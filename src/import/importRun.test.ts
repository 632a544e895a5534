import { afterEach, expect, test, vi } from 'vitest'
import { api } from '@/api'
import { createNoteStore } from './importRun'

afterEach(() => vi.restoreAllMocks())

test('another try sends what may have been stored under the same ids, each its own', async () => {
  const sent: string[][] = []
  vi.spyOn(api, 'importNotes').mockImplementation(async (notes) => {
    sent.push(notes.map(({ id = '' }) => id))
    if (sent.length === 2) throw new TypeError('Network connection failed')
    const created = notes.map(({ id = '' }, at) => ({ id, version: 1, sortOrder: at }))
    return { success: true, count: notes.length, notebookId: 'n', notes: created }
  })
  const notes = ['a', 'b', 'b'].map((title, place) => ({ place, note: { title, content: title, contentText: title } }))
  await expect(createNoteStore(3)(notes)).rejects.toThrow('Network')
  await createNoteStore(3)(notes)
  const [first, others, firstAgain, othersAgain] = sent
  expect(firstAgain).toEqual(first)
  expect(othersAgain).toEqual(others)
  expect(new Set(sent.slice(2).flat()).size).toBe(3)
})
