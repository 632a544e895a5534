/*
 * Carries one captured text format from a source selection to the next target selection. `toggle`
 * captures or cancels; after that, the events registered by `attach` take over: selection changes
 * and pointer releases schedule `paint` on one shared timer, and `paint` applies the format and
 * disarms. An edit without the painter's own meta, or a lost focus, cancels silently. `copied`,
 * `timer` and `isArmed` belong to the painter, not to a single attachment.
 */
import type { Editor, EditorEvents } from '@tiptap/core'
import { t } from '@/i18n'
import { createObservableValue, type ObservableValue } from '@/lib/observableValue'
import { toast } from '@/shell/feedback'
import { applyTextFormat, type CapturedTextFormat, captureTextFormat } from './textFormat'
import '../texts'

/** Copies the format of the selected text to the next selection, once. */
export interface FormatPainter {
  readonly isArmed: ObservableValue<boolean>
  /** Copies the selection's format, or cancels if a format was copied already. */
  toggle(): void
  cancel(notice?: 'silent'): void
  /** Formats the next selection; any other edit cancels. Returns a function that stops it. */
  attach(editor: Editor): () => void
}

/**
 * In milliseconds. Each selection update restarts the wait, so a selection extended with the
 * keyboard is painted once it rests, not at every step.
 */
const selectionDelay = 140

const refusalTexts = {
  readonly: 'formatPainterReadonly',
  'empty-selection': 'formatPainterSelectSource',
  'unsupported-selection': 'formatPainterUnsupportedSource',
  'no-text': 'formatPainterNoText',
} as const

export function createFormatPainter(getEditor: () => Editor | null): FormatPainter {
  const isArmed = createObservableValue(false)
  // Set and cleared together with `isArmed`. The range is kept because the source is still
  // selected after copying and must not count as the target.
  let copied: { format: CapturedTextFormat; from: number; to: number } | null = null
  let timer: ReturnType<typeof setTimeout> | undefined

  function cancel(notice?: 'silent'): void {
    // Otherwise a paint scheduled earlier could run on a format that is copied right after
    // cancelling.
    clearTimeout(timer)
    copied = null
    isArmed.set(false)
    if (!notice) toast.info(t('tiptap.formatPainterCancelled'))
  }

  function start(): void {
    const editor = getEditor()
    const result = editor && captureTextFormat(editor)
    // Without an editor, `result` is null and the read-only text is shown.
    if (!result?.ok) {
      toast.info(t(`tiptap.${result ? refusalTexts[result.reason] : 'formatPainterReadonly'}`))
      return
    }
    const { from, to } = editor?.state.selection ?? { from: 0, to: 0 }
    copied = { format: result.format, from, to }
    isArmed.set(true)
    toast.info(t('tiptap.formatPainterChooseTarget'))
  }

  function paint(editor: Editor): void {
    if (!copied || editor.isDestroyed) return
    const { from, to, empty } = editor.state.selection
    // Returning here keeps the painter armed: a mere caret or the unchanged source isn't a target
    // yet.
    if (empty || (from === copied.from && to === copied.to)) return
    const result = applyTextFormat(editor, copied.format)
    if (!result.ok && result.reason === 'empty-selection') return
    // Disarms after a refused target as well, so a copied format gets one attempt.
    cancel('silent')
    if (!result.ok) toast.info(t('tiptap.formatPainterUnsupportedTarget'))
    else toast.success(t(result.degraded ? 'tiptap.formatPainterAppliedInlineOnly' : 'tiptap.formatPainterApplied'))
  }

  return {
    isArmed,
    cancel,
    toggle: () => (isArmed.get() ? cancel() : start()),

    attach(editor) {
      const surface = editor.view.dom
      let isPressed = false

      function schedulePaint(pause: number): void {
        clearTimeout(timer)
        timer = setTimeout(() => paint(editor), pause)
      }

      function onSelectionUpdate(): void {
        if (!isPressed) schedulePaint(selectionDelay)
      }

      function onTransaction({ transaction }: EditorEvents['transaction']): void {
        if (transaction.docChanged && !transaction.getMeta('formatPainter')) cancel('silent')
      }

      function onBlur(): void {
        // Waits for the current event to finish, so that a blur followed at once by a new focus
        // doesn't cancel.
        setTimeout(() => {
          if (isArmed.get() && !editor.isDestroyed && !editor.view.hasFocus()) cancel('silent')
        })
      }

      /** Waits until the mouse button is released: the selection isn't final before. */
      function onPointerDown(): void {
        isPressed = true
        clearTimeout(timer)
      }

      function onPointerUp(): void {
        // The window reports releases of presses that began elsewhere, too; they don't count. It
        // is used because a drag can end outside the editor.
        if (!isPressed) return
        isPressed = false
        // Even zero defers the paint until this event is handled. A selection update arriving
        // before that restarts the timer with the longer delay.
        schedulePaint(0)
      }

      editor.on('selectionUpdate', onSelectionUpdate)
      editor.on('transaction', onTransaction)
      editor.on('blur', onBlur)
      const listening = new AbortController()
      const { signal } = listening
      surface.addEventListener('pointerdown', onPointerDown, { signal })
      window.addEventListener('pointerup', onPointerUp, { signal })
      window.addEventListener('pointercancel', onPointerUp, { signal })
      return () => {
        clearTimeout(timer)
        editor.off('selectionUpdate', onSelectionUpdate)
        editor.off('transaction', onTransaction)
        editor.off('blur', onBlur)
        listening.abort()
      }
    },
  }
}
