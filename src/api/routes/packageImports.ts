import type { OnProgress } from '@/lib/transferProgress'
import { callServer } from '../callServer'
import { folderUnlockHeaders } from '../folderUnlock'
import { apiErrorFrom } from '../request'
import { retryUntilConfirmed } from '../retryUntilConfirmed'
import { directJson, httpFailure, ifDefined, route, withQuery, workspaceQuery } from '../routeHelpers'
import { getBaseUrl } from '../serverAddress'
import { waitForJob } from '../waitForJob'
import type { WorkspaceRole } from './accounts'

export type PackageImportStrategy = 'copy' | 'merge' | 'sync'
export type PackageImportMode = 'new-root' | 'into-target' | 'merge' | 'sync'

export interface PackageConflictEntry {
  /** 'merge-directory', 'rename-note', 'sync-update-note' … Others: a root folder is renamed. */
  action: string
  originalName?: string
  /** Differs from `originalName` if the import renames it. */
  importedName?: string
  sourceId?: string
}

export interface PackageWarning {
  type?: string
  message?: string
}

export interface PackagePrincipal {
  sourceUserId: string
  username: string
  displayName?: string | null
  email?: string | null
  workspaceRole?: WorkspaceRole | null
  /** `absent`: the user has an account but isn't a member of the workspace. */
  match?: 'email' | 'username' | 'ambiguous' | 'absent' | 'none'
  suggestedTarget?: { id: string; username: string; displayName?: string | null }
  /** Folders that the user couldn't open. */
  closedFolders?: string[]
}

export interface PackagePermissionInspection {
  /** The package contains members and permissions. */
  included: boolean
  /** The permissions can be restored on this server. */
  canApply?: boolean
  reason?: string
  issues?: string[]
  counts?: { principals: number; workspaceMembers: number; notebookMembers: number }
  principals?: PackagePrincipal[]
}

export type PackageCounts = Partial<
  Record<
    | 'notebooks'
    | 'mergedNotebooks'
    | 'renamedNotes'
    | 'notes'
    | 'updatedNotebooks'
    | 'updatedNotes'
    | 'unchangedNotes'
    | 'localConflicts'
    | 'recreatedResources'
    | 'tags'
    | 'attachments',
    number
  >
>

export interface PackageImportPreview {
  success: boolean
  error?: string
  /** Errors prevent the import. */
  errors?: string[]
  warnings?: PackageWarning[]
  /** The first conflicts. `conflictCount` is their total number. */
  conflicts?: PackageConflictEntry[]
  conflictCount?: number
  strategy?: PackageImportStrategy
  counts?: PackageCounts
  package?: {
    packageKind?: string
    formatVersion?: number | string
    schemaVersion?: number | string
    exportedAt?: string
    sourceInstanceId?: string
    counts?: Partial<Record<'notebooks' | 'notes' | 'tags' | 'attachments', number>>
    formatStats?: Partial<Record<'markdown' | 'richText' | 'html', number>>
    sync?: { available: boolean; reason?: string; linkedResources?: number }
    permissions?: PackagePermissionInspection
  }
  /** Only after an import, not for a plan. */
  importBatch?: { id: string | number }
}

interface PackageImportOptions {
  dryRun: boolean
  strategy: PackageImportStrategy
  /** Absent or "personal": the user's own space. */
  workspaceId?: string
  targetNotebookId?: string
  applyPermissions?: boolean
  /** Account ids of this server by source user id. */
  permissionMappings?: Record<string, string>
  onProgress?: OnProgress
}

export interface ImportBatch {
  id: string
  status: 'running' | 'completed' | 'failed' | 'undone'
  importMode: PackageImportMode
  packageKind: string
  sourceInstanceId?: string | null
  sourceExportBatchId?: string | null
  workspaceId?: string | null
  createdAt: string
  completedAt?: string | null
  undoneAt?: string | null
  counts: PackageCounts
  /** Only in the details of a batch. */
  undo?: { available: boolean; expiresAt?: string; reason?: string; error?: string }
  result?: PackageReport
  preview?: PackageReport
}

export interface PackageReport {
  errors?: (string | PackageWarning)[]
  warnings?: (string | PackageWarning)[]
  conflicts?: PackageConflictEntry[]
  conflictCount?: number
}

export const packageImportRoutes = {
  packageImports: {
    /** Uploads a package, to get the plan (`dryRun`) or to import it. No time limit. */
    send: async (file: File, options: PackageImportOptions): Promise<PackageImportPreview> => {
      const { dryRun, workspaceId, targetNotebookId, applyPermissions, permissionMappings, onProgress } = options
      const path = withQuery('/settings/import-batches/package', {
        ...workspaceQuery(workspaceId ?? null),
        targetNotebookId,
        importMode: importModeFor(options),
        dryRun: dryRun ? '1' : undefined,
      })
      const body = new FormData()
      // The server reads the form as a stream, so fields come before the file.
      if (!dryRun && applyPermissions) {
        body.append('applyPermissions', 'true')
        body.append('permissionMappings', JSON.stringify(permissionMappings ?? {}))
      }
      body.append('file', file)
      const call = { method: 'POST', body, headers: folderUnlockHeaders(), credentials: 'include' as const }
      const sendRequest = () =>
        callServer(getBaseUrl() + path, call, async (response) => {
          const json = (await response.json().catch(() => ({}))) as PackageImportPreview
          if (!response.ok) {
            throw apiErrorFrom(response.status, { ...json, error: messageOfImport(json) }, httpFailure(response.status))
          }
          return json
        })
      const answer = await (dryRun ? sendRequest() : retryUntilConfirmed(sendRequest))
      const result = await waitForJob<PackageImportPreview>(answer, { onProgress })
      if (result.success === false) throw new Error(messageOfImport(result) ?? httpFailure(200))
      return result
    },
    list: async (limit: number): Promise<ImportBatch[]> => {
      const answer = await directJson<{ items?: ImportBatch[] }>(
        withQuery('/settings/import-batches', { limit: ifDefined(limit) }),
        { credentials: 'include', failure: httpFailure },
      )
      return Array.isArray(answer.items) ? answer.items : []
    },
    get: (id: string) =>
      directJson<ImportBatch>(route`/settings/import-batches/${id}`, { credentials: 'include', failure: httpFailure }),
    /** The error's `conflicts` lists what has changed since the import. */
    undo: (id: string) =>
      callServer(getBaseUrl() + route`/settings/import-batches/${id}/undo`, { method: 'POST' }, async (response) => {
        const json = (await response.json().catch(() => ({}))) as ImportBatch & { conflicts?: string[] }
        if (response.ok) return json as ImportBatch
        throw Object.assign(apiErrorFrom(response.status, json, httpFailure(response.status)), {
          conflicts: json.conflicts,
        })
      }),
  },
}

function importModeFor({
  strategy,
  targetNotebookId,
}: Pick<PackageImportOptions, 'strategy' | 'targetNotebookId'>): PackageImportMode {
  if (strategy === 'sync' || strategy === 'merge') return strategy
  return targetNotebookId ? 'into-target' : 'new-root'
}

const messageOfImport = ({ error, errors }: PackageImportPreview) => (errors?.length ? errors.join('；') : error)
