import { useCallback, useEffect, useState } from 'react'
import { latest } from './latest'

/**
 * Loads now and whenever a dependency changes. Returns a function that loads again. `isLatest()` is false once a later
 * load has begun, or the component has unmounted.
 */
export function useLoad<T>(load: (isLatest: () => boolean) => Promise<T>, dependencies: unknown[]): () => Promise<T> {
  const [begin] = useState(latest)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the linter checks them where this hook is called
  const loadAgain = useCallback(() => load(begin()), [begin, ...dependencies])
  useEffect(() => {
    void loadAgain()
    return () => void begin()
  }, [loadAgain, begin])
  return loadAgain
}
