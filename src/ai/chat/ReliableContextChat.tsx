import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { AiDiagnostics, ReliableContextMode } from '@/api/records'
import { reliableAsk } from '@/api/reliableStream'
import { on } from '@/lib/events'
import { usePersistedDraft } from '@/offline'
import { selectedTextOf } from '@/shell/selectedText'
import { useAppValue } from '@/shell/store'
import { useIsPhone } from '@/ui/useIsPhone'
import { refreshAiStatus, useAiStatus } from '../useAiStatus'
import { ContextBar } from './ContextBar'
import { KnowledgeChatPanel, type KnowledgeChatProps } from './KnowledgeChatPanel'
import type { AskKnowledge } from './receiveAnswer'

const statusEvery = 30_000
/** Milliseconds between updates after storage events, which other windows cause while typing. */
const storageDelay = 5000

/** The context for the next answer, stored together with the unsent question. */
interface ChosenContext {
  mode: ReliableContextMode
  text: string
  /** The text was typed by the user. Otherwise, it follows the selection on the page. */
  isTyped: boolean
}

const allNotes: ChosenContext = { mode: 'knowledge', text: '', isTyped: false }

/** The chat with a selection of its context: all notes, the open note, or selected text. */
export function ReliableContextChat(props: KnowledgeChatProps) {
  const isPhone = useIsPhone()
  const activeNote = useAppValue(({ activeNote }) => activeNote)
  const [chosen, keep] = usePersistedDraft<ChosenContext>('ai-context')
  const { mode, text: selectedText, isTyped } = chosen ?? allNotes
  const [diagnostics, setDiagnostics] = useState<AiDiagnostics | null>(null)
  const [isExplained, setExplained] = useState(false)
  useFreshStatus()

  const ask: AskKnowledge = (question, history, onChunk, onReferences, { notebookId, includeChildren, signal } = {}) =>
    reliableAsk(
      {
        question,
        history,
        mode,
        currentNoteId: activeNote?.id,
        selectedText,
        ...(mode === 'knowledge' && { notebookId, includeChildren }),
      },
      {
        onChunk,
        onReferences,
        onDiagnostics: (next) => {
          setDiagnostics(next)
          setExplained(next.context.truncated || next.index.stale)
          void refreshAiStatus({ silent: true })
        },
      },
      signal,
    )

  const chooseMode = (next: ReliableContextMode) => {
    if (next !== 'selection' || (isTyped && selectedText.trim())) {
      keep({ mode: next, text: selectedText, isTyped })
      return
    }
    // Unless the user has typed a text, it is the selection on the page, or else the last one in the note.
    const selected = String(getSelection() ?? '').trim() || selectedTextOf(activeNote?.id)
    keep({ mode: next, text: selected || selectedText, isTyped: false })
  }

  const comeBack = useEffectEvent(() => {
    if (mode === 'selection') chooseMode(mode)
  })
  useEffect(() => comeBack(), [])

  const isDimmed = (mode === 'current-note' && !activeNote) || (mode === 'selection' && !selectedText.trim())
  const bar = (
    <ContextBar
      mode={mode}
      onModeChange={chooseMode}
      noteTitle={activeNote ? activeNote.title : null}
      selectedText={selectedText}
      onSelectedTextChange={(text) => keep({ mode, text, isTyped: true })}
      diagnostics={diagnostics}
      isExplained={isExplained}
      onExplainedChange={setExplained}
    />
  )
  return (
    <div className="flex min-h-0 min-w-0 flex-1 flex-col">
      {!isPhone && bar}
      <KnowledgeChatPanel {...props} ask={ask} phoneContext={bar} isDimmed={isDimmed} />
    </div>
  )
}

function useFreshStatus(): void {
  useAiStatus()
  const lastTime = useRef(0)
  useEffect(() => {
    const stop = new AbortController()
    const refresh = () => void refreshAiStatus({ silent: true })
    const timer = setInterval(refresh, statusEvery)
    on('sorna:ai-manual-enabled-changed', refresh, stop.signal)
    const hearStorage = () => {
      if (Date.now() - lastTime.current < storageDelay) return
      lastTime.current = Date.now()
      refresh()
    }
    window.addEventListener('storage', hearStorage, { signal: stop.signal })
    return () => {
      clearInterval(timer)
      stop.abort()
    }
  }, [])
}
