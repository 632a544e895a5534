import { useEffect, useRef, useState } from 'react'
import { api } from '@/api'
import { t } from '@/i18n'
import { codeOf } from '@/lib/errors'
import { toast } from '@/shell/feedback'
import { aiFailureText, nothingSaid, nothingToRead } from './failure'
import { removeReasoningBlocks } from './text/answers'
import { type AssistContext, type AssistSource, requestSizes, selectAssistContext } from './text/assistContext'
import { type AssistAction, wholeTextActions } from './text/prompts'
import './texts'

/** Runs requests of the writing assistant, one at a time. Closing the panel cancels them. */
export function useAssistance(writing: AssistSource) {
  const [result, setResult] = useState('')
  const [error, setError] = useState('')
  const [isLoading, setLoading] = useState(false)
  const [material, setMaterial] = useState<AssistContext | null>(null)
  const running = useRef<AbortController>(null)
  useEffect(() => () => running.current?.abort(), [])

  /** Sends a request, and retries with less text if it is too long for the model. */
  const ask = async (
    action: AssistAction,
    instruction: string | undefined,
    signal: AbortSignal,
    onPiece: (piece: string) => void,
  ) => {
    for (const size of requestSizes) {
      const part = selectAssistContext(action, writing, size)
      const selected = part.of === 'selection' ? part.text : ''
      if (!part.text.trim() && action !== 'custom') throw new Error(nothingToRead())
      setMaterial(part)
      try {
        await api.aiChat(action, selected, selected ? undefined : part.text, onPiece, instruction, signal)
        if (part.of === 'note' && !part.isWhole && wholeTextActions.has(action)) {
          toast.info(t('ai.noteTooLongSelectFirst'))
        }
        return
      } catch (error) {
        const isTooLong = codeOf(error) === 'AI_TEXT_TOO_LONG'
        if (!isTooLong || signal.aborted || size === requestSizes.at(-1)) throw error
      }
    }
  }

  return {
    result,
    error,
    isLoading,
    material,
    reset: () => {
      setResult('')
      setError('')
    },
    /** Runs an action. Returns whether the answer is complete. */
    run: async (action: AssistAction, instruction?: string): Promise<boolean> => {
      running.current?.abort()
      const controller = new AbortController()
      running.current = controller
      const { signal } = controller
      setResult('')
      setError('')
      setLoading(true)
      let text = ''
      let frame = 0
      let isWhole = false
      const draw = () => {
        frame = 0
        if (!signal.aborted) setResult(removeReasoningBlocks(text))
      }
      try {
        await ask(action, instruction, signal, (piece) => {
          text += piece
          frame ||= requestAnimationFrame(draw)
        })
        isWhole = !signal.aborted && removeReasoningBlocks(text) !== ''
        if (!signal.aborted && !isWhole) setError(nothingSaid())
      } catch (error) {
        if (!signal.aborted) setError(aiFailureText(error))
      }
      cancelAnimationFrame(frame)
      draw()
      if (!signal.aborted) setLoading(false)
      return isWhole
    },
  }
}
