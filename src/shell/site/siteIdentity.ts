import { defaultSiteConfig } from './siteConfig'

const iconLinks = ['icon', 'shortcut icon', 'alternate icon', 'apple-touch-icon']

/** Sets title and icon of the page. Empty values restore the defaults. */
export function applySiteIdentity(title: string, favicon: string): void {
  document.title = title || defaultSiteConfig.title
  for (const rel of iconLinks) for (const link of document.head.querySelectorAll(`link[rel="${rel}"]`)) link.remove()
  addLink('icon', favicon || getBuiltInIconUrl('favicon.svg'), favicon ? getDataUrlMimeType(favicon) : 'image/svg+xml')
  addLink('apple-touch-icon', favicon || getBuiltInIconUrl('apple-touch-icon.svg'))
}

const getDataUrlMimeType = (dataUrl: string) => /^data:([^;,]+)/i.exec(dataUrl)?.[1]?.toLowerCase() ?? 'image/png'

function addLink(rel: string, href: string, type?: string): void {
  const link = document.createElement('link')
  link.rel = rel
  link.href = href
  if (type) link.type = type
  document.head.append(link)
}

/** Pages opened from a local file need relative URLs. */
const getBuiltInIconUrl = (name: string) => (location.protocol === 'file:' ? `./${name}` : `/${name}`)
