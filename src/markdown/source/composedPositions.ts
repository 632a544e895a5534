import type { EditorView } from '@codemirror/view'

/** The part of CodeMirror that talks to the input method on Android, where every word is a composition. */
interface EditContextManager {
  /** `drifted`: the text has changed elsewhere, which the input method only learns at the end of the composition. */
  composing: { drifted: boolean } | null
  toEditorPos(position: number, maxPosition?: number): number
}

/**
 * Corrects where composed text goes after a change elsewhere. CodeMirror limits positions to the length that the text
 * had at that change. At the end of a text, it would therefore insert each further letter again.
 */
export function correctComposedPositions(view: EditorView): void {
  const { editContext } = (view as unknown as { observer: { editContext: EditContextManager | null } }).observer
  if (!editContext) return
  const toEditorPos = editContext.toEditorPos.bind(editContext)
  editContext.toEditorPos = (position, maxPosition) =>
    toEditorPos(position, editContext.composing?.drifted ? Number.POSITIVE_INFINITY : maxPosition)
}
