import type { SiteSettings } from '@/api/records'

export interface SiteConfig {
  title: string
  /** A data address of an image, or empty. */
  favicon: string
  /** The site's public record number, shown on the login page. */
  icpBeian: string
  publicWebOrigin: string
  publicWebOriginSource: SiteSettings['site_public_web_origin_source']
  /** A font id; empty for the default. */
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
