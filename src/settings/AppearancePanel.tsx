/*
 * Lays out the settings for the look of the app, and leaves the saving to others. Skin, theme
 * mode, site identity and editor font are handled by their own components, while language and
 * reading density are chosen here and passed straight on to `changeLanguage` and `setPref`. The
 * panel keeps no state of its own, so each choice shows what its source reports at the time of the
 * render.
 */
import { useTranslation } from 'react-i18next'
import { useUserPreferences } from '@/auth/UserPreferencesProvider'
import { changeLanguage, languages, resolvedLanguage } from '@/i18n'
import { SkinPicker } from '@/shell/theme/SkinPicker'
import { ThemeToggle } from '@/shell/theme/ThemeToggle'
import { SegmentedChoice } from '@/ui/SegmentedChoice'
import { EditorFontSection } from './EditorFontSection'
import { SettingsRow, SettingsSection } from './SettingsRow'
import { SiteIdentitySection } from './SiteIdentitySection'
import './texts'

/**
 * A language added to `languages` needs an entry here, since its option takes its label from this
 * table.
 */
const languageNames = { 'zh-CN': 'language.zh', en: 'language.en' } as const

/** `currentUserId`: '' until the user has loaded. */
export function AppearancePanel({ isAdmin, currentUserId }: { isAdmin: boolean; currentUserId: string }) {
  // Also renders the panel again after a change of language, which the plain call of
  // `resolvedLanguage()` below can't do.
  const { t } = useTranslation()
  const { prefs, setPref } = useUserPreferences()
  // `isAdmin` is false as well while the user is loading. Without the second check, administrators
  // would briefly see the hint too.
  const hasAdminOnlyHint = !isAdmin && currentUserId !== ''
  return (
    <>
      <SiteIdentitySection isAdmin={isAdmin} isRefused={hasAdminOnlyHint} />
      <SettingsSection title={t('settings.appearanceTheme')} description={t('settings.appearanceThemeDesc')}>
        <SettingsRow label={t('appearance.skinTitle')} hint={t('appearance.skinDesc')} stacked>
          <SkinPicker />
        </SettingsRow>
        <SettingsRow label={t('settings.themeMode')} hint={t('settings.themeModeDesc')}>
          <ThemeToggle />
        </SettingsRow>
        <EditorFontSection isAdmin={isAdmin} isRefused={hasAdminOnlyHint} />
        <SettingsRow label={t('language.label')}>
          <SegmentedChoice
            label={t('language.label')}
            value={resolvedLanguage()}
            options={languages.map((value) => ({ value, label: t(languageNames[value]) }))}
            onChange={(language) => void changeLanguage(language)}
          />
        </SettingsRow>
        <SettingsRow label={t('settings.readingDensity')} hint={t('settings.readingDensityDesc')}>
          <SegmentedChoice
            label={t('settings.readingDensity')}
            value={prefs.readingDensity}
            options={[
              { value: 'cozy', label: t('settings.densityCozy') },
              { value: 'compact', label: t('settings.densityCompact') },
            ]}
            onChange={(density) => setPref('readingDensity', density)}
          />
        </SettingsRow>
      </SettingsSection>
    </>
  )
}
