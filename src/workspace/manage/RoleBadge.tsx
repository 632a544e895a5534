/*
 * Shows a role as a small coloured badge with its translated name.
 */
import { useTranslation } from 'react-i18next'
import type { WorkspaceRole } from '@/api/routes/accounts'
import { Badge, type BadgeProps } from '@/ui/Badge'
import './texts'

/**
 * The Record type demands a tone for each role, so a new role does not compile without one.
 */
const tones: Record<WorkspaceRole, BadgeProps['tone']> = {
  owner: 'warning',
  admin: 'purple',
  editor: 'accent',
  commenter: 'success',
  viewer: 'plain',
}

export function RoleBadge({ role }: { role: WorkspaceRole }) {
  const { t } = useTranslation()
  return (
    <Badge tone={tones[role]} className="h-5 px-1.5 text-xs">
      {t(`workspaceRoles.${role}`)}
    </Badge>
  )
}
