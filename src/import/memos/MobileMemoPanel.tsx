import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { MiCloudImportPanel } from '../xiaomi/MiCloudImportPanel'
import { ICloudImportPanel, OppoCloudImportPanel } from './PastedMemoPanel'
import '../texts'

const panels = { xiaomi: MiCloudImportPanel, oppo: OppoCloudImportPanel, iphone: ICloudImportPanel }
type Phone = keyof typeof panels

/** Three clouds of phones, one at a time. */
export function MobileMemoPanel() {
  const { t } = useTranslation()
  const [phone, setPhone] = useState<Phone>('xiaomi')
  const Panel = panels[phone]
  return (
    <div className="flex flex-col gap-4">
      <fieldset
        aria-label={t('memoImport.label')}
        className="flex gap-0.5 self-start rounded-card border border-line bg-surface p-0.5"
      >
        {(Object.keys(panels) as Phone[]).map((one) => (
          <button
            key={one}
            type="button"
            aria-pressed={one === phone}
            onClick={() => setPhone(one)}
            className="h-7 whitespace-nowrap rounded-button px-3 text-tertiary hover:text-primary aria-pressed:bg-active aria-pressed:font-medium aria-pressed:text-accent-strong"
          >
            {t(`memoImport.${one}`)}
          </button>
        ))}
      </fieldset>
      <Panel />
    </div>
  )
}
