import { AllSelection } from '@tiptap/pm/state'
import { stripBlockMarkerTokens } from '@/content/blockMarkers'
import type { MountedEditor } from './focusedEditor'

/* Reads the selection from the editor instead of the DOM, which contains only the visible lines of a long note. */

export function readSelectedText(editor: MountedEditor): string {
  if (editor.kind === 'markdown') {
    const { state } = editor.view
    const { from, to } = state.selection.main
    return stripBlockMarkerTokens(state.sliceDoc(from, to))
  }
  const { doc, selection } = editor.view.state
  return doc.textBetween(selection.from, selection.to, '\n\n', '\n')
}

export function selectWholeText(editor: MountedEditor): void {
  editor.view.focus()
  if (editor.kind === 'markdown') {
    editor.view.dispatch({ selection: { anchor: 0, head: editor.view.state.doc.length } })
    return
  }
  const { state } = editor.view
  editor.view.dispatch(state.tr.setSelection(new AllSelection(state.doc)))
}
