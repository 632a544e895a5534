import { renderHook, waitFor } from '@testing-library/react'
import { expect, it, vi } from 'vitest'
import { api } from '@/api'
import type { Note } from '@/api/records'
import { on } from '@/lib/events'
import { AppProvider, useApp } from '@/shell/store'
import type { KnowledgeTreeNode } from './model'
import { useOpenTreeNote } from './useOpenTreeNote'

it('opens a note after the previous one has passed on its text', async () => {
  const steps: string[] = []
  const stop = on('sorna:before-note-switch', () => steps.push('hand over'))
  vi.spyOn(api, 'getNotebooks').mockResolvedValue([])
  vi.spyOn(api, 'getNote').mockImplementation(async (id) => {
    steps.push(`load ${id}`)
    return { id, title: 'Plan', notebookId: 'nb' } as Note
  })
  const { result } = renderHook(() => ({ open: useOpenTreeNote('desktop'), state: useApp().state }), {
    wrapper: AppProvider,
  })
  result.current.open({ id: 'node', resourceId: 'plan', title: 'Plan', nodeType: 'note' } as KnowledgeTreeNode)
  await waitFor(() => expect(result.current.state.activeNote?.id).toBe('plan'))
  expect(steps).toEqual(['hand over', 'load plan'])
  stop()
})
