import { closeHistory } from '@tiptap/pm/history'
import { NodeSelection } from '@tiptap/pm/state'
import { normalizeImageRotation, parseBooleanAttr } from '@/content/schema/image'
import type { EditorSession } from '../../editorSession'
import { isEditorWritable } from '../../isEditorWritable'

export function rotateSelectedImage(session: EditorSession, degrees: 90 | -90): void {
  changeSelectedImage(session, ({ rotation }) => ({
    rotation: normalizeImageRotation(normalizeImageRotation(rotation) + degrees),
  }))
}

/** Left and right change places as they are seen: a picture is mirrored before it is turned, so it turns the other way. */
export function flipSelectedImage(session: EditorSession): void {
  changeSelectedImage(session, ({ rotation, flipX }) => ({
    rotation: normalizeImageRotation(-normalizeImageRotation(rotation)),
    flipX: !parseBooleanAttr(flipX),
  }))
}

/** A share of the text's width; without one the picture takes its own size again. */
export function resizeSelectedImage(session: EditorSession, ratio?: number): void {
  const textWidth = session.editor?.view.dom.clientWidth || 640
  changeSelectedImage(session, () => (ratio ? { width: Math.round(textWidth * ratio) } : { width: null, height: null }))
}

/** The picture stays selected. Each change is a step of its own to undo, however fast they follow each other. */
function changeSelectedImage(
  { editor }: EditorSession,
  change: (attributes: Record<string, unknown>) => Record<string, unknown>,
): void {
  if (!isEditorWritable(editor)) return
  const { selection, tr } = editor.state
  if (!(selection instanceof NodeSelection) || selection.node.type.name !== 'image') return
  const changes = Object.entries(change(selection.node.attrs))
  for (const [name, value] of changes) tr.setNodeAttribute(selection.from, name, value)
  editor.view.dispatch(closeHistory(tr))
}
