/*
 * Shows the user's preferences for desktop updates together with the time of the last check and
 * the current status. The values come from the updater hook, and the switches hand their new value
 * straight to the shared updater, which stores it and changes its state. Nothing is kept here, so
 * a switch moves only when the updater delivers the changed preference.
 */
import { useId } from 'react'
import { useTranslation } from 'react-i18next'
import { Switch } from '@/ui/Switch'
import { useDesktopUpdater } from './DesktopUpdateManager'
import { describeDesktopUpdate, formatLastUpdateCheck } from './desktopStatus'
import { desktopUpdater } from './desktopUpdater'
import '../texts'

export function DesktopUpdateSettingsBlock() {
  const { t } = useTranslation()
  const { status, lastCheck, checksAutomatically, installsOnQuit } = useDesktopUpdater()
  // Used twice: the status line cuts off long text, and its tooltip shows the whole.
  const description = describeDesktopUpdate(status)
  return (
    <section data-sorna-update-settings className="self-stretch border-line border-t pt-3">
      <h4 className="font-medium text-primary">{t('desktopUpdateSettings.title')}</h4>
      <UpdatePreferenceToggle
        title={t('desktopUpdateSettings.check')}
        description={t('desktopUpdateSettings.checkHint')}
        checked={checksAutomatically}
        onChange={desktopUpdater.setChecksAutomatically}
      />
      <UpdatePreferenceToggle
        title={t('desktopUpdateSettings.onQuit')}
        description={t('desktopUpdateSettings.onQuitHint')}
        checked={installsOnQuit}
        onChange={desktopUpdater.setInstallsOnQuit}
      />
      <dl className="mt-2 flex flex-wrap gap-x-6 gap-y-1 text-sm">
        <div className="flex gap-2">
          <dt className="text-tertiary">{t('desktopUpdateSettings.lastCheck')}</dt>
          <dd className="tabular-nums">{formatLastUpdateCheck(lastCheck)}</dd>
        </div>
        <div className="flex min-w-0 gap-2">
          <dt className="shrink-0 text-tertiary">{t('desktopUpdateSettings.status')}</dt>
          <dd title={description} className="truncate">
            {description}
          </dd>
        </div>
      </dl>
    </section>
  )
}

interface UpdatePreferenceToggleProps {
  title: string
  description: string
  checked: boolean
  /**
   * Called without a receiver: the updater's setters are passed as bare functions, which works
   * because they don't use `this`.
   */
  onChange(checked: boolean): void
}

function UpdatePreferenceToggle({ title, description, checked, onChange }: UpdatePreferenceToggleProps) {
  // Ties the label to the switch, so that a click on the title toggles it. The block renders this
  // component twice, so a fixed id would clash.
  const id = useId()
  return (
    <div className="flex items-center justify-between gap-6 py-2">
      <div className="min-w-0">
        <label htmlFor={id} className="text-primary">
          {title}
        </label>
        <p className="text-sm text-tertiary">{description}</p>
      </div>
      <Switch id={id} checked={checked} onCheckedChange={onChange} />
    </div>
  )
}
