import { useEffect, useState } from 'react'
import { APP_VERSION } from '@/lib/appVersion'
import { onFirstUse } from '@/ui/onFirstUse'
import { useWhatsNewPrompt } from './useWhatsNewPrompt'

const WhatsNewModal = onFirstUse(async () => (await import('./WhatsNewModal')).WhatsNewModal)

/** Tells once, after a new version, what it brought. */
export function WhatsNew() {
  const [isOpen, dismiss] = useWhatsNewPrompt()
  const [isLoaded, setLoaded] = useState(false)
  useEffect(() => {
    // News that can't be fetched now are told at the next start.
    if (isOpen) WhatsNewModal.load().then(() => setLoaded(true), console.error)
  }, [isOpen])
  return isLoaded && <WhatsNewModal open={isOpen} onClose={dismiss} highlightVersion={APP_VERSION} />
}
