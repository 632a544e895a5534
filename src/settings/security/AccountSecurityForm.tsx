import clsx from 'clsx'
import { Check, Lock, Shield } from 'lucide-react'
import { type ReactNode, type SubmitEvent, useCallback, useEffect, useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api, broadcastAuthChanged } from '@/api'
import type { AccountChange } from '@/api/routes/accounts'
import { apiServices } from '@/api/services'
import { clearRememberedCredentials } from '@/auth/rememberLogin'
import { useSending } from '@/shell/feedback/useSending'
import { saveBeforeLeaving } from '@/shell/saveBeforeLeaving'
import { Button } from '@/ui/Button'
import { ErrorLine } from '@/ui/Field'
import { Input } from '@/ui/Input'
import { PasswordInput } from '@/ui/PasswordInput'
import { type AccountForm, profileIn, readAccountChange, type StoredProfile } from './accountChange'
import { SecuritySection } from './SecuritySection'
import './texts'

const successShownFor = 1200
const shakeDelay = 500
const nobody: StoredProfile = { email: '', displayName: '' }
const noSecrets = { currentPassword: '', newUsername: '', newPassword: '', confirmPassword: '' }

export function AccountSecurityForm() {
  const { t } = useTranslation()
  const id = useId()
  const { form, stored, edit, reload } = useAccountForm()
  const [isNewPasswordShown, setNewPasswordShown] = useState(false)
  const { isBusy, error, setError, send } = useSending(t('securitySettings.updateFailed'))
  const [successText, setSuccessText] = useState('')
  const [isShaking, setShaking] = useState(false)

  useEffect(() => {
    if (!isShaking) return
    const timer = setTimeout(() => setShaking(false), shakeDelay)
    return () => clearTimeout(timer)
  }, [isShaking])

  const field = (name: keyof AccountForm) => ({
    id: `${id}-${name}`,
    value: form[name],
    onChange: (event: { target: { value: string } }) => edit({ [name]: event.target.value }),
  })

  const differs = form.confirmPassword !== '' && form.confirmPassword !== form.newPassword

  const save = async (change: AccountChange) => {
    // The page reloads after a new password.
    if (change.newPassword && !(await saveBeforeLeaving())) return
    await api.updateSecurity(change, profileIn(stored))
    edit(noSecrets)
    if (change.newPassword) {
      forgetOldPassword()
      setSuccessText(t('securitySettings.successMessage'))
      setTimeout(() => void startOver(), successShownFor)
    } else {
      setSuccessText(t('securitySettings.profileUpdated'))
      void reload()
      broadcastAuthChanged('profile_changed')
      setTimeout(() => setSuccessText(''), successShownFor)
    }
  }

  const submit = (event: SubmitEvent) => {
    event.preventDefault()
    if (isBusy || successText) return
    const read = readAccountChange(form, stored)
    if ('fault' in read) {
      setError(t(`securitySettings.${read.fault}`))
      setShaking(true)
      return
    }
    void send(() =>
      save(read.change).catch((error) => {
        setShaking(true)
        throw error
      }),
    )
  }
  return (
    <SecuritySection
      icon={<Shield />}
      title={t('securitySettings.title')}
      description={t('securitySettings.description')}
    >
      <form noValidate onSubmit={submit} className={clsx('mt-4 flex flex-col gap-2.5', isShaking && 'animate-shake')}>
        <Row
          id={`${id}-currentPassword`}
          label={
            <>
              {t('securitySettings.currentPassword')} <span className="text-danger">*</span>
            </>
          }
        >
          <PasswordInput
            {...field('currentPassword')}
            placeholder={t('securitySettings.currentPasswordPlaceholder')}
            aria-invalid={error !== '' && form.currentPassword === ''}
            autoComplete="current-password"
            required
          />
        </Row>
        <hr className="my-1 border-line" />
        <Row id={`${id}-newUsername`} label={t('securitySettings.newUsername')}>
          <Input
            {...field('newUsername')}
            placeholder={t('securitySettings.newUsernamePlaceholder')}
            autoComplete="off"
            autoCapitalize="none"
          />
        </Row>
        <Row id={`${id}-email`} label={t('securitySettings.email')}>
          <Input
            {...field('email')}
            type="email"
            placeholder={t('securitySettings.emailPlaceholder')}
            autoComplete="email"
          />
        </Row>
        <Row id={`${id}-displayName`} label={t('securitySettings.displayName')}>
          <Input
            {...field('displayName')}
            placeholder={t('securitySettings.displayNamePlaceholder')}
            autoComplete="name"
          />
        </Row>
        <Row id={`${id}-newPassword`} label={t('securitySettings.newPassword')}>
          <PasswordInput
            {...field('newPassword')}
            isShown={isNewPasswordShown}
            onShownChange={setNewPasswordShown}
            placeholder={t('securitySettings.newPasswordPlaceholder')}
            autoComplete="new-password"
          />
        </Row>
        {form.newPassword && (
          <Row
            id={`${id}-confirmPassword`}
            label={t('securitySettings.confirmPassword')}
            fault={differs ? t('securitySettings.passwordMismatch') : ''}
            className="animate-drop-in"
          >
            <Input
              {...field('confirmPassword')}
              type={isNewPasswordShown ? 'text' : 'password'}
              placeholder={t('securitySettings.confirmPasswordPlaceholder')}
              aria-invalid={differs}
              aria-describedby={`${id}-confirmPassword-fault`}
              autoComplete="new-password"
              required
            />
          </Row>
        )}
        <div className="flex flex-col gap-2.5 pt-1 sm:pl-[202px]">
          <ErrorLine text={error} />
          <Button
            type="submit"
            busy={isBusy}
            disabled={successText !== ''}
            icon={successText ? <Check /> : <Lock />}
            className={clsx('w-full', successText && 'bg-success disabled:opacity-100')}
          >
            <span aria-live="polite">{successText || t('securitySettings.saveButton')}</span>
          </Button>
        </div>
      </form>
    </SecuritySection>
  )
}

