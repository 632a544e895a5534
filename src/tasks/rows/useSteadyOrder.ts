import { useCallback, useEffect, useState } from 'react'
import type { Task } from '@/api/routes/tasks'
import { useLatest } from '@/lib/useLatest'
import { ignorePressesOnMovingRows } from '@/ui/ignoreSecondClicks'

/** Milliseconds after the last press, until rows move or vanish. Most users press the next one earlier. */
const settleDelay = 5000

/**
 * Keeps rows in place while the user works through them, because the next press would hit another one than the user was
 * aiming at. From `hold()` until five seconds after its last call, `steady` is the value from before. `settle()` ends this
 * earlier, and so does another `view`, which is compared by identity.
 */
export function useSteady<T>(current: T, view?: unknown) {
  const [held, setHeld] = useState<{ value: T; view: unknown } | null>(null)
  useEffect(() => {
    if (!held) return
    const timer = setTimeout(() => {
      ignorePressesOnMovingRows()
      setHeld(null)
    }, settleDelay)
    return () => clearTimeout(timer)
  }, [held])

  const steady = held && held.view === view ? held.value : current
  const latest = useLatest(steady)
  return { steady, hold: () => setHeld({ value: latest.current, view }), settle: () => setHeld(null) }
}

const none: ReadonlySet<string> = new Set()

/**
 * `orderSteadily` filters and orders `tasks` as if none had been ticked since `hold()`. Tasks added since then, such as
 * the next ones of a routine, are left out until the order settles, except `ownIds`.
 */
export function useSteadyOrder(tasks: readonly Task[], view: unknown, ownIds = none) {
  const { steady, hold } = useSteady(tasks, view)
  const orderSteadily = useCallback(
    (order: (tasks: readonly Task[]) => Task[]): Task[] => {
      if (steady === tasks) return order(tasks)
      const currentById = new Map(tasks.map((task) => [task.id, task]))
      const steadyById = new Map(steady.map((task) => [task.id, task]))
      const placed = tasks.flatMap((task): Task | [] => {
        const before = steadyById.get(task.id)
        if (before) return { ...task, isCompleted: before.isCompleted, status: before.status }
        return ownIds.has(task.id) ? { ...task, isCompleted: 0 } : []
      })
      return order(placed).flatMap(({ id }) => currentById.get(id) ?? [])
    },
    [tasks, steady, ownIds],
  )
  return { hold, orderSteadily }
}
