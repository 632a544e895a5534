import { getDesktopAccountHistory } from '@/platform/desktopBridge'
import { hasSecureStorage } from '@/platform/secureStorage'

/** Browsers keep no accounts, and don't load what others do with them (`accountHistory.ts`). */
export const isAccountHistoryAvailable = () => getDesktopAccountHistory() !== null || hasSecureStorage()
