import type { Editor } from '@tiptap/core'
import { createObservableValue, type ObservableValue } from '@/lib/observableValue'

const states = new WeakMap<Editor, ObservableValue<boolean>>()

/** For node views: the editor itself doesn't redraw them when it becomes writable or read-only. */
export function editableState(editor: Editor): ObservableValue<boolean> {
  const state = states.get(editor) ?? createObservableValue(editor.options.editable)
  states.set(editor, state)
  return state
}
