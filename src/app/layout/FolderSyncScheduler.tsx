import { useEffect } from 'react'
import { getDesktopFolderSync } from '@/platform/desktopBridge'

const firstLook = 30_000
const nextTry = 60_000

/** In the desktop shell, folders that are due are synchronised while somebody is signed in. Nobody else loads its code. */
export function FolderSyncScheduler() {
  useEffect(() => {
    if (!getDesktopFolderSync()) return
    let stop: (() => void) | undefined
    let isHere = true
    let timer = setTimeout(load, firstLook)
    async function load(): Promise<void> {
      try {
        const { startFolderSyncScheduler } = await import('@/settings/folderSync/scheduler')
        if (isHere) stop = startFolderSyncScheduler()
      } catch {
        if (isHere) timer = setTimeout(load, nextTry)
      }
    }
    return () => {
      isHere = false
      clearTimeout(timer)
      stop?.()
    }
  }, [])
  return null
}
