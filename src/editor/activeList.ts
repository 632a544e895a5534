/*
 * Finds the kind of list that holds the start of the selection by walking from the deepest node
 * outwards.
 */
import type { EditorState } from '@tiptap/pm/state'
import type { ListKind } from './editorSession'

/** The innermost list around the selection's start. */
export function getActiveListKind(state: Pick<EditorState, 'selection'>): ListKind | null {
  const { $from } = state.selection
  // Depth 0 is the document itself, so the walk ends at 1.
  for (let depth = $from.depth; depth > 0; depth -= 1) {
    const { name } = $from.node(depth).type
    if (isList(name)) return name
  }
  return null
}

const isList = (name: string): name is ListKind => ['bulletList', 'orderedList', 'taskList'].includes(name)
