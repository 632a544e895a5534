import { isAllowedLinkHref } from '@/content/linkRule'
import { t } from '@/i18n'
import { copyTextToClipboard } from '@/platform/clipboard'
import { toast } from '@/shell/feedback'
import { captureFromNote } from '@/shell/taskCapture'
import type { EditorSession } from '../editorSession'
import '../texts'

export async function copySelectionText({ editor }: EditorSession): Promise<void> {
  if (!editor || editor.state.selection.empty) return
  const { from, to } = editor.state.selection
  const isCopied = await copyTextToClipboard(editor.state.doc.textBetween(from, to, '\n\n', '\n'))
  if (isCopied) toast.success(t('tiptap.copySelectionText'))
  else toast.info(t('tiptap.copySelectionFail'))
}

/** Opens the quick capture with what is selected, or with the note alone. */
export function captureSelectionToInbox({ editor, getNote }: EditorSession): void {
  if (!editor) return
  const { from, to } = editor.state.selection
  captureFromNote(getNote(), editor.state.doc.textBetween(from, to, ' ', ' '))
}

export function selectAllContent({ editor }: EditorSession): void {
  editor?.chain().focus().selectAll().run()
}

/** Takes the link away from the given range, or from around the caret. */
export function removeLink({ editor }: EditorSession, range?: { from: number; to: number }): void {
  if (!editor) return
  const chain = editor.chain().focus()
  if (range && range.from < range.to) chain.setTextSelection(range)
  chain.extendMarkRange('link').unsetLink().run()
}

/** Notes may hold any address; only those that a link may have are opened. */
export function openLinkExternally(href: string): void {
  if (href && isAllowedLinkHref(href)) window.open(href, '_blank', 'noopener,noreferrer')
}
