/*
 * Asks whether a package export should include permissions and passes the answer to onAnswer as a
 * boolean. The checkbox only changes local state; the answer goes out when a button is pressed or
 * the dialog is closed. The component doesn't close itself: it stays open until its parent stops
 * rendering it.
 */
import { Package } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '@/ui/Button'
import { Checkbox } from '@/ui/Checkbox'
import { Dialog } from '@/ui/Dialog'
import '../texts'

/** Closing the dialog exports without permissions. */
export function PackageExportOptionsDialog({ onAnswer }: { onAnswer(includePermissions: boolean): void }) {
  const { t } = useTranslation()
  // Starts unchecked, so the main button answers false, like the outline button, until the box is
  // ticked. Closing the dialog discards a ticked box.
  const [isIncluded, setIncluded] = useState(false)
  return (
    <Dialog
      open
      onOpenChange={() => onAnswer(false)}
      icon={<Package />}
      title={t('packageOptions.title')}
      description={t('packageOptions.subtitle')}
      closeLabel={t('packageOptions.close')}
      footer={
        <>
          <Button variant="outline" onClick={() => onAnswer(false)}>
            {t('packageOptions.without')}
          </Button>
          <Button onClick={() => onAnswer(isIncluded)}>
            {t(isIncluded ? 'packageOptions.withPermissions' : 'packageOptions.goOn')}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-3">
        <div className="rounded-card border border-line p-3">
          <Checkbox
            checked={isIncluded}
            label={<span className="font-medium text-primary">{t('packageOptions.include')}</span>}
            onCheckedChange={setIncluded}
          />
          <p className="mt-1.5 pl-6 text-sm text-tertiary">{t('packageOptions.explanation')}</p>
        </div>
        <p className="text-sm text-tertiary">{t('packageOptions.note')}</p>
      </div>
    </Dialog>
  )
}
