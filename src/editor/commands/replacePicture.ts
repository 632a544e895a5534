import { closeHistory } from '@tiptap/pm/history'
import type { Node } from '@tiptap/pm/model'
import type { EditorSession } from '../editorSession'
import type { InsertAnchor } from '../insertAnchor'
import { isEditorWritable } from '../isEditorWritable'

/** Holds the place of the selected picture until another can take it. Release it on every way out. */
export function holdPicture({ anchors, editor }: EditorSession): InsertAnchor | null {
  return editor && anchors.take(editor.state.selection.from, editor.state.selection.to)
}

/**
 * Puts another picture in a picture's place; its size, texts and turns stay. `src` is what the picture showed when the
 * work on it began: another one that stands there by now is left alone, and one that was moved is found again, unless
 * the note shows it several times. False: nothing was replaced.
 */
export function replacePicture(session: EditorSession, anchor: InsertAnchor | null, src: string, url: string): boolean {
  const { editor } = session
  if (!isEditorWritable(editor) || !anchor?.active || anchor.noteId !== session.getNote().id) return false
  const { doc, tr } = editor.state
  const position = findPicture(doc, anchor.from, src)
  if (position === null) return false
  editor.view.dispatch(closeHistory(tr.setNodeAttribute(position, 'src', url)))
  return true
}

function findPicture(document: Node, place: number, src: string): number | null {
  const isWanted = (node: Node | null) => node?.type.name === 'image' && node.attrs.src === src
  if (place < document.content.size && isWanted(document.nodeAt(place))) return place
  const found: number[] = []
  document.descendants((node, position) => {
    if (isWanted(node)) found.push(position)
  })
  return found.length === 1 ? (found[0] ?? null) : null
}
