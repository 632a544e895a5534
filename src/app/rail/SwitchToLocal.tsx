/*
 * Offers a way back to the local account, drawn only after a check on mount has found that the
 * current account is on another server.
 */
import { MonitorDown } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { hasLocalAccount, isDesktopCloudAccount, switchToLocal } from './desktopAccount'
import { RailButton } from './RailButton'

/** Switches back to the desktop program's own account. */
export function SwitchToLocal({ isLabelShown }: { isLabelShown: boolean }) {
  const { t } = useTranslation()
  const [isCloudAccount, setCloudAccount] = useState(false)
  useEffect(() => {
    let isCurrent = true
    if (!hasLocalAccount()) return
    // The answer may come after unmounting, and the flag then drops it. Until it comes, the state
    // is false and nothing is drawn.
    void isDesktopCloudAccount().then((answer) => isCurrent && setCloudAccount(answer))
    return () => {
      isCurrent = false
    }
  }, [])
  return (
    isCloudAccount && (
      <RailButton
        icon={MonitorDown}
        name={t('sidebar.switchToLocal')}
        label={t('sidebar.switchToLocalShort')}
        isLabelShown={isLabelShown}
        onClick={() => void switchToLocal()}
      />
    )
  )
}
