import { useCallback, useEffect, useState } from 'react'
import { trackLatestRequest } from './trackLatestRequest'

/** Loads now and whenever a dependency changes. `isLatest()` is false after a later load or unmounting. */
export function useLoad<T>(load: (isLatest: () => boolean) => Promise<T>, dependencies: unknown[]): () => Promise<T> {
  const [startLoad] = useState(trackLatestRequest)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the linter checks them where this hook is called
  const loadAgain = useCallback(() => load(startLoad()), [startLoad, ...dependencies])
  useEffect(() => {
    void loadAgain()
    return () => void startLoad()
  }, [loadAgain, startLoad])
  return loadAgain
}
