import type { EditorView } from '@codemirror/view'
import { removeUnneededEscapes } from '@/content/fewerEscapes'
import { escapeLinkText } from '@/content/fileLinks'

/** A new note's text begins with the note's name. It follows the first name that somebody gives the note, unless it was changed. */
export function nameFirstHeading(view: EditorView, before: string, title: string): void {
  const { from, to, text } = view.state.doc.line(1)
  if (view.state.readOnly || !title.trim() || title === before || text !== `# ${before}`) return
  view.dispatch({
    changes: { from: from + 2, to, insert: removeUnneededEscapes(escapeLinkText(title), { start: '# ' }) },
  })
}
