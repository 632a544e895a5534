import { useCallback, useEffect, useMemo, useState } from 'react'
import { t } from '@/i18n'
import { on } from '@/lib/events'
import { useObservableValue } from '@/lib/observableValue'
import { showConfirmDialog } from '@/shell/feedback'
import type { RefusedChange } from '@/tasks/offline/api'
import { shownDeletedTaskEditId } from '@/tasks/offline/deletedTaskEdits'
import { hasUnsentTaskChanges, taskOffline } from '@/tasks/offline/install'

export type RefusedTasks = ReturnType<typeof useRefusedTasks>

/** Task changes that the server refused. The user has to decide about them. */
export function useRefusedTasks() {
  const [all, setAll] = useState<readonly RefusedChange[]>([])
  const shownElsewhere = useObservableValue(shownDeletedTaskEditId)
  const read = useCallback(async () => {
    if (hasUnsentTaskChanges()) setAll((await taskOffline())?.listRefused() ?? [])
  }, [])

  useEffect(() => {
    void read()
    const stops = [on('sorna:task-offline-state-changed', read), on('sorna:workspace-changed', read)]
    return () => {
      for (const stop of stops) stop()
    }
  }, [read])

  return useMemo(() => {
    const refused = all.filter(({ id }) => id !== shownElsewhere)
    return {
      refused,
      retry: async (id: string) => (await taskOffline())?.retry(id),
      discard: async (id: string) => {
        const hasText = refused.some((one) => one.id === id && one.text)
        if (hasText && !(await askToDiscard())) return
        ;(await taskOffline())?.discard(id)
      },
    }
  }, [all, shownElsewhere])
}

const askToDiscard = () =>
  showConfirmDialog({
    title: t('offline.panel.discardTitle'),
    description: t('tasks.onlyHere'),
    confirmText: t('offline.panel.discard'),
    danger: true,
  })
