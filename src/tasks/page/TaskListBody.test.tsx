import { render, screen } from '@testing-library/react'
import { expect, it } from 'vitest'
import type { Task, TaskFilter } from '@/api/routes/tasks'
import { changeLanguage, startI18n } from '@/i18n'
import { TaskListBody } from './TaskListBody'

it('suggests creating a first task only if there are no tasks at all', async () => {
  startI18n()
  await changeLanguage('en')
  const show = (tasks: Partial<Task>[], filter: TaskFilter) => {
    const props = {
      list: { tasks, dependencies: [], state: 'ready' },
      view: { filter, viewKind: 'list', search: '' },
      shownTasks: { listedTasks: [], rows: [], isTree: false },
      onStart: () => {},
    } as unknown as Parameters<typeof TaskListBody>[0]
    const { container, unmount } = render(<TaskListBody {...props} />)
    expect(screen.getByRole('button', { name: 'New task' })).toBeTruthy()
    const text = container.textContent
    unmount()
    return text
  }
  expect(show([], 'completed')).toContain('first task')
  const shown = (['all', 'today', 'week', 'overdue', 'completed'] as const).map((filter) => show([{ id: 'a' }], filter))
  expect(shown.join()).not.toContain('first task')
  expect(new Set(shown).size).toBe(shown.length)
})
