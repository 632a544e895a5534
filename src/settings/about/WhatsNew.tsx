import { useEffect, useState } from 'react'
import { APP_VERSION } from '@/lib/appVersion'
import { onFirstUse } from '@/ui/onFirstUse'
import { useQuietMoment } from '@/ui/useQuietMoment'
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
  const isShown = useQuietMoment(isOpen && isLoaded)
  return isLoaded && <WhatsNewModal open={isShown} onClose={dismiss} highlightVersion={APP_VERSION} />
}
