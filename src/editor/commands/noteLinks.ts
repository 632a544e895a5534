import { noteLinkHref, noteLinkRel, noteLinkTitle, titleModeFor } from '@/content/noteLink'
import { closedNoteLinkPicker, type EditorSession } from '../editorSession'

export interface LinkedBlock {
  blockId: string
  blockType: string
  plainText?: string | null
}

/** Puts a link in place of the `[[` and what was typed behind it. */
export function insertNoteLinkFromPicker(
  { editor, noteLinkPicker }: EditorSession,
  note: { id: string; title: string },
  block?: LinkedBlock | null,
  options?: { alias?: string },
): void {
  const { open, triggerFrom } = noteLinkPicker.get()
  if (!editor || !open) return
  const alias = options?.alias?.trim() ?? ''
  const link = {
    href: noteLinkHref(note.id, block?.blockId),
    target: '_blank',
    rel: noteLinkRel(titleModeFor(alias)),
  }
  noteLinkPicker.set(closedNoteLinkPicker)
  const { from } = editor.state.selection
  if (editor.state.doc.textBetween(triggerFrom, Math.min(triggerFrom + 2, from)) !== '[[') return
  editor
    .chain()
    .focus()
    .deleteRange({ from: triggerFrom, to: from })
    .insertContent({
      type: 'text',
      text: alias || noteLinkTitle(note, block) || note.id,
      marks: [{ type: 'link', attrs: link }],
    })
    .unsetMark('link') // for what is typed next
    .run()
}
