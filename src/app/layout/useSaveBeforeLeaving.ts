/*
 * Provides the check that runs before the app is left. It asks the editors to save, waits for
 * that, sends queued notes and counts what is still unsent, and the user decides only if something
 * remains. An event before a desktop update triggers the same saving, without the wait or the
 * question.
 */
import { useEffect } from 'react'
import { countQueuedMoments } from '@/diary/moments/unsentMomentStore'
import { t } from '@/i18n'
import { announce, on } from '@/lib/events'
import { wait } from '@/lib/wait'
import { countUnsentMindMaps } from '@/mindmap/unsentMindMaps'
import { countQueuedWrites, sendWaitingNotes } from '@/offline'
import { showConfirmDialog } from '@/shell/feedback'
import { provideSaveBeforeLeaving } from '@/shell/saveBeforeLeaving'
import { type AppState, useAppSnapshot } from '@/shell/store'
import { hasUnsentTaskChanges, taskOffline } from '@/tasks/offline/install'

const saveTimeout = 4000
const pollInterval = 50

export function useSaveBeforeLeaving(): void {
  const getState = useAppSnapshot()
  useEffect(() => provideSaveBeforeLeaving(() => saveAll(getState)), [getState])
  useEffect(() => on('sorna:before-desktop-update', () => announce('sorna:before-note-switch')), [])
}

/** Saves the open note and sends waiting changes. If some remain, asks the user whether to leave. */
async function saveAll(getState: () => AppState): Promise<boolean> {
  announce('sorna:before-note-switch')
  // Saving and sending share this deadline: if saving takes one second, three are left for
  // sending.
  const deadline = Date.now() + saveTimeout
  // Waits before the first check, as the status may not be `saving` right after the event.
  do await wait(pollInterval)
  while (getState().syncStatus === 'saving' && Date.now() < deadline)
  // The connection may be back without the queue having noticed.
  if (countQueuedWrites() > 0) await Promise.race([sendWaitingNotes(), wait(deadline - Date.now())])
  const unsentTasks = hasUnsentTaskChanges() ? ((await taskOffline())?.pending() ?? 0) : 0
  // Counts the queue again, since sending may have emptied it.
  const unsentChanges = countQueuedWrites() + unsentTasks + countUnsentMindMaps() + countQueuedMoments()
  if (unsentChanges === 0) return true
  return showConfirmDialog({
    title: t('app.leaving.title'),
    description: t('app.leaving.text', { count: unsentChanges }),
    confirmText: t('app.leaving.leave'),
  })
}
