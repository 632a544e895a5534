/*
 * Checks the order of work when a document is opened from the tree: the hand-over event for the
 * previous note comes before the request for the new one, and the view mode changes at once. A
 * mode chosen while the note loads must survive its arrival.
 */
import { act, renderHook, waitFor } from '@testing-library/react'
import { expect, it, vi } from 'vitest'
import { api } from '@/api'
import type { Note } from '@/api/records'
import { on } from '@/lib/events'
import { AppProvider, useApp, useAppActions } from '@/shell/store'
import type { KnowledgeTreeNode } from './model'
import { useOpenTreeNote } from './useOpenTreeNote'

it('opens a note after the previous one has passed on its text, and leaves no page that was opened since', async () => {
  const steps: string[] = []
  // The listener and the API mock write to the same array, so it shows their order relative to
  // each other.
  const stop = on('sorna:before-note-switch', () => steps.push('hand over'))
  vi.spyOn(api, 'getNotebooks').mockResolvedValue([])
  vi.spyOn(api, 'getNote').mockImplementation(async (id) => {
    steps.push(`load ${id}`)
    return { id, title: 'Plan', notebookId: 'nb' } as Note
  })
  const use = () => ({ open: useOpenTreeNote('desktop'), app: useAppActions(), state: useApp().state })
  const { result } = renderHook(use, { wrapper: AppProvider })
  act(() => {
    result.current.app.setViewMode('diary')
    result.current.open({ id: 'node', resourceId: 'plan', title: 'Plan', nodeType: 'note' } as KnowledgeTreeNode)
  })
  expect(result.current.state.viewMode, 'changes at the click').toBe('all')
  // Runs before the awaited note can arrive, like a user who moves on while it loads.
  act(() => result.current.app.setViewMode('tasks'))
  await waitFor(() => expect(result.current.state.activeNote?.id).toBe('plan'))
  expect(steps).toEqual(['hand over', 'load plan'])
  expect(result.current.state.viewMode).toBe('tasks')
  stop()
})
