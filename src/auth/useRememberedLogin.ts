import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { type AccountToSwitchTo, hasPasswordFor, takePendingAccountReauth } from './accountSwitch'
import {
  canPersistPassword,
  loadRememberedCredentials,
  type RememberedCredentials,
  saveRememberedCredentials,
} from './rememberLogin'

interface FillCallbacks {
  /** Called for a saved account that has to sign in again. */
  onAccount(onAccount: AccountToSwitchTo): void
  onLogin(onLogin: RememberedCredentials): void
}

/** Fills the login page with remembered credentials. `canStorePassword` is false in browsers, which store none. */
export function useRememberedLogin(isClientMode: boolean, fill: FillCallbacks) {
  const [canStorePassword, setCanStorePassword] = useState(false)
  const [isRemembered, setRemember] = useState(isClientMode)
  const pendingAccount = useRef<AccountToSwitchTo | null>(null)
  const fillAccount = useEffectEvent(fill.onAccount)
  const fillLogin = useEffectEvent(fill.onLogin)

  useEffect(() => {
    if (!isClientMode) return
    let isCurrent = true
    pendingAccount.current ??= takePendingAccountReauth()
    const account = pendingAccount.current
    if (account) fillAccount(account)
    void Promise.all([canPersistPassword(), loadRememberedCredentials()]).then(([canPersist, login]) => {
      if (!isCurrent) return
      setCanStorePassword(canPersist)
      if (!canPersist) {
        setRemember(false)
        return
      }
      if (!login || (account && !hasPasswordFor(login, account))) {
        setRemember(true)
        return
      }
      fillLogin(login)
      setRemember(login.hasPassword)
    })
    return () => {
      isCurrent = false
    }
  }, [isClientMode])

  /** Call as soon as the password was accepted: with a second factor, the page reloads before the sign-in ends. */
  const saveLogin = async (login: { serverUrl: string; username: string; password: string }) => {
    const canPersist = canStorePassword || (await canPersistPassword())
    const saved = await saveRememberedCredentials({ remember: canPersist && isRemembered, autoLogin: false, ...login })
    if (!saved.ok) console.warn('[LoginPage] save remembered credentials failed:', saved.error)
  }

  return { canStorePassword, isRemembered, setRemember, saveLogin }
}
