/*
 * Renders one settings row whose button opens the dialog for localizing remote images. The hook is
 * called here and its result is handed to the dialog, so row and dialog show the same scan and
 * job. Its polling therefore doesn't depend on whether the dialog is open.
 */
import { ImageDown } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '@/ui/Button'
import { Spinner } from '@/ui/Spinner'
import { isImageJobActive } from './imageJob'
import { RemoteImageDialog } from './RemoteImageDialog'
import { useImageLocalization } from './useImageLocalization'
import './texts'

/** The entry in the data manager that opens the dialog. */
export function RemoteImageLocalizationCard() {
  const { t } = useTranslation()
  const localization = useImageLocalization()
  const [isOpen, setOpen] = useState(false)
  // Can be true before the dialog was ever opened, since the hook asks the server for recent jobs
  // on mount. Spinner and button label then point to the running job.
  const isActive = isImageJobActive(localization.job)
  return (
    <section
      data-settings-tool="remote-image-localization"
      className="flex min-h-[42px] flex-wrap items-center gap-x-2.5 gap-y-1.5 border-line border-b py-1.5"
    >
      <ImageDown className="size-[15px] shrink-0 text-tertiary" />
      <h4 className="flex items-center gap-1.5 font-medium">
        {t('remoteImages.trigger')}
        {isActive && <Spinner label={t('remoteImages.running')} className="size-[15px] text-accent" />}
      </h4>
      <p className="min-w-0 flex-1 basis-56 text-sm text-tertiary">{t('remoteImages.settingsDesc')}</p>
      <Button size="sm" variant="outline" onClick={() => setOpen(true)}>
        {t(isActive ? 'remoteImages.viewProgress' : 'remoteImages.openTool')}
      </Button>
      <RemoteImageDialog open={isOpen} onClose={() => setOpen(false)} localization={localization} />
    </section>
  )
}
