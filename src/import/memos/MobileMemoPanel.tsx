/*
 * Shows a choice of phone and, below it, the import panel that belongs to it.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { SegmentedChoice } from '@/ui/SegmentedChoice'
import { MiCloudImportPanel } from '../xiaomi/MiCloudImportPanel'
import { ICloudImportPanel, OppoCloudImportPanel } from './PastedMemoPanel'
import '../texts'

/**
 * The keys also define `Phone`, the order of the options and their `memoImport.` text keys, so a
 * new entry needs a text too.
 */
const panels = { xiaomi: MiCloudImportPanel, oppo: OppoCloudImportPanel, iphone: ICloudImportPanel }
type Phone = keyof typeof panels

/** Imports from the cloud services of phone makers. */
export function MobileMemoPanel() {
  const { t } = useTranslation()
  const [phone, setPhone] = useState<Phone>('xiaomi')
  // Each choice is a different component, so switching unmounts the previous panel and discards
  // its local state.
  const Panel = panels[phone]
  return (
    <div className="flex flex-col gap-4">
      <SegmentedChoice
        label={t('memoImport.label')}
        value={phone}
        options={(Object.keys(panels) as Phone[]).map((value) => ({ value, label: t(`memoImport.${value}`) }))}
        onChange={setPhone}
        className="self-start"
      />
      <Panel />
    </div>
  )
}
