import { useState } from 'react'
import { messageOf } from '@/lib/errors'

/** State of a form's request. `error` stays until the next attempt. `fallback`: message for errors without one. */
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
