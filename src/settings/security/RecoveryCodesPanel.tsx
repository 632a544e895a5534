import { Copy, Download } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { saveBlobLocally } from '@/files/download'
import { Button } from '@/ui/Button'
import './texts'

interface RecoveryCodesPanelProps {
  codes: readonly string[]
  onCopy(text: string, success: string): void
  onClose(): void
}

/** Shows the recovery codes. They can't be shown again later. */
export function RecoveryCodesPanel({ codes, onCopy, onClose }: RecoveryCodesPanelProps) {
  const { t } = useTranslation()
  const download = () =>
    saveBlobLocally(new Blob([`${codes.join('\n')}\n`], { type: 'text/plain' }), 'sorna-recovery-codes.txt')
  return (
    <div className="mt-4">
      <h4 className="font-semibold">{t('securitySettings.twoFactor.recoveryCodesTitle')}</h4>
      <p className="mt-0.5 text-sm text-tertiary">{t('securitySettings.twoFactor.recoveryCodesHint')}</p>
      <ul className="mt-3 grid grid-cols-2 gap-x-6 gap-y-1.5 rounded-card border border-line bg-surface px-4 py-3 text-center font-mono">
        {codes.map((code) => (
          <li key={code}>{code}</li>
        ))}
      </ul>
      <div className="mt-3 flex flex-wrap gap-2">
        <Button
          variant="outline"
          icon={<Copy />}
          autoFocus
          onClick={() => onCopy(codes.join('\n'), t('common.copied'))}
        >
          {t('securitySettings.twoFactor.copyCodes')}
        </Button>
        <Button variant="outline" icon={<Download />} onClick={download}>
          {t('securitySettings.twoFactor.downloadCodes')}
        </Button>
        <Button variant="ghost" onClick={onClose} className="ml-auto">
          {t('common.cancel')}
        </Button>
      </div>
    </div>
  )
}
