import { useEffect, useRef, useState } from 'react'
import type { AiDiagnostics, ReliableContextMode } from '@/api/records'
import { reliableAsk } from '@/api/reliableStream'
import { on } from '@/lib/events'
import { selectedTextOf } from '@/shell/selectedText'
import { useAppValue } from '@/shell/store'
import { useIsPhone } from '@/ui/useIsPhone'
import { refreshAiStatus, useAiStatus } from '../useAiStatus'
import { ContextBar } from './ContextBar'
import { KnowledgeChatPanel, type KnowledgeChatProps } from './KnowledgeChatPanel'
import type { AskKnowledge } from './receiveAnswer'

const statusEvery = 30_000
/** Other windows write to local storage with every few letters. */
const storageDelay = 5000

/** The chat, and above it where its answers come from: all notes, the open one, or some words. */
export function ReliableContextChat(props: KnowledgeChatProps) {
  const isPhone = useIsPhone()
  const activeNote = useAppValue(({ activeNote }) => activeNote)
  const [mode, setMode] = useState<ReliableContextMode>('knowledge')
  const [selectedText, setSelectedText] = useState('')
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
    setMode(next)
    // What is selected on the page is meant, or was in the note before, until other words are put there.
    if (next === 'selection' && !selectedText.trim()) {
      setSelectedText(String(getSelection() ?? '').trim() || selectedTextOf(activeNote?.id))
    }
  }

  const isDimmed = (mode === 'current-note' && !activeNote) || (mode === 'selection' && !selectedText.trim())
  const bar = (
    <ContextBar
      mode={mode}
      onModeChange={chooseMode}
      noteTitle={activeNote ? activeNote.title : null}
      selectedText={selectedText}
      onSelectedTextChange={setSelectedText}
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
