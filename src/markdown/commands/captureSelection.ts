import { stripBlockMarkerTokens } from '@/content/blockMarkers'
import { captureFromNote } from '@/shell/taskCapture'
import type { MarkdownCommand } from './formatting'

/** Opens the quick capture with what is selected, or with the note alone. The text itself says which note it is. */
export const captureSelection: MarkdownCommand = (view) => {
  const { from, to } = view.state.selection.main
  const { noteId = '', taskCaptureTitle = '' } = view.contentDOM.dataset
  captureFromNote({ id: noteId, title: taskCaptureTitle }, stripBlockMarkerTokens(view.state.sliceDoc(from, to)))
  return true
}
