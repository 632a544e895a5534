import { useEffectEvent, useLayoutEffect } from 'react'
import { isShortcutAllowedHere, matchesShortcut } from './bindings'
import { detectShortcutPlatform, detectShortcutSurface } from './keyboard'

/** Runs a command on its keys, wherever they are pressed and it may act. */
export function useShortcutKeys(id: string, run: () => void): void {
  const runLatest = useEffectEvent(run)
  // Before the first paint: whoever sees the screen may press its keys.
  useLayoutEffect(() => {
    const platform = detectShortcutPlatform()
    const surface = detectShortcutSurface()
    const listen = (event: KeyboardEvent) => {
      if (!matchesShortcut(id, event, platform, surface) || !isShortcutAllowedHere(id, event.target)) return
      event.preventDefault()
      if (!event.repeat) runLatest()
    }
    window.addEventListener('keydown', listen)
    return () => window.removeEventListener('keydown', listen)
  }, [id])
}
