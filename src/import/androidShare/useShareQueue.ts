import { useCallback, useEffect, useRef, useState } from 'react'
import { getPendingShares, onShareReceived, type ShareImportPayload } from '@/platform/shareImport'

const lookEvery = 1800

/** The pending shares of the Android shell, oldest first, without postponed ones. */
export function useShareQueue() {
  const [payloads, setPayloads] = useState<readonly ShareImportPayload[]>([])
  const [putOff, setPutOff] = useState<ReadonlySet<string>>(new Set())

  const shown = useRef<string>(undefined)

  const look = useCallback(async () => {
    try {
      const waiting = await getPendingShares()
      // Keeps the same objects if nothing has changed, so that the dialog doesn't render again.
      setPayloads((before) => (JSON.stringify(before) === JSON.stringify(waiting) ? before : waiting))
    } catch (error) {
      console.warn('[AndroidShareImport] read pending queue failed', error)
    }
  }, [])

  useEffect(() => {
    void look()
    const timer = setInterval(look, lookEvery)
    const stop = onShareReceived(() => {
      setPutOff(new Set())
      void look()
    })
    return () => {
      clearInterval(timer)
      stop()
    }
  }, [look])

  // New shares don't replace the one that is shown.
  const offered = payloads.filter(({ id }) => !putOff.has(id))
  const current = offered.find(({ id }) => id === shown.current) ?? offered[0]
  shown.current = current?.id

  return {
    current,
    count: payloads.length,
    look,
    putOff: (id: string) => setPutOff((before) => new Set(before).add(id)),
  }
}
