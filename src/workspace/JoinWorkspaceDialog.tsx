import { type SubmitEvent, useId, useRef, useState } from 'react'
import { api } from '@/api'
import { useInlineTexts } from '@/i18n/inlineTexts'
import { toast } from '@/shell/feedback'
import { useSending } from '@/shell/feedback/useSending'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { ErrorLine, TextField } from '@/ui/Field'

const texts = {
  title: ['使用邀请码加入团队空间', 'Join a team workspace'],
  code: ['邀请码', 'Invite code'],
  hint: ['向团队空间管理员索要邀请码', 'Ask an administrator of the workspace for the code.'],
  cancel: ['取消', 'Cancel'],
  join: ['加入', 'Join'],
  joining: ['加入中...', 'Joining...'],
  missing: ['请输入邀请码', 'Please enter the invite code'],
  already: ['您已是该团队空间成员', 'You already belong to this workspace'],
  joined: ['已加入团队空间：', 'You joined: '],
  failed: ['加入失败', 'Could not join'],
} as const

interface JoinWorkspaceDialogProps {
  onClose(): void
  onJoined(workspaceId: string): void
}

export function JoinWorkspaceDialog({ onClose, onJoined }: JoinWorkspaceDialogProps) {
  const { text } = useInlineTexts(texts)
  const formId = useId()
  const field = useRef<HTMLInputElement>(null)
  const [code, setCode] = useState('')
  const { busy, error, setError, send } = useSending(text('failed'))

  const join = (event: SubmitEvent) => {
    event.preventDefault()
    if (busy) return
    if (!code.trim()) return setError(text('missing'))
    void send(async () => {
      const { alreadyMember, workspaceId, workspace } = await api.joinWorkspace(code.trim())
      if (alreadyMember) toast.info(text('already'))
      else toast.success(text('joined') + (workspace?.name ?? ''))
      onJoined(workspace?.id ?? workspaceId)
    })
  }

  return (
    <Dialog
      open
      size="sm"
      initialFocus={field}
      onOpenChange={(open) => !open && onClose()}
      title={text('title')}
      footer={
        <>
          <Button variant="ghost" disabled={busy} onClick={onClose}>
            {text('cancel')}
          </Button>
          <Button type="submit" form={formId} busy={busy}>
            {text(busy ? 'joining' : 'join')}
          </Button>
        </>
      }
    >
      <form id={formId} onSubmit={join} className="flex flex-col gap-2">
        <TextField
          label={text('code')}
          placeholder="ABCDEF1234"
          className="font-mono uppercase placeholder:normal-case"
          autoComplete="off"
          value={code}
          ref={field}
          onChange={(typed) => setCode(typed.toUpperCase())}
        />
        <p className="text-sm text-tertiary">{text('hint')}</p>
        <ErrorLine text={error} />
      </form>
    </Dialog>
  )
}
