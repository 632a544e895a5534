/*
 * Requests a Mermaid diagram of the note as soon as the dialog mounts, then shows it and offers to
 * copy, insert or save it. Data runs one way: note text, prompt, raw answer, cleaned `source`.
 * `isAnswerEmpty`, `isRunning` and `source` together choose between the empty state, the waiting
 * line and the diagram, and the footer stays hidden during a request. A thrown error closes the
 * dialog after a toast, while an answer without a diagram keeps it open so that the user can
 * regenerate.
 */
import '@/editor/nodes/code/code.css'
import { useCallback, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { aiFailureText } from '@/ai/failure'
import { useAiGeneration } from '@/ai/useAiGeneration'
import { api } from '@/api'
import { MermaidView } from '@/editor/nodes/code/MermaidView'
import { copyTextToClipboard } from '@/platform/clipboard'
import { toast } from '@/shell/feedback'
import { createMindMap } from '@/shell/mindMaps'
import { useAppActions } from '@/shell/store'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { EmptyState } from '@/ui/EmptyState'
import { WaitingLine } from '@/ui/Spinner'
import type { NotePanelProps } from '../notePanelProps'
import { cleanMermaid } from './mermaidText'
import { readNoteText } from './readNoteText'
import { buildNotePrompt } from './titleAndTags'
import '../texts'

/** Turns the open note into a diagram that can be inserted into the note or saved as a mind map. */
export function AiMindMap({ note, controller, onClose }: NotePanelProps) {
  const { t } = useTranslation()
  const app = useAppActions()
  const [source, setSource] = useState('')
  const [isAnswerEmpty, setAnswerEmpty] = useState(false)
  const [isSaving, setSaving] = useState(false)
  const { isRunning, mayClose, generate: run } = useAiGeneration()

  const generate = useCallback(
    () =>
      run(async ({ signal, onPiece }) => {
        setSource('')
        // The body tests `isAnswerEmpty` before `isRunning`, so without this reset a new attempt
        // after an empty answer would still show the empty state.
        setAnswerEmpty(false)
        try {
          const contentText = await readNoteText({ note, controller })
          if (!contentText) throw new Error(t('editor.aiSummaryEmptyContent'))
          const { promptText } = buildNotePrompt('mermaid_mindmap', { title: note.title, contentText }, 3000)
          const answer = await api.aiChat('mermaid_mindmap', promptText, undefined, onPiece, undefined, signal)
          // Extraction needs the complete answer, so `source` is set once at the end and not from
          // the streamed pieces.
          const diagram = cleanMermaid(answer)
          setSource(diagram)
          // A cancelled request may still resolve with no text, which doesn't count as an empty
          // answer.
          setAnswerEmpty(!diagram && !signal.aborted)
        } catch (error) {
          if (signal.aborted) return
          console.error('AI mermaid error:', error)
          toast.error(aiFailureText(error, t('aiMindMap.failed')))
          onClose()
        }
      }),
    [run, note, controller, onClose, t],
  )

  // biome-ignore lint/correctness/useExhaustiveDependencies: runs once, when the dialog opens
  useEffect(() => void generate(), [])

  const copy = async (text: string, successMessage: string) => {
    if (await copyTextToClipboard(text)) toast.success(successMessage)
    else toast.error(t('common.copyFailed'))
  }

  const insert = async () => {
    const editor = controller.editorRef.current
    const codeBlock = `\n\n\`\`\`mermaid\n${source}\n\`\`\`\n`
    // Without a mounted editor, or if it doesn't accept the text, the block goes to the clipboard
    // and the dialog stays open, so the diagram isn't lost.
    if (!editor?.appendMarkdown?.(codeBlock)) {
      await copy(codeBlock, t('editor.aiSummaryCopied'))
      return
    }
    await editor.flushSave()
    toast.success(t('aiMindMap.inserted'))
    onClose()
  }

  const saveAsMap = async () => {
    if (!createMindMap) return
    setSaving(true)
    try {
      const id = await createMindMap(source)
      toast.success(t('aiMindMap.saved'))
      onClose()
      // Stored before the view mode changes, so the id is in place when the mind map view appears.
      sessionStorage.setItem('pendingOpenMindMapId', id)
      app.setViewMode('mindmaps')
    } catch (error) {
      console.error('Save mindmap error:', error)
      toast.error(aiFailureText(error, t('aiMindMap.saveFailed')))
      // Reset only on failure, where the dialog stays open for another try. On success it has been
      // closed already.
      setSaving(false)
    }
  }
  // Saving as a mind map depends on the first word of the source: `cleanMermaid` also accepts a
  // `flowchart TD` diagram, which can be copied or inserted but not saved as a map.
  return (
    <Dialog
      open
      onOpenChange={onClose}
      dismissible={mayClose}
      size="lg"
      title={t('aiMindMap.title')}
      footer={
        (source || isAnswerEmpty) &&
        !isRunning && (
          <>
            <Button variant="ghost" onClick={onClose}>
              {t('common.close')}
            </Button>
            <Button variant="ghost" onClick={generate}>
              {t('aiMindMap.regenerate')}
            </Button>
            {source && (
              <Button variant="outline" onClick={() => void copy(source, t('common.copied'))}>
                {t('aiMindMap.copySource')}
              </Button>
            )}
            {createMindMap && source.startsWith('mindmap') && (
              <Button variant="outline" busy={isSaving} onClick={saveAsMap}>
                {t(isSaving ? 'aiMindMap.saving' : 'aiMindMap.saveAsMap')}
              </Button>
            )}
            {source && controller.isEditable && <Button onClick={insert}>{t('aiMindMap.insert')}</Button>}
          </>
        )
      }
    >
      {isAnswerEmpty ? (
        <EmptyState failed title={t('aiMindMap.nothing')} />
      ) : isRunning || !source ? (
        <WaitingLine className="py-16">{t('aiMindMap.generating')}</WaitingLine>
      ) : (
        <MermaidView source={source} />
      )}
    </Dialog>
  )
}
