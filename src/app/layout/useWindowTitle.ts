/*
 * Keeps `document.title` in step with the active note and the site configuration. With the
 * preference on, a note called "Plan" gives "Plan - " and the site title; otherwise the site title
 * stands alone.
 */
import { useEffect } from 'react'
import { useUserPreferences } from '@/auth/UserPreferencesProvider'
import { defaultSiteConfig, useSiteConfig } from '@/shell/site'
import { useAppValue } from '@/shell/store'

export function useWindowTitle(): void {
  const { noteTitleAsAppTitle } = useUserPreferences().prefs
  const { siteConfig } = useSiteConfig()
  // Trimmed, so a title made of spaces counts as none, just as a missing note does.
  const noteTitle = useAppValue((state) => state.activeNote?.title.trim() ?? '')
  useEffect(() => {
    const siteTitle = siteConfig.title || defaultSiteConfig.title
    document.title = noteTitleAsAppTitle && noteTitle ? `${noteTitle} - ${siteTitle}` : siteTitle
    // Depends on the whole configuration, since each change of it resets the title.
  }, [noteTitleAsAppTitle, noteTitle, siteConfig])
}
