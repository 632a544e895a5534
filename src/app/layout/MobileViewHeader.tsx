import { useTranslation } from 'react-i18next'
import { PageHeader } from '@/shell/PageHeader'
import { useSiteConfig } from '@/shell/site'
import { useAppValue } from '@/shell/store'
import { RAIL_ITEMS } from '../rail/railItems'

/** The header on phones for pages that can't show their own, with a way back. */
export function MobileViewHeader() {
  const { t } = useTranslation()
  const { siteConfig } = useSiteConfig()
  const viewMode = useAppValue(({ viewMode }) => viewMode)
  const page = RAIL_ITEMS.find(({ mode }) => mode === viewMode)
  return <PageHeader title={page ? t(page.labelKey) : siteConfig.title} className="md:hidden" />
}
