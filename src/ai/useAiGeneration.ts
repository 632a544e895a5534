import { useCallback, useEffect, useRef, useState } from 'react'

export interface AiGeneration {
  signal: AbortSignal
  /** Call this for each received piece to show that the model is still working. */
  onPiece(): void
}

const silenceTimeout = 60_000

/**
 * Runs an AI request for a dialog. The dialog can't be closed accidentally until the answer arrives or the model has sent
 * nothing for a minute. Closing it cancels the request.
 */
export function useAiGeneration() {
  const [isRunning, setRunning] = useState(false)
  const [isSilent, setSilent] = useState(false)
  const running = useRef<AbortController>(null)
  const silence = useRef<ReturnType<typeof setTimeout>>(undefined)

  const stop = useCallback(() => {
    running.current?.abort()
    running.current = null
    clearTimeout(silence.current)
    setRunning(false)
  }, [])

  useEffect(() => stop, [stop])

  const write = useCallback(
    async (work: (writing: AiGeneration) => Promise<void>) => {
      stop()
      const controller = new AbortController()
      running.current = controller
      const onPiece = () => {
        clearTimeout(silence.current)
        setSilent(false)
        silence.current = setTimeout(() => setSilent(true), silenceTimeout)
      }
      onPiece()
      setRunning(true)
      await work({ signal: controller.signal, onPiece })
      if (running.current !== controller) return
      running.current = null
      clearTimeout(silence.current)
      setRunning(false)
    },
    [stop],
  )

  return { isRunning, mayClose: !isRunning || isSilent, write, stop }
}
