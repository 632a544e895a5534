import { useEffect, useState } from 'react'
import { APP_VERSION } from '@/lib/appVersion'
import { lazyComponent } from '@/ui/lazyComponent'
import { useCanOpenDialog } from '@/ui/useCanOpenDialog'
import { useWhatsNewPrompt } from './useWhatsNewPrompt'

const WhatsNewModal = lazyComponent(async () => (await import('./WhatsNewModal')).WhatsNewModal)

/** Shows the changelog once after an update. */
export function WhatsNew() {
  const [isOpen, dismiss] = useWhatsNewPrompt()
  const [isLoaded, setLoaded] = useState(false)
  useEffect(() => {
    // If loading fails, the dialog is shown at the next start.
    if (isOpen) WhatsNewModal.load().then(() => setLoaded(true), console.error)
  }, [isOpen])
  const isShown = useCanOpenDialog(isOpen && isLoaded)
  return isLoaded && <WhatsNewModal open={isShown} onClose={dismiss} highlightVersion={APP_VERSION} />
}
