import { ExternalLink } from 'lucide-react'
import { type ComponentProps, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { getServerUrl } from '@/api'
import { getAppPath, matchPublicRoute } from '@/shell/paths'
import { detectEmbedPassword } from './embedPassword'
import { useEmbedPassword } from './useEmbedPassword'
import '@/editor/texts'

const permissions =
  'accelerometer; autoplay; clipboard-write; encrypted-media; gyroscope; picture-in-picture; fullscreen'

const allowScripts = 'allow-scripts'
const allowSameOrigin = 'allow-same-origin'
const otherFlags = 'allow-forms allow-popups allow-presentation'

/** Parses the address of a frame, which may be escaped several times if it was copied from HTML. */
export function parseFrameUrl(src: string): URL | null {
  let address = src.trim()
  for (let round = 0; round < 3; round += 1) address = address.replace(/&(?:amp|#0*38|#x0*26);/gi, '&')
  if (!address || !URL.canParse(address, location.href)) return null
  const url = new URL(address, location.href)
  return url.protocol === 'http:' || url.protocol === 'https:' ? url : null
}

/**
 * Pages of our own origin or server must not act as the user: with scripts, they get an opaque origin. To fill in a
 * password, a page keeps its origin but can't run scripts. Only our guest pages and foreign pages may have both.
 */
export function frameSandbox({ origin, pathname }: URL, hasPassword = false): string {
  const server = getServerUrl()
  const isSameOrigin = origin === location.origin
  const isOwnPage = isSameOrigin || (URL.canParse(server) && new URL(server).origin === origin)
  const isGuestPage = /^\/(?:share|public)(?:\/|$)/i.test(pathname)
  if (!isOwnPage || (hasPassword && isGuestPage)) return `${allowSameOrigin} ${allowScripts} ${otherFlags}`
  return `${hasPassword && isSameOrigin ? allowSameOrigin : allowScripts} ${otherFlags}`
}

type FrameProps = ComponentProps<'iframe'> & { title: string }

export function EmbeddedFrame({ src, title }: { src: string; title?: string }) {
  const { t } = useTranslation()
  const url = parseFrameUrl(src)
  if (!url) return <div className="frame-blocked">{t('markdown.iframeBlocked')}</div>
  const password = matchPublicRoute(getAppPath()).matched ? null : detectEmbedPassword(url)
  const frame: FrameProps = {
    src: url.href,
    title: title || 'Embedded content',
    loading: 'lazy',
    allow: permissions,
    allowFullScreen: true,
    referrerPolicy: 'strict-origin-when-cross-origin',
    sandbox: frameSandbox(url, password !== null),
  }
  // `key` creates a new frame for another address, because the sandbox is fixed when a frame loads.
  return (
    <div className="embedded-frame">
      {password === null ? (
        <iframe key={url.href} {...frame} title={frame.title} />
      ) : (
        <FrameWithPassword key={url.href} url={url} password={password} frame={frame} />
      )}
      <a href={url.href} target="_blank" rel="noopener noreferrer">
        {t('markdown.openInNewWindow')} <ExternalLink className="inline size-3" />
      </a>
    </div>
  )
}

function FrameWithPassword({ url, password, frame }: { url: URL; password: string; frame: FrameProps }) {
  const element = useRef<HTMLIFrameElement>(null)
  const { status, state, copyLabel, sendPassword, copy } = useEmbedPassword(element, url, password)
  return (
    <>
      <iframe ref={element} data-sorna-embed-password-bound="1" {...frame} title={frame.title} onLoad={sendPassword} />
      <div role="status" className="sorna-embed-password-fallback">
        <span data-sorna-embed-password-status="1" data-state={state}>
          {status}
        </span>
        <button type="button" onClick={copy}>
          {copyLabel}
        </button>
      </div>
    </>
  )
}
