import { type SubmitEvent, useId, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { Workspace } from '@/api/routes/accounts'
import { useInlineTexts } from '@/i18n/inlineTexts'
import { toast } from '@/shell/feedback'
import { useSending } from '@/shell/feedback/useSending'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { ErrorLine, TextField } from '@/ui/Field'
import { WorkspaceIconField } from './WorkspaceIconField'
import { DEFAULT_WORKSPACE_ICON } from './workspaceChange'

const texts = {
  title: ['创建团队空间', 'Create team workspace'],
  name: ['名称', 'Name'],
  nameExample: ['例如：研发团队', 'e.g. Product team'],
  description: ['描述（可选）', 'Description (optional)'],
  descriptionExample: ['简短说明', 'Short description'],
  cancel: ['取消', 'Cancel'],
  create: ['创建', 'Create'],
  creating: ['创建中...', 'Creating...'],
  created: ['团队空间创建成功', 'Team workspace created'],
  failed: ['创建失败', 'Create failed'],
} as const

interface CreateWorkspaceDialogProps {
  onClose(): void
  onCreated(workspace: Workspace): void
}

export function CreateWorkspaceDialog({ onClose, onCreated }: CreateWorkspaceDialogProps) {
  const { t } = useTranslation()
  const { text } = useInlineTexts(texts)
  const formId = useId()
  const firstField = useRef<HTMLInputElement>(null)
  const [form, setForm] = useState({ name: '', description: '', icon: DEFAULT_WORKSPACE_ICON })
  const { busy, error, send } = useSending(text('failed'))

  const create = (event: SubmitEvent) => {
    event.preventDefault()
    if (busy || !form.name.trim()) return
    void send(async () => {
      const workspace = await api.createWorkspace({ ...form, name: form.name.trim() })
      toast.success(text('created'))
      onCreated(workspace)
    })
  }

  return (
    <Dialog
      open
      size="sm"
      initialFocus={firstField}
      onOpenChange={(open) => !open && onClose()}
      title={text('title')}
      footer={
        <>
          <Button variant="ghost" disabled={busy} onClick={onClose}>
            {text('cancel')}
          </Button>
          <Button type="submit" form={formId} busy={busy} disabled={!form.name.trim()}>
            {text(busy ? 'creating' : 'create')}
          </Button>
        </>
      }
    >
      <form id={formId} onSubmit={create} className="flex flex-col gap-3">
        <WorkspaceIconField
          icon={form.icon}
          label={t('workspaceManagement.fieldIcon')}
          disabled={busy}
          onChange={(icon) => setForm({ ...form, icon })}
        />
        <TextField
          label={text('name')}
          required
          placeholder={text('nameExample')}
          value={form.name}
          ref={firstField}
          maxLength={100}
          onChange={(name) => setForm({ ...form, name })}
        />
        <TextField
          label={text('description')}
          placeholder={text('descriptionExample')}
          value={form.description}
          maxLength={1000}
          onChange={(description) => setForm({ ...form, description })}
        />
        <ErrorLine text={error} />
      </form>
    </Dialog>
  )
}
