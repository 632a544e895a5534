export { applyEditorFont, builtInFonts, fontOptionLabel } from './editorFonts'
export {
  buildPublicLink,
  type PublicOriginInfo,
  type PublicOriginOptions,
  publicOriginRiskText,
  publicOriginSourceLabel,
  resolvePublicOrigin,
} from './publicOrigin'
export { SiteConfigProvider, useSiteConfig } from './SiteConfigProvider'
export { defaultSiteConfig, mapSiteSettings, type SiteConfig } from './siteConfig'
export { applySiteIdentity, dataUrlMimeType } from './siteIdentity'
