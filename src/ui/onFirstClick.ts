import type { MouseEvent } from 'react'

/**
 * Ignores the second click of a double click. For buttons that remove their row, where it would hit the next row, and
 * for those that ask "Confirm" where "Delete" was.
 */
export function onFirstClick(act: () => unknown): (event: MouseEvent) => void {
  return (event) => {
    if (event.detail < 2) act()
  }
}
