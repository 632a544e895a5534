/*
 * Checks two behaviors of the task list: which explanation an empty list gives, and which rows
 * exist while the page is printed. The first test renders TaskListBody with hand-made props, the
 * second runs the useShownTasks hook alone and fires the browser's print events.
 */
import { fireEvent, render, renderHook, screen } from '@testing-library/react'
import { expect, it } from 'vitest'
import type { Task, TaskFilter } from '@/api/routes/tasks'
import { changeLanguage, startI18n } from '@/i18n'
import { TaskListBody } from './TaskListBody'
import { useShownTasks } from './useShownTasks'
import type { TaskView } from './useTaskView'

it('suggests creating a first task only if there are no tasks at all', async () => {
  startI18n()
  await changeLanguage('en')
  // Unmounts before returning, because getByRole throws if the buttons of two renders are in the
  // document.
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
  // A Set drops equal texts: if two of the five filters shared an explanation, its size would be
  // 4, not 5.
  expect(new Set(shown).size).toBe(shown.length)
})

it('lists the subtasks of collapsed tasks only while the page is printed', () => {
  const tasks = [{ id: 'trip' }, { id: 'tickets', parentId: 'trip' }, { id: 'seats', parentId: 'tickets' }] as Task[]
  const none = new Set<string>()
  const view = {
    filter: 'all',
    viewKind: 'list',
    search: '',
    keptListedIds: none,
    expandedIds: none,
    setChosenIds() {},
  }
  const { result } = renderHook(() => useShownTasks(tasks, view as unknown as TaskView, null, '2026-01-01'))
  const listed = () => result.current.rows.map(({ node }) => node.id).join(' ')
  // No task is expanded, so the two nested levels can only come from printing. The second event
  // must bring back the root alone.
  fireEvent(window, new Event('beforeprint'))
  expect(listed()).toBe('trip tickets seats')
  fireEvent(window, new Event('afterprint'))
  expect(listed()).toBe('trip')
})
