/*
 * Fetches notebook suggestions for a note when the user clicks the button, and lists them as menu
 * items with their confidence. A further click replaces the list, while a failed request shows a
 * toast and leaves the earlier list in place. Choosing an item just passes its id to `onSelect`,
 * so the parent carries out the move.
 */
import { Sparkles } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { aiFailureText } from '@/ai/failure'
import { api } from '@/api'
import type { Note } from '@/api/records'
import type { NotebookSuggestion } from '@/api/routes/ai'
import { toast } from '@/shell/feedback'
import { Spinner } from '@/ui/Spinner'
import '../texts'

interface NotebookSuggestionsProps {
  /**
   * The request needs only `id`; `notebookId` serves to leave out the notebook that the note is
   * already in.
   */
  note: Pick<Note, 'id' | 'notebookId'>
  onSelect(notebookId: string): void
}

/** Notebooks suggested by the AI model. The note moves only when the user selects one. */
export function NotebookSuggestions({ note, onSelect }: NotebookSuggestionsProps) {
  const { t } = useTranslation()
  const [isRunning, setRunning] = useState(false)
  const [suggestions, setSuggestions] = useState<readonly NotebookSuggestion[]>([])
  const loadSuggestions = async () => {
    setRunning(true)
    try {
      const answer = await api.aiClassify({ noteId: note.id })
      // For a note in notebook A, the suggestions A and B leave B. If A is the only one, the list
      // becomes empty and the user gets a message instead.
      const others = answer.suggestions.filter(({ notebookId }) => notebookId !== note.notebookId)
      setSuggestions(others)
      if (others.length === 0) toast.info(t('editor.aiClassifyNoSuggestion'))
    } catch (error) {
      toast.error(aiFailureText(error, t('editor.aiClassifyFailed')))
    }
    // Reached after success and failure alike, since the catch block doesn't rethrow.
    setRunning(false)
  }
  // `confidence` is treated as a fraction: 0.834 is shown as 83%.
  return (
    <div className="mb-1 border-line border-b pb-1">
      <button
        type="button"
        title={t('editor.aiClassifyTip')}
        disabled={isRunning}
        onClick={loadSuggestions}
        className="ui-menu-item text-accent-strong!"
      >
        {isRunning ? <Spinner /> : <Sparkles />}
        {t(isRunning ? 'editor.aiClassifyLoading' : 'editor.aiClassifyAction')}
      </button>
      {suggestions.map(({ notebookId, notebookName, path, confidence, reason }) => (
        <button
          key={notebookId}
          type="button"
          title={reason || path}
          onClick={() => onSelect(notebookId)}
          className="ui-menu-item"
        >
          <span className="min-w-0 flex-1">
            <span className="flex gap-2">
              <span className="min-w-0 flex-1 truncate text-primary">{path || notebookName}</span>
              <span className="text-tertiary tabular-nums">{Math.round(confidence * 100)}%</span>
            </span>
            {reason && <span className="block truncate text-tertiary text-xs">{reason}</span>}
          </span>
        </button>
      ))}
    </div>
  )
}
