import { useSyncExternalStore } from 'react'

const query = '(max-width: 767.98px)'

/** The phone's layout: one column, and a drawer for the rest. */
export function useIsPhone(): boolean {
  return useSyncExternalStore(subscribe, () => window.matchMedia?.(query).matches ?? false)
}

function subscribe(listener: () => void): () => void {
  const list = window.matchMedia?.(query)
  list?.addEventListener('change', listener)
  return () => list?.removeEventListener('change', listener)
}
