import { createContext, type ReactNode, useCallback, useContext, useEffect, useMemo, useRef, useState } from 'react'
import { api, SERVER_URL_CHANGED_EVENT } from '@/api'
import { on } from '@/lib/events'
import { latest } from '@/lib/latest'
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
  const current = useRef(siteConfig)

  const store = useCallback((next: SiteConfig) => {
    current.current = next
    setSiteConfig(next)
  }, [])

  useEffect(() => {
    const ask = latest()
    const load = async () => {
      const isLatest = ask()
      let next: SiteConfig | undefined
      try {
        next = mapSiteSettings(await api.getSiteSettingsPublic())
      } catch (error) {
        console.warn('[site] settings not loaded:', error)
      }
      if (!isLatest()) return
      if (next) store(next)
      const shown = next ?? defaultSiteConfig
      applyPublicWebOrigin(shown)
      applySiteIdentity(shown.title, shown.favicon)
      const fontName = await findFontName(shown.editorFontFamily, () => api.getFontsPublic())
      if (!isLatest()) return
      applyEditorFont(shown.editorFontFamily, fontName)
      setLoaded(true)
    }
    void load()
    const stop = on(SERVER_URL_CHANGED_EVENT, load)
    return () => {
      ask()
      stop()
    }
  }, [store])

  const value = useMemo(
    () => ({
      siteConfig,
      isLoaded,
      updateSiteConfig: async (identity: SiteIdentity, base: SiteIdentity) => {
        const answer = await api.updateSiteSettings(identityIn(identity), identityIn(base))
        const next = mapSiteSettings(answer, current.current)
        store(next)
        applySiteIdentity(next.title, next.favicon)
        return next
      },
      updatePublicWebOrigin: async (origin: string) => {
        const shown = current.current.publicWebOrigin
        const answer = await api.updateSiteSettings(
          { site_public_web_origin: origin },
          { site_public_web_origin: shown },
        )
        const next = mapSiteSettings(answer, current.current)
        applyPublicWebOrigin(next)
        store(next)
      },
      updateEditorFont: async (fontId: string) => {
        const answer = await api.updateSiteSettings({ editor_font_family: fontId }, 'one value')
        const editorFontFamily = answer.editor_font_family || ''
        store({ ...current.current, editorFontFamily })
        applyEditorFont(editorFontFamily, await findFontName(editorFontFamily, () => api.getFonts()))
      },
    }),
    [siteConfig, isLoaded, store],
  )
  return <Context value={value}>{children}</Context>
}

const identityIn = ({ title, favicon }: SiteIdentity) => ({ site_title: title.trim(), site_favicon: favicon })
