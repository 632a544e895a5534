/*
 * Renders a menu button that sets the store's mobile sidebar state to true; it only opens, and CSS
 * hides it from the `md` width up.
 */
import { Menu } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { IconButton } from '@/ui/IconButton'
import { useAppActions } from './store'

export function OpenDrawerButton() {
  const { t } = useTranslation()
  const { setMobileSidebar } = useAppActions()
  return (
    <IconButton
      size="lg"
      label={t('app.layout.openMenu')}
      title=""
      data-mobile-drawer-trigger
      onClick={() => setMobileSidebar(true)}
      className="md:hidden"
    >
      <Menu />
    </IconButton>
  )
}
