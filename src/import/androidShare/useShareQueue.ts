import { useCallback, useEffect, useRef, useState } from 'react'
import { getPendingShares, onShareReceived, type ShareImportPayload } from '@/platform/shareImport'

const pollDelay = 1800

/** The pending shares of the Android shell, oldest first, without postponed ones. */
export function useShareQueue() {
  const [payloads, setPayloads] = useState<readonly ShareImportPayload[]>([])
  const [putOff, setPutOff] = useState<ReadonlySet<string>>(new Set())

  const shownId = useRef<string>(undefined)

  const refresh = useCallback(async () => {
    try {
      const pending = await getPendingShares()
      // Keeps the same objects if nothing has changed, so that the dialog doesn't render again.
      setPayloads((before) => (JSON.stringify(before) === JSON.stringify(pending) ? before : pending))
    } catch (error) {
      console.warn('[AndroidShareImport] read pending queue failed', error)
    }
  }, [])

  useEffect(() => {
    void refresh()
    const timer = setInterval(refresh, pollDelay)
    const unsubscribe = onShareReceived(() => {
      setPutOff(new Set())
      void refresh()
    })
    return () => {
      clearInterval(timer)
      unsubscribe()
    }
  }, [refresh])

  // New shares don't replace the one that is shown.
  const available = payloads.filter(({ id }) => !putOff.has(id))
  const current = available.find(({ id }) => id === shownId.current) ?? available[0]
  shownId.current = current?.id

  return {
    current,
    count: payloads.length,
    refresh,
    putOff: (id: string) => setPutOff((before) => new Set(before).add(id)),
  }
}
