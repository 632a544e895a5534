/*
 * Simulates a press outside an empty subtask input, to check when its draft is dropped from the
 * shared `drafts` value.
 */
import { fireEvent, render, screen } from '@testing-library/react'
import { expect, it, vi } from 'vitest'
import { startI18n } from '@/i18n'
import { createObservableValue } from '@/lib/observableValue'
import type { SubtaskDraft } from '../offline/taskDrafts'
import { ChildTaskInput } from './ChildTaskInput'

startI18n()

it('stays open until the end of the click that takes its focus, so that the rows below keep their places', async () => {
  const drafts = createObservableValue<readonly SubtaskDraft[]>([{ id: 'draft', parentId: 'task', text: '' }])
  const focusRequest = { current: 'draft' }
  render(
    <ChildTaskInput
      draftId="draft"
      drafts={drafts}
      focusRequest={focusRequest}
      indent={0}
      onSubmit={async () => true}
    />,
  )
  fireEvent.pointerDown(document.body)
  fireEvent.blur(screen.getByRole('textbox'))
  // The pointer is still down, so the blur alone must not remove the empty draft.
  expect(drafts.get()).toHaveLength(1)
  fireEvent.pointerUp(document.body)
  // The removal may follow the release asynchronously, so the test polls for it.
  await vi.waitFor(() => expect(drafts.get()).toEqual([]))
})