/** Deletes stored credentials, which no longer match. Failures are ignored. */
function forgetOldPassword(): void {
  void clearRememberedCredentials()
  apiServices()
    .disableQuickLogin?.()
    .catch(() => {})
}

async function startOver(): Promise<void> {
  broadcastAuthChanged('password_changed')
  location.reload()
}

interface RowProps {
  id: string
  label: ReactNode
  fault?: string
  className?: string
  children: ReactNode
}

function Row({ id, label, fault, className, children }: RowProps) {
  return (
    <div className={clsx('grid items-center gap-x-3 gap-y-1 sm:grid-cols-[190px_1fr]', className)}>
      <label htmlFor={id} className="text-secondary">
        {label}
      </label>
      {children}
      {fault && (
        <p id={`${id}-fault`} className="text-danger text-sm sm:col-start-2">
          {fault}
        </p>
      )}
    </div>
  )
}

/** Loads the profile into the form without replacing input. */
function useAccountForm() {
  const [{ form, stored }, set] = useState({ form: { ...nobody, ...noSecrets }, stored: nobody })
  const edit = (changes: Partial<AccountForm>) => set((before) => ({ ...before, form: { ...before.form, ...changes } }))

  const reload = useCallback(async () => {
    const user = await api.getMe().catch(() => null)
    if (!user) return
    const loaded = { email: user.email ?? '', displayName: user.displayName ?? '' }
    set((before) => {
      const follow = (name: keyof StoredProfile) =>
        before.form[name] === before.stored[name] ? loaded[name] : before.form[name]
      return { form: { ...before.form, email: follow('email'), displayName: follow('displayName') }, stored: loaded }
    })
  }, [])

  useEffect(() => void reload(), [reload])

  return { form, stored, edit, reload }
}
