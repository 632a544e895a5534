import type { SiteSettings } from '@/api/records'

export interface SiteConfig {
  title: string
  /** Data URL of an image, or ''. */
  favicon: string
  /** Registration number of the site (ICP), shown on the login page. */
  icpBeian: string
  publicWebOrigin: string
  publicWebOriginSource: SiteSettings['site_public_web_origin_source']
  /** Font id. Empty: the default font. */
  editorFontFamily: string
}

export const defaultSiteConfig: SiteConfig = {
  title: 'sorna-note',
  favicon: '',
  icpBeian: '',
  publicWebOrigin: '',
  publicWebOriginSource: 'current',
  editorFontFamily: '',
}

export function mapSiteSettings(settings: Partial<SiteSettings>, fallback: SiteConfig = defaultSiteConfig): SiteConfig {
  return {
    title: settings.site_title || defaultSiteConfig.title,
    favicon: settings.site_favicon || '',
    icpBeian: settings.site_icp_beian || fallback.icpBeian,
    publicWebOrigin: settings.site_public_web_origin || '',
    publicWebOriginSource: settings.site_public_web_origin_source || 'current',
    editorFontFamily: settings.editor_font_family || fallback.editorFontFamily,
  }
}
