/*
 * Takes a submission from the form to `onLogin`. `submit` sends the credentials or, once
 * `secondFactor` is set, the code. Credentials can lead to a session, a registration, a request
 * for a second factor or, in the desktop shell, a gateway's own sign-in. Sessions obtained here
 * all pass through `completeSignIn`. After the gateway's sign-in, the form element is submitted
 * again and runs through the same checks as before.
 */
import { type SubmitEvent, useEffect, useRef, useState } from 'react'
import type { User } from '@/api/records'
import { registerAccount } from '@/api/registration'
import { buildServerUrl } from '@/api/serverAddress'
import { storeAuthToken } from '@/api/session'
import { t } from '@/i18n'
import { getDesktopBridge } from '@/platform/desktopBridge'
import {
  type SecondFactorRequest,
  type SignedIn,
  SignInError,
  signInWithPassword,
  validateRegistration,
  verifySecondFactor,
} from './loginFlow'
import { chooseServer } from './serverCheck'
import { hasPendingTwoFactorChallenge } from './twoFactorChallenge'
import { isUgreenAccessUrl } from './ugreenAccess'
import type { LoginForm } from './useLoginForm'
import type { LoginServer } from './useLoginServer'
import { useUgreenSignIn } from './useUgreenSignIn'
import './texts'

interface SignInOptions {
  isClientMode: boolean
  server: LoginServer
  form: LoginForm
  setError(text: string): void
  onLogin(token: string, user: User): void
}

/** Submits the login form. With a second factor, it is submitted again with the code. */
export function useSignIn({ isClientMode, server, form, setError, onLogin }: SignInOptions) {
  const [secondFactor, setSecondFactor] = useState<SecondFactorRequest | null>(null)
  const [code, setCode] = useState('')
  const [isSubmitting, setSubmitting] = useState(false)
  const formElement = useRef<HTMLFormElement>(null)
  // `requestSubmit` raises the form's submit event, which `submit()` on the element would skip.
  const gateway = useGateway({ server, setError, isSubmitting, submitForm: () => formElement.current?.requestSubmit() })
  // Opening the gateway's window ends the submission, but the form must stay blocked until that
  // sign-in has finished.
  const isBusy = isSubmitting || gateway.isWaiting

  const completeSignIn = ({ token, user }: SignedIn) => {
    // Stored first, so the token is already in place when `onLogin` runs.
    storeAuthToken(token)
    onLogin(token, user)
  }

  const submitCredentials = async () => {
    const serverCheck = isClientMode ? await server.check() : { url: '' }
    if ('error' in serverCheck) {
      const url = buildServerUrl(server.parts)
      if (!getDesktopBridge()?.isDesktop || !isUgreenAccessUrl(url)) {
        setError(serverCheck.error)
        return
      }
      // The failed check has set the status to 'fail'. This shows it as pending again until the
      // gateway reports back.
      server.setStatus('checking')
      return gateway.begin(url)
    }
    if (form.isRegistering) return register(serverCheck.url)
    const { password } = form.values
    const username = form.values.username.trim()
    const answer = await signInWithPassword(serverCheck.url, username, password)
    // Reached only if the password was accepted, since a rejected one throws above.
    await form.remembered.saveLogin({ serverUrl: serverCheck.url, username, password })
    if ('signedIn' in answer) return completeSignIn(answer.signedIn)
    // The overlay usually asks for the code. The step below handles responses that it doesn't recognize.
    if (hasPendingTwoFactorChallenge()) return
    setCode('')
    setSecondFactor(answer.secondFactor)
  }

  const register = async (serverUrl: string) => {
    const { username, password, email, displayName } = form.values
    // Gets all form values, including the confirmation, which the request below leaves out.
    const invalidReason = validateRegistration(form.values)
    if (invalidReason) {
      setError(invalidReason)
      return
    }
    // Optional fields that contain only blanks are sent as undefined, not as empty text.
    const request = {
      username: username.trim(),
      password,
      email: email.trim() || undefined,
      displayName: displayName.trim() || undefined,
    }
    completeSignIn(await registerAccount(request, serverUrl || undefined))
  }

  const submitCode = async (request: SecondFactorRequest) => {
    if (!code.trim()) {
      setError(t('auth.twoFactor.codeRequired'))
      return
    }
    try {
      completeSignIn(await verifySecondFactor(request, code))
    } catch (error) {
      const reason = error instanceof SignInError ? error.code : undefined
      // Without the request, the next submission sends the credentials again and can get a new
      // ticket. After an invalid code the request stays, so another code can be tried.
      if (reason === 'TFA_TICKET_EXPIRED') setSecondFactor(null)
      if (reason === 'TFA_TICKET_EXPIRED') setError(t('auth.twoFactor.ticketExpired'))
      else if (reason === 'TFA_INVALID_CODE') setError(t('auth.twoFactor.verifyFailed'))
      else throw error
    }
  }

  const submit = async (event: SubmitEvent) => {
    event.preventDefault()
    // The code step ignores the completeness of the credentials, which were already accepted.
    if (isBusy || (!secondFactor && form.isIncomplete)) return
    setSubmitting(true)
    setError('')
    try {
      await (secondFactor ? submitCode(secondFactor) : submitCredentials())
    } catch (error) {
      setError(signInFailureText(error, isClientMode))
    }
    // Also runs after a failure, since the catch above doesn't rethrow. `useGateway` waits for
    // this before it submits again.
    setSubmitting(false)
  }

  return {
    formElement,
    submit,
    isBusy,
    isWaitingForGateway: gateway.isWaiting,
    secondFactor,
    code,
    setCode,
    // Leaves `code` as it is. `submitCredentials` empties it when it sets the next request.
    leaveSecondFactor: () => {
      setSecondFactor(null)
      setError('')
    },
  }
}

function signInFailureText(error: unknown, isClientMode: boolean): string {
  if (!(error instanceof SignInError)) console.warn('[login] request failed', error)
  // `fetch` rejects with a TypeError when the network fails. Its own message is replaced by a
  // translated one.
  if (error instanceof TypeError) return `${t('auth.networkError')}${isClientMode ? t('login.networkHint') : ''}`
  return error instanceof Error && error.message ? error.message : t('auth.networkError')
}

interface GatewayOptions extends Pick<SignInOptions, 'server' | 'setError'> {
  isSubmitting: boolean
  submitForm(): void
}

/** Handles a NAS gateway that requires its own sign-in. Afterwards, the form is submitted again automatically. */
function useGateway({ server, setError, isSubmitting, submitForm }: GatewayOptions) {
  const [isReady, setReady] = useState(false)
  const { isWaiting, begin } = useUgreenSignIn({
    onReady: (url) => {
      chooseServer(url)
      server.setStatus('ok')
      setError('')
      setReady(true)
    },
    onFailed: (message) => {
      server.setStatus('fail')
      setError(message)
    },
  })
  // The form can only be submitted after the next render.
  // biome-ignore lint/correctness/useExhaustiveDependencies: `submitForm` reads a ref only
  useEffect(() => {
    // The gateway may be ready while the first submission is still running. Submitting then would
    // have no effect, because `submit` returns while busy.
    if (!isReady || isSubmitting || isWaiting) return
    // Reset first, so that one sign-in at the gateway submits the form only once.
    setReady(false)
    submitForm()
  }, [isReady, isSubmitting, isWaiting])

  return { isWaiting, begin }
}
