import type { Workspace } from '@/api/routes/accounts'

/** Where a workspace has chosen none. The personal space always shows a house. */
export const DEFAULT_WORKSPACE_ICON = '🏢'

export const ownerOf = ({ ownerName, ownerUsername }: Workspace) => ownerName || ownerUsername || ''
