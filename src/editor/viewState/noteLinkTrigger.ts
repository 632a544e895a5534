import type { Editor } from '@tiptap/core'
import type { Transaction } from '@tiptap/pm/state'
import { findNoteLinkQuery, type NoteLinkQuery } from '@/content/noteLink'
import { closedNoteLinkPicker, type EditorSession } from '../editorSession'

/** Opens the note picker while there is a `[[` before the caret, and closes it otherwise. Never in code. */
export function updateNoteLinkPicker(editor: Editor, { noteLinkPicker }: EditorSession): void {
  const linkQuery = queryAtCaret(editor)
  const { open, triggerFrom } = noteLinkPicker.get()
  if (!linkQuery) {
    if (open || triggerFrom) noteLinkPicker.set(closedNoteLinkPicker)
    return
  }
  // Once dismissed, the picker stays closed for this `[[`: Enter would create a note titled with the rest of the line.
  if (!open && triggerFrom === linkQuery.from) return
  const caret = editor.view.coordsAtPos(linkQuery.to)
  noteLinkPicker.set({
    open: true,
    position: { top: caret.bottom + 8, left: caret.left, lineTop: caret.top },
    query: linkQuery.query,
    triggerFrom: linkQuery.from,
  })
}

function queryAtCaret(editor: Editor): NoteLinkQuery | null {
  const { $to, empty } = editor.state.selection
  const { parent, parentOffset } = $to
  // Some input methods select the composed text.
  const isText = (empty || editor.view.composing) && parent.isTextblock && !parent.type.spec.code
  if (!isText || editor.isActive('code')) return null
  // Inline nodes count as one character, so that text offsets match document positions.
  return findNoteLinkQuery(parent.textBetween(0, parentOffset, undefined, '\ufffc'), $to.pos, $to.start())
}

/** Maps the position of the `[[` through changes before it. */
export function mapNoteLinkTrigger(transactions: readonly Transaction[], session: EditorSession): void {
  const { editor, noteLinkPicker } = session
  const { open, triggerFrom } = noteLinkPicker.get()
  // After undoing a link, the picker stays closed.
  if (editor && !open && transactions.some((transaction) => transaction.getMeta('history$'))) {
    noteLinkPicker.change({ triggerFrom: queryAtCaret(editor)?.from ?? 0 })
    return
  }
  const mappedPosition = transactions.reduce((position, { mapping }) => mapping.map(position, 1), triggerFrom)
  if (triggerFrom && mappedPosition !== triggerFrom) noteLinkPicker.change({ triggerFrom: mappedPosition })
}

/** Closes the picker until another `[[` is typed. */
export function dismissNoteLinkPicker({ noteLinkPicker }: EditorSession): void {
  noteLinkPicker.set({ ...closedNoteLinkPicker, triggerFrom: noteLinkPicker.get().triggerFrom })
}
