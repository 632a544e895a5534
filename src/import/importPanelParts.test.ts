/*
 * Checks that the function returned by the hook stays silent while its component is mounted, and
 * shows toasts for final phases afterwards.
 */
import { renderHook } from '@testing-library/react'
import { expect, it, vi } from 'vitest'
import { toast } from '@/shell/feedback'
import { useEndNotification } from './importPanelParts'

it('reports the end of an import only to users who have left its panel', () => {
  const success = vi.spyOn(toast, 'success').mockReturnValue(undefined as never)
  const error = vi.spyOn(toast, 'error').mockReturnValue(undefined as never)
  const { result, unmount } = renderHook(useEndNotification)
  result.current('failed', 'seen')
  unmount()
  // Calls the function obtained before unmounting, as a running import would; `importing` must not
  // show anything.
  for (const phase of ['importing', 'done', 'failed', 'error']) result.current(phase, phase)
  expect(success.mock.calls).toEqual([['done']])
  expect(error.mock.calls.map(([message]) => message)).toEqual(['failed', 'error'])
})
