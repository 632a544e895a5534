import { useCallback, useEffect, useMemo, useRef } from 'react'

/**
 * Prevents outdated responses: only the latest load is used, and it is repeated if a change was made during the request.
 * `run` resolves to undefined if its response is outdated.
 */
export function useFreshLoad() {
  const asked = useRef(0)
  const changes = useRef(0)
  const isGone = useRef(false)
  useEffect(() => {
    isGone.current = false
    return () => {
      isGone.current = true
    }
  }, [])

  const run = useCallback(async <T>(load: () => Promise<T>): Promise<{ value: T } | undefined> => {
    asked.current += 1
    const number = asked.current
    for (;;) {
      const before = changes.current
      try {
        const value = await load()
        if (number !== asked.current || isGone.current) return undefined
        if (before === changes.current) return { value }
      } catch (error) {
        if (number !== asked.current || isGone.current) return undefined
        throw error
      }
    }
  }, [])

  /** Call at the start and at the end of each change. */
  const changed = useCallback(() => {
    changes.current += 1
  }, [])

  return useMemo(() => ({ run, changed }), [run, changed])
}
