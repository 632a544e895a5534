import { TriangleAlert } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { getTokenUserId } from '@/api/session'
import { useCurrentUser } from '../useCurrentUser'
import { AccountSecurityForm } from './AccountSecurityForm'
import { FolderAutoLockSection } from './FolderAutoLockSection'
import { SessionsSection } from './SessionsSection'
import { TwoFactorSection } from './TwoFactorSection'
import './texts'

export function SecuritySettingsPage() {
  const { t } = useTranslation()
  const user = useCurrentUser()
  const isDemo = !!user?.isDemo
  return (
    // Nothing typed, opened or confirmed for one account may reach the next.
    <div key={user?.id ?? getTokenUserId()}>
      {isDemo ? (
        <p className="mb-6 flex gap-2.5 rounded-card bg-warning-muted px-3.5 py-3 text-warning">
          <TriangleAlert className="mt-0.5 size-4 shrink-0" />
          {t('securitySettings.demoLocked')}
        </p>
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
