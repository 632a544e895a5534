/*
 * Starts the folder sync scheduler 30 seconds after mounting if the desktop bridge offers folder
 * sync. A failed load is tried again a minute later.
 */
import { useEffect } from 'react'
import { getDesktopFolderSync } from '@/platform/desktopBridge'

const firstDelay = 30_000
const retryDelay = 60_000

/** Runs automatic folder sync in the desktop shell. Its code is only loaded there. */
export function FolderSyncScheduler() {
  useEffect(() => {
    if (!getDesktopFolderSync()) return
    let stop: (() => void) | undefined
    let isCurrent = true
    let timer = setTimeout(load, firstDelay)
    async function load(): Promise<void> {
      try {
        const { startFolderSyncScheduler } = await import('@/settings/folderSync/scheduler')
        // The import can finish after unmounting, when the cleanup has already run and could no
        // longer stop a scheduler started here.
        if (isCurrent) stop = startFolderSyncScheduler()
      } catch {
        if (isCurrent) timer = setTimeout(load, retryDelay)
      }
    }
    return () => {
      isCurrent = false
      clearTimeout(timer)
      stop?.()
    }
  }, [])
  return null
}
