/*
 * Shows the account switcher in a small dialog. The switcher is imported dynamically, so its code
 * isn't part of what loads with this module.
 */
import { useTranslation } from 'react-i18next'
import { Dialog } from '@/ui/Dialog'
import { lazyComponent } from '@/ui/lazyComponent'

const AccountSwitcher = lazyComponent(async () => (await import('./AccountSwitcher')).AccountSwitcher)

export function AccountSwitcherSheet({ open, onClose }: { open: boolean; onClose(): void }) {
  const { t } = useTranslation()
  return (
    <Dialog open={open} onOpenChange={onClose} size="sm" title={t('auth.loginHistory.title')}>
      <AccountSwitcher onClose={onClose} />
    </Dialog>
  )
}
