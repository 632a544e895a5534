/*
 * Follows one form through an edit, a reload of the stored values, a save and another reload.
 */
import { act, renderHook } from '@testing-library/react'
import { expect, it } from 'vitest'
import { useMergeableForm } from './useMergeableForm'

it('keeps edited fields when the stored values load again, and updates all others', () => {
  const { result } = renderHook(() => useMergeableForm({ keepCount: 15, dailyAt: '03:00' }))
  act(() => result.current.change({ keepCount: 80 }))
  act(() => result.current.updateUnedited({ keepCount: 15, dailyAt: '04:00' }))
  expect(result.current.form).toEqual({ keepCount: 80, dailyAt: '04:00' })
  act(() => result.current.markSaved({ keepCount: 80, dailyAt: '04:00' }))
  // Saving made 80 the merge base, so the field no longer counts as edited and the stored 3
  // replaces it.
  act(() => result.current.updateUnedited({ keepCount: 3, dailyAt: '04:00' }))
  expect(result.current.form.keepCount).toBe(3)
})
