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

/** Mirrors the image as displayed. Mirroring is applied before the rotation, so the angle must be negated. */
export function flipSelectedImage(session: EditorSession): void {
  changeSelectedImage(session, ({ rotation, flipX }) => ({
    rotation: normalizeImageRotation(-normalizeImageRotation(rotation)),
    flipX: !parseBooleanAttr(flipX),
  }))
}

/** Sets the width as a fraction of the text width; without `ratio`, resets the image to its natural size. */
export function resizeSelectedImage(session: EditorSession, ratio?: number): void {
  const textWidth = session.editor?.view.dom.clientWidth || 640
  changeSelectedImage(session, () => (ratio ? { width: Math.round(textWidth * ratio) } : { width: null, height: null }))
}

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
