/*
 * Tries to get a password into an embedded page and reports the progress as a translated status.
 * `sendPassword` fills the field itself if the page has our origin; otherwise, or while no field
 * is found, it offers the password by message. The page answers "ready", is sent the password and
 * answers "applied". The messages carry a request id that stays the same while the component is
 * mounted.
 */
import { type RefObject, useCallback, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TextIn } from '@/i18n'
import { randomUuid } from '@/lib/randomUuid'
import { copyTextToClipboard } from '@/platform/clipboard'
import { fillPasswordField } from './embedPassword'
import './texts'

/**
 * `fallback` goes with the messages that point the user to copying the password.
 */
type Status = [text: TextIn<'embedPassword'>, state: 'pending' | 'success' | 'fallback']

/** Milliseconds to wait for the password field, which may be rendered after the page has loaded. */
const fieldTimeout = 10_000

/** Passes the password to an embedded page: directly to our own pages, and to others when they request it. */
export function useEmbedPassword(frame: RefObject<HTMLIFrameElement | null>, url: URL, password: string) {
  const { t } = useTranslation()
  const [[message, state], setStatus] = useState<Status>(['found', 'pending'])
  const [requestId] = useState(randomUuid)
  const stopWaiting = useRef(() => {})
  const { origin } = url

  const post = useCallback(
    (data: object, sent: Status, failed: Status) => {
      try {
        frame.current?.contentWindow?.postMessage({ requestId, ...data }, origin)
        setStatus(sent)
      } catch {
        setStatus(failed)
      }
    },
    [frame, requestId, origin],
  )

  useEffect(() => {
    let isPending = true
    const onMessage = ({ data, source, origin: sender }: MessageEvent) => {
      // Messages from other windows arrive here too, so the id, the origin and the source window
      // must all match.
      if (!isPending || data?.requestId !== requestId || sender !== origin) return
      if (source !== frame.current?.contentWindow) return
      if (data.type === 'sorna:embed-password-ready') {
        post({ type: 'sorna:embed-password', password }, ['sending', 'pending'], ['notSent', 'fallback'])
      } else if (data.type === 'sorna:embed-password-applied') {
        // The first result is final: later messages are ignored until the effect runs again.
        isPending = false
        setStatus(data.success === false ? ['refused', 'fallback'] : ['applied', 'success'])
      }
    }
    window.addEventListener('message', onMessage)
    return () => {
      window.removeEventListener('message', onMessage)
      stopWaiting.current()
    }
  }, [frame, requestId, origin, password, post])

  const sendPassword = () => {
    stopWaiting.current()
    // Only a page of the same origin gives access to its document. For others, `page` is null and
    // the offer is all that happens.
    const page = origin === location.origin ? frame.current?.contentDocument : null
    const fill = () => {
      if (!page || !fillPasswordField(page, password)) return false
      setStatus(['filled', 'success'])
      return true
    }
    if (fill()) return
    const offer = { type: 'sorna:embed-password-offer', source: 'sorna-note' }
    post(offer, ['offered', 'fallback'], ['notOffered', 'fallback'])
    if (!page) return
    const observer = new MutationObserver(() => {
      if (fill()) stopWaiting.current()
    })
    observer.observe(page, { childList: true, subtree: true })
    const timer = setTimeout(() => stopWaiting.current(), fieldTimeout)
    // Ends the observer and the timer together, whether the field was filled, the time ran out,
    // `sendPassword` was called again or the effect was cleaned up.
    stopWaiting.current = () => {
      observer.disconnect()
      clearTimeout(timer)
    }
  }

  return {
    status: t(`embedPassword.${message}`),
    state,
    copyLabel: t('embedPassword.copy'),
    sendPassword,
    copy: async () => {
      const isCopied = await copyTextToClipboard(password)
      // Copying changes only the message: after a successful fill, the state remains `success`.
      setStatus(([, state]) => [isCopied ? 'copied' : 'notCopied', state])
    },
  }
}
