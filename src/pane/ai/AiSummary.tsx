/*
 * Summarizes the open note once the dialog mounts, and lets the user copy the result or append it
 * to the note. The text goes from the editor through `summarise`, which sends a single request or,
 * for a long note, one per chunk and a final one over the partial results. These requests share
 * the signal and `onPiece` of one generation, so one abort reaches the whole chain. A thrown error
 * closes the dialog after a toast, while an empty answer leaves it open with a button to
 * regenerate.
 */
import { useCallback, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { aiFailureText, getEmptyAnswerText } from '@/ai/failure'
import { removeReasoningBlocks } from '@/ai/text/answers'
import { type AiGeneration, useAiGeneration } from '@/ai/useAiGeneration'
import { api } from '@/api'
import { copyTextToClipboard } from '@/platform/clipboard'
import { toast } from '@/shell/feedback'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { EmptyState } from '@/ui/EmptyState'
import { WaitingLine } from '@/ui/Spinner'
import type { NotePanelProps } from '../notePanelProps'
import { readNoteText } from './readNoteText'
import { buildNotePrompt } from './titleAndTags'
import '../texts'

export function AiSummary({ note, controller, onClose }: NotePanelProps) {
  const { t } = useTranslation()
  const [summary, setSummary] = useState('')
  const [isAnswerEmpty, setAnswerEmpty] = useState(false)
  const { isRunning, mayClose, generate: run } = useAiGeneration()

  const generate = useCallback(
    () =>
      run(async (generation) => {
        setSummary('')
        setAnswerEmpty(false)
        try {
          const content = await readNoteText({ note, controller })
          if (!content) throw new Error(t('editor.aiSummaryEmptyContent'))
          const result = await summarise(note.title, content, generation)
          setSummary(result)
          setAnswerEmpty(!result && !generation.signal.aborted)
        } catch (error) {
          // An abort isn't a failure to report, so it neither shows a toast nor calls `onClose`.
          if (generation.signal.aborted) return
          console.error('AI summary error:', error)
          toast.error(aiFailureText(error, t('aiSummary.summaryFailed')))
          onClose()
        }
      }),
    [run, note, controller, onClose, t],
  )

  // biome-ignore lint/correctness/useExhaustiveDependencies: runs once, when the dialog opens
  useEffect(() => void generate(), [])

  // The default text serves the copy button. `append` passes its own, because there copying is the
  // fallback and the user should learn that appending failed.
  const copy = async (failure = t('common.copyFailed')) => {
    if (await copyTextToClipboard(summary)) toast.success(t('editor.aiSummaryCopied'))
    else toast.error(failure)
  }

  const append = async () => {
    const editor = controller.editorRef.current
    // The blank lines around the heading keep it apart from the note's last paragraph and from the
    // summary.
    if (!editor?.appendMarkdown?.(`\n\n## ${t('aiSummary.summaryHeading')}\n\n${summary}\n`)) {
      await copy(t('aiSummary.appendFailed'))
      return
    }
    // The success message and closing wait for the save, so neither happens if saving throws.
    await editor.flushSave()
    toast.success(t('editor.aiSummaryAppended'))
    onClose()
  }
  return (
    <Dialog
      open
      onOpenChange={onClose}
      dismissible={mayClose}
      title={t('editor.aiSummaryTitle')}
      footer={
        (summary || isAnswerEmpty) &&
        !isRunning && (
          <>
            <Button variant="ghost" onClick={onClose}>
              {t('editor.aiSummaryClose')}
            </Button>
            <Button variant="ghost" onClick={generate}>
              {t('editor.aiSummaryRegenerate')}
            </Button>
            {summary && (
              <Button variant="outline" onClick={() => void copy()}>
                {t('editor.aiSummaryCopy')}
              </Button>
            )}
            {summary && controller.isEditable && <Button onClick={append}>{t('editor.aiSummaryAppend')}</Button>}
          </>
        )
      }
    >
      {isAnswerEmpty ? (
        <EmptyState failed title={getEmptyAnswerText()} />
      ) : isRunning || !summary ? (
        <WaitingLine className="py-10">{t('editor.aiSummaryGenerating')}</WaitingLine>
      ) : (
        <p className="whitespace-pre-wrap break-words text-md leading-relaxed">{summary}</p>
      )}
    </Dialog>
  )
}

/** Summarizes long notes in parts, then summarizes the partial summaries. */
async function summarise(title: string, contentText: string, { signal, onPiece }: AiGeneration): Promise<string> {
  // Reasoning is removed from partial summaries as well, so it doesn't end up in the input of the
  // final request.
  async function requestSummary(text: string): Promise<string> {
    return removeReasoningBlocks(await api.aiChat('summarize', text, undefined, onPiece, undefined, signal)).trim()
  }
  const { strategy, chunks = [], promptText } = buildNotePrompt('summarize', { title, contentText }, 1800)
  // A single chunk needs no merging: a second pass would only summarize a summary. With three
  // chunks, four requests are sent.
  if (strategy !== 'chunked' || chunks.length < 2) return requestSummary(promptText)
  const parts: string[] = []
  // One request at a time, so the pieces passed to `onPiece` don't mix two answers and the parts
  // keep the order of the note.
  for (const { text } of chunks) parts.push(await requestSummary(text))
  return requestSummary(parts.join('\n\n---\n\n'))
}
