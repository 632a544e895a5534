/*
 * Shows the saved accounts above a button for adding another one, and calls `onClose` before
 * either action continues.
 */
import { UserPlus } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { Button } from '@/ui/Button'
import { AccountHistoryList } from './AccountHistoryList'
import { leaveForAnotherAccount } from './accountSwitch'
import './texts'

export function AccountSwitcher({ onClose }: { onClose(): void }) {
  const { t } = useTranslation()
  const addAccount = async () => {
    onClose()
    // The page reloads only if leaving the current account succeeded; otherwise it stays as it is.
    if (await leaveForAnotherAccount()) location.reload()
  }
  return (
    <>
      <AccountHistoryList onBeforeSwitch={onClose} />
      <Button variant="outline" icon={<UserPlus />} onClick={addAccount} className="mt-3 w-full">
        {t('auth.loginHistory.addAccount')}
      </Button>
    </>
  )
}
