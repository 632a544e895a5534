/*
 * Asks for the password of a shared note and hands it to the caller's submit function. The form
 * trims the input and runs the check through useSending, whose busy state and error text drive the
 * button and the line below the field. What happens after a correct password is up to the caller.
 */
import { Lock } from 'lucide-react'
import { type ReactNode, type SubmitEvent, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { SharedNoteInfo } from '@/api/routes/sharing'
import { useSending } from '@/shell/feedback/useSending'
import { Button } from '@/ui/Button'
import { ErrorLine } from '@/ui/Field'
import { Input } from '@/ui/Input'
import './texts'

/**
 * The children are placed below the form, within the same centred page.
 */
interface PasswordScreenProps {
  info: SharedNoteInfo
  /**
   * The promise should last as long as the check, as the screen shows it as running until then.
   */
  submit(password: string): Promise<void>
  children: ReactNode
}

export function PasswordScreen({ info, submit, children }: PasswordScreenProps) {
  const { t } = useTranslation()
  const [password, setPassword] = useState('')
  // The text passed here is the message for a failed check.
  const { isBusy: isChecking, error, send } = useSending(t('guestPage.checkFailed'))
  const field = useRef<HTMLInputElement>(null)
  // Focuses the field once, when the screen appears, so that the password can be typed right away.
  useEffect(() => field.current?.focus(), [])

  const check = (event: SubmitEvent) => {
    event.preventDefault()
    // Blanks at either end are removed, so " abc " is sent as "abc".
    const typed = password.trim()
    // A second submit while a check is running is ignored, so only one password is on its way at a
    // time.
    if (!typed || isChecking) return
    void send(() => submit(typed))
  }
  return (
    <main className="grid h-dvh content-center justify-items-center overflow-y-auto bg-bg px-6 pb-[8vh] text-base">
      <form onSubmit={check} className="w-full max-w-80 text-center">
        <Lock className="mx-auto size-[22px] text-tertiary" />
        <h1 className="mt-3.5 mb-1 font-semibold text-xl tracking-tight">{t('guestPage.passwordNeeded')}</h1>
        <p className="text-tertiary">{t('guestPage.sharedNoteOf', { name: info.ownerName })}</p>
        {info.noteTitle && <p className="break-words font-medium text-secondary">「{info.noteTitle}」</p>}
        <Input
          ref={field}
          type="password"
          autoComplete="off"
          aria-label={t('guestPage.password')}
          placeholder={t('guestPage.password')}
          aria-invalid={error !== '' || undefined}
          value={password}
          onChange={(event) => setPassword(event.target.value)}
          className="mt-[22px] h-9!"
        />
        <ErrorLine text={error} className="mt-1.5 text-left" />
        <Button type="submit" size="lg" busy={isChecking} disabled={!password.trim()} className="mt-2 w-full">
          {t(isChecking ? 'guestPage.checking' : 'guestPage.confirm')}
        </Button>
      </form>
      {children}
    </main>
  )
}
