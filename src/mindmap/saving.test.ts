import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { api } from '@/api'
import { getOfflineScope } from '@/offline'
import { closeAllPages, signIn } from '@/offline/testBench'
import { mindMapSaving } from './saving'
import { countWaitingMindMaps } from './waiting'

beforeEach(() => signIn('u1'))
afterEach(() => closeAllPages())

it('sends what an earlier version left on the device, at the first start', async () => {
  const data = JSON.stringify({
    root: { id: 'root', text: 'Plans', children: [{ id: 'a', text: 'New', children: [] }] },
  })
  const former = { id: 'm1', title: 'Plans', workspaceId: null, data, version: 3, base: '', page: 'gone' }
  localStorage.setItem(`sorna-mindmap-unsaved:${getOfflineScope()}:m1`, JSON.stringify(former))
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
