import { noteLinkHref, noteLinkRel, noteLinkTitle, titleModeFor } from '@/content/noteLink'
import { t } from '@/i18n'
import { toast } from '@/shell/feedback'
import { closedNoteLinkPicker, type EditorSession } from '../editorSession'
import '../texts'

interface LinkedBlock {
  blockId: string
  blockType: string
  plainText?: string | null
}

/** Puts a link in place of the `[[` and the query behind it. What was typed since the choice stays. */
export function insertNoteLinkFromPicker(
  { editor, noteLinkPicker }: EditorSession,
  note: { id: string; title: string },
  block?: LinkedBlock | null,
  options?: { alias?: string; query?: string },
): void {
  const { open, triggerFrom, query } = noteLinkPicker.get()
  if (!editor || !open) return
  const alias = options?.alias?.trim() ?? ''
  const link = {
    href: noteLinkHref(note.id, block?.blockId),
    target: '_blank',
    rel: noteLinkRel(titleModeFor(alias)),
  }
  noteLinkPicker.set(closedNoteLinkPicker)
  const caret = editor.state.selection.from
  if (caret < triggerFrom || editor.state.doc.textBetween(triggerFrom, Math.min(triggerFrom + 2, caret)) !== '[[') {
    toast.error(t('tiptap.attachmentInsertPositionLost'))
    return
  }
  const to = Math.min(caret, triggerFrom + 2 + (options?.query ?? query).length)
  editor
    .chain()
    .focus()
    .command(({ tr, state }) => {
      const text = alias || noteLinkTitle(note, block) || note.id
      tr.replaceWith(triggerFrom, to, state.schema.text(text, [state.schema.mark('link', link)]))
      return true
    })
    .unsetMark('link') // for what is typed next
    .run()
}
