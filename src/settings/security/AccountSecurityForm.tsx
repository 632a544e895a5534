/*
 * Lets a user change username, e-mail, display name and password in one form, along with the
 * current password. useAccountForm holds the input next to the profile last loaded;
 * readAccountChange takes both and yields either a fault or a change, which `save` sends. A new
 * password drops the stored credentials and ends in a page reload, while other changes just load
 * the profile again and broadcast the change. The success text doubles as a lock: while it stands,
 * no further submit is taken.
 */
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
import { type AccountForm, readAccountChange, type StoredProfile, toApiFields } from './accountChange'
import { SecuritySection } from './SecuritySection'
import './texts'

const successDuration = 1200
const shakeDuration = 500
const initial: StoredProfile = { email: '', displayName: '' }
/**
 * Put back after each successful save. E-mail and display name are not part of it, so they stay in
 * the form.
 */
const emptyInputs = { currentPassword: '', newUsername: '', newPassword: '', confirmPassword: '' }

export function AccountSecurityForm() {
  const { t } = useTranslation()
  const id = useId()
  const { username, form, storedProfile, edit, reload } = useAccountForm()
  const [isNewPasswordShown, setNewPasswordShown] = useState(false)
  const { isBusy, error, setError, send } = useSending(t('securitySettings.updateFailed'))
  const [successText, setSuccessText] = useState('')
  const [isShaking, setShaking] = useState(false)

  // Takes the class away after 500 ms, so that the next fault can play the animation again.
  useEffect(() => {
    if (!isShaking) return
    const timer = setTimeout(() => setShaking(false), shakeDuration)
    return () => clearTimeout(timer)
  }, [isShaking])

  // The id built here must match the one given to the surrounding Row, or the label loses its
  // field.
  const bindField = (name: keyof AccountForm) => ({
    id: `${id}-${name}`,
    value: form[name],
    onChange: (event: { target: { value: string } }) => edit({ [name]: event.target.value }),
  })

  // An empty confirmation is not marked, so the fault does not show before anything was typed
  // there.
  const hasPasswordMismatch = form.confirmPassword !== '' && form.confirmPassword !== form.newPassword

  // Runs inside `send`, and a rejected request leaves it before any input is cleared. When
  // saveBeforeLeaving answers false, it returns before the request, with the input kept and no
  // success shown.
  const save = async (change: AccountChange) => {
    // The page reloads after a new password.
    if (change.newPassword && !(await saveBeforeLeaving())) return
    await api.updateSecurity(change, toApiFields(storedProfile))
    edit(emptyInputs)
    if (change.newPassword) {
      clearStoredCredentials()
      setSuccessText(t('securitySettings.successMessage'))
      // The delay leaves the message on screen for 1.2 seconds. The text is not cleared in this
      // branch, so the form stays locked until the reload.
      setTimeout(() => void reloadAfterPasswordChange(), successDuration)
    } else {
      setSuccessText(t('securitySettings.profileUpdated'))
      // Fetches the saved profile as the new base for later comparisons.
      void reload()
      broadcastAuthChanged('profile_changed')
      setTimeout(() => setSuccessText(''), successDuration)
    }
  }

  const submit = (event: SubmitEvent) => {
    event.preventDefault()
    if (isBusy || successText) return
    const result = readAccountChange(form, storedProfile)
    // A fault is the last part of a text key; in that case nothing is sent.
    if ('fault' in result) {
      setError(t(`securitySettings.${result.fault}`))
      setShaking(true)
      return
    }
    void send(() =>
      save(result.change).catch((error) => {
        // Rethrown below, so that `send` still learns of the failure.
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
        {/* Without it, password managers fill the username into the e-mail field. */}
        <input type="text" hidden readOnly autoComplete="username" value={username} />
        <Row
          id={`${id}-currentPassword`}
          label={
            <>
              {t('securitySettings.currentPassword')} <span className="text-danger">*</span>
            </>
          }
        >
          <PasswordInput
            {...bindField('currentPassword')}
            placeholder={t('securitySettings.currentPasswordPlaceholder')}
            aria-invalid={error !== '' && form.currentPassword === ''}
            autoComplete="current-password"
            required
          />
        </Row>
        <hr className="my-1 border-line" />
        <Row id={`${id}-newUsername`} label={t('securitySettings.newUsername')}>
          <Input
            {...bindField('newUsername')}
            placeholder={t('securitySettings.newUsernamePlaceholder')}
            autoComplete="off"
            autoCapitalize="none"
          />
        </Row>
        <Row id={`${id}-email`} label={t('securitySettings.email')}>
          <Input
            {...bindField('email')}
            type="email"
            placeholder={t('securitySettings.emailPlaceholder')}
            autoComplete="email"
          />
        </Row>
        <Row id={`${id}-displayName`} label={t('securitySettings.displayName')}>
          <Input
            {...bindField('displayName')}
            placeholder={t('securitySettings.displayNamePlaceholder')}
            autoComplete="name"
          />
        </Row>
        <Row id={`${id}-newPassword`} label={t('securitySettings.newPassword')}>
          <PasswordInput
            {...bindField('newPassword')}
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
            fault={hasPasswordMismatch ? t('securitySettings.passwordMismatch') : ''}
            className="animate-drop-in"
          >
            <Input
              {...bindField('confirmPassword')}
              type={isNewPasswordShown ? 'text' : 'password'}
              placeholder={t('securitySettings.confirmPasswordPlaceholder')}
              aria-invalid={hasPasswordMismatch}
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
function clearStoredCredentials(): void {
  void clearRememberedCredentials()
  // The method is optional; where it is missing, the chain ends before `catch` is reached.
  apiServices()
    .disableQuickLogin?.()
    .catch(() => {})
}

/**
 * The broadcast has to come first, because the reload ends this page.
 */
async function reloadAfterPasswordChange(): Promise<void> {
  broadcastAuthChanged('password_changed')
  location.reload()
}

/**
 * With `fault` set, its paragraph gets the row's id plus `-fault`, which the confirmation field
 * names in aria-describedby.
 */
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
  // Kept apart from the form, as it only feeds the hidden field for password managers.
  const [username, setUsername] = useState('')
  const [{ form, storedProfile }, setState] = useState({
    form: { ...initial, ...emptyInputs },
    storedProfile: initial,
  })
  // Merges into the latest state, so edits in quick succession do not undo each other.
  const edit = (changes: Partial<AccountForm>) =>
    setState((before) => ({ ...before, form: { ...before.form, ...changes } }))

  const reload = useCallback(async () => {
    // A failed request counts as no user and leaves form and profile untouched.
    const user = await api.getMe().catch(() => null)
    if (!user) return
    setUsername(user.username)
    const loaded = { email: user.email ?? '', displayName: user.displayName ?? '' }
    // A field takes the loaded value only if it still equals the profile loaded before. With `a`
    // stored and `a` in the form, a loaded `c` shows as `c`; with `b` typed, `b` stays and just
    // the stored value becomes `c`. The comparison runs in the updater, so it sees input typed
    // during the request.
    setState((before) => {
      const mergeField = (name: keyof StoredProfile) =>
        before.form[name] === before.storedProfile[name] ? loaded[name] : before.form[name]
      return {
        form: { ...before.form, email: mergeField('email'), displayName: mergeField('displayName') },
        storedProfile: loaded,
      }
    })
  }, [])

  // `reload` keeps its identity, so this runs once per mount; `void` keeps the promise from being
  // returned as a cleanup.
  useEffect(() => void reload(), [reload])

  return { username, form, storedProfile, edit, reload }
}
