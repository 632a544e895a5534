import type { EditorView } from '@codemirror/view'
import { removeUnneededEscapes } from '@/content/fewerEscapes'
import { escapeLinkText } from '@/content/fileLinks'

/** Updates the first heading of a new note when the note is named, unless the heading was changed. */
export function nameFirstHeading(view: EditorView, before: string, title: string): void {
  const { from, to, text } = view.state.doc.line(1)
  if (view.state.readOnly || !title.trim() || title === before || text !== `# ${before}`) return
  view.dispatch({
    changes: { from: from + 2, to, insert: removeUnneededEscapes(escapeLinkText(title), { start: '# ' }) },
  })
}
