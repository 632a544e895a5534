/*
 * Watches whether an editor reports that it is ready, and moves a normal note to
 * viewport-optimized if it doesn't. An effect starts the timer for each note, and the returned
 * callback stops it and passes its arguments on to onEditorReady. Both share a ref that holds the
 * readiness of the current note.
 */
import { useCallback, useEffect, useRef } from 'react'
import type { EditorRuntimeDecision } from './decideEditorRuntime'
import { escalateEditorRuntime, getEditorRuntimeState } from './runtimeState'

interface ReadyWatchdogOptions<T extends unknown[]> {
  noteId: string
  /** "tiptap" for rich text, "markdown" for Markdown. */
  engine: string
  onEditorReady?(...ready: T): void
  timeoutMs?: number
}

const readyTimeout = 1500 // ms

/** Raises the runtime mode if the editor isn't ready in time. Returns the callback for its `onEditorReady`. */
export function useEditorReadyWatchdog<T extends unknown[]>({
  noteId,
  engine,
  onEditorReady,
  timeoutMs = readyTimeout,
}: ReadyWatchdogOptions<T>): (...ready: T) => void {
  const readiness = useRef({ noteId, isReady: false })
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  // Replaced while rendering, not in the effect: effects of child components run first, and a
  // child that reports at once would otherwise be forgotten. The new object also lets an old timer
  // see that its note is gone.
  if (readiness.current.noteId !== noteId) readiness.current = { noteId, isReady: false }

  // biome-ignore lint/correctness/useExhaustiveDependencies: another engine starts from scratch
  useEffect(() => {
    const watched = readiness.current
    if (watched.isReady || !isRuntimeNormalForNote(noteId)) return
    timer.current = setTimeout(
      () => {
        if (readiness.current === watched && !watched.isReady) escalateOnInitializationTimeout(noteId)
      },
      Math.max(0, timeoutMs),
    )
    return () => clearTimeout(timer.current)
  }, [noteId, engine, timeoutMs])

  return useCallback(
    (...ready: T) => {
      readiness.current.isReady = true
      clearTimeout(timer.current)
      onEditorReady?.(...ready)
    },
    [onEditorReady],
  )
}

/**
 * Checked when the timer starts and again when it fires, since the note or its mode may have
 * changed in between.
 */
function isRuntimeNormalForNote(noteId: string): boolean {
  const { noteId: current, decision } = getEditorRuntimeState()
  return current === noteId && decision.mode === 'normal'
}

function escalateOnInitializationTimeout(noteId: string): EditorRuntimeDecision | undefined {
  if (isRuntimeNormalForNote(noteId)) return escalateEditorRuntime('viewport-optimized', 'initialization-timeout')
}
