import type { Editor } from '@tiptap/core'
import type { Transaction } from '@tiptap/pm/state'
import { findNoteLinkQuery } from '@/content/noteLink'
import { closedNoteLinkPicker, type EditorSession } from '../editorSession'

/** Opens the note picker while a `[[` is being typed before the caret, and closes it with it. Never in code. */
export function followNoteLinkTrigger(editor: Editor, { noteLinkPicker }: EditorSession): void {
  const { $from, empty } = editor.state.selection
  const { parent, parentOffset } = $from
  const isText = empty && parent.isTextblock && !parent.type.spec.code && !editor.isActive('code')
  // Whatever isn't text counts as one character, so that offsets in the text are positions in the document.
  const before = isText ? parent.textBetween(0, parentOffset, undefined, '\ufffc') : ''
  const typed = findNoteLinkQuery(before, $from.pos, $from.start())
  const { open, triggerFrom } = noteLinkPicker.get()
  if (!typed) {
    if (open || triggerFrom) noteLinkPicker.set(closedNoteLinkPicker)
    return
  }
  // Sent away once, it lets the writer go on: its Enter would make a note of the rest of the line.
  if (!open && triggerFrom === typed.from) return
  const caret = editor.view.coordsAtPos($from.pos)
  noteLinkPicker.set({
    open: true,
    position: { top: caret.bottom + 8, left: caret.left, lineTop: caret.top },
    query: typed.query,
    triggerFrom: typed.from,
  })
}

/** What others write above the `[[` moves it. */
export function moveNoteLinkPicker(transactions: readonly Transaction[], { noteLinkPicker }: EditorSession): void {
  const { triggerFrom } = noteLinkPicker.get()
  const moved = transactions.reduce((position, { mapping }) => mapping.map(position, 1), triggerFrom)
  if (triggerFrom && moved !== triggerFrom) noteLinkPicker.change({ triggerFrom: moved })
}

/** Until another `[[` is typed. */
export function dismissNoteLinkPicker({ noteLinkPicker }: EditorSession): void {
  noteLinkPicker.set({ ...closedNoteLinkPicker, triggerFrom: noteLinkPicker.get().triggerFrom })
}
