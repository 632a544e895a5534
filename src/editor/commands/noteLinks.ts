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

interface InsertLinkOptions {
  alias?: string
  /** The text after `[[` that the link replaces; by default the current query of the picker. */
  query?: string
  from?: number
  /** The user has continued elsewhere: the focus isn't moved. */
  isLate?: boolean
}

/** Replaces `[[` and the query after it with a link. Text typed since the choice is kept. */
export function insertNoteLinkFromPicker(
  session: EditorSession,
  note: { id: string; title: string },
  block?: LinkedBlock | null,
  { alias = '', isLate = false, ...typed }: InsertLinkOptions = {},
): void {
  const { editor, noteLinkPicker } = session
  const { open, triggerFrom, query } = noteLinkPicker.get()
  if (!editor || !(open || isLate)) return
  if (isLate && editor.view.composing) {
    afterComposition(editor.view, () => insertNoteLinkFromPicker(session, note, block, { alias, isLate, ...typed }))
    return
  }
  if (!isLate) noteLinkPicker.set(closedNoteLinkPicker)
  const typedText = `[[${typed.query ?? query}`
  const { doc, schema, tr } = editor.state
  const isTypedTextAt = (from: number) =>
    from + typedText.length <= doc.content.size &&
    doc.textBetween(from, from + typedText.length, undefined, '\ufffc') === typedText
  const from = [triggerFrom, typed.from ?? triggerFrom].find(isTypedTextAt)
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
  tr.replaceWith(from, from + typedText.length, schema.text(text, [link]))
  // Text typed next isn't part of the link.
  if (tr.selection.empty && tr.selection.from === from + text.length) tr.removeStoredMark(link.type)
  // Undo restores the typed text.
  editor.view.dispatch(closeHistory(tr))
  if (!isLate) editor.commands.focus()
}
