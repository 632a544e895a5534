import { Menu } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { useSiteConfig } from '@/shell/site'
import { useAppActions } from '@/shell/store'
import { IconButton } from '@/ui/IconButton'

/** Stands above the pages that have no header of their own, and leads to the drawer. */
export function MobileViewHeader() {
  const { t } = useTranslation()
  const { siteConfig } = useSiteConfig()
  const { setMobileSidebar } = useAppActions()
  return (
    <header
      data-mobile-header=""
      className="flex shrink-0 items-center gap-1 border-line border-b px-2 pt-[calc(var(--safe-area-top)+4px)] pb-1 md:hidden"
    >
      <IconButton size="lg" label={t('fixed.app.layout.openMenu')} title="" onClick={() => setMobileSidebar(true)}>
        <Menu className="size-6" />
      </IconButton>
      <span className="truncate font-semibold text-lg text-primary">{siteConfig.title}</span>
    </header>
  )
}
