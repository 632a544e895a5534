import { t } from '@/i18n'
import { JOURNAL_SLASH_ITEMS } from '@/notes/journals/slashItems'
import { toast } from '@/shell/feedback'
import { useMayWriteInSpace } from '@/workspace/workspaces'
import './texts'

/** Commands that need an account. Toolbars and menus of both editors hide them from guests. */
const accountCommands = new Set<string>([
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

export const needsAccount = (name: string) => accountCommands.has(name)

/**
 * Whether a command menu shows the command. Notes of other users offer no links to the user's own journals, which
 * others can't open; inserting the time is still possible.
 */
export function isCommandOffered(id: string, isGuest: boolean | undefined, isInOtherSpace: boolean): boolean {
  if (isGuest) return !needsAccount(id)
  return !isInOtherSpace || !JOURNAL_SLASH_ITEMS.some((item) => item.id === id && item.kind !== 'timestamp')
}

/** Whether a toolbar shows the button. Quick capture needs write access to the open space. */
export function useIsOffered(name: string, isGuest: boolean | undefined): boolean {
  const mayWriteInSpace = useMayWriteInSpace()
  return isGuest ? !needsAccount(name) : mayWriteInSpace || name !== 'quickCapture'
}

export function refuseGuestFiles(): void {
  toast.error(t('guestWriting.noFiles'))
}
