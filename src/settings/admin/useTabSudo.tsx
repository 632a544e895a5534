/*
 * Obtains a sudo token in exchange for the administrator's password and runs actions with it.
 * withTabSudo first tries the token it has kept; if there is none, or the server rejects it, it
 * shows the dialog by storing a promise's resolver in state and waits. The dialog calls that
 * resolver with a token or with null, after which the action runs or 'cancelled' is returned.
 */
import { type ReactNode, type SubmitEvent, useId, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import { codeOf, messageOf, statusOf } from '@/lib/errors'
import { useSending } from '@/shell/feedback/useSending'
import { Dialog } from '@/ui/Dialog'
import { DialogActions } from '@/ui/DialogActions'
import { ErrorLine, TextField } from '@/ui/Field'
import './texts'

/**
 * A closed prompt resolves with 'cancelled' and doesn't reject, so callers must compare the result
 * before they report success. The action may run twice, first with a kept token and then with a
 * new one.
 */
export type WithTabSudo = <T>(
  action: (sudoToken: string) => Promise<T>,
  /** Asks for the password every time. For actions that can't be undone. */
  options?: { needsNewToken?: boolean },
) => Promise<T | 'cancelled'>

type SudoTexts = Record<'title' | 'description' | 'label' | 'action', string>

/**
 * null means that the prompt was closed without a token.
 */
type ResolveSudoToken = (sudoToken: string | null) => void

/**
 * Runs actions that require the administrator's password. Asks for it once per open tab, and whenever the server does.
 * Render `prompt` after the tab's other dialogs, so that it opens above them.
 */
export function useTabSudo(texts?: SudoTexts): [withTabSudo: WithTabSudo, prompt: ReactNode] {
  // A ref, because a new token needs no render and a withTabSudo from an earlier render must still
  // find it. It is gone once the component unmounts.
  const storedToken = useRef<string>(null)
  // The resolver of the waiting promise. The dialog is shown exactly while this is set.
  const [resolveToken, setResolveToken] = useState<ResolveSudoToken | null>(null)

  const withTabSudo: WithTabSudo = async (action, { needsNewToken = false } = {}) => {
    if (storedToken.current && !needsNewToken) {
      try {
        return await action(storedToken.current)
      } catch (error) {
        const code = codeOf(error)
        // Only these two codes lead to the prompt. Other errors concern the action itself and go
        // to the caller, with the token kept.
        if (code !== 'SUDO_INVALID' && code !== 'SUDO_REQUIRED') throw error
        storedToken.current = null
      }
    }
    // The resolver is wrapped in a function because React treats a function passed to a setter as
    // an updater: it would call `resolve` at once and store its result.
    const token = await new Promise<string | null>((resolve) => setResolveToken(() => resolve))
    setResolveToken(null)
    if (!token) return 'cancelled'
    // Also replaces the kept token after needsNewToken, so later actions use the newest one.
    storedToken.current = token
    // Not tried again: if this run fails, even with a sudo code, the error reaches the caller.
    return action(token)
  }

  return [withTabSudo, resolveToken && <SudoPasswordDialog texts={texts} onResolve={resolveToken} />]
}

function SudoPasswordDialog({ texts, onResolve }: { texts: SudoTexts | undefined; onResolve: ResolveSudoToken }) {
  const { t } = useTranslation()
  const formId = useId()
  const firstField = useRef<HTMLInputElement>(null)
  const [password, setPassword] = useState('')
  const { isBusy, error, setError, send } = useSending('')

  const submit = (event: SubmitEvent) => {
    event.preventDefault()
    if (!password || isBusy) return
    void send(async () => {
      try {
        // Resolving is enough to close the dialog, since withTabSudo then clears the resolver.
        onResolve((await api.requestSudoToken(password)).sudoToken)
      } catch (error) {
        // HTTP 429 means too many requests. It gets its own text, as the password may well have
        // been right.
        const isRateLimited = statusOf(error) === 429
        throw new Error(
          isRateLimited ? t('userManagement.sudoRateLimited') : messageOf(error, t('userManagement.sudoWrongPassword')),
        )
      }
    })
  }
  return (
    <Dialog
      open
      initialFocus={firstField}
      onOpenChange={() => onResolve(null)}
      dismissible={!isBusy}
      size="sm"
      title={texts?.title ?? t('userManagement.sudoTitle')}
      description={texts?.description ?? t('userManagement.sudoDesc')}
      footer={
        <DialogActions onCancel={() => onResolve(null)} type="submit" form={formId} busy={isBusy} disabled={!password}>
          {texts?.action ?? t('common.confirm')}
        </DialogActions>
      }
    >
      <form id={formId} onSubmit={submit} className="flex flex-col gap-3">
        <TextField
          ref={firstField}
          label={texts?.label ?? t('userManagement.sudoPasswordLabel')}
          type="password"
          autoComplete="current-password"
          required
          value={password}
          onChange={(value) => {
            setPassword(value)
            // An error about the previous password shouldn't stand beside a new entry.
            setError('')
          }}
        />
        <ErrorLine text={error} />
      </form>
    </Dialog>
  )
}
