import { useEffect } from 'react'
import { useUserPreferences } from '@/auth/UserPreferencesProvider'
import { defaultSiteConfig, useSiteConfig } from '@/shell/site'
import { useAppValue } from '@/shell/store'

/** The site's title, with the open note's before it for those who want that. */
export function useWindowTitle(): void {
  const { noteTitleAsAppTitle } = useUserPreferences().prefs
  const { siteConfig } = useSiteConfig()
  const noteTitle = useAppValue((state) => state.activeNote?.title.trim() ?? '')
  useEffect(() => {
    const siteTitle = siteConfig.title || defaultSiteConfig.title
    document.title = noteTitleAsAppTitle && noteTitle ? `${noteTitle} - ${siteTitle}` : siteTitle
    // Every new configuration has put the bare site title on the page, also one that only changes the icon.
  }, [noteTitleAsAppTitle, noteTitle, siteConfig])
}
