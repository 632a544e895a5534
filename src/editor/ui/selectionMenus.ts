import { useEffect } from 'react'
import { createObservableValue } from '@/lib/observableValue'

/** How many bars with an own "Copy" stand over selected text now. */
export const openSelectionMenus = createObservableValue(0)

/** For such a bar, while it is there. */
export function useOpenSelectionMenu(): void {
  useEffect(() => {
    openSelectionMenus.set(openSelectionMenus.get() + 1)
    return () => openSelectionMenus.set(openSelectionMenus.get() - 1)
  }, [])
}
