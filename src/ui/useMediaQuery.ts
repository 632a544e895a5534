/*
 * Gives a component the current result of a media query and renders it again when that changes.
 */
import { useCallback, useSyncExternalStore } from 'react'

/** `fallback`: the result if media queries aren't supported. */
export function useMediaQuery(query: string, fallback = false): boolean {
  // Stable for each query, because React subscribes again whenever this function changes.
  const subscribe = useCallback(
    (listener: () => void) => {
      const list = window.matchMedia?.(query)
      list?.addEventListener('change', listener)
      return () => list?.removeEventListener('change', listener)
    },
    [query],
  )

  return useSyncExternalStore(subscribe, () => window.matchMedia?.(query).matches ?? fallback)
}
