import type { User } from '@/api/records'

/** Whose data the panel manages. */
export type DataScope = 'personal' | 'workspace' | 'system'
export type DataManagerTab = 'export' | 'import' | 'database' | 'backup' | 'danger'

export interface ScopeTarget {
  /** "personal", or the id of a workspace. '' if none is selected. */
  workspaceId: string
  name: string
  /** The user may manage members and permissions. */
  mayManage: boolean
  /** Switched off by an administrator. */
  isExportOff: boolean
  isImportOff: boolean
}

export const DATA_MANAGER_SCOPE_TABS: Record<DataScope, readonly DataManagerTab[]> = {
  personal: ['export', 'import'],
  workspace: ['export', 'import'],
  system: ['database', 'backup', 'danger'],
}

/** Without `mayWrite`, there is no import tab. */
export function getTabs(scope: DataScope, mayWrite: boolean): readonly DataManagerTab[] {
  return DATA_MANAGER_SCOPE_TABS[scope].filter((tab) => tab !== 'import' || mayWrite)
}

export function pickTab(tabs: readonly DataManagerTab[], tab: DataManagerTab): DataManagerTab {
  return tabs.includes(tab) ? tab : (tabs[0] as DataManagerTab)
}

/** Restrictions of an account only apply to its personal space, and never to administrators. */
export function getImportExportRestrictions(
  scope: DataScope,
  user: Partial<User> | null | undefined,
): Pick<ScopeTarget, 'isExportOff' | 'isImportOff'> {
  const canBeRestricted = scope === 'personal' && user?.role !== 'admin'
  return {
    isExportOff: canBeRestricted && user?.personalExportEnabled === false,
    isImportOff: canBeRestricted && user?.personalImportEnabled === false,
  }
}
