import { useEffectEvent, useLayoutEffect } from 'react'
import { isShortcutAllowedHere, matchesShortcut } from './bindings'
import { detectShortcutPlatform, detectShortcutSurface } from './keyboard'

/**
 * Runs `run` when the shortcut of a command is pressed where the command is allowed. If it returns false, the browser
 * handles the key.
 */
export function useShortcutKeys(id: string, run: () => unknown): void {
  const runLatest = useEffectEvent(run)
  // A layout effect, so that the shortcut works as soon as the screen is visible.
  useLayoutEffect(() => {
    const platform = detectShortcutPlatform()
    const surface = detectShortcutSurface()
    const onKeyDown = (event: KeyboardEvent) => {
      if (!matchesShortcut(id, event, platform, surface) || !isShortcutAllowedHere(id, event.target)) return
      if (event.repeat || runLatest() !== false) event.preventDefault()
    }
    window.addEventListener('keydown', onKeyDown)
    return () => window.removeEventListener('keydown', onKeyDown)
  }, [id])
}
