/*
 * Shows the settings dialog and mounts its content while `open` is true. Closing unmounts that
 * content, so state it kept locally is gone at the next opening.
 */
import { useTranslation } from 'react-i18next'
import { Dialog } from '@/ui/Dialog'
import { lazyComponent } from '@/ui/lazyComponent'
import type { SettingsTabId } from './SettingsContent'

interface SettingsModalProps {
  open: boolean
  onClose(): void
  defaultTab?: SettingsTabId
}

/** The dialog opens at once; its content loads afterwards. */
export const SettingsContent = lazyComponent(async () => (await import('./SettingsContent')).SettingsContent)

/**
 * `onClose` goes to the dialog and to the content, so both can close the settings.
 */
export function SettingsModal({ open, onClose, defaultTab = 'appearance' }: SettingsModalProps) {
  const { t } = useTranslation()
  return (
    <Dialog
      open={open}
      onOpenChange={onClose}
      title={t('settings.title')}
      isTitleHidden
      size="xl"
      data-swipe-blocker="settings-modal"
      className="md:h-[80vh] md:min-h-[500px] md:max-w-[896px]"
    >
      {open && <SettingsContent onClose={onClose} defaultTab={defaultTab} />}
    </Dialog>
  )
}
