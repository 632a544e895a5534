import { useCallback, useEffect, useMemo, useRef } from 'react'

/**
 * Ignores outdated responses. `loadFresh` repeats a request if a change was made during it, and resolves to undefined
 * if a later one was started or the component was unmounted.
 */
export function useFreshLoad() {
  const requestCount = useRef(0)
  const changes = useRef(0)
  const isUnmounted = useRef(false)
  useEffect(() => {
    isUnmounted.current = false
    return () => {
      isUnmounted.current = true
    }
  }, [])

  const loadFresh = useCallback(async <T>(load: () => Promise<T>): Promise<{ value: T } | undefined> => {
    requestCount.current += 1
    const requestNumber = requestCount.current
    for (;;) {
      const before = changes.current
      try {
        const value = await load()
        if (requestNumber !== requestCount.current || isUnmounted.current) return undefined
        if (before === changes.current) return { value }
      } catch (error) {
        if (requestNumber !== requestCount.current || isUnmounted.current) return undefined
        throw error
      }
    }
  }, [])

  /** Call at the start and at the end of each change. */
  const markChanged = useCallback(() => {
    changes.current += 1
  }, [])

  return useMemo(() => ({ loadFresh, markChanged }), [loadFresh, markChanged])
}
