import { useState } from 'react'

/** One request of a form at a time. Its failure stands in the form until the next attempt. */
export function useSending(fallback: string) {
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState('')

  const send = async (work: () => Promise<unknown>) => {
    setBusy(true)
    setError('')
    try {
      await work()
    } catch (failure) {
      setError(failureText(failure, fallback))
    }
    setBusy(false)
  }

  return { busy, error, setError, send }
}

export function failureText(failure: unknown, fallback: string): string {
  return (failure instanceof Error && failure.message) || fallback
}
