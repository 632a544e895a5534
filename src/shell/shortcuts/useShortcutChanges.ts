import { useEffect, useReducer } from 'react'
import { on } from '@/lib/events'

/** Renders the component again when the user changes shortcuts. */
export function useShortcutChanges(): void {
  const [, rerender] = useReducer((changes: number) => changes + 1, 0)
  useEffect(() => on('sorna:shortcut-overrides-changed', rerender), [])
}
