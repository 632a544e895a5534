/*
 * Holds the mode and values of one form that serves both login and registration.
 * `useRememberedLogin` calls back with a saved account or with the last login, and both end in
 * `fillIn`, which writes the values and, given a server URL, the server too. Once `hasTyped` is
 * set, a last login that loads later is dropped.
 */
import { useId, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { clearServerUrl, setServerUrl } from '@/api'
import { emptyServer, parseServerUrl, type ServerUrlParts } from '@/api/serverAddress'
import { tokenKey } from '@/api/session'
import { t } from '@/i18n'
import { type AccountToSwitchTo, hasPasswordFor } from './accountSwitch'
import { loadRememberedCredentials } from './rememberLogin'
import type { LoginServer } from './useLoginServer'
import { useRememberedLogin } from './useRememberedLogin'
import './texts'

export type LoginForm = ReturnType<typeof useLoginForm>

type Mode = 'login' | 'register'
type SavedLogin = Pick<AccountToSwitchTo, 'serverUrl' | 'username'> & { password?: string }

const loginFields = ['username', 'password'] as const
const emptyForm = { username: '', password: '', confirmation: '', email: '', displayName: '' }

/** State of the login and registration form, filled with remembered credentials. */
export function useLoginForm(isClientMode: boolean, server: LoginServer, setError: (text: string) => void) {
  const id = useId()
  const [mode, setMode] = useState<Mode>('login')
  const [values, setValues] = useState(emptyForm)
  /** Remembered credentials load slowly on phones, and must not replace what the user has typed meanwhile. */
  const hasTyped = useRef(false)

  // Empty values keep what the form holds: a login with a username but no password replaces only
  // the username.
  const fillIn = ({ serverUrl, username, password = '' }: SavedLogin) => {
    if (serverUrl) {
      setServerUrl(serverUrl)
      // Counts as 'ok' without a check. In client mode, submitting credentials checks the address
      // anyway.
      server.change(parseServerUrl(serverUrl), 'ok')
    }
    setValues((before) => ({ ...before, username: username || before.username, password: password || before.password }))
  }

  const askForPassword = (account: Omit<AccountToSwitchTo, 'id'>, message = t('auth.loginHistory.sessionExpired')) => {
    setMode('login')
    // Starts from the empty form because `fillIn` keeps old values where the account has none.
    // Otherwise a password typed for another account would remain.
    setValues({ ...emptyForm, username: account.username })
    fillIn(account)
    setError(message)
  }

  const remembered = useRememberedLogin(isClientMode, {
    onAccount: askForPassword,
    onLogin: (last) => {
      if (hasTyped.current) return
      // Renders the values at once. Without `flushSync`, the selection below would apply to the
      // old text.
      flushSync(() => fillIn(last))
      // Selects the filled-in text, so that typing replaces it.
      const focused = document.activeElement
      // Matches the ids from `getFieldProps`, so focus in another field, such as the email
      // address, is left alone.
      if (focused instanceof HTMLInputElement && loginFields.some((name) => focused.id === `${id}-${name}`)) {
        focused.select()
      }
    },
  })

  const isRegistering = mode === 'register'
  // The username is trimmed but the password isn't, so a password of spaces counts as filled in.
  const isIncomplete =
    !values.username.trim() ||
    !values.password ||
    (isClientMode && !server.parts.host) ||
    (isRegistering && !values.confirmation)

  return {
    id,
    values,
    isRegistering,
    isIncomplete,
    remembered,
    getFieldProps: (name: keyof typeof emptyForm) => ({
      id: `${id}-${name}`,
      value: values[name],
      onChange: (event: { target: { value: string } }) => {
        hasTyped.current = true
        setValues({ ...values, [name]: event.target.value })
      },
    }),
    changeServer: (next: ServerUrlParts) => {
      // A change that leaves the host as it was doesn't count as typing. `||=` never resets the
      // flag.
      hasTyped.current ||= next.host !== server.parts.host
      server.change(next)
    },
    switchMode: (next: Mode) => {
      setMode(next)
      setError('')
      setValues({ ...values, password: '', confirmation: '' })
    },
    disconnect: () => {
      clearServerUrl()
      localStorage.removeItem(tokenKey)
      server.change(emptyServer)
      setValues(emptyForm)
      setError('')
    },
    /** For a saved account whose session has ended. */
    fillInAccount: async (account: AccountToSwitchTo, message?: string) => {
      // Shows the name and message before the credentials load. The password follows only if the
      // remembered login belongs to this account.
      askForPassword(account, message)
      const login = await loadRememberedCredentials()
      if (!hasPasswordFor(login, account)) return
      fillIn({ ...account, password: login.password })
      remembered.setRemember(true)
    },
  }
}
