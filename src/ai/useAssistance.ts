/*
 * Runs an assistant action and exposes its streamed answer as React state. A new run aborts the
 * previous one, then sendWithRetry picks the context for a token limit and passes the arriving
 * pieces back. They are collected in a local string, whose text without reasoning blocks becomes
 * the result at most once per frame. Later updates check the run's own signal, so an aborted run
 * can't disturb its successor.
 */
import { useEffect, useRef, useState } from 'react'
import { api } from '@/api'
import { t } from '@/i18n'
import { codeOf } from '@/lib/errors'
import { toast } from '@/shell/feedback'
import { aiFailureText, getEmptyAnswerText, getNoTextMessage } from './failure'
import { removeReasoningBlocks } from './text/answers'
import { type AssistContext, type AssistSource, selectAssistContext, tokenLimits } from './text/assistContext'
import { type AssistAction, wholeTextActions } from './text/prompts'
import './texts'

/** Runs requests of the writing assistant, one at a time. Closing the panel cancels them. */
export function useAssistance(source: AssistSource) {
  const [result, setResult] = useState('')
  const [error, setError] = useState('')
  const [isLoading, setLoading] = useState(false)
  const [usedContext, setUsedContext] = useState<AssistContext | null>(null)
  const activeController = useRef<AbortController>(null)
  useEffect(() => () => activeController.current?.abort(), [])

  /** Sends a request, and retries with less text if it is too long for the model. */
  const sendWithRetry = async (
    action: AssistAction,
    instruction: string | undefined,
    signal: AbortSignal,
    onPiece: (piece: string) => void,
  ) => {
    for (const maxTokens of tokenLimits) {
      const context = selectAssistContext(action, source, maxTokens)
      const selected = context.source === 'selection' ? context.text : ''
      // A custom instruction can stand without a text; the other actions need something to work
      // on.
      if (!context.text.trim() && action !== 'custom') throw new Error(getNoTextMessage())
      setUsedContext(context)
      try {
        // A selection is sent as the text. Otherwise the text is empty and the chosen part goes in
        // the context argument.
        await api.aiChat(action, selected, selected ? undefined : context.text, onPiece, instruction, signal)
        if (context.source === 'note' && !context.isComplete && wholeTextActions.has(action)) {
          toast.info(t('ai.noteTooLongSelectFirst'))
        }
        return
      } catch (error) {
        const isTooLong = codeOf(error) === 'AI_TEXT_TOO_LONG'
        // Only a text that is too long is worth another round. At the last limit the error must
        // leave the loop, or the run would look like an empty answer.
        if (!isTooLong || signal.aborted || maxTokens === tokenLimits.at(-1)) throw error
      }
    }
  }

  return {
    result,
    error,
    isLoading,
    usedContext,
    reset: () => {
      setResult('')
      setError('')
    },
    /** Runs an action. Returns whether the answer is complete. */
    run: async (action: AssistAction, instruction?: string): Promise<boolean> => {
      activeController.current?.abort()
      const controller = new AbortController()
      activeController.current = controller
      const { signal } = controller
      setResult('')
      setError('')
      setLoading(true)
      let text = ''
      let frame = 0
      let isComplete = false
      const updateResult = () => {
        frame = 0
        if (!signal.aborted) setResult(removeReasoningBlocks(text))
      }
      try {
        await sendWithRetry(action, instruction, signal, (piece) => {
          text += piece
          // The ID of a pending frame isn't 0, so further pieces schedule no second update until
          // updateResult sets it back to 0.
          frame ||= requestAnimationFrame(updateResult)
        })
        // An answer that holds nothing but reasoning blocks counts as empty.
        isComplete = !signal.aborted && removeReasoningBlocks(text) !== ''
        if (!signal.aborted && !isComplete) setError(getEmptyAnswerText())
      } catch (error) {
        if (!signal.aborted) setError(aiFailureText(error))
      }
      // The last pieces may still be waiting for a frame. They are shown at once, before loading
      // ends.
      cancelAnimationFrame(frame)
      updateResult()
      if (!signal.aborted) setLoading(false)
      return isComplete
    },
  }
}
