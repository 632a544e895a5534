import { OpenDrawerButton } from '@/notes/OpenDrawerButton'
import { useSiteConfig } from '@/shell/site'

/** Stands above the pages that have no header of their own, and leads to the drawer. */
export function MobileViewHeader() {
  const { siteConfig } = useSiteConfig()
  return (
    <header
      data-mobile-header=""
      data-mobile-safe-topbar=""
      className="flex shrink-0 items-center gap-1 border-line border-b px-2 pt-[calc(var(--safe-area-top)+4px)] pb-1 md:hidden"
    >
      <OpenDrawerButton />
      <span className="truncate font-semibold text-lg text-primary">{siteConfig.title}</span>
    </header>
  )
}
