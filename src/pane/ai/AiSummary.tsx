import { useCallback, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { aiFailureText, nothingSaid } from '@/ai/failure'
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
import { noteText } from './noteText'
import { buildNotePrompt } from './titleAndTags'
import '../texts'

export function AiSummary({ note, controller, onClose }: NotePanelProps) {
  const { t } = useTranslation()
  const [summary, setSummary] = useState('')
  const [isSilent, setSilent] = useState(false)
  const { isRunning, mayClose, write } = useAiGeneration()

  const start = useCallback(
    () =>
      write(async (writing) => {
        setSummary('')
        setSilent(false)
        try {
          const content = await noteText({ note, controller })
          if (!content) throw new Error(t('editor.aiSummaryEmptyContent'))
          const result = await summarise(note.title, content, writing)
          setSummary(result)
          setSilent(!result && !writing.signal.aborted)
        } catch (error) {
          if (writing.signal.aborted) return
          console.error('AI summary error:', error)
          toast.error(aiFailureText(error, t('aiSummary.summaryFailed')))
          onClose()
        }
      }),
    [write, note, controller, onClose, t],
  )

  // biome-ignore lint/correctness/useExhaustiveDependencies: runs once, when the dialog opens
  useEffect(() => void start(), [])

  const copy = async (failure = t('common.copyFailed')) => {
    if (await copyTextToClipboard(summary)) toast.success(t('editor.aiSummaryCopied'))
    else toast.error(failure)
  }

  const append = async () => {
    const editor = controller.editorRef.current
    if (!editor?.appendMarkdown?.(`\n\n## ${t('aiSummary.summaryHeading')}\n\n${summary}\n`)) {
      await copy(t('aiSummary.appendFailed'))
      return
    }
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
        (summary || isSilent) &&
        !isRunning && (
          <>
            <Button variant="ghost" onClick={onClose}>
              {t('editor.aiSummaryClose')}
            </Button>
            <Button variant="ghost" onClick={start}>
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
      {isSilent ? (
        <EmptyState failed title={nothingSaid()} />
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
  async function ask(text: string): Promise<string> {
    return removeReasoningBlocks(await api.aiChat('summarize', text, undefined, onPiece, undefined, signal)).trim()
  }
  const { strategy, chunks = [], promptText } = buildNotePrompt('summarize', { title, contentText }, 1800)
  if (strategy !== 'chunked' || chunks.length < 2) return ask(promptText)
  const parts: string[] = []
  for (const { text } of chunks) parts.push(await ask(text))
  return ask(parts.join('\n\n---\n\n'))
}
