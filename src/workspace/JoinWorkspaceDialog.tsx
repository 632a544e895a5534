/*
 * Lets the user enter a code to join a workspace. The typed code is checked for being blank, sent,
 * and answered with a toast that tells a new membership from an existing one. In both cases
 * onJoined gets the id, and the parent closes the dialog and moves on from there.
 */
import { type SubmitEvent, useId, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import { toast } from '@/shell/feedback'
import { useSending } from '@/shell/feedback/useSending'
import { Dialog } from '@/ui/Dialog'
import { DialogActions } from '@/ui/DialogActions'
import { ErrorLine, TextField } from '@/ui/Field'
import './texts'

export function JoinWorkspaceDialog({ onClose, onJoined }: { onClose(): void; onJoined(workspaceId: string): void }) {
  const { t } = useTranslation()
  const formId = useId()
  const field = useRef<HTMLInputElement>(null)
  // Held in upper case but untrimmed: typing " abc1 " stores " ABC1 " and sends "ABC1".
  const [code, setCode] = useState('')
  const { isBusy, error, setError, send } = useSending(t('joinWorkspace.failed'))

  const join = (event: SubmitEvent) => {
    event.preventDefault()
    if (isBusy) return
    if (!code.trim()) {
      // The button stays enabled for an empty code, so the reason appears in the same error line
      // as a failed request.
      setError(t('joinWorkspace.missing'))
      return
    }
    void send(async () => {
      const { alreadyMember, workspaceId, workspace } = await api.joinWorkspace(code.trim())
      // Already being a member isn't treated as a failure, so onJoined still runs below.
      if (alreadyMember) toast.info(t('joinWorkspace.already'))
      else toast.success(t('joinWorkspace.joined', { name: workspace?.name ?? '' }))
      // The answer may lack the workspace itself, in which case the separate id is used.
      onJoined(workspace?.id ?? workspaceId)
    })
  }
  return (
    <Dialog
      open
      size="sm"
      initialFocus={field}
      onOpenChange={onClose}
      dismissible={!isBusy}
      title={t('joinWorkspace.title')}
      footer={
        <DialogActions onCancel={onClose} type="submit" form={formId} busy={isBusy}>
          {t(isBusy ? 'joinWorkspace.joining' : 'joinWorkspace.join')}
        </DialogActions>
      }
    >
      <form id={formId} onSubmit={join} className="flex flex-col gap-2">
        <TextField
          ref={field}
          label={t('joinWorkspace.code')}
          placeholder="ABCDEF1234"
          autoComplete="off"
          value={code}
          onChange={(typed) => setCode(typed.toUpperCase())}
          className="font-mono uppercase placeholder:normal-case"
        />
        <p className="text-sm text-tertiary">{t('joinWorkspace.hint')}</p>
        <ErrorLine text={error} />
      </form>
    </Dialog>
  )
}
