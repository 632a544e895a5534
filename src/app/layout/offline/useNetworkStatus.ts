/*
 * Offers the state of a `NetworkTracker` to React: the tracker starts on mount, reports through
 * `setStatus`, and stops on unmount.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import { countQueuedWrites } from '@/offline'
import { type NetworkStatus, NetworkTracker } from './networkStatus'

export function useNetworkStatus(): NetworkStatus & { flush(force?: boolean): Promise<boolean> } {
  const [status, setStatus] = useState<NetworkStatus>(() => ({
    isOnline: navigator.onLine !== false,
    wasOffline: false,
    pendingCount: countQueuedWrites(),
  }))
  const tracker = useRef<NetworkTracker | null>(null)
  useEffect(() => {
    tracker.current = new NetworkTracker(setStatus)
    return tracker.current.start()
  }, [])

  // Gives false while there is no tracker, which is the case until the effect has run.
  const flush = useCallback(async (force?: boolean) => (await tracker.current?.flush(force)) ?? false, [])
  return { ...status, flush }
}
