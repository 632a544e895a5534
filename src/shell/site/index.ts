export { builtInFonts } from './editorFonts'
export {
  buildPublicLink,
  type PublicOriginInfo,
  publicOriginRiskText,
  publicOriginSourceLabel,
  resolvePublicOrigin,
} from './publicOrigin'
export { SiteConfigProvider, useSiteConfig } from './SiteConfigProvider'
export { defaultSiteConfig } from './siteConfig'
export { applySiteIdentity } from './siteIdentity'
