/*
 * Opens the search view by two routes: a matching keydown on the window, and the
 * 'sorna:open-command-palette' event. Both lead to the same `open`, and both listeners are removed
 * together when the effect is cleaned up.
 */
import { useEffect } from 'react'
import { on } from '@/lib/events'
import {
  detectShortcutPlatform,
  detectShortcutSurface,
  isShortcutAllowedHere,
  matchesShortcut,
} from '@/shell/shortcuts'
import { useAppActions } from '@/shell/store'
import { isOnOffer } from './screens'

/** The keys of the command palette open the search centre. */
export function useSearchKeys(): void {
  const { setViewMode } = useAppActions()
  useEffect(() => {
    // Asked when the effect runs, not at each key press: if search isn't on offer then, neither
    // listener is installed.
    if (!isOnOffer('search')) return
    const platform = detectShortcutPlatform()
    const surface = detectShortcutSurface()
    const open = () => setViewMode('search')
    const openByKey = (event: KeyboardEvent) => {
      if (!matchesShortcut('command-palette', event, platform, surface)) return
      if (!isShortcutAllowedHere('command-palette', event.target)) return
      // Comes after both checks, so a key that isn't taken here keeps its normal effect in the
      // browser.
      event.preventDefault()
      open()
    }
    window.addEventListener('keydown', openByKey)
    const stop = on('sorna:open-command-palette', open)
    return () => {
      window.removeEventListener('keydown', openByKey)
      stop()
    }
  }, [setViewMode])
}
