import { useCallback, useEffect, useMemo, useRef } from 'react'

/**
 * Loading beside changes: only the newest load counts, and one that was asked for before a change tells the state
 * before it, so it is asked again. `run` answers undefined when its answer is out of date.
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

  /** To be called when a change begins and when it has ended. */
  const changed = useCallback(() => {
    changes.current += 1
  }, [])

  return useMemo(() => ({ run, changed }), [run, changed])
}
