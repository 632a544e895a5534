/*
 * Puts the security page together. Demo accounts get a warning in place of the account form and
 * the two-factor section, while folder locking and sessions are shown in both cases.
 */
import { useTranslation } from 'react-i18next'
import { getTokenUserId } from '@/api/session'
import { WarningLine } from '@/ui/Field'
import { useCurrentUser } from '../useCurrentUser'
import { AccountSecurityForm } from './AccountSecurityForm'
import { FolderAutoLockSection } from './FolderAutoLockSection'
import { SessionsSection } from './SessionsSection'
import { TwoFactorSection } from './TwoFactorSection'
import './texts'

export function SecuritySettingsPage() {
  const { t } = useTranslation()
  // Until the user is known, the id from the token serves as the key below. If both ids are equal,
  // the key stays the same when the user arrives, and input typed meanwhile survives.
  const user = useCurrentUser()
  const isDemo = !!user?.isDemo
  return (
    // The key resets all input when the account changes.
    <div key={user?.id ?? getTokenUserId()}>
      {isDemo ? (
        <WarningLine className="mb-6">{t('securitySettings.demoLocked')}</WarningLine>
      ) : (
        <>
          <AccountSecurityForm />
          <TwoFactorSection />
        </>
      )}
      <FolderAutoLockSection />
      <SessionsSection />
    </div>
  )
}
