/*
 * Holds at most one notice in an observable value and removes it after a while. `show` and
 * `confirm` both go through `setNotice`, which shares one timer between them, so a new notice
 * replaces the old one together with its timeout.
 */
import { createObservableValue, type ObservableValue } from '@/lib/observableValue'
import { getReadingTime } from '@/shell/feedback'

/** The notice at the bottom of the window about pastes, drops and conversions. */
type EditorNotice =
  | { type: 'converting' | 'success' | 'error'; message: string }
  | { type: 'confirm'; message: string; actionLabel: string; onAction(): void }

export interface EditorNotices {
  readonly current: ObservableValue<EditorNotice | null>
  /** "converting" stays until another notice replaces it or it is cleared. */
  show(type: 'converting' | 'success' | 'error', message: string, duration?: number): void
  confirm(message: string, actionLabel: string, onAction: () => void, duration?: number): void
  clear(): void
}

const minDuration = 2500

export function createEditorNotices(): EditorNotices {
  const current = createObservableValue<EditorNotice | null>(null)
  let timer: ReturnType<typeof setTimeout> | undefined
  function setNotice(notice: EditorNotice | null, duration = 0): void {
    // Without this, the timer of the previous notice would remove the new one too early.
    clearTimeout(timer)
    current.set(notice)
    if (duration > 0) timer = setTimeout(() => current.set(null), duration)
  }
  return {
    current,
    // A duration passed for "converting" has no effect: it becomes 0, which sets no timer.
    show: (type, message, duration = getReadingTime(message, type === 'error', minDuration)) =>
      setNotice({ type, message }, type === 'converting' ? 0 : duration),
    confirm: (message, actionLabel, onAction, duration = 8000) =>
      setNotice({ type: 'confirm', message, actionLabel, onAction }, duration),
    clear: () => setNotice(null),
  }
}
