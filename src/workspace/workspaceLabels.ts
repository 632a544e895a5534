import type { Workspace } from '@/api/routes/accounts'

/** For workspaces without an icon. The personal space always has a house. */
export const DEFAULT_WORKSPACE_ICON = '🏢'

export const ownerOf = ({ ownerName, ownerUsername }: Workspace) => ownerName || ownerUsername || ''
