/*
 * Turns or mirrors the selected image by rewriting one attribute of its node. Both functions pass
 * an attribute name and a function from the old value to the new one; nothing happens unless the
 * editor is writable and an image node is selected.
 */
import { closeHistory } from '@tiptap/pm/history'
import { NodeSelection } from '@tiptap/pm/state'
import { normalizeImageRotation, parseBooleanAttr } from '@/content/schema/image'
import type { EditorSession } from '../../editorSession'
import { isEditorWritable } from '../../isEditorWritable'

export function rotateSelectedImage(session: EditorSession, degrees: 90 | -90): void {
  // The inner call makes a number of the stored value, the outer one brings the sum back into
  // range: 0 - 90 becomes 270.
  changeSelectedImage(session, 'rotation', (rotation) =>
    normalizeImageRotation(normalizeImageRotation(rotation) + degrees),
  )
}

export function flipSelectedImage(session: EditorSession): void {
  changeSelectedImage(session, 'flipX', (flipX) => !parseBooleanAttr(flipX))
}

/** Each turn is a step of its own to undo, however fast they follow each other. */
function changeSelectedImage({ editor }: EditorSession, name: string, change: (value: unknown) => unknown): void {
  if (!isEditorWritable(editor)) return
  const { selection, tr } = editor.state
  if (!(selection instanceof NodeSelection) || selection.node.type.name !== 'image') return
  editor.view.dispatch(closeHistory(tr.setNodeAttribute(selection.from, name, change(selection.node.attrs[name]))))
}
