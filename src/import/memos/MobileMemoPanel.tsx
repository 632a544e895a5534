import { useState } from 'react'
import { useInlineTexts } from '@/i18n/inlineTexts'
import { MiCloudImportPanel } from '../xiaomi/MiCloudImportPanel'
import { ICloudImportPanel, OppoCloudImportPanel } from './PastedMemoPanel'

const texts = {
  label: ['手机备忘录', 'Mobile memos'],
  xiaomi: ['小米云', 'Xiaomi Cloud'],
  oppo: ['OPPO 云便签', 'OPPO Cloud'],
  iphone: ['iPhone 备忘录', 'iPhone notes'],
} as const

const panels = { xiaomi: MiCloudImportPanel, oppo: OppoCloudImportPanel, iphone: ICloudImportPanel }
type Phone = keyof typeof panels

/** Three clouds of phones, one at a time. */
export function MobileMemoPanel() {
  const { text } = useInlineTexts(texts)
  const [phone, setPhone] = useState<Phone>('xiaomi')
  const Panel = panels[phone]
  return (
    <div className="flex flex-col gap-4">
      <fieldset
        aria-label={text('label')}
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
            {text(one)}
          </button>
        ))}
      </fieldset>
      <Panel />
    </div>
  )
}
