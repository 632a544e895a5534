/*
 * Draws the groups of fields that the login page puts into its form: server, account and
 * second-factor code. They hold no values themselves: these come from the form, the server state
 * or the caller, and changes go back the same way. Ids start with the form's id, so labels and
 * inputs can be matched.
 */
import { Check, X } from 'lucide-react'
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { Input } from '@/ui/Input'
import { PasswordInput } from '@/ui/PasswordInput'
import { Spinner } from '@/ui/Spinner'
import { LanServerList } from './LanServerList'
import { ServerAddressField } from './ServerAddressField'
import type { ConnectionStatus } from './serverCheck'
import type { LoginForm } from './useLoginForm'
import type { LoginServer } from './useLoginServer'
import './texts'

interface FieldsProps {
  form: LoginForm
  /**
   * The page gives this to one group at a time, since two fields with `autoFocus` would compete.
   */
  takesFocus: boolean
}

/**
 * Leaving the host field checks the server, unless the field is empty. A typed address goes
 * through `form.changeServer`, a discovered one straight to `server.change`. A host of mere spaces
 * counts as empty for the automatic selection.
 */
export function ServerFields({ form, server, takesFocus }: FieldsProps & { server: LoginServer }) {
  const { t } = useTranslation()
  const id = `${form.id}-server`
  return (
    <>
      <Labelled id={id} label={t('auth.serverAddress')} hint={t('auth.serverHint')}>
        <ServerAddressField
          id={id}
          value={server.parts}
          onChange={form.changeServer}
          onHostBlur={() => void (server.parts.host && server.check())}
          autoFocus={takesFocus}
          rightSlot={<ConnectionStatusIcon status={server.status} />}
        />
      </Labelled>
      <LanServerList currentHostIsEmpty={!server.parts.host.trim()} onSelect={(found) => server.change(found)} />
    </>
  )
}

export function AccountFields({ form, takesFocus }: FieldsProps) {
  const { t } = useTranslation()
  // Registering adds the email, display name and confirmation fields. It also changes the
  // password's `autoComplete`, so that password managers offer a new password and not a saved one;
  // the attribute stands after the spread and therefore wins.
  const { id, getFieldProps: fieldProps, isRegistering } = form
  return (
    <>
      <Labelled id={`${id}-username`} label={t('auth.username')}>
        <Input
          {...fieldProps('username')}
          placeholder="admin"
          autoComplete="username"
          autoCapitalize="none"
          autoFocus={takesFocus}
          required
        />
      </Labelled>
      {isRegistering && (
        <>
          <Labelled id={`${id}-email`} label={t('auth.emailOptional')}>
            <Input {...fieldProps('email')} type="email" autoComplete="email" placeholder="you@example.com" />
          </Labelled>
          <Labelled id={`${id}-displayName`} label={t('auth.displayNameOptional')}>
            <Input {...fieldProps('displayName')} autoComplete="name" placeholder={t('auth.displayNamePlaceholder')} />
          </Labelled>
        </>
      )}
      <Labelled id={`${id}-password`} label={t('auth.password')}>
        <PasswordInput
          required
          placeholder="••••••••"
          {...fieldProps('password')}
          autoComplete={isRegistering ? 'new-password' : 'current-password'}
        />
      </Labelled>
      {isRegistering && (
        <Labelled id={`${id}-confirmation`} label={t('auth.confirmPassword')}>
          <PasswordInput required placeholder="••••••••" {...fieldProps('confirmation')} autoComplete="new-password" />
        </Labelled>
      )}
    </>
  )
}

/**
 * Passes the code on as typed, without trimming or a check for digits: the placeholder also shows
 * a longer form with a hyphen. Takes the focus unconditionally, as it appears in a step of its
 * own.
 */
export function CodeField({ id, value, onChange }: { id: string; value: string; onChange(code: string): void }) {
  const { t } = useTranslation()
  return (
    <Labelled id={id} label={t('auth.twoFactor.codeLabel')} hint={t('auth.twoFactor.codeHint')}>
      <Input
        id={id}
        value={value}
        placeholder="123456 / xxxxx-xxxxx"
        autoComplete="one-time-code"
        inputMode="numeric"
        autoFocus
        onChange={(event) => onChange(event.target.value)}
      />
    </Labelled>
  )
}

/**
 * The input in `children` must have the same id, or a click on the label won't reach it.
 */
function Labelled({ id, label, hint, children }: { id: string; label: string; hint?: string; children: ReactNode }) {
  return (
    <div className="flex flex-col gap-1.5">
      <label htmlFor={id} className="font-medium text-secondary text-sm">
        {label}
      </label>
      {children}
      {hint && <p className="text-sm text-tertiary">{hint}</p>}
    </div>
  )
}

/**
 * Any other status shows no icon.
 */
function ConnectionStatusIcon({ status }: { status: ConnectionStatus }) {
  if (status === 'checking') return <Spinner className="size-4" />
  if (status === 'ok') return <Check className="size-4 text-success" />
  return status === 'fail' ? <X className="size-4 text-danger" /> : null
}
