import { useState } from 'react'
import { messageOf } from '@/lib/errors'

/** One request of a form at a time. Its failure stands in the form until the next attempt. */
export function useSending(fallback?: string) {
  const [isBusy, setBusy] = useState(false)
  const [error, setError] = useState('')

  const send = async (work: () => Promise<unknown>) => {
    setBusy(true)
    setError('')
    try {
      await work()
    } catch (error) {
      setError(messageOf(error, fallback))
    }
    setBusy(false)
  }

  return { isBusy, error, setError, send }
}
