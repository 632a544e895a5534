/*
 * Checks that a change event for the shown note makes the hook fetch its comments again.
 */
import { renderHook, waitFor } from '@testing-library/react'
import { expect, it, vi } from 'vitest'
import { api } from '@/api'
import type { NoteComment } from '@/api/routes/sharing'
import { announce } from '@/lib/events'
import { useConversation } from './useConversation'

it('loads the comments of a note again when its split is undone', async () => {
  const ask = vi.spyOn(api, 'getNoteComments').mockResolvedValue([])
  const { result, unmount } = renderHook(() => useConversation('note', true))
  // The first load has to finish with the empty list before the answer is changed below.
  await waitFor(() => expect(result.current.conversation.state).toBe('known'))
  ask.mockResolvedValue([{ id: 'remark' } as NoteComment])
  announce('sorna:knowledge-tree-changed', { reason: 'note-split', noteId: 'note' })
  // By default waitFor gives up after one second, so the 10-second poll cannot be what brings the
  // comment.
  await waitFor(() => expect(result.current.conversation.comments).toHaveLength(1))
  unmount()
})
