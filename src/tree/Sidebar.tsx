import { useSiteConfig } from '@/shell/site'

export interface SidebarProps {
  /** "mobile" stands in the phone's drawer. */
  variant?: 'desktop' | 'mobile'
}

/** The column between rail and note list: the site's title, the content tree, the tags. */
export function Sidebar({ variant = 'mobile' }: SidebarProps) {
  const { siteConfig } = useSiteConfig()
  return (
    <aside data-unified-sidebar="" data-sidebar-variant={variant} className="flex min-h-0 flex-1 flex-col bg-sidebar">
      <header>{siteConfig.title || 'sorna-note'}</header>
    </aside>
  )
}
