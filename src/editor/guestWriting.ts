import { t } from '@/i18n'
import { JOURNAL_SLASH_ITEMS } from '@/notes/journals/slashItems'
import { toast } from '@/shell/feedback'
import { useMayWriteInSpace } from '@/workspace/workspaces'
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

/**
 * For the command menus. In what somebody else shares, one's own journals would be dead links to all others: the time alone
 * goes there.
 */
export function isCommandOffered(id: string, isGuest: boolean | undefined, isElsewhere: boolean): boolean {
  if (isGuest) return !needsAccount(id)
  return !isElsewhere || !JOURNAL_SLASH_ITEMS.some((item) => item.id === id && item.kind !== 'timestamp')
}

/** For a button of either editor: guests have no account, and whoever only reads in this space puts no task there. */
export function useIsOffered(name: string, isGuest: boolean | undefined): boolean {
  const mayWriteInSpace = useMayWriteInSpace()
  return isGuest ? !needsAccount(name) : mayWriteInSpace || name !== 'quickCapture'
}

/** For pasted and dropped files. */
export function refuseGuestFiles(): void {
  toast.error(t('guestWriting.noFiles'))
}
