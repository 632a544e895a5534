import { useEffect, useState } from 'react'
import { APP_VERSION } from '@/lib/appVersion'
import { lazyComponent } from '@/ui/lazyComponent'
import { useCanOpenDialog } from '@/ui/useCanOpenDialog'
import { useWhatsNewPrompt } from './useWhatsNewPrompt'

const WhatsNewModal = lazyComponent(async () => (await import('./WhatsNewModal')).WhatsNewModal)

/** Tells once, after a new version, what it brought. */
export function WhatsNew() {
  const [isOpen, dismiss] = useWhatsNewPrompt()
  const [isLoaded, setLoaded] = useState(false)
  useEffect(() => {
    // News that can't be fetched now are told at the next start.
    if (isOpen) WhatsNewModal.load().then(() => setLoaded(true), console.error)
  }, [isOpen])
  const isShown = useCanOpenDialog(isOpen && isLoaded)
  return isLoaded && <WhatsNewModal open={isShown} onClose={dismiss} highlightVersion={APP_VERSION} />
}
