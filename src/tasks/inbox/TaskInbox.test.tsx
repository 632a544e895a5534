/*
 * Checks that a new capture appears although the rows are being held after a completion.
 */
import { fireEvent, render, screen } from '@testing-library/react'
import { it, vi } from 'vitest'
import { api } from '@/api'
import type { TaskUpdateResult } from '@/api/routes/tasks'
import { startI18n } from '@/i18n'
import { announce } from '@/lib/events'
import * as inbox from '../capture/inbox'
import { TaskInbox } from './TaskInbox'

// Spying keeps the real functions of the module, such as `isPendingCapture`, except for the two
// replaced below.
vi.mock('../capture/inbox', { spy: true })
startI18n()

it('shows a new capture at once, also right after another task was completed', async () => {
  const items = [{ id: 'call', title: 'Call' }] as inbox.TaskInboxItem[]
  // Returns a copy, so the entry added later reaches the panel only through an update and not
  // through a shared array.
  vi.mocked(inbox.listTaskInbox).mockImplementation(async () => ({ items: [...items], isFresh: true, isLoaded: true }))
  vi.mocked(inbox.deleteTaskInboxItem).mockResolvedValue({})
  vi.spyOn(api, 'toggleTask').mockResolvedValue({} as TaskUpdateResult)
  render(<TaskInbox standalone initiallyExpanded onTaskMutated={() => {}} />)
  fireEvent.click(await screen.findByRole('checkbox'))
  items.unshift({ id: 'capture:1', title: 'Write' } as inbox.TaskInboxItem)
  // Stands for the capture dialog, which isn't rendered here.
  announce('sorna:task-inbox-changed', { taskId: 'capture:1' })
  await screen.findByText('Write', {}, { timeout: 3000 })
})
