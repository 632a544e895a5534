import { inlineText } from '@/i18n/inlineTexts'
import { JOURNAL_SLASH_ITEMS } from '@/notes/journals/slashItems'
import { toast } from '@/shell/feedback'

/** What the toolbars and menus of both editors leave out for guests: it needs an account. */
const names = new Set<string>([
  ...['insertImage', 'insertVideo', 'uploadLocalVideo', 'uploadAndInsertAttachment', 'quickCapture', 'image'],
  ...['insertExistingAttachment', 'attachmentLibrary', 'aiAssistant', 'ai'],
  ...JOURNAL_SLASH_ITEMS.map(({ id }) => id),
])

export const needsAccount = (name: string) => names.has(name)

/** For pasted and dropped files. */
export function refuseGuestFiles(): void {
  toast.error(inlineText(['访客不能上传文件，请先登录', 'Guests cannot add files. Please sign in first']))
}
