import { useSyncExternalStore } from 'react'

/** The dialogs outlive the menu whose entries open them. */
type CalendarDialog = 'feed' | 'copies' | null

let shown: CalendarDialog = null
const listeners = new Set<() => void>()

export function showCalendarDialog(dialog: CalendarDialog) {
  shown = dialog
  for (const listener of listeners) listener()
}

export function useCalendarDialog(): CalendarDialog {
  return useSyncExternalStore(
    (listener) => {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
    () => shown,
  )
}
