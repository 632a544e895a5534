import { type FormEvent, useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { User } from '@/api/records'
import { useSiteConfig } from '@/shell/site'
import { Button } from '@/ui/Button'
import { Input } from '@/ui/Input'
import { signInWithPassword, storeAuthToken } from './loginFlow'

export interface LoginPageProps {
  /** The token is stored by then. */
  onLogin(token: string, user: User): void
  /** After a switch to a saved account; without it, `onLogin` is told. */
  onAccountLogin?(token: string, user: User): void
  /** The page belongs to a client that people bring along, so it also asks for the server. */
  isClientMode?: boolean
  /** After the server's address was cleared. */
  onDisconnect?(): void
}

export function LoginPage({ onLogin }: LoginPageProps) {
  const { t } = useTranslation()
  const id = useId()
  const { siteConfig } = useSiteConfig()
  const [username, setUsername] = useState('')
  const [password, setPassword] = useState('')
  const [submitting, setSubmitting] = useState(false)
  const [error, setError] = useState('')

  const submit = async (event: FormEvent) => {
    event.preventDefault()
    if (submitting || !username.trim() || !password) return
    setSubmitting(true)
    setError('')
    try {
      const { token, user } = await signInWithPassword(username, password)
      storeAuthToken(token)
      onLogin(token, user)
    } catch (failure) {
      setError(failure instanceof Error ? failure.message : t('auth.loginFailed'))
      setSubmitting(false)
    }
  }

  return (
    <main className="grid h-dvh place-items-center overflow-y-auto bg-surface p-4">
      <form
        onSubmit={submit}
        className="flex w-full max-w-[360px] flex-col gap-4 rounded-window border border-line bg-bg px-7 py-8"
      >
        <header className="mb-1">
          <h1 className="truncate font-semibold text-primary text-xl">{siteConfig.title || t('auth.appTitle')}</h1>
          <p className="mt-1 text-tertiary">{t('auth.subtitle')}</p>
        </header>
        <div className="flex flex-col gap-1.5">
          <label htmlFor={`${id}-username`} className="font-medium text-secondary text-sm">
            {t('auth.username')}
          </label>
          <Input
            id={`${id}-username`}
            value={username}
            onChange={(event) => setUsername(event.target.value)}
            placeholder="admin"
            autoComplete="username"
            autoCapitalize="none"
            autoFocus
            required
          />
        </div>
        <div className="flex flex-col gap-1.5">
          <label htmlFor={`${id}-password`} className="font-medium text-secondary text-sm">
            {t('auth.password')}
          </label>
          <Input
            id={`${id}-password`}
            type="password"
            value={password}
            onChange={(event) => setPassword(event.target.value)}
            placeholder="••••••••"
            autoComplete="current-password"
            required
          />
        </div>
        {error && (
          <p role="alert" className="text-danger text-sm">
            {error}
          </p>
        )}
        <Button type="submit" size="lg" busy={submitting} disabled={!username.trim() || !password} className="mt-1">
          {t('auth.loginButton')}
        </Button>
      </form>
    </main>
  )
}
