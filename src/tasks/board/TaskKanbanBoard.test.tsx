import { cleanup, fireEvent, render, screen, within } from '@testing-library/react'
import { afterEach, expect, it } from 'vitest'
import type { Task, TaskStatus } from '@/api/routes/tasks'
import { startI18n } from '@/i18n'
import { TaskKanbanBoard } from './TaskKanbanBoard'

startI18n()
afterEach(cleanup)

it('keeps a card and its buttons in place for a moment, so that a second press takes the first one back', () => {
  const boardOf = (status: TaskStatus) => (
    <TaskKanbanBoard
      tasks={[{ id: 'a', title: 'Paint the door', priority: 2, status } as Task]}
      onSelect={() => {}}
      onStatusChange={(_, next) => rerender(boardOf(next))}
    />
  )
  const { rerender } = render(boardOf('todo'))
  const card = within(screen.getByRole('region', { name: 'To Do' })).getByRole('article')
  const buttons = within(card).getAllByRole('button')
  const done = within(card).getByRole('button', { name: 'Done' })
  for (const isPressed of ['true', 'false']) {
    fireEvent.click(done, { detail: 1 })
    expect(done.getAttribute('aria-pressed')).toBe(isPressed)
    expect(within(card).getAllByRole('button')).toEqual(buttons)
  }
})
