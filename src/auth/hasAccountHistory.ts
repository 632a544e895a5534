import { getDesktopAccountHistory } from '@/platform/desktopBridge'
import { hasSecureStorage } from '@/platform/secureStorage'

/** false in browsers, which then never load `accountHistory.ts`. */
export const isAccountHistoryAvailable = () => getDesktopAccountHistory() !== null || hasSecureStorage()
