/*
 * Shows a shared note and supplies the guest's name when a comment or an edit asks for it.
 * Requests come from the note view or through the prompt registered with the API, and are answered
 * by the stored name or by a dialog. The open request is kept twice: the ref lets further callers
 * join it immediately, and the state renders the dialog. Each request ends in close, which settles
 * its promise.
 */
import { type SubmitEvent, useCallback, useEffect, useId, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { GUEST_NAME_MAX_LENGTH, getStoredGuestName, provideGuestNamePrompt, storeGuestName } from '@/api/guestName'
import { Dialog } from '@/ui/Dialog'
import { DialogActions } from '@/ui/DialogActions'
import { ErrorLine } from '@/ui/Field'
import { Input } from '@/ui/Input'
import { SharedNoteView } from './SharedNoteView'
import type { AskForName } from './useGuestEditing'
import './texts'

/** The page behind a share link. */
export function SharedNoteRoute({ shareToken }: { shareToken: string }) {
  // Another token remounts everything, so no state of one shared note carries over to the next,
  // and an open request is answered with null.
  return <GuestNamePrompt key={shareToken} shareToken={shareToken} />
}

/**
 * One open question to the guest. The resolve function settles the answer promise, with null if
 * the guest gives no name.
 */
interface NameRequest {
  purpose: Parameters<AskForName>[0]
  initialName: string
  answer: Promise<string | null>
  resolve(name: string | null): void
}

/** The shared note, with the dialog for the guest's name that comments and edits need. */
export function GuestNamePrompt({ shareToken }: { shareToken: string }) {
  const [request, setRequest] = useState<NameRequest | null>(null)
  const openRequest = useRef<NameRequest | null>(null)

  const askForName: AskForName = useCallback((purpose, initialName) => {
    const storedName = getStoredGuestName()
    // Passing an initial name, even an empty one, opens the dialog despite a stored name; this is
    // how a name can be changed.
    if (storedName && initialName === undefined) return Promise.resolve(storedName)
    // While the dialog is open, a second caller shares its answer, and the purpose and initial
    // name it passed are not used.
    if (openRequest.current) return openRequest.current.answer
    // The promise runs its callback synchronously, so the placeholder is replaced before the
    // request is stored.
    let resolve: NameRequest['resolve'] = () => {}
    const answer = new Promise<string | null>((settle) => {
      resolve = settle
    })
    openRequest.current = { purpose, initialName: initialName ?? '', answer, resolve }
    setRequest(openRequest.current)
    return answer
  }, [])

  // Null settles the request but leaves a stored name as it is. Without an open request, nothing
  // is left to settle.
  const close = useCallback((name: string | null) => {
    if (name) storeGuestName(name)
    openRequest.current?.resolve(name)
    openRequest.current = null
    setRequest(null)
  }, [])

  useEffect(() => {
    const unregister = provideGuestNamePrompt(() => askForName('comment'))
    return () => {
      unregister()
      // Whoever still waits for a name gets null on unmount instead of a promise that never
      // settles.
      close(null)
    }
  }, [askForName, close])
  return (
    <>
      <SharedNoteView shareToken={shareToken} askName={askForName} />
      {request && <NameDialog {...request} onClose={close} />}
    </>
  )
}

/**
 * The purpose selects the texts by their key prefix, so a new purpose needs its own set of title,
 * text, confirm, example and note.
 */
function NameDialog({ purpose, initialName, onClose }: NameRequest & { onClose(name: string | null): void }) {
  const { t } = useTranslation()
  const [value, setValue] = useState(initialName)
  const [error, setError] = useState('')
  const field = useRef<HTMLInputElement>(null)
  const formId = useId()
  const confirm = (event: SubmitEvent) => {
    event.preventDefault()
    // Blanks around the name do not count: a name of three spaces is reported as missing.
    const name = value.trim()
    if (!name) setError(t('guestNamePrompt.missing'))
    else if (name.length > GUEST_NAME_MAX_LENGTH) setError(t('guestNamePrompt.tooLong'))
    else onClose(name)
  }
  return (
    <Dialog
      open
      size="sm"
      title={t(`guestNamePrompt.${purpose}Title`)}
      description={t(`guestNamePrompt.${purpose}Text`)}
      initialFocus={field}
      onOpenChange={() => onClose(null)}
      footer={
        <DialogActions onCancel={() => onClose(null)} type="submit" form={formId} disabled={!value.trim()}>
          {t(`guestNamePrompt.${purpose}Confirm`)}
        </DialogActions>
      }
    >
      <form id={formId} onSubmit={confirm} className="flex flex-col gap-2">
        <Input
          ref={field}
          value={value}
          maxLength={GUEST_NAME_MAX_LENGTH}
          autoComplete="nickname"
          aria-label={t(`guestNamePrompt.${purpose}Title`)}
          placeholder={t(`guestNamePrompt.${purpose}Example`)}
          onChange={(event) => {
            setValue(event.target.value)
            setError('')
          }}
        />
        <ErrorLine text={error} />
        <p className="text-quaternary text-sm">{t(`guestNamePrompt.${purpose}Note`)}</p>
      </form>
    </Dialog>
  )
}
