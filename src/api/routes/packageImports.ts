import type { OnProgress } from '@/lib/transferProgress'
import { callServer } from '../callServer'
import { folderUnlockHeaders } from '../folderUnlock'
import { apiErrorFrom } from '../request'
import { retryUntilConfirmed } from '../retryUntilConfirmed'
import { directJson, httpFailure, route, whenGiven, withQuery, workspaceQuery } from '../routeHelpers'
import { getBaseUrl } from '../serverAddress'
import { waitForJob } from '../waitForJob'
import type { WorkspaceRole } from './accounts'

export type PackageImportStrategy = 'copy' | 'merge' | 'sync'
export type PackageImportMode = 'new-root' | 'into-target' | 'merge' | 'sync'

export interface PackageConflictEntry {
  /** "merge-directory", "rename-note", "sync-update-note" …; any other: a root gets another name. */
  action: string
  originalName?: string
  /** Differs where the import gives the thing another name. */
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
  /** `absent`: they have an account, but aren't in the workspace, whose other members are. */
  match?: 'email' | 'username' | 'ambiguous' | 'absent' | 'none'
  suggestedTarget?: { id: string; username: string; displayName?: string | null }
  /** Names of folders that they could not open. */
  closedFolders?: string[]
}

export interface PackagePermissionInspection {
  /** The package carries members and permissions. */
  included: boolean
  /** They can be restored here. */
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

/** What an import would do, or has done. */
export interface PackageImportPreview {
  success: boolean
  error?: string
  /** Nothing may be imported while there are any. */
  errors?: string[]
  warnings?: PackageWarning[]
  /** Of very many only the first; `conflictCount` says how many there are. */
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
  /** Only after a real import. */
  importBatch?: { id: string | number }
}

interface PackageImportOptions {
  dryRun: boolean
  strategy: PackageImportStrategy
  /** Absent or "personal": the user's own space. */
  workspaceId?: string
  targetNotebookId?: string
  applyPermissions?: boolean
  /** Source user id → account of this server. */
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
  /** In a batch's details. */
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
    /** Sends the package, for a plan or for good. Takes as long as it takes. */
    send: async (file: File, options: PackageImportOptions): Promise<PackageImportPreview> => {
      const { dryRun, workspaceId, targetNotebookId, applyPermissions, permissionMappings, onProgress } = options
      const path = withQuery('/settings/import-batches/package', {
        ...workspaceQuery(workspaceId ?? null),
        targetNotebookId,
        importMode: importModeFor(options),
        dryRun: dryRun ? '1' : undefined,
      })
      const body = new FormData()
      // Fields first: the server reads the form as it arrives.
      if (!dryRun && applyPermissions) {
        body.append('applyPermissions', 'true')
        body.append('permissionMappings', JSON.stringify(permissionMappings ?? {}))
      }
      body.append('file', file)
      const call = { method: 'POST', body, headers: folderUnlockHeaders(), credentials: 'include' as const }
      const ask = () =>
        callServer(getBaseUrl() + path, call, async (response) => {
          const read = (await response.json().catch(() => ({}))) as PackageImportPreview
          if (!response.ok) {
            throw apiErrorFrom(response.status, { ...read, error: wordsOf(read) }, httpFailure(response.status))
          }
          return read
        })
      const answer = await (dryRun ? ask() : retryUntilConfirmed(ask))
      const result = await waitForJob<PackageImportPreview>(answer, { onProgress })
      if (result.success === false) throw new Error(wordsOf(result) ?? httpFailure(200))
      return result
    },
    list: async (limit: number): Promise<ImportBatch[]> => {
      const answer = await directJson<{ items?: ImportBatch[] }>(
        withQuery('/settings/import-batches', { limit: whenGiven(limit) }),
        { credentials: 'include', failure: httpFailure },
      )
      return Array.isArray(answer.items) ? answer.items : []
    },
    get: (id: string) =>
      directJson<ImportBatch>(route`/settings/import-batches/${id}`, { credentials: 'include', failure: httpFailure }),
    /** A refusal names in `conflicts` what has changed since the import. */
    undo: (id: string) =>
      callServer(getBaseUrl() + route`/settings/import-batches/${id}/undo`, { method: 'POST' }, async (response) => {
        const read = (await response.json().catch(() => ({}))) as ImportBatch & { conflicts?: string[] }
        if (response.ok) return read as ImportBatch
        throw Object.assign(apiErrorFrom(response.status, read, httpFailure(response.status)), {
          conflicts: read.conflicts,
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

const wordsOf = ({ error, errors }: PackageImportPreview) => (errors?.length ? errors.join('；') : error)
