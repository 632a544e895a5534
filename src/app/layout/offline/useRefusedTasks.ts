import { useCallback, useEffect, useMemo, useState } from 'react'
import { on } from '@/lib/events'
import type { RefusedChange } from '@/tasks/offline/api'
import { hasWaited, taskOffline } from '@/tasks/offline/install'

export type RefusedTasks = ReturnType<typeof useRefusedTasks>

/** Changes of tasks that the server refused, of which somebody has to decide. */
export function useRefusedTasks() {
  const [refused, setRefused] = useState<readonly RefusedChange[]>([])
  const read = useCallback(async () => {
    if (hasWaited()) setRefused((await taskOffline())?.listRefused() ?? [])
  }, [])

  useEffect(() => {
    void read()
    const stops = [on('sorna:task-offline-state-changed', read), on('sorna:workspace-changed', read)]
    return () => {
      for (const stop of stops) stop()
    }
  }, [read])

  return useMemo(
    () => ({
      refused,
      retry: async (id: string) => (await taskOffline())?.retry(id),
      discard: async (id: string) => (await taskOffline())?.discard(id),
    }),
    [refused],
  )
}
