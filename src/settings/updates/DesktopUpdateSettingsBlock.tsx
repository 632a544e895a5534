import { useId } from 'react'
import { useInlineTexts } from '@/i18n/inlineTexts'
import { Switch } from '@/ui/Switch'
import { useDesktopUpdater } from './DesktopUpdateManager'
import { describeDesktopUpdate, formatLastUpdateCheck } from './desktopStatus'
import { desktopUpdater } from './desktopUpdater'

const texts = {
  title: ['自动更新偏好', 'Automatic updates'],
  check: ['启动后自动检查更新', 'Look for updates after the start'],
  checkHint: [
    '后台静默检查稳定版；无更新或网络异常时不打扰使用。',
    'In the background. Without news, or without the network, you hear nothing of it.',
  ],
  onQuit: ['下载完成后退出时安装', 'Install downloaded updates when I quit'],
  onQuitHint: [
    '更新下载完成后，可继续使用当前版本，正常退出应用时再安装。',
    'You go on with this version until you quit the application.',
  ],
  lastCheck: ['最近检查', 'Last check'],
  status: ['当前状态', 'Status'],
} as const

export function DesktopUpdateSettingsBlock() {
  const { text } = useInlineTexts(texts)
  const { status, lastCheck, checksByItself, installsOnQuit } = useDesktopUpdater()
  const description = describeDesktopUpdate(status)
  return (
    <section data-sorna-update-settings="" className="self-stretch border-line border-t pt-3">
      <h4 className="font-medium text-primary">{text('title')}</h4>
      <UpdatePreferenceToggle
        title={text('check')}
        description={text('checkHint')}
        checked={checksByItself}
        onChange={desktopUpdater.setChecksByItself}
      />
      <UpdatePreferenceToggle
        title={text('onQuit')}
        description={text('onQuitHint')}
        checked={installsOnQuit}
        onChange={desktopUpdater.setInstallsOnQuit}
      />
      <dl className="mt-2 flex flex-wrap gap-x-6 gap-y-1 text-sm">
        <div className="flex gap-2">
          <dt className="text-tertiary">{text('lastCheck')}</dt>
          <dd className="tabular-nums">{formatLastUpdateCheck(lastCheck)}</dd>
        </div>
        <div className="flex min-w-0 gap-2">
          <dt className="shrink-0 text-tertiary">{text('status')}</dt>
          <dd className="truncate" title={description}>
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
  onChange(checked: boolean): void
}

function UpdatePreferenceToggle({ title, description, checked, onChange }: UpdatePreferenceToggleProps) {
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
