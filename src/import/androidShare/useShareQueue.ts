import { useCallback, useEffect, useRef, useState } from 'react'
import { getPendingShares, onShareReceived, type ShareImportPayload } from '@/platform/shareImport'

const lookEvery = 1800

/** What other apps have shared, and waits in the phone: the oldest first, without what was put off. */
export function useShareQueue() {
  const [payloads, setPayloads] = useState<readonly ShareImportPayload[]>([])
  const [putOff, setPutOff] = useState<ReadonlySet<string>>(new Set())

  const shown = useRef<string>(undefined)

  const look = useCallback(async () => {
    try {
      const waiting = await getPendingShares()
      // The same share stays the same record, or its dialog would draw again with every look.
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

  // A new arrival doesn't take the place of the one that is being looked at.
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
