import { useEffect, useRef, useState } from 'react'
import { on } from '@/lib/events'
import { lazyComponent } from '@/ui/lazyComponent'
import { loadTwoFactorChallenge } from './twoFactorChallenge'

const TwoFactorCodeDialog = lazyComponent(async () => (await import('./TwoFactorCodeDialog')).TwoFactorCodeDialog)

/** Asks for the second factor of any sign-in, above everything else. Closing it always reloads the page. */
export function TwoFactorChallengeOverlay() {
  const [challenge, setChallenge] = useState(loadTwoFactorChallenge)
  /** While a code is verified, the dialog stays open. The challenge may be cleared before the response is read. */
  const isVerifying = useRef(false)

  useEffect(() => {
    const read = () => {
      if (!isVerifying.current) setChallenge(loadTwoFactorChallenge())
    }
    return on('sorna:two-factor-login-challenge', read)
  }, [])

  if (!challenge) return null
  return <TwoFactorCodeDialog key={challenge.ticket} challenge={challenge} isVerifying={isVerifying} />
}
