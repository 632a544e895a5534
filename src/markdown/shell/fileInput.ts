import type { Extension } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { isVideoFile, takeDroppedFiles } from '@/editor/media/uploads'
import { t } from '@/i18n'
import { isInternalDrag } from '@/lib/isInternalDrag'
import { getPastedFiles } from '@/lib/pastedFiles'
import { pickFile } from '@/platform/pickFile'
import { toast } from '@/shell/feedback'
import type { FilePickerKind } from './toolbarEntries'
import '@/editor/texts'

const fileTypes: Record<Exclude<FilePickerKind, 'library'>, string> = {
  image: 'image/*',
  video: 'video/*',
  file: '',
}

export async function pickFileOfKind(kind: keyof typeof fileTypes): Promise<File | null> {
  const file = await pickFile(fileTypes[kind])
  if (!file || kind !== 'video' || isVideoFile(file)) return file
  toast.error(t('tiptap.videoUrlInvalid'))
  return null
}

/** Handles pasted and dropped files, and refuses tabs and listed notes. Other content is left to the editor. */
export function fileHandlers(
  upload: (view: EditorView, files: readonly File[], source: 'paste' | 'drag-drop') => void,
): Extension {
  return EditorView.domEventHandlers({
    paste({ clipboardData }, view) {
      const files = clipboardData ? getPastedFiles(clipboardData) : []
      if (files.length === 0 || view.state.readOnly) return false
      upload(view, files, 'paste')
      return true
    },
    // Without this, the browser doesn't allow the drop.
    dragover: ({ dataTransfer }, view) => !view.state.readOnly && !!dataTransfer?.types.includes('Files'),
    drop(event, view) {
      // Their text is only an id. A quick drop has no `dragover`.
      if (isInternalDrag(event.dataTransfer)) return true
      if (!event.dataTransfer?.files.length) return false
      // Always prevented, because the browser would open the file instead of the page.
      event.preventDefault()
      if (view.state.readOnly) return true
      const position = view.posAtCoords({ x: event.clientX, y: event.clientY })
      if (position !== null) view.dispatch({ selection: { anchor: position } })
      view.focus()
      const files = takeDroppedFiles(event)
      if (files.length > 0) upload(view, files, 'drag-drop')
      return true
    },
  })
}
