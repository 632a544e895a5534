import { useEffect } from 'react'
import { createObservableValue } from '@/lib/observableValue'

/** Number of open selection toolbars with a "Copy" button. */
export const openSelectionMenus = createObservableValue(0)

/** Counts the calling toolbar as open while it is mounted. */
export function useOpenSelectionMenu(): void {
  useEffect(() => {
    openSelectionMenus.set(openSelectionMenus.get() + 1)
    return () => openSelectionMenus.set(openSelectionMenus.get() - 1)
  }, [])
}
