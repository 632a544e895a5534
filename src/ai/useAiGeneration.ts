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
  const activeController = useRef<AbortController>(null)
  const silenceTimer = useRef<ReturnType<typeof setTimeout>>(undefined)

  const stop = useCallback(() => {
    activeController.current?.abort()
    activeController.current = null
    clearTimeout(silenceTimer.current)
    setRunning(false)
  }, [])

  useEffect(() => stop, [stop])

  const generate = useCallback(
    async (work: (generation: AiGeneration) => Promise<void>) => {
      stop()
      const controller = new AbortController()
      activeController.current = controller
      const onPiece = () => {
        clearTimeout(silenceTimer.current)
        setSilent(false)
        silenceTimer.current = setTimeout(() => setSilent(true), silenceTimeout)
      }
      onPiece()
      setRunning(true)
      await work({ signal: controller.signal, onPiece })
      if (activeController.current !== controller) return
      activeController.current = null
      clearTimeout(silenceTimer.current)
      setRunning(false)
    },
    [stop],
  )

  return { isRunning, mayClose: !isRunning || isSilent, generate, stop }
}
