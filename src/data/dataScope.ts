import type { User } from '@/api/records'

/** Whose data the panel is about, and what can be done there. */
export type DataScope = 'personal' | 'workspace' | 'system'
export type DataManagerTab = 'export' | 'import' | 'database' | 'backup' | 'danger'

/** What the tabs of a scope work on. */
export interface ScopeTarget {
  /** "personal", or a workspace's id; empty: none is chosen. */
  workspaceId: string
  /** How the user calls it. */
  name: string
  /** Its members and what they may do there are the user's matter. */
  mayManage: boolean
  /** An administrator has taken the way out, or in. */
  isExportOff: boolean
  isImportOff: boolean
}

export const DATA_MANAGER_SCOPE_TABS: Record<DataScope, readonly DataManagerTab[]> = {
  personal: ['export', 'import'],
  workspace: ['export', 'import'],
  system: ['database', 'backup', 'danger'],
}

/** Readers bring nothing into a workspace. */
export function tabsOf(scope: DataScope, mayWrite: boolean): readonly DataManagerTab[] {
  return DATA_MANAGER_SCOPE_TABS[scope].filter((tab) => tab !== 'import' || mayWrite)
}

/** A tab stays as long as the scope has it. */
export function tabIn(tabs: readonly DataManagerTab[], tab: DataManagerTab): DataManagerTab {
  return tabs.includes(tab) ? tab : (tabs[0] as DataManagerTab)
}

/** The switches of an account close its personal space only, and never an administrator's. */
export function importExportRestrictions(
  scope: DataScope,
  user: Partial<User> | null | undefined,
): Pick<ScopeTarget, 'isExportOff' | 'isImportOff'> {
  const mayBeClosed = scope === 'personal' && user?.role !== 'admin'
  return {
    isExportOff: mayBeClosed && user?.personalExportEnabled === false,
    isImportOff: mayBeClosed && user?.personalImportEnabled === false,
  }
}
