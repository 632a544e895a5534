export { applyEditorFont, builtInFonts, fontOptionLabel } from './editorFonts'
export { SiteConfigProvider, useSiteConfig } from './SiteConfigProvider'
export { defaultSiteConfig, mapSiteSettings, type SiteConfig } from './siteConfig'
export { applySiteIdentity, dataUrlMimeType } from './siteIdentity'
