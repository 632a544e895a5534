import type { Editor } from '@tiptap/core'
import { closedNoteLinkPicker, type EditorSession } from '../editorSession'

/** Opens the note picker while a `[[` is being typed before the caret, and closes it with it. Never in code. */
export function followNoteLinkTrigger(editor: Editor, { noteLinkPicker }: EditorSession): void {
  const { $from, empty } = editor.state.selection
  const { parent, parentOffset } = $from
  const isText = empty && parent.isTextblock && !parent.type.spec.code && !editor.isActive('code')
  // Whatever isn't text counts as one character, so that offsets in the text are positions in the document.
  const before = isText ? parent.textBetween(0, parentOffset, undefined, '\ufffc') : ''
  const start = before.lastIndexOf('[[')
  if (start < 0) {
    if (noteLinkPicker.get().open) noteLinkPicker.set(closedNoteLinkPicker)
    return
  }
  const caret = editor.view.coordsAtPos($from.pos)
  noteLinkPicker.set({
    open: true,
    position: { top: caret.bottom + 8, left: caret.left },
    query: before.slice(start + 2),
    triggerFrom: $from.start() + start,
  })
}
