/*
 * Lists task changes that were refused, and lets the user retry or discard them. The list is read
 * on mount and again after each of two events, so `retry` and `discard` don't update it
 * themselves.
 */
import { useCallback, useEffect, useMemo, useState } from 'react'
import { t } from '@/i18n'
import { on } from '@/lib/events'
import { useObservableValue } from '@/lib/observableValue'
import { showConfirmDialog } from '@/shell/feedback'
import type { RefusedChange } from '@/tasks/offline/api'
import { shownDeletedTaskEditId } from '@/tasks/offline/deletedTaskEdits'
import { hasUnsentTaskChanges, taskOffline } from '@/tasks/offline/install'

export type RefusedTasks = ReturnType<typeof useRefusedTasks>

export function useRefusedTasks() {
  const [allRefused, setAllRefused] = useState<readonly RefusedChange[]>([])
  const idShownElsewhere = useObservableValue(shownDeletedTaskEditId)
  const reload = useCallback(async () => {
    // Without unsent changes, the offline code for tasks isn't requested at all.
    if (hasUnsentTaskChanges()) setAllRefused((await taskOffline())?.listRefused() ?? [])
  }, [])

  useEffect(() => {
    void reload()
    const stops = [on('sorna:task-offline-state-changed', reload), on('sorna:workspace-changed', reload)]
    return () => {
      for (const stop of stops) stop()
    }
  }, [reload])

  return useMemo(() => {
    // Leaves out the change that is already shown in another place, so that it doesn't appear
    // twice.
    const refused = allRefused.filter(({ id }) => id !== idShownElsewhere)
    return {
      refused,
      retry: async (id: string) => (await taskOffline())?.retry(id),
      discard: async (id: string) => {
        // Only a change with text needs a confirmation. Others are discarded at once.
        const hasText = refused.some((one) => one.id === id && one.text)
        if (hasText && !(await confirmDiscarding())) return
        ;(await taskOffline())?.discard(id)
      },
    }
  }, [allRefused, idShownElsewhere])
}

const confirmDiscarding = () =>
  showConfirmDialog({
    title: t('offline.panel.discardTitle'),
    description: t('tasks.onlyHere'),
    confirmText: t('offline.panel.discard'),
    danger: true,
  })
