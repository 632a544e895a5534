import type { MouseEvent } from 'react'

/** For buttons that take their row away: the second click of two would act on the row that moves into its place. */
export function firstClick(act: () => unknown): (event: MouseEvent) => void {
  return (event) => {
    if (event.detail < 2) act()
  }
}
