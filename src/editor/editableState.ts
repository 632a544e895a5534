import type { Editor } from '@tiptap/core'

/* For node views: the editor itself doesn't redraw them when it becomes writable or read-only. */

interface EditableState {
  value: boolean
  listeners: Set<() => void>
}

const states = new WeakMap<Editor, EditableState>()

export const getEditableState = (editor: Editor) => stateOf(editor).value

function stateOf(editor: Editor): EditableState {
  let state = states.get(editor)
  if (!state) {
    state = { value: editor.options.editable, listeners: new Set() }
    states.set(editor, state)
  }
  return state
}

export function subscribeEditableState(editor: Editor, listener: () => void): () => void {
  const { listeners } = stateOf(editor)
  listeners.add(listener)
  return () => {
    listeners.delete(listener)
  }
}

/** Says whether anything changed. */
export function syncEditableState(editor: Editor): boolean {
  const state = stateOf(editor)
  if (state.value === editor.isEditable) return false
  state.value = editor.isEditable
  for (const listener of [...state.listeners]) listener()
  return true
}
