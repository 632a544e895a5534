import type { Editor } from '@tiptap/core'
import { createValue, type Value } from '@/lib/value'

const states = new WeakMap<Editor, Value<boolean>>()

/** For node views: the editor itself doesn't redraw them when it becomes writable or read-only. */
export function editableState(editor: Editor): Value<boolean> {
  const state = states.get(editor) ?? createValue(editor.options.editable)
  states.set(editor, state)
  return state
}
