/*
 * Lists recovery codes in a dialog and offers to copy or download them. The codes arrive as a prop
 * and aren't stored here; copying is delegated to the parent through onCopy, while the text file
 * is built in the browser. Nothing is fetched, so the parent must keep the codes until onClose.
 */
import { Copy, Download } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { saveBlobLocally } from '@/files/download'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import './texts'

interface RecoveryCodesPanelProps {
  /**
   * Must be free of duplicates, since each code is also its React key.
   */
  codes: readonly string[]
  onCopy(text: string, success: string): void
  onClose(): void
}

/** Shows the recovery codes. They can't be shown again later. */
export function RecoveryCodesPanel({ codes, onCopy, onClose }: RecoveryCodesPanelProps) {
  const { t } = useTranslation()
  // Writes one code per line and ends the file with a line break, which the copied text lacks: two
  // codes give two breaks here but one in the clipboard.
  const download = () =>
    saveBlobLocally(new Blob([`${codes.join('\n')}\n`], { type: 'text/plain' }), 'sorna-recovery-codes.txt')
  return (
    <Dialog
      open
      size="sm"
      dismissible={false}
      onOpenChange={onClose}
      title={t('securitySettings.twoFactor.recoveryCodesTitle')}
      description={t('securitySettings.twoFactor.recoveryCodesHint')}
      footer={
        <>
          <Button variant="outline" icon={<Copy />} onClick={() => onCopy(codes.join('\n'), t('common.copied'))}>
            {t('securitySettings.twoFactor.copyCodes')}
          </Button>
          <Button variant="outline" icon={<Download />} onClick={download}>
            {t('securitySettings.twoFactor.downloadCodes')}
          </Button>
          <Button variant="ghost" onClick={onClose}>
            {t('common.cancel')}
          </Button>
        </>
      }
    >
      <ul className="grid grid-cols-2 gap-x-6 gap-y-1.5 rounded-card border border-line bg-surface px-4 py-3 text-center font-mono">
        {codes.map((code) => (
          <li key={code}>{code}</li>
        ))}
      </ul>
    </Dialog>
  )
}
