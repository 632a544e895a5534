import type { EditorView } from '@codemirror/view'
import { escapeLinkText } from '@/content/linkText'
import { removeUnneededEscapes } from '@/content/removeUnneededEscapes'

/** Updates the first heading of a new note when the note is named, unless the heading was changed. */
export function updateFirstHeading(view: EditorView, oldTitle: string, title: string): void {
  const { from, to, text } = view.state.doc.line(1)
  if (view.state.readOnly || !title.trim() || title === oldTitle || text !== `# ${oldTitle}`) return
  view.dispatch({
    changes: { from: from + 2, to, insert: removeUnneededEscapes(escapeLinkText(title), { start: '# ' }) },
  })
}
