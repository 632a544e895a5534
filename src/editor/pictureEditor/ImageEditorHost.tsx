/*
 * Shows the image editor while the session holds a picture to edit, and renders nothing otherwise.
 * Saving hands the picture to the save command together with the edit it came from, while closing
 * just sets the shared value to null.
 */
import { useEffect } from 'react'
import { useObservableValue } from '@/lib/observableValue'
import { lazyDialog } from '@/ui/lazyComponent'
import { saveEditedImage } from '../commands/images'
import { useRichTextEditor } from '../editorContext'

const ImageEditorDialog = lazyDialog(async () => (await import('./ImageEditorDialog')).ImageEditorDialog)

export function ImageEditorHost() {
  const { session, note } = useRichTextEditor()
  const { pictureEdit, anchors } = session
  const edit = useObservableValue(pictureEdit)
  // Closes when another note is shown: the image belongs to the previous one.
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs when the note changes
  useEffect(() => () => pictureEdit.set(null), [pictureEdit, note.id])
  // The cleanup sees the edit of its own render, so the old anchor is released when the edit is
  // replaced or cleared, and on unmount.
  useEffect(() => () => anchors.release(edit?.anchor ?? null), [anchors, edit])
  if (!edit) return null
  return (
    <ImageEditorDialog
      open
      src={edit.src}
      transform={{ rotate: edit.rotation, flipX: edit.flipX }}
      onClose={() => pictureEdit.set(null)}
      onSave={(picture) => saveEditedImage(session, edit, picture)}
    />
  )
}
