import type { ClipboardEvent } from 'react'
import { t } from '@/i18n'
import { toast } from '@/shell/feedback'
import './texts'

const maxLength = 1000

/** Props of all comment fields. Browsers cut pasted text at `maxLength` silently, so this warns the user. */
export const commentFieldProps = {
  maxLength,
  onPaste({ currentTarget: field, clipboardData }: ClipboardEvent<HTMLTextAreaElement>): void {
    const pastedLength = clipboardData.getData('text/plain').replaceAll('\r\n', '\n').length
    const remainingLength = field.value.length - (field.selectionEnd - field.selectionStart)
    if (remainingLength + pastedLength > maxLength) toast.warning(t('share.commentCut', { max: maxLength }))
  },
}
