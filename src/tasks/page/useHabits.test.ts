/*
 * Covers the case in which a list response already contains a habit that is still being created
 * under its local id. The created habit then arrives with its server id, and both must end up as
 * one entry.
 */
import { act, renderHook } from '@testing-library/react'
import { expect, it, vi } from 'vitest'
import { api } from '@/api'
import type { Habit, HabitStats } from '@/api/routes/habits'
import type { TaskOffline } from '../offline/api'
import * as install from '../offline/install'
import { useHabits } from './useHabits'

// Only `taskOffline` is replaced; the module's other exports stay real.
vi.mock('../offline/install', async (original) => ({ ...(await original<object>()), taskOffline: vi.fn() }))

it('lists a new habit once, with its check-in, if the list was loaded during its creation', async () => {
  const localHabit = { id: 'local-habit:1', title: 'Run' } as Habit
  vi.spyOn(api, 'getHabits').mockResolvedValue([{ ...localHabit, todayStatus: 'success' }])
  vi.spyOn(api, 'getHabitStats').mockResolvedValue({} as HabitStats)
  vi.spyOn(api, 'createHabit').mockResolvedValue({ ...localHabit, id: 'run' })
  // Maps each id to 'run', so the listed 'local-habit:1' matches the created habit.
  const createIdResolver = () => () => 'run'
  vi.mocked(install.taskOffline).mockResolvedValue({ createIdResolver } as unknown as TaskOffline)
  const { result } = renderHook(() => useHabits())
  await vi.waitFor(() => expect(result.current.habits).toHaveLength(1))
  await act(() => result.current.create('Run'))
  // `todayStatus` comes from the listed entry, because the creation's response has none.
  expect(result.current.habits).toEqual([{ id: 'run', title: 'Run', todayStatus: 'success' }])
})
