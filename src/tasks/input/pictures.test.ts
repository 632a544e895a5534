/*
 * Checks with fake timers that an upload is repeated after a missing response, and that cancelling
 * ends both the retries and the remaining files without an error message.
 */
import { expect, it, vi } from 'vitest'
import { api } from '@/api'
import { toast } from '@/shell/feedback'
import { uploadTaskPictures } from './pictures'

const cat = new File(['cat'], 'cat.png', { type: 'image/png' })
const silence = new TypeError('no answer')

it('retries an upload without a response, unless it was cancelled', async () => {
  vi.useFakeTimers()
  const stored = { id: 'a', url: '/api/task-attachments/a', filename: 'cat.png' }
  const send = vi.spyOn(api.taskAttachments, 'upload').mockRejectedValueOnce(silence).mockResolvedValue(stored)
  const onUploaded = vi.fn()
  const told = vi.spyOn(toast, 'error')
  const upload = uploadTaskPictures([cat], onUploaded)
  await vi.runAllTimersAsync()
  await upload
  expect(onUploaded.mock.calls).toEqual([[stored]])

  // Clears the recorded calls, then makes every further attempt fail, so that only the
  // cancellation can end the retries.
  send.mockClear().mockRejectedValue(silence)
  const own = new AbortController()
  const takenBack = uploadTaskPictures([cat, cat], onUploaded, undefined, own.signal)
  own.abort()
  await vi.runAllTimersAsync()
  await takenBack
  expect(send).toHaveBeenCalledOnce()
  // This mock wasn't cleared, so its single call is the one from the first upload.
  expect(onUploaded).toHaveBeenCalledOnce()
  expect(told).not.toHaveBeenCalled()
  vi.useRealTimers()
})
