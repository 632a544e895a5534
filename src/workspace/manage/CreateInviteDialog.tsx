import { type SubmitEvent, useId, useState } from 'react'
import { api } from '@/api'
import type { WorkspaceRole } from '@/api/routes/accounts'
import { useInlineTexts } from '@/i18n/inlineTexts'
import { toast } from '@/shell/feedback'
import { useSending } from '@/shell/feedback/useSending'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { ErrorLine, TextField } from '@/ui/Field'
import { givenRoles } from '../roles'
import { texts, WORKSPACE_ROLE_LABELS } from './texts'

interface CreateInviteDialogProps {
  workspaceId: string
  onClose(): void
  onCreated(): void
}

const day = 86_400_000
const wholeNumber = (typed: string) => Number.parseInt(typed, 10) || 0

export function CreateInviteDialog({ workspaceId, onClose, onCreated }: CreateInviteDialogProps) {
  const { text } = useInlineTexts(texts)
  const { text: roleLabel } = useInlineTexts(WORKSPACE_ROLE_LABELS)
  const formId = useId()
  const [role, setRole] = useState<WorkspaceRole>('editor')
  const [maxUses, setMaxUses] = useState('10')
  const [days, setDays] = useState('7')
  const { busy, error, send } = useSending(text('generateFailed'))

  const create = (event: SubmitEvent) => {
    event.preventDefault()
    if (busy) return
    void send(async () => {
      const length = wholeNumber(days)
      await api.createWorkspaceInvite(workspaceId, {
        role,
        maxUses: wholeNumber(maxUses) || 10,
        ...(length > 0 && { expiresAt: new Date(Date.now() + length * day).toISOString() }),
      })
      toast.success(text('generated'))
      onCreated()
    })
  }

  return (
    <Dialog
      open
      size="sm"
      onOpenChange={(open) => !open && onClose()}
      title={text('createInvite')}
      footer={
        <>
          <Button variant="ghost" disabled={busy} onClick={onClose}>
            {text('cancel')}
          </Button>
          <Button type="submit" form={formId} busy={busy}>
            {text(busy ? 'generating' : 'generate')}
          </Button>
        </>
      }
    >
      <form id={formId} onSubmit={create} className="flex flex-col gap-3">
        <fieldset>
          <legend className="mb-1 text-secondary">{text('role')}</legend>
          <div className="grid grid-cols-4 gap-1.5">
            {givenRoles.map((one) => (
              <Button
                key={one}
                variant={one === role ? 'default' : 'outline'}
                aria-pressed={one === role}
                className="px-1"
                onClick={() => setRole(one)}
              >
                {roleLabel(one)}
              </Button>
            ))}
          </div>
        </fieldset>
        <TextField label={text('maxUses')} type="number" min={1} value={maxUses} onChange={setMaxUses} />
        <TextField
          label={text('days')}
          type="number"
          min={0}
          placeholder={text('daysExample')}
          value={days}
          onChange={setDays}
        />
        <p className="-mt-2 text-sm text-tertiary">{text('daysHint')}</p>
        <ErrorLine text={error} />
      </form>
    </Dialog>
  )
}
