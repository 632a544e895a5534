/*
 * Lists all workspaces for administrators, with a search field, a refresh button and dialogs for
 * editing and deleting. useAllWorkspaces fetches the whole list and fetches it again on realtime
 * events; the search then narrows it in memory, without further requests. Dialogs report back
 * through closeAndReload, so a saved change is fetched from the server and not patched into the
 * list.
 */
import { Building2, Pencil, RefreshCw, Trash2 } from 'lucide-react'
import { useCallback, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import { realtimeClient } from '@/api/realtime'
import type { Workspace } from '@/api/routes/accounts'
import { messageOf } from '@/lib/errors'
import { formatDayAndTime } from '@/lib/formatDate'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
import { toast } from '@/shell/feedback'
import { Button } from '@/ui/Button'
import { IconButton } from '@/ui/IconButton'
import { SearchField } from '@/ui/SearchField'
import { DeleteWorkspaceDialog } from '@/workspace/DeleteWorkspaceDialog'
import { EditWorkspaceDialog } from '@/workspace/EditWorkspaceDialog'
import { DEFAULT_WORKSPACE_ICON, ownerOf } from '@/workspace/workspaceLabels'
import { AdminHeader, AdminList } from './AdminList'
import { filterWorkspaces } from './filterWorkspaces'
import '@/workspace/texts'

/**
 * Both kinds need a workspace, so one shape is enough. It is the workspace as listed at the click
 * and isn't replaced by later reloads.
 */
interface OpenDialog {
  kind: 'edit' | 'delete'
  workspace: Workspace
}

export function WorkspaceManagementTab() {
  const { t } = useTranslation()
  const { workspaces, isLoading, load } = useAllWorkspaces()
  const [search, setSearch] = useState('')
  const [dialog, setDialog] = useState<OpenDialog | null>(null)
  // Stays undefined until a list has arrived, which also hides the total. An empty array is
  // different: the list is there, but nothing matches, and the total is 0.
  const filteredWorkspaces = workspaces && filterWorkspaces(workspaces, search)

  const close = () => setDialog(null)
  // Reloads by itself and doesn't rely on a realtime event arriving for the administrator's own
  // change.
  const closeAndReload = () => {
    close()
    void load()
  }
  return (
    <>
      <AdminHeader
        icon={<Building2 />}
        title={t('workspaceManagement.title')}
        description={t('workspaceManagement.description')}
        totalText={filteredWorkspaces && t('workspaceManagement.total', { count: filteredWorkspaces.length })}
      >
        <Button variant="outline" icon={<RefreshCw />} busy={isLoading} onClick={load}>
          {t('workspaceManagement.refresh')}
        </Button>
      </AdminHeader>
      <div className="my-4 flex">
        <SearchField
          value={search}
          onChange={setSearch}
          label={t('workspaceManagement.searchPlaceholder')}
          className="w-full sm:w-auto sm:flex-1"
        />
      </div>
      <AdminList
        items={filteredWorkspaces}
        loading={isLoading}
        onRetry={load}
        errorTitle={t('workspaceManagement.loadFailed')}
        emptyTitle={t('workspaceManagement.noResult')}
      >
        {(workspace) => (
          <WorkspaceEntry
            key={workspace.id}
            workspace={workspace}
            onEdit={() => setDialog({ kind: 'edit', workspace })}
            onDelete={() => setDialog({ kind: 'delete', workspace })}
          />
        )}
      </AdminList>
      {dialog?.kind === 'edit' && (
        <EditWorkspaceDialog workspace={dialog.workspace} onClose={close} onSaved={closeAndReload} />
      )}
      {dialog?.kind === 'delete' && (
        <DeleteWorkspaceDialog workspace={dialog.workspace} onClose={close} onDeleted={closeAndReload} />
      )}
    </>
  )
}

/** Loads again when a workspace changes. Keeps the last list after a failure. */
function useAllWorkspaces() {
  const { t } = useTranslation()
  // Remains undefined if the very first request fails, as only a successful answer sets it.
  const [workspaces, setWorkspaces] = useState<readonly Workspace[]>()
  const [isLoading, setLoading] = useState(true)
  // Passed without a call, so React runs trackLatestRequest once and keeps the function it
  // returns. All loads of this component thereby share one tracker, and `load` isn't recreated on
  // each render.
  const [startRequest] = useState(trackLatestRequest)
  // Depends on `t`, so a change of language creates a new `load`; the effect below then subscribes
  // again and fetches the list once more.
  const load = useCallback(async () => {
    // Refresh clicks, dialogs and events can start overlapping requests. If request A is followed
    // by B and A answers last, A's isLatest() gives false and its older list is dropped.
    const isLatest = startRequest()
    setLoading(true)
    try {
      const answer = await api.listAllWorkspaces()
      if (isLatest()) setWorkspaces(answer)
    } catch (error) {
      // A failure of an outdated request is kept quiet, since a newer one will bring its own
      // result.
      if (isLatest()) toast.error(messageOf(error, t('workspaceManagement.loadFailed')))
    }
    // Without the check, an outdated request would end the loading state while the newer one is
    // still running.
    if (isLatest()) setLoading(false)
  }, [startRequest, t])

  useEffect(() => {
    void load()
    // The event's content isn't used: each event fetches the full list again.
    const stop = realtimeClient.on('workspace:updated', load)
    return () => {
      // Starts a request that is never sent, just to make the pending ones outdated. Their answers
      // then set no state and show no toast after the tab has closed.
      startRequest()
      stop()
    }
  }, [startRequest, load])

  return { workspaces, isLoading, load }
}

/**
 * Shows one workspace with its facts and hands both actions to the parent. Missing counts are
 * shown as 0, a missing creation time as a dash, and a missing icon is replaced by the default
 * one.
 */
function WorkspaceEntry({ workspace, onEdit, onDelete }: { workspace: Workspace; onEdit(): void; onDelete(): void }) {
  const { t } = useTranslation()
  const { name, description, icon, ownerName, ownerUsername, memberCount, notebookCount, createdAt } = workspace
  const hasBothNames = ownerName && ownerUsername && ownerName !== ownerUsername
  // Pairs of label and value. The label is also the React key below, so the four labels must
  // differ in every language.
  const facts = [
    [
      t('workspaceManagement.colOwner'),
      (ownerOf(workspace) || t('workspaceManagement.ownerUnknown')) + (hasBothNames ? ` (@${ownerUsername})` : ''),
    ],
    [t('workspaceManagement.colMembers'), t('workspaceManagement.members', { count: memberCount ?? 0 })],
    [t('workspaceManagement.colNotebooks'), t('workspaceManagement.notebooks', { count: notebookCount ?? 0 })],
    [t('workspaceManagement.colCreatedAt'), createdAt ? formatDayAndTime(createdAt) : '—'],
  ]
  return (
    <li className="flex items-center gap-3 py-2.5">
      <span aria-hidden className="grid size-9 shrink-0 place-items-center rounded-card bg-surface text-lg">
        {icon || DEFAULT_WORKSPACE_ICON}
      </span>
      <div className="min-w-0 flex-1">
        <p className="truncate font-medium">{name}</p>
        {description && <p className="truncate text-secondary text-sm">{description}</p>}
        <p className="flex flex-wrap gap-x-4 text-sm text-tertiary tabular-nums">
          {facts.map(([label, value]) => (
            <span key={label}>
              {label}: {value}
            </span>
          ))}
        </p>
      </div>
      <div className="flex shrink-0 gap-0.5 [&_svg]:size-4">
        <IconButton size="md" label={t('workspaceManagement.edit')} onClick={onEdit}>
          <Pencil />
        </IconButton>
        <IconButton size="md" danger label={t('workspaceManagement.delete')} onClick={onDelete}>
          <Trash2 />
        </IconButton>
      </div>
    </li>
  )
}
