/*
 * Builds the confirmation dialog for deleting chat messages: the action sets the title and button,
 * while the effect sets the description of what is lost.
 */
import { t } from '@/i18n'
import { showConfirmDialog } from '@/shell/feedback'
import '../texts'

/** Asks before deleting stored messages. */
export function confirmMessageDeletion(action: 'clear' | 'regenerate', effect: 'allGo' | 'laterGo'): Promise<boolean> {
  return showConfirmDialog({
    title: t(`aiConversation.${action}`),
    description: t(`aiConversation.${effect}`),
    confirmText: t(`aiConversation.${action}`),
    danger: true,
  })
}
