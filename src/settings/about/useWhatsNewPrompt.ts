/*
 * Opens a prompt shortly after mounting if the version stored in this browser differs from the
 * running one. The version is stored on dismissal, not on opening, so a reload before that prompts
 * again.
 */
import { useEffect, useState } from 'react'
import { APP_VERSION } from '@/lib/appVersion'
import { writeLocalStorage } from '@/lib/localStorage'

const seenVersionKey = 'sorna-seen-version'
const delay = 800

/** Opens once for each client version and browser. */
export function useWhatsNewPrompt(enabled = true): [open: boolean, dismiss: () => void] {
  const [isOpen, setOpen] = useState(false)
  useEffect(() => {
    if (!enabled || hasSeenThisVersion()) return
    const timer = setTimeout(() => setOpen(true), delay)
    // Unmounting or disabling within the 800 ms cancels the opening.
    return () => clearTimeout(timer)
  }, [enabled])

  const dismiss = () => {
    writeLocalStorage(seenVersionKey, APP_VERSION)
    setOpen(false)
  }

  return [isOpen, dismiss]
}

function hasSeenThisVersion(): boolean {
  try {
    return localStorage.getItem(seenVersionKey) === APP_VERSION
  } catch {
    return true // storage is blocked: it would open every time
  }
}
