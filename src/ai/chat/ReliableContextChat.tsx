/*
 * Adds a choice of context to the chat panel and shows the diagnostics that come with an answer.
 * The chosen mode and text live in a persisted draft, which the context bar changes and ask reads
 * when a question is sent. On mount, a stored selection mode picks up the current selection again.
 * Meanwhile, usePolledStatus keeps the AI status fresh through a timer, an app event and storage
 * events.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { AiDiagnostics, ReliableContextMode } from '@/api/records'
import { reliableAsk } from '@/api/reliableStream'
import { on } from '@/lib/events'
import { usePersistedDraft } from '@/offline'
import { getSelectedText } from '@/shell/selectedText'
import { useAppValue } from '@/shell/store'
import { useIsPhone } from '@/ui/useIsPhone'
import { refreshAiStatus, useAiStatus } from '../useAiStatus'
import { ContextBar } from './ContextBar'
import { KnowledgeChatPanel, type KnowledgeChatProps } from './KnowledgeChatPanel'
import type { AskKnowledge } from './receiveAnswer'

const statusInterval = 30_000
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
  const [storedContext, storeContext] = usePersistedDraft<ChosenContext>('ai-context')
  const { mode, text: selectedText, isTyped } = storedContext ?? allNotes
  const [diagnostics, setDiagnostics] = useState<AiDiagnostics | null>(null)
  const [isDiagnosticsOpen, setDiagnosticsOpen] = useState(false)
  usePolledStatus()

  // Has the same signature as the plain ask function, so the panel can use it unchanged. The
  // folder scope is only sent in knowledge mode, since the other modes name their own source.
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
          // Each new diagnostics result sets this again: the details open if the context was cut
          // or the index is outdated, and otherwise close, even if the user had opened them.
          setDiagnosticsOpen(next.context.truncated || next.index.stale)
          void refreshAiStatus({ silent: true })
        },
      },
      signal,
    )

  const chooseMode = (next: ReliableContextMode) => {
    // Typed text survives a switch to another mode and back. Blank typed text doesn't count and
    // gives way to the selection.
    if (next !== 'selection' || (isTyped && selectedText.trim())) {
      storeContext({ mode: next, text: selectedText, isTyped })
      return
    }
    // Unless the user has typed a text, it is the selection on the page, or else the last one in the note.
    const selected = String(getSelection() ?? '').trim() || getSelectedText(activeNote?.id)
    // If nothing is selected anywhere, the earlier text stays instead of being emptied.
    storeContext({ mode: next, text: selected || selectedText, isTyped: false })
  }

  // An effect event reads the current mode and text, so the effect below can run once on mount
  // without listing them as dependencies.
  const refreshSelectedText = useEffectEvent(() => {
    if (mode === 'selection') chooseMode(mode)
  })
  useEffect(() => refreshSelectedText(), [])

  // True if the chosen mode has nothing to work with: no open note, or only blank text. Knowledge
  // mode is never dimmed.
  const isDimmed = (mode === 'current-note' && !activeNote) || (mode === 'selection' && !selectedText.trim())
  const contextBar = (
    <ContextBar
      mode={mode}
      onModeChange={chooseMode}
      noteTitle={activeNote ? activeNote.title : null}
      selectedText={selectedText}
      onSelectedTextChange={(text) => storeContext({ mode, text, isTyped: true })}
      diagnostics={diagnostics}
      isDiagnosticsOpen={isDiagnosticsOpen}
      onDiagnosticsOpenChange={setDiagnosticsOpen}
    />
  )
  return (
    <div className="flex min-h-0 min-w-0 flex-1 flex-col">
      {!isPhone && contextBar}
      <KnowledgeChatPanel {...props} ask={ask} phoneContext={contextBar} isDimmed={isDimmed} />
    </div>
  )
}

function usePolledStatus(): void {
  useAiStatus()
  const lastRefresh = useRef(0)
  useEffect(() => {
    const controller = new AbortController()
    const refresh = () => void refreshAiStatus({ silent: true })
    const timer = setInterval(refresh, statusInterval)
    on('sorna:ai-manual-enabled-changed', refresh, controller.signal)
    const onStorage = () => {
      // Limits bursts: of events after 0, 2 and 6 seconds, the first and last cause a refresh. The
      // timer and the app event aren't limited and don't count here.
      if (Date.now() - lastRefresh.current < storageDelay) return
      lastRefresh.current = Date.now()
      refresh()
    }
    window.addEventListener('storage', onStorage, { signal: controller.signal })
    return () => {
      // The abort signal doesn't cover the interval, so it has to be cleared separately.
      clearInterval(timer)
      controller.abort()
    }
  }, [])
}
