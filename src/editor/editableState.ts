import type { Editor } from '@tiptap/core'
import { createObservableValue, type ObservableValue } from '@/lib/observableValue'

const states = new WeakMap<Editor, ObservableValue<boolean>>()

/** Whether the editor is editable, for node views: Tiptap doesn't redraw them when this changes. */
export function editableState(editor: Editor): ObservableValue<boolean> {
  const state = states.get(editor) ?? createObservableValue(editor.options.editable)
  states.set(editor, state)
  return state
}
