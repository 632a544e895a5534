import type { WorkspaceRole } from '@/api/routes/accounts'
import { useInlineTexts } from '@/i18n/inlineTexts'
import { Badge, type BadgeProps } from '@/ui/Badge'
import { WORKSPACE_ROLE_LABELS } from './texts'

const tones: Record<WorkspaceRole, BadgeProps['tone']> = {
  owner: 'warning',
  admin: 'danger',
  editor: 'accent',
  commenter: 'success',
  viewer: 'plain',
}

export function RoleBadge({ role }: { role: WorkspaceRole }) {
  const { text } = useInlineTexts(WORKSPACE_ROLE_LABELS)
  return (
    <Badge tone={tones[role]} className="h-5 px-1.5 text-xs">
      {text(role)}
    </Badge>
  )
}
