import { closeHistory } from '@tiptap/pm/history'
import { noteLinkHref, noteLinkRel, noteLinkTitle, titleModeFor } from '@/content/noteLink'
import { t } from '@/i18n'
import { afterComposition } from '@/lib/afterComposition'
import { toast } from '@/shell/feedback'
import { closedNoteLinkPicker, type EditorSession } from '../editorSession'
import '../texts'

interface LinkedBlock {
  blockId: string
  blockType: string
  plainText?: string | null
}

interface TypedNoteLink {
  alias?: string
  /** What the link takes the place of, with the `[[` before it: what the picker has now, unless told otherwise. */
  query?: string
  from?: number
  /** The writer has gone on. */
  isLate?: boolean
}

/** Puts a link in place of the `[[` and the query behind it. What was typed since the choice stays. */
export function insertNoteLinkFromPicker(
  session: EditorSession,
  note: { id: string; title: string },
  block?: LinkedBlock | null,
  { alias = '', isLate = false, ...typed }: TypedNoteLink = {},
): void {
  const { editor, noteLinkPicker } = session
  const { open, triggerFrom, query } = noteLinkPicker.get()
  if (!editor || !(open || isLate)) return
  if (isLate && editor.view.composing) {
    afterComposition(editor.view, () => insertNoteLinkFromPicker(session, note, block, { alias, isLate, ...typed }))
    return
  }
  if (!isLate) noteLinkPicker.set(closedNoteLinkPicker)
  const written = `[[${typed.query ?? query}`
  const { doc, schema, tr } = editor.state
  const isThere = (from: number) =>
    from + written.length <= doc.content.size &&
    doc.textBetween(from, from + written.length, undefined, '\ufffc') === written
  const from = [triggerFrom, typed.from ?? triggerFrom].find(isThere)
  if (from === undefined) {
    toast.error(t('tiptap.attachmentInsertPositionLost'))
    return
  }
  const text = alias.trim() || noteLinkTitle(note, block) || note.id
  const link = schema.mark('link', {
    href: noteLinkHref(note.id, block?.blockId),
    target: '_blank',
    rel: noteLinkRel(titleModeFor(alias)),
  })
  tr.replaceWith(from, from + written.length, schema.text(text, [link]))
  // What is typed next is no link.
  if (tr.selection.empty && tr.selection.from === from + text.length) tr.removeStoredMark(link.type)
  // Taken back, it leaves what was typed.
  editor.view.dispatch(closeHistory(tr))
  if (!isLate) editor.commands.focus()
}
