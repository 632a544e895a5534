import { Fingerprint, ShieldCheck } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { getServerUrl } from '@/api'
import { useInlineTexts } from '@/i18n/inlineTexts'
import { hasBiometry } from '@/platform/biometry'
import { hasSecureStorage } from '@/platform/secureStorage'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import {
  checkBiometry,
  enableQuickLogin,
  hasAskedEnroll,
  isQuickLoginEnabled,
  isQuickLoginPlatformSupported,
  markEnrollAsked,
} from './quickLogin'

const texts = {
  title: ['开启快速登录？', 'Turn on quick sign-in?'],
  skip: ['跳过', 'Skip'],
  next: ['下次打开 Sorna Note 时使用 ', 'Next time, open Sorna Note with your '],
  signsIn: [' 即可登录 ', ' to sign in as '],
  noPassword: ['，无需再输入密码。', ', without typing the password.'],
  thisAccount: ['当前账号', 'this account'],
  biometry: ['指纹 / 人脸', 'fingerprint or face'],
  screenLock: ['锁屏密码', 'screen lock'],
  note: [
    '登录凭证使用 Android Keystore 加密保存在本机，不会上传到服务器。卸载或清除应用数据后会自动失效。',
    'The sign-in is kept on this device, encrypted by the Android Keystore, and never sent to the server. It ends when the app or its data are removed.',
  ],
  enable: ['启用', 'Use '],
  enabling: ['正在启用…', 'Turning it on…'],
  notNow: ['暂不启用', 'Not now'],
  failed: ['启用失败', 'It could not be turned on'],
} as const

interface QuickLoginEnrollPromptProps {
  username: string
  token: string
  onClose(): void
}

/** Offered once on each phone, after a sign-in on the login page. */
export function QuickLoginEnrollPrompt({ username, token, onClose }: QuickLoginEnrollPromptProps) {
  const { text } = useInlineTexts(texts)
  const [method, setMethod] = useState<'biometry' | 'screenLock' | null>(null)
  const [isBusy, setBusy] = useState(false)
  const [error, setError] = useState('')
  const close = useRef(onClose)
  const enableButton = useRef<HTMLButtonElement>(null)

  useEffect(() => {
    let isShown = true
    void findMethod().then((found) => {
      if (!isShown) return
      if (found) setMethod(found)
      else close.current()
    })
    return () => {
      isShown = false
    }
  }, [])

  if (!method) return null
  const answer = () => {
    markEnrollAsked()
    onClose()
  }
  const enable = async () => {
    setError('')
    setBusy(true)
    const result = await enableQuickLogin({ token, serverUrl: getServerUrl(), username })
    setBusy(false)
    if (result.ok) answer()
    else setError(result.error || text('failed'))
  }
  return (
    <Dialog
      open
      onOpenChange={() => isBusy || answer()}
      size="sm"
      icon={<Fingerprint />}
      title={text('title')}
      closeLabel={text('skip')}
      initialFocus={enableButton}
      footer={
        <>
          <Button variant="ghost" disabled={isBusy} onClick={answer}>
            {text('notNow')}
          </Button>
          <Button ref={enableButton} busy={isBusy} onClick={enable}>
            {isBusy ? text('enabling') : text('enable') + text(method)}
          </Button>
        </>
      }
    >
      <p className="text-secondary">
        {text('next')}
        <b className="font-medium text-primary">{text(method)}</b>
        {text('signsIn')}
        <b className="font-medium text-primary">{username || text('thisAccount')}</b>
        {text('noPassword')}
      </p>
      <p className="mt-3 flex gap-2 text-sm text-tertiary">
        <ShieldCheck className="mt-0.5 size-4 shrink-0" />
        {text('note')}
      </p>
      {error && (
        <p role="alert" className="mt-3 break-words text-danger text-sm">
          {error}
        </p>
      )}
    </Dialog>
  )
}

/** Null: there is nothing to offer. */
async function findMethod(): Promise<'biometry' | 'screenLock' | null> {
  // An older app is not asked about: the offer comes with the next one.
  const canKeep = isQuickLoginPlatformSupported() && hasBiometry() && hasSecureStorage()
  if (!canKeep || hasAskedEnroll() || (await isQuickLoginEnabled())) return null
  const { available, deviceSecure } = await checkBiometry()
  if (available) return 'biometry'
  if (deviceSecure) return 'screenLock'
  markEnrollAsked()
  return null
}
