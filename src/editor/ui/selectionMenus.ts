import { useEffect } from 'react'
import { createObservableValue } from '@/lib/observableValue'

/** Number of open selection toolbars with a "Copy" button. */
export const selectionMenuCount = createObservableValue(0)

/** Counts the calling toolbar as open while it is mounted. */
export function useRegisterSelectionMenu(): void {
  useEffect(() => {
    selectionMenuCount.set(selectionMenuCount.get() + 1)
    return () => selectionMenuCount.set(selectionMenuCount.get() - 1)
  }, [])
}
