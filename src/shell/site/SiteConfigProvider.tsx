/*
 * Loads the public settings of the server, shares them through a React context and applies them to
 * the page: public origin, title, icon and editor font. It loads once on mounting and again when
 * the server URL changes, and an outdated answer is dropped. Changes by an administrator go to the
 * server first; its answer, not the input, then becomes the new state. A ref next to the state
 * gives these asynchronous steps the newest settings.
 */
import { createContext, type ReactNode, useCallback, useContext, useEffect, useMemo, useRef, useState } from 'react'
import { api, SERVER_URL_CHANGED_EVENT } from '@/api'
import { on } from '@/lib/events'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
import { applyEditorFont, findFontName } from './editorFonts'
import { applyPublicWebOrigin } from './publicOrigin'
import { defaultSiteConfig, mapSiteSettings, type SiteConfig } from './siteConfig'
import { applySiteIdentity } from './siteIdentity'

type SiteIdentity = Pick<SiteConfig, 'title' | 'favicon'>

interface SiteConfigContext {
  siteConfig: SiteConfig
  /** The updates are sent to the server first. If that fails, they throw and nothing changes here. */
  updateSiteConfig(identity: SiteIdentity, base: SiteIdentity): Promise<SiteConfig>
  updatePublicWebOrigin(origin: string): Promise<void>
  updateEditorFont(fontId: string): Promise<void>
  /** true after the first attempt to load, even if it failed. */
  isLoaded: boolean
}

const doNothing = async () => {}

/**
 * Applies to components outside the provider: they see the defaults, and updates do nothing.
 */
const Context = createContext<SiteConfigContext>({
  siteConfig: defaultSiteConfig,
  updateSiteConfig: async () => defaultSiteConfig,
  updatePublicWebOrigin: doNothing,
  updateEditorFont: doNothing,
  isLoaded: false,
})

export function useSiteConfig(): SiteConfigContext {
  return useContext(Context)
}

/** Loads title, icon and editor font of this server and applies them to the page. */
export function SiteConfigProvider({ children }: { children: ReactNode }) {
  const [siteConfig, setSiteConfig] = useState(defaultSiteConfig)
  const [isLoaded, setLoaded] = useState(false)
  // An update continues after a wait, when `siteConfig` from its render may be old. Merging into
  // the ref keeps a change that was saved in the meantime.
  const currentConfig = useRef(siteConfig)

  // The ref changes at once, the state with the next render. The callback is stable, so the
  // loading effect doesn't run again.
  const setCurrentConfig = useCallback((next: SiteConfig) => {
    currentConfig.current = next
    setSiteConfig(next)
  }, [])

  useEffect(() => {
    const startRequest = trackLatestRequest()
    const load = async () => {
      const isLatest = startRequest()
      let next: SiteConfig | undefined
      try {
        next = mapSiteSettings(await api.getSiteSettingsPublic())
      } catch (error) {
        // A failure is not passed on. The defaults are applied below, and `isLoaded` still becomes
        // true, so that waiting components can go on.
        console.warn('[site] settings not loaded:', error)
      }
      if (!isLatest()) return
      if (next) setCurrentConfig(next)
      const config = next ?? defaultSiteConfig
      applyPublicWebOrigin(config)
      applySiteIdentity(config.title, config.favicon)
      const fontName = await findFontName(config.editorFontFamily, () => api.getFontsPublic())
      // Looking up the font name may take another request, during which a newer load can start, so
      // the check is repeated.
      if (!isLatest()) return
      applyEditorFont(config.editorFontFamily, fontName)
      setLoaded(true)
    }
    void load()
    const stop = on(SERVER_URL_CHANGED_EVENT, load)
    return () => {
      // Starting a request that nobody uses makes a pending load outdated, so it changes nothing
      // after unmounting.
      startRequest()
      stop()
    }
  }, [setCurrentConfig])

  const value = useMemo(
    () => ({
      siteConfig,
      isLoaded,
      updateSiteConfig: async (identity: SiteIdentity, base: SiteIdentity) => {
        // `base` holds the values that the edit started from, converted in the same way as the new
        // ones so that the two can be compared.
        const answer = await api.updateSiteSettings(toIdentitySettings(identity), toIdentitySettings(base))
        const next = mapSiteSettings(answer, currentConfig.current)
        setCurrentConfig(next)
        applySiteIdentity(next.title, next.favicon)
        return next
      },
      updatePublicWebOrigin: async (origin: string) => {
        const base = currentConfig.current.publicWebOrigin
        const answer = await api.updateSiteSettings(
          { site_public_web_origin: origin },
          { site_public_web_origin: base },
        )
        const next = mapSiteSettings(answer, currentConfig.current)
        // Comes before the state change, so components that render because of it already build
        // links with the new origin.
        applyPublicWebOrigin(next)
        setCurrentConfig(next)
      },
      updateEditorFont: async (fontId: string) => {
        const answer = await api.updateSiteSettings({ editor_font_family: fontId }, 'one value')
        // An empty id stands for the interface font.
        const editorFontFamily = answer.editor_font_family || ''
        setCurrentConfig({ ...currentConfig.current, editorFontFamily })
        applyEditorFont(editorFontFamily, await findFontName(editorFontFamily, () => api.getFonts()))
      },
    }),
    [siteConfig, isLoaded, setCurrentConfig],
  )
  return <Context value={value}>{children}</Context>
}

const toIdentitySettings = ({ title, favicon }: SiteIdentity) => ({ site_title: title.trim(), site_favicon: favicon })
