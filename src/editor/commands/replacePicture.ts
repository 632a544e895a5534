import { closeHistory } from '@tiptap/pm/history'
import type { Node } from '@tiptap/pm/model'
import type { EditorSession } from '../editorSession'
import type { InsertAnchor } from '../insertAnchor'
import { isEditorWritable } from '../isEditorWritable'

/** Creates an anchor at the selected image, which is replaced later. Always release it, also after an error. */
export function createPictureAnchor({ anchors, editor }: EditorSession): InsertAnchor | null {
  return editor && anchors.create(editor.state.selection.from, editor.state.selection.to)
}

/** Replaces an image like `replaceMedia`; size, texts and rotation are kept. */
export function replacePicture(session: EditorSession, anchor: InsertAnchor | null, src: string, url: string): boolean {
  return replaceMedia(session, anchor, { type: 'image', src }, { src: url })
}

interface MediaTarget {
  type: 'image' | 'video'
  src: string
}

/**
 * Sets new attributes on an image or a video. `src` is its address when the operation began: a different node at the
 * anchor isn't changed, and a moved one is found by its address unless the note contains it several times. Returns
 * false if nothing was replaced.
 */
export function replaceMedia(
  session: EditorSession,
  anchor: InsertAnchor | null,
  target: MediaTarget,
  attributes: Record<string, unknown>,
): boolean {
  const { editor } = session
  if (!isEditorWritable(editor) || !anchor?.active || anchor.noteId !== session.getNote().id) return false
  const { doc, tr } = editor.state
  const position = findMedia(doc, anchor.from, target)
  if (position === null) return false
  for (const [name, value] of Object.entries(attributes)) tr.setNodeAttribute(position, name, value)
  editor.view.dispatch(closeHistory(tr))
  return true
}

function findMedia(document: Node, anchorPosition: number, { type, src }: MediaTarget): number | null {
  const isTarget = (node: Node | null) => node?.type.name === type && node.attrs.src === src
  if (anchorPosition < document.content.size && isTarget(document.nodeAt(anchorPosition))) return anchorPosition
  const found: number[] = []
  document.descendants((node, position) => {
    if (isTarget(node)) found.push(position)
  })
  return found.length === 1 ? (found[0] ?? null) : null
}
