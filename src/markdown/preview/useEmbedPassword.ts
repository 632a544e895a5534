import { type RefObject, useCallback, useEffect, useRef, useState } from 'react'
import { useInlineTexts } from '@/i18n/inlineTexts'
import { randomUuid } from '@/lib/randomUuid'
import { copyTextToClipboard } from '@/platform/clipboard'
import { fillPasswordField } from './embedPassword'

const words = {
  found: [
    '检测到密码/提取码，正在确认嵌入页面能力…',
    'Password or access code found. Asking the page whether it takes it…',
  ],
  filled: ['密码已填写（未自动提交）', 'Password filled in (not submitted)'],
  offered: [
    '检测到密码/提取码；页面确认后才会安全填充，也可直接复制',
    'Password or access code found. It is filled in once the page confirms; you can also copy it',
  ],
  notOffered: [
    '无法自动确认嵌入页面，请复制密码后手动填写',
    'The page could not be asked. Copy the password and enter it there',
  ],
  sending: ['嵌入页面已确认，正在填写…', 'The page has confirmed. Filling in…'],
  notSent: ['安全填充失败，请复制密码后手动填写', 'Filling in failed. Copy the password and enter it there'],
  refused: [
    '页面未能填写，请复制密码后手动输入',
    'The page could not fill it in. Copy the password and enter it there',
  ],
  applied: ['嵌入页面已确认填写（未自动提交）', 'The page has filled it in (not submitted)'],
  copied: ['密码已复制，请在嵌入页面中粘贴', 'Password copied. Paste it into the page'],
  notCopied: [
    '复制失败，请在新窗口打开后手动输入',
    'Copying failed. Open the page in a new window and enter the password there',
  ],
  copy: ['复制密码', 'Copy password'],
} as const

type Status = [text: keyof typeof words, state: 'pending' | 'success' | 'fallback']

/** Pages that draw themselves show their field a while after they have loaded. */
const FIELD_WAIT = 10_000

/** Hands an embedded page its password: directly where it is one of ours, else when it asks for it. */
export function useEmbedPassword(frame: RefObject<HTMLIFrameElement | null>, url: URL, password: string) {
  const { text } = useInlineTexts(words)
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
    const answer = ({ data, source, origin: sender }: MessageEvent) => {
      if (!isPending || data?.requestId !== requestId || sender !== origin) return
      if (source !== frame.current?.contentWindow) return
      if (data.type === 'sorna:embed-password-ready') {
        post({ type: 'sorna:embed-password', password }, ['sending', 'pending'], ['notSent', 'fallback'])
      } else if (data.type === 'sorna:embed-password-applied') {
        isPending = false
        setStatus(data.success === false ? ['refused', 'fallback'] : ['applied', 'success'])
      }
    }
    window.addEventListener('message', answer)
    return () => {
      window.removeEventListener('message', answer)
      stopWaiting.current()
    }
  }, [frame, requestId, origin, password, post])

  const deliver = () => {
    stopWaiting.current()
    const page = origin === window.location.origin ? frame.current?.contentDocument : null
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
    const timer = setTimeout(() => stopWaiting.current(), FIELD_WAIT)
    stopWaiting.current = () => {
      observer.disconnect()
      clearTimeout(timer)
    }
  }

  return {
    status: text(message),
    state,
    copyLabel: text('copy'),
    /** For every load of the frame. */
    deliver,
    copy: async () => {
      const isCopied = await copyTextToClipboard(password)
      setStatus(([, state]) => [isCopied ? 'copied' : 'notCopied', state])
    },
  }
}
