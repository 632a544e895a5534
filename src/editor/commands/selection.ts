import { isAllowedLinkHref } from '@/content/linkUrls'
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

/** Opens the quick capture with the selected text, or with only the note if nothing is selected. */
export function captureSelectionToInbox({ editor, getNote }: EditorSession): void {
  if (!editor) return
  const { from, to } = editor.state.selection
  captureFromNote(getNote(), editor.state.doc.textBetween(from, to, ' ', ' '))
}

export function selectAllContent({ editor }: EditorSession): void {
  editor?.chain().focus().selectAll().run()
}

/** Opens only allowed addresses: notes may contain any, including unsafe ones. */
export function openLinkExternally(href: string): void {
  if (href && isAllowedLinkHref(href)) window.open(href, '_blank', 'noopener,noreferrer')
}
