/*
 * Lets the user pick a scope (personal, workspace or system) and shows the data tools for it in
 * tabs. The user's role and the current workspace decide which scopes exist. The scope, the chosen
 * workspace and the restrictions are joined into one target, which the export and import tabs
 * receive. Scope, workspace and tab are stored as the user's wishes and checked against the
 * present rights on each render, so a lost right takes effect without resetting any state.
 */
import clsx from 'clsx'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { User } from '@/api/records'
import { personalWorkspace } from '@/api/session'
import { RemoteImageLocalizationCard } from '@/import/remoteImages/RemoteImageLocalizationCard'
import { TaskDataCard } from '@/tasks/transfer/TaskDataCard'
import { SegmentedChoice } from '@/ui/SegmentedChoice'
import { Select } from '@/ui/Select'
import { Spinner } from '@/ui/Spinner'
import { TabPanel, Tabs } from '@/ui/Tabs'
import { managesWorkspace } from '@/workspace/roles'
import { mayWriteIn, reloadWorkspaces, useCurrentWorkspace, useWorkspaces } from '@/workspace/workspaces'
import { BackupTab } from './backup/BackupTab'
import { DesktopDataDirCard } from './DesktopDataDirCard'
import { DatabaseTab } from './database/DatabaseTab'
import {
  DATA_MANAGER_SCOPE_TABS,
  type DataManagerTab,
  type DataScope,
  getImportExportRestrictions,
  getTabs,
  pickTab,
  type ScopeTarget,
} from './dataScope'
import { FactoryReset } from './FactoryReset'
import { ImportHub } from './importHub/ImportHub'
import { LocalFirstSyncCard } from './LocalFirstSyncCard'
import { ScopeExport } from './ScopeExport'
import './texts'

