import { useId } from 'react'
import { useTranslation } from 'react-i18next'
import { useUserPreferences } from '@/auth/UserPreferencesProvider'
import { Switch } from '@/ui/Switch'
import { SegmentedChoice, SettingsRow, SettingsSection } from './SettingsRow'

const markdownViews = ['source', 'preview', 'split'] as const

const switches = [
  ['noteTitleAsAppTitle', 'settings.prefNoteTitleAsAppTitle', 'settings.prefNoteTitleAsAppTitleHint'],
  ['outlineDefaultOpen', 'settings.prefOutlineDefaultOpen', 'settings.prefOutlineDefaultOpenHint'],
  ['lockOnOpen', 'settings.prefLockOnOpen', 'settings.prefLockOnOpenHint'],
  ['enableNoteTabs', 'settings.enableNoteTabs', 'settings.enableNoteTabsDesc'],
] as const

export function SwitchesPanel() {
  const { t } = useTranslation()
  const id = useId()
  const { prefs, setPref } = useUserPreferences()
  return (
    <SettingsSection title={t('settings.switchesTitle')} description={t('settings.switchesDesc')}>
      <SettingsRow label={t('settings.markdownDefaultViewMode')} hint={t('settings.markdownDefaultViewModeDesc')}>
        <SegmentedChoice
          label={t('settings.markdownDefaultViewMode')}
          value={prefs.markdownDefaultViewMode}
          options={markdownViews.map((value) => ({ value, label: t(`markdown.view.${value}`) }))}
          onChange={(value) => setPref('markdownDefaultViewMode', value)}
        />
      </SettingsRow>
      {switches.map(([key, label, hint]) => (
        <SettingsRow key={key} label={t(label)} hint={t(hint)} controlId={`${id}-${key}`}>
          <Switch id={`${id}-${key}`} checked={prefs[key]} onCheckedChange={(checked) => setPref(key, checked)} />
        </SettingsRow>
      ))}
    </SettingsSection>
  )
}
