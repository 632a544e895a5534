import { useEffect, useReducer } from 'react'
import { on } from '@/lib/events'

/** Whoever shows keys is drawn again when the user has chosen others. */
export function useShortcutChanges(): void {
  const [, redraw] = useReducer((changes: number) => changes + 1, 0)
  useEffect(() => on('sorna:shortcut-overrides-changed', redraw), [])
}
