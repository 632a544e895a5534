import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { type AccountToSwitchTo, holdsPasswordOf, takePendingAccountReauth } from './accountSwitch'
import {
  canPersistPassword,
  loadRememberedCredentials,
  type RememberedCredentials,
  saveRememberedCredentials,
} from './rememberLogin'

interface Fill {
  /** Called for a saved account that has to sign in again. */
  account(account: AccountToSwitchTo): void
  login(login: RememberedCredentials): void
}

/** Fills the login page with remembered credentials. `canKeep` is false in browsers, which store none. */
export function useRememberedLogin(isClientMode: boolean, fill: Fill) {
  const [canKeep, setCanKeep] = useState(false)
  const [isRemembered, setRemember] = useState(isClientMode)
  const sentHere = useRef<AccountToSwitchTo | null>(null)
  const fillAccount = useEffectEvent(fill.account)
  const fillLogin = useEffectEvent(fill.login)

  useEffect(() => {
    if (!isClientMode) return
    let isCurrent = true
    sentHere.current ??= takePendingAccountReauth()
    const account = sentHere.current
    if (account) fillAccount(account)
    void Promise.all([canPersistPassword(), loadRememberedCredentials()]).then(([canPersist, login]) => {
      if (!isCurrent) return
      setCanKeep(canPersist)
      if (!canPersist) {
        setRemember(false)
        return
      }
      if (!login || (account && !holdsPasswordOf(login, account))) {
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
  const keep = async (login: { serverUrl: string; username: string; password: string }) => {
    const canPersist = canKeep || (await canPersistPassword())
    const saved = await saveRememberedCredentials({ remember: canPersist && isRemembered, autoLogin: false, ...login })
    if (!saved.ok) console.warn('[LoginPage] save remembered credentials failed:', saved.error)
  }

  return { canKeep, isRemembered, setRemember, keep }
}
