import { stripBlockMarkerTokens } from '@/content/blockMarkers'
import { captureFromNote } from '@/shell/taskCapture'
import type { MarkdownCommand } from './formatting'

/** Opens the quick capture of tasks with the selection and a link to the note, whose id is in the editor's DOM. */
export const captureSelection: MarkdownCommand = (view) => {
  const { from, to } = view.state.selection.main
  const { noteId = '', taskCaptureTitle = '' } = view.contentDOM.dataset
  captureFromNote({ id: noteId, title: taskCaptureTitle }, stripBlockMarkerTokens(view.state.sliceDoc(from, to)))
  return true
}
