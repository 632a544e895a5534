/*
 * Checks that the load on mounting reports its failure as a toast, while the background load on
 * window focus asks the server again but stays silent.
 */
import { act, fireEvent, renderHook } from '@testing-library/react'
import { expect, it, vi } from 'vitest'
import { toast } from '@/shell/feedback'
import { useDayRecord } from './useDayRecord'

it('reports once that the server refuses to show the day, not at each focus of the window', async () => {
  const report = vi.spyOn(toast, 'error')
  const read = vi.fn().mockRejectedValue(new Error('refused'))
  await act(async () => renderHook(() => useDayRecord('myDay', '2026-12-31', read)))
  await act(async () => fireEvent.focus(window))
  expect(read).toHaveBeenCalledTimes(2)
  expect(report).toHaveBeenCalledTimes(1)
})
