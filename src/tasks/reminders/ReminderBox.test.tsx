/*
 * Checks that two reminders added in quick succession both end up in the list, although neither
 * request has been answered when the second one is sent.
 */
import { fireEvent, render, screen } from '@testing-library/react'
import { useState } from 'react'
import { expect, it, vi } from 'vitest'
import { api } from '@/api'
import type { Task, TaskReminder } from '@/api/routes/tasks'
import { startI18n } from '@/i18n'
import { ReminderBox } from './ReminderBox'

startI18n()

/**
 * Feeds the reported count back into the task, as ReminderBox expects. With a fixed count the box
 * would reload and get the empty list of the mock.
 */
function TaskWithReminders() {
  const [activeReminderCount, setCount] = useState(0)
  const task = { id: 't1', dueDate: '2030-01-01', activeReminderCount } as Task
  return <ReminderBox task={task} onCountChange={(_, count) => setCount(count)} />
}

it('lists all reminders that were added before the server responded', async () => {
  vi.spyOn(api, 'getTaskReminders').mockResolvedValue([])
  vi.spyOn(api, 'createTaskReminder').mockImplementation(async (_, offsetMinutes) => {
    return { id: `r${offsetMinutes}`, offsetMinutes, enabled: 1 } as TaskReminder
  })
  render(<TaskWithReminders />)
  await screen.findByText('No reminders')
  fireEvent.click(screen.getByRole('button', { name: 'Add reminder' }))
  // Nothing is awaited between the clicks, so both happen while the form is still open.
  for (const name of ['5 min before', '1 hour before']) fireEvent.click(screen.getByRole('button', { name }))
  await vi.waitFor(() => expect(screen.getAllByRole('listitem')).toHaveLength(2), 3000)
})
