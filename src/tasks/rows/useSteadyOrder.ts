import { useCallback, useEffect, useState } from 'react'
import type { Task } from '@/api/routes/tasks'

/** Milliseconds after the last tick, until the tasks move to their new places. */
const settleDelay = 2000

/**
 * Tasks keep their places while the user ticks one after another. If ticked ones moved down at once, or new ones came in
 * above, the next press would hit another task than the one that the user was aiming at.
 */
export function useSteadyOrder() {
  /** The tasks as they were listed before the first tick. */
  const [listed, setListed] = useState<readonly Task[] | null>(null)

  useEffect(() => {
    if (!listed) return
    const timer = setTimeout(() => setListed(null), settleDelay)
    return () => clearTimeout(timer)
  }, [listed])

  /** Call this before a task is ticked. */
  const holdPlaces = (tasks: readonly Task[]) => setListed((before) => [...(before ?? tasks)])

  /** `order` filters and sorts tasks. Until the order settles, new tasks come last. */
  const orderSteadily = useCallback(
    (tasks: readonly Task[], order: (tasks: readonly Task[]) => Task[]): Task[] => {
      if (!listed) return order(tasks)
      const byId = new Map(tasks.map((task) => [task.id, task]))
      const listedIds = new Set(listed.map(({ id }) => id))
      const added = order(tasks.filter(({ id }) => !listedIds.has(id)))
      return [...order(listed), ...added].flatMap(({ id }) => byId.get(id) ?? [])
    },
    [listed],
  )
  return { holdPlaces, orderSteadily }
}
