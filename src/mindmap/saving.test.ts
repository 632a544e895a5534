import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { api } from '@/api'
import { closeAllPages, signIn } from '@/offline/testBench'
import { mindMapSaving } from './saving'
import { countWaitingMindMaps, waitingMaps } from './waiting'

beforeEach(() => signIn('u1'))
afterEach(() => closeAllPages())

it('sends at the start what was left on the device', async () => {
  const data = JSON.stringify({
    root: { id: 'root', text: 'Plans', children: [{ id: 'a', text: 'New', children: [] }] },
  })
  waitingMaps.keep('m1', { title: 'Plans', workspaceId: null, data, version: 3, base: '' })
  const update = vi.spyOn(api, 'updateMindMap').mockImplementation(async (id, { data = '' }) => {
    return { id, title: 'Plans', data, version: 4 } as Awaited<ReturnType<typeof api.updateMindMap>>
  })
  expect(countWaitingMindMaps()).toBe(1)
  mindMapSaving.resume()
  await vi.waitFor(() => expect(countWaitingMindMaps()).toBe(0))
  expect(update).toHaveBeenCalledExactlyOnceWith('m1', expect.objectContaining({ version: 3 }))
  expect(update.mock.calls[0]?.[1].data).toContain('New')
  // Nobody has renamed it here, but others may have.
  expect(update.mock.calls[0]?.[1]).not.toHaveProperty('title')
})
