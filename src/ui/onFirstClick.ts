import type { MouseEvent } from 'react'

/**
 * Ignores the second click of a double click. For buttons that remove their row, for those that ask "Confirm" where
 * "Delete" was, and for those that open a file dialog, of which Firefox would open two.
 */
export function onFirstClick(act: (event: MouseEvent) => unknown): (event: MouseEvent) => void {
  return (event) => {
    if (event.detail < 2) act(event)
  }
}
