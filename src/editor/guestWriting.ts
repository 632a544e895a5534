import { t } from '@/i18n'
import { JOURNAL_SLASH_ITEMS } from '@/notes/journals/slashItems'
import { toast } from '@/shell/feedback'
import './texts'

/** What the toolbars and menus of both editors leave out for guests: it needs an account. */
const names = new Set<string>([
  'insertImage',
  'insertVideo',
  'uploadLocalVideo',
  'uploadAndInsertAttachment',
  'quickCapture',
  'image',
  'insertExistingAttachment',
  'attachmentLibrary',
  'aiAssistant',
  'ai',
  ...JOURNAL_SLASH_ITEMS.map(({ id }) => id),
])

export const needsAccount = (name: string) => names.has(name)

/** For pasted and dropped files. */
export function refuseGuestFiles(): void {
  toast.error(t('guestWriting.noFiles'))
}
