/** Whose data the panel is about, and what can be done there. */
export type DataScope = 'personal' | 'workspace' | 'system'
export type DataManagerTab = 'export' | 'import' | 'database' | 'backup' | 'danger'

/** What the tabs of a scope work on. */
export interface ScopeTarget {
  /** "personal", or a workspace's id; empty: none is chosen. */
  workspaceId: string
  /** How the user calls it. */
  name: string
  /** An administrator has taken the way out, or in. */
  isExportOff: boolean
  isImportOff: boolean
}

export const DATA_MANAGER_SCOPE_TABS: Record<DataScope, readonly DataManagerTab[]> = {
  personal: ['export', 'import'],
  workspace: ['export', 'import'],
  system: ['database', 'backup', 'danger'],
}

/** A tab stays as long as the scope has it. */
export function tabIn(scope: DataScope, tab: DataManagerTab): DataManagerTab {
  const tabs = DATA_MANAGER_SCOPE_TABS[scope]
  return tabs.includes(tab) ? tab : (tabs[0] as DataManagerTab)
}