export function DataManagerPanel() {
  const { t } = useTranslation()
  /** undefined: loading. null: failed; the user is then treated as one without special permissions. */
  const [user, setUser] = useState<Partial<User> | null>()
  /** The panel starts with the current workspace, so that imports go where the user expects them. */
  const currentWorkspaceId = useCurrentWorkspace()
  // Besides the starting scope, this decides whether users who aren't admins are offered the
  // workspace scope at all.
  const isInWorkspace = currentWorkspaceId !== personalWorkspace
  // Only the first render reads this starting value. If the current workspace changes later, the
  // chosen scope stays.
  const [chosenScope, setScope] = useState<DataScope>(isInWorkspace ? 'workspace' : 'personal')
  const [tab, setTab] = useState<DataManagerTab>('export')
  /** With the user's role in each, which may change. */
  const workspaces = useWorkspaces()
  // An empty id matches no workspace, so the first one in the list is used until the user picks
  // one.
  const [workspaceId, setWorkspaceId] = useState(isInWorkspace ? currentWorkspaceId : '')

  useEffect(() => {
    // Keeps an answer that arrives after unmounting from setting state.
    let isCurrent = true
    api.getMe().then(
      (me) => isCurrent && setUser(me),
      () => isCurrent && setUser(null),
    )
    return () => {
      isCurrent = false
    }
  }, [])

  const isAdmin = user?.role === 'admin'
  // Admins get all three scopes wherever they are. Others get the workspace scope only while a
  // workspace is current: in their personal space, the list is just 'personal', even if they
  // belong to workspaces.
  const scopes: readonly DataScope[] = isAdmin
    ? ['personal', 'workspace', 'system']
    : isInWorkspace
      ? ['personal', 'workspace']
      : ['personal']
  // Falls back to the personal space if the user was removed from the workspace.
  const scope = scopes.includes(chosenScope) ? chosenScope : 'personal'
  // Asks for the list again whenever the workspace scope becomes active, because the role in it
  // decides about managing and writing below. It uses the checked scope, not the chosen one, so no
  // request is made for a scope the user can't have.
  useEffect(() => {
    if (scope === 'workspace') void reloadWorkspaces()
  }, [scope])

  // This return must stay below the hooks, as React needs the same hooks in each render. Waiting
  // here also keeps an admin from first seeing the shorter list of scopes.
  if (user === undefined) {
    return (
      <div className="grid h-40 place-items-center">
        <Spinner className="size-5 text-tertiary" />
      </div>
    )
  }

  // Falls back to the first workspace if the chosen one has left the list. It is undefined while
  // the list is empty, which the code below has to allow for.
  const selected = workspaces.find(({ id }) => id === workspaceId) ?? workspaces[0]
  // In the system scope, or without a workspace, workspaceId is '', and ScopeExport turns its
  // buttons off for that value. The id is also the key of the export and import tabs, so another
  // space mounts them anew and their progress and messages don't carry over.
  const target: ScopeTarget = {
    workspaceId: scope === 'personal' ? personalWorkspace : scope === 'workspace' ? (selected?.id ?? '') : '',
    name: scope === 'personal' ? t('dataManager.scope.personal') : (selected?.name ?? t('dataManager.scope.workspace')),
    mayManage: scope === 'workspace' && selected !== undefined && managesWorkspace(selected.role),
    ...getImportExportRestrictions(scope, user),
  }

  const chooseScope = (next: DataScope) => {
    setScope(next)
    // The wished tab is matched against the tabs of the new scope, since not every scope has the
    // same ones.
    setTab(pickTab(DATA_MANAGER_SCOPE_TABS[next], tab))
  }
  // Only the workspace scope depends on the right to write. The other two pass true.
  const tabs = getTabs(scope, scope !== 'workspace' || mayWriteIn(selected))
  // Picked again at each render, because the tabs for this user can be fewer than those of the
  // scope, for example after the role in the workspace has changed.
  const visibleTab = pickTab(tabs, tab)
  return (
    <div>
      <h3 className="font-semibold text-md">{t('dataManager.title')}</h3>
      <p className="mt-0.5 mb-3 text-sm text-tertiary">{t('dataManager.description')}</p>
      <div className="border-line border-t">
        <TaskDataCard />
        <LocalFirstSyncCard />
        <RemoteImageLocalizationCard />
        <DesktopDataDirCard />
      </div>

      <div className="mt-6 flex flex-wrap items-center gap-x-4 gap-y-2">
        <SegmentedChoice
          label={t('dataManager.scope.label')}
          value={scope}
          options={scopes.map((value) => ({ value, label: t(`dataManager.scope.${value}`) }))}
          onChange={chooseScope}
        />
        {scope === 'workspace' && workspaces.length > 0 && (
          <Select
            aria-label={t('dataManager.scope.currentWorkspaceLabel')}
            value={selected?.id ?? ''}
            options={workspaces.map(({ id, name }) => ({ value: id, label: name }))}
            onValueChange={setWorkspaceId}
            className="max-w-56"
          />
        )}
        <p className="min-w-0 flex-1 basis-64 text-sm text-tertiary">
          {scope === 'personal' && t('dataManager.scope.personalHint')}
          {scope === 'system' && t('dataManager.scope.systemHint')}
          {scope === 'workspace' &&
            (selected
              ? t('dataManager.scope.workspaceHint', { name: selected.name })
              : t('dataManager.scope.workspaceNeedSwitch'))}
        </p>
      </div>

      <Tabs<DataManagerTab>
        value={visibleTab}
        onValueChange={setTab}
        label={t('dataManager.title')}
        tabs={tabs.map((value) => ({
          value,
          label: (
            <span className={clsx(value === 'danger' && visibleTab === value && 'text-danger')}>
              {t(`dataManager.tabs.${value}`)}
            </span>
          ),
        }))}
        className="mt-3"
      >
        <TabPanel value={visibleTab} className="pt-4">
          {visibleTab === 'export' && <ScopeExport key={target.workspaceId} target={target} />}
          {visibleTab === 'import' && <ImportHub key={target.workspaceId} target={target} />}
          {visibleTab === 'database' && <DatabaseTab />}
          {visibleTab === 'backup' && <BackupTab isAdmin={isAdmin} userEmail={user?.email ?? ''} />}
          {visibleTab === 'danger' && <FactoryReset />}
        </TabPanel>
      </Tabs>
    </div>
  )
}
