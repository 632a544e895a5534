import { t } from '@/i18n'
import { codeOf } from '@/lib/errors'
import type { TransferProgress } from '@/lib/transferProgress'
import { callServer } from '../callServer'
import { clickDownloadLink } from '../downloadLink'
import { folderUnlockHeaders, lockAllFolders } from '../folderUnlock'
import { newIdempotencyKey } from '../idempotencyKeys'
import {
  type ImportBatchAnswer,
  type ImportBatchResult,
  type ImportNote,
  mergeImportResults,
  sendInBatches,
  splitImportBatches,
} from '../importBatches'
import type { BackgroundJob, ContentFormat, SuccessResponse } from '../records'
import {
  directJson,
  directRequest,
  getJson,
  httpFailure,
  ifDefined,
  readErrorResponse,
  route,
  sendForm,
  sendJson,
  withQuery,
  workspaceQuery,
} from '../routeHelpers'
import { getBaseUrl } from '../serverAddress'
import { reportSiyuanImport } from '../siyuanImport'
import { waitForJob } from '../waitForJob'
import type { PackageImportPreview } from './packageImports'

export interface ExportedNote {
  id: string
  title: string
  /** Absent from older servers. */
  notebookId?: string
  notebookName: string | null
  createdAt: string
  updatedAt: string
  contentFormat?: ContentFormat
  content: string
  contentText: string
  /** Sizes of the attachments in bytes, by id. */
  attachmentSizes?: Record<string, number>
}

interface ExportedNotes {
  notes: ExportedNote[]
  /** Number of notes omitted because their folders are locked. Absent from older servers. */
  lockedCount?: number
}

export interface ExportNoteRecord {
  id: string
  title: string
  notebookName: string | null
  createdAt: string
  updatedAt: string
  contentFormat?: ContentFormat
  markdown: string
  /** Images to include, with paths relative to the note. */
  inlineAssets: { relPath: string; base64: string }[]
}

interface MarkdownExportOptions {
  workspaceId?: string
  inlineImages?: boolean
  layout?: 'flat'
  filenameBase?: string
}

export interface MarkdownExportJob {
  id: string
  /** 'queued' and 'building' are active, 'error' has failed. Others are finished. */
  state: 'queued' | 'building' | 'error' | (string & {})
  current: number
  total: number
  message?: string
  /** Present when the file is ready. */
  downloadToken?: string
  filename?: string
  warnings?: number
}

interface PackageExportOptions {
  /** Default: the current workspace. */
  workspaceId?: string
  notebookId?: string
  includeSubNotebooks?: boolean
  includeTrashed?: boolean
}

export interface SiyuanImportAnswer extends Partial<SuccessResponse> {
  count: number
  warnings?: string[]
  stats?: { unsupportedNodes?: Record<string, number>; [figure: string]: unknown }
}

interface MiCloudNote {
  id: string
  title?: string
  folderName?: string
  modifyDate?: number | string
}

interface OppoCloudNote {
  id: string
  title: string
  content: string
  date: string
}

interface ICloudNote {
  id: string
  title: string
  content: string
  folder: string
  date: string
  createDate: string
  modifyDate: string
}

interface ServiceImportAnswer extends SuccessResponse {
  count: number
  errors?: string[]
}

export interface UrlImportAnswer {
  noteId: string
  title: string
  /** `failed`: images that couldn't be downloaded. */
  images: { downloaded?: number; failed: number }
}

interface FolderSyncSource {
  filename: string
  relativePath: string
  sha256: string
  sourcePathHash: string
  targetNotebookId: string
  existingNoteId?: string
  /** What happens to a note that was edited since the last import. */
  conflictPolicy: 'protect' | 'copy' | 'overwrite'
}

export interface FolderSyncImportResult {
  created?: boolean
  updated?: boolean
  skipped?: boolean
  noteId?: string
  attachmentId?: string
  conflictCopyNoteId?: string
  extractionError?: string
  /** The note is in the trash and was updated there. */
  isTrashed?: boolean
}

/** Upper bound of a request, in characters. */
const maxRequestLength = 16 * 2 ** 20
const folderSyncCall = { credentials: 'include', failure: httpFailure } as const

/**
 * Reads the filename of a `Content-Disposition` header. Names that can't be decoded are used as they are, such as
 * "100%.zip".
 */
export function parsePackageFilename(disposition: string | null, defaultName = 'sorna-package.sorna.zip'): string {
  const header = disposition ?? ''
  const match = /filename\*=(?:UTF-8'')?([^;\r\n]+)/i.exec(header) ?? /filename=([^;\r\n]+)/i.exec(header)
  const name = match?.[1]?.replaceAll('"', '').trim()
  if (!name) return defaultName
  try {
    return decodeURIComponent(name)
  } catch {
    return name
  }
}

export const transferRoutes = {
  /** Returns all notes of a workspace, or of a folder with its subfolders. No time limit. */
  getExportNotes: (workspaceId?: string, notebookId?: string): Promise<ExportedNotes> => {
    const path = withQuery('/export/notes', { ...workspaceQuery(workspaceId), notebookId })
    const call = { headers: folderUnlockHeaders(), credentials: 'include' as const }
    return callServer(getBaseUrl() + path, call, async (response) => {
      if (!response.ok) throw await readErrorResponse(response, httpFailure)
      const lockedCount = response.headers.get('x-locked-notes')
      return { notes: await readNotes(response), ...(lockedCount !== null && { lockedCount: Number(lockedCount) }) }
    })
  },
  /** Default: the personal space. `notes`: also a blob of comma-separated JSON, if they exceed the size of a string. */
  createMarkdownExportJob: (
    notes: readonly ExportNoteRecord[] | Blob,
    { workspaceId, inlineImages, layout, filenameBase }: MarkdownExportOptions = {},
  ) => {
    const optionsJson = JSON.stringify({ inlineImages: !!inlineImages, layout, filenameBase })
    const notesJson = notes instanceof Blob ? notes : notes.map((note) => JSON.stringify(note)).join()
    return directRequest<{ job: MarkdownExportJob }>(
      withQuery('/export/markdown-package/jobs', workspaceQuery(workspaceId ?? null)),
      {
        method: 'POST',
        headers: { 'Content-Type': 'application/json' },
        body: new Blob(['{"notes":[', notesJson, '],', optionsJson.slice(1)]),
        credentials: 'include',
        failure: httpFailure,
      },
    )
  },
  getMarkdownExportJob: (id: string) => getJson<{ job: MarkdownExportJob }>(route`/export/markdown-package/jobs/${id}`),
  /** The download token in the URL grants access. */
  downloadMarkdownExport: async (downloadToken: string, filename?: string): Promise<void> =>
    clickDownloadLink(getBaseUrl() + route`/export/download/${downloadToken}`, filename || 'sorna-note.zip'),
  /** Uploads a generated file to the server, so that every platform can download it. */
  stageGeneratedExport: (file: Blob, filename: string) =>
    directRequest<{ downloadToken: string; filename: string }>('/export/download-jobs', {
      method: 'POST',
      headers: {
        'Content-Type': file.type || 'application/octet-stream',
        'X-Export-Filename': encodeURIComponent(filename),
      },
      body: file,
      credentials: 'include',
      failure: httpFailure,
    }),

  /** Downloads a whole workspace. Older servers only support `downloadSornaPackage`. */
  fetchSpacePackage: ({ workspaceId, includePermissions }: { workspaceId: string; includePermissions?: boolean }) =>
    fetchPackage(
      withQuery('/settings/import-batches/package', {
        ...workspaceQuery(workspaceId),
        includePermissions: includePermissions ? 'true' : undefined,
      }),
      `sorna-note-${new Date().toISOString().slice(0, 10)}.sorna.zip`,
    ),
  downloadSornaPackage: (options: PackageExportOptions = {}) =>
    fetchPackage(
      withQuery('/export/sorna-package', {
        ...workspaceQuery(options.workspaceId),
        notebookId: options.notebookId,
        includeSubNotebooks: ifDefined(options.includeSubNotebooks),
        includeTrashed: options.includeTrashed ? 'true' : undefined,
      }),
    ),
  /** Imports a package on older servers. `packageImports` adds a plan and undo. */
  importSornaPackage: (
    file: File,
    options: { workspaceId?: string; importMode?: string; targetNotebookId?: string } = {},
  ) =>
    sendForm<PackageImportPreview>(
      withQuery('/export/import/sorna-package', {
        ...workspaceQuery(options.workspaceId),
        importMode: options.importMode,
        targetNotebookId: options.targetNotebookId,
      }),
      [['file', file]],
      { credentials: 'include', failure: httpFailure },
    ),
  dryRunSornaPackage: (file: File) =>
    sendForm<PackageImportPreview>('/export/import/sorna-package?dryRun=1', [['file', file]], {
      credentials: 'include',
      failure: httpFailure,
    }),
  importSiyuanPackage: async (
    file: File,
    options: { workspaceId?: string; targetNotebookId?: string; contentFormat?: ContentFormat } = {},
  ): Promise<SiyuanImportAnswer> => {
    const path = withQuery('/export/import/siyuan-package', {
      ...workspaceQuery(options.workspaceId),
      targetNotebookId: options.targetNotebookId,
      contentFormat: options.contentFormat,
    })
    reportSiyuanImport({ step: 'sending' })
    try {
      const started = await sendForm<SiyuanImportAnswer | { job: BackgroundJob }>(path, [['file', file]], {
        credentials: 'include',
        failure: httpFailure,
      })
      reportSiyuanImport({ step: 'storing' })
      const onProgress = (progress: TransferProgress) => reportSiyuanImport({ step: 'storing', progress })
      const answer = await waitForJob<SiyuanImportAnswer>(started, { onProgress })
      reportSiyuanImport({ step: 'done' })
      return answer
    } catch (error) {
      reportSiyuanImport({ step: 'failed', error })
      throw error
    }
  },

  /** If a batch fails, earlier ones stay. `total`: number of notes, including those of later calls with `sortOrder`. */
  importNotes: async (
    notes: readonly ImportNote[],
    notebookId?: string,
    notebookName?: string,
    workspaceId?: string,
    total = notes.length,
  ): Promise<ImportBatchResult> => {
    const path = withQuery('/export/import', workspaceQuery(workspaceId))
    const indexes = new Map(notes.map((note, index) => [note, index]))
    let firstSortOrder: number | undefined

    /** Continues the order of the first batch. Otherwise each batch would be placed above the one before. */
    function withSortOrder(note: ImportNote): ImportNote {
      return firstSortOrder === undefined ? note : { sortOrder: firstSortOrder + (indexes.get(note) ?? 0), ...note }
    }

    async function send(batch: readonly ImportNote[]): Promise<Partial<ImportBatchResult>> {
      const body = { notes: batch.map(withSortOrder), notebookId, notebookName }
      const hasMoreNotes = firstSortOrder === undefined && total > batch.length
      const answer = await sendJson<ImportBatchAnswer>('POST', path, { ...body, ...(hasMoreNotes && { room: total }) })
      firstSortOrder ??= answer.notes?.[0]?.sortOrder
      return answer
    }

    const answers: ImportBatchAnswer[] = []
    for (const batch of splitImportBatches(notes)) answers.push(...(await sendInBatches(batch, send)))
    return mergeImportResults(answers)
  },
  miCloudVerify: (cookie: string) =>
    sendJson<{ valid: boolean; error?: string }>('POST', '/micloud/verify', { cookie }),
  miCloudNotes: (cookie: string) =>
    sendJson<{ notes: MiCloudNote[]; folders: Record<string, unknown> }>('POST', '/micloud/notes', { cookie }),
  miCloudImport: (cookie: string, noteIds: readonly string[], notebookId?: string) =>
    sendJson<ServiceImportAnswer>('POST', '/micloud/import', { cookie, noteIds, notebookId }),
  oppoCloudImport: (notes: readonly OppoCloudNote[], notebookId?: string) =>
    importPhoneNotes('/oppocloud/import', notes, notebookId),
  icloudImport: (notes: readonly ICloudNote[], notebookId?: string) =>
    importPhoneNotes('/icloud/import', notes, notebookId),
  urlImport: async (url: string, notebookId?: string): Promise<UrlImportAnswer> => {
    const path = withQuery('/url-import', workspaceQuery())
    return waitForJob(await sendJson<UrlImportAnswer | { job: BackgroundJob }>('POST', path, { url, notebookId }))
  },

  folderSync: {
    /** No time limit, and never queued: the next synchronization sends what is missing. */
    importFile: (file: FolderSyncSource & { contentText: string }) =>
      directJson<FolderSyncImportResult>('/folder-sync/import-file', {
        method: 'POST',
        body: file,
        // The same content may be sent again after the file was reverted.
        headers: newIdempotencyKey(),
        ...folderSyncCall,
      }),
    importAttachment: ({ file, extractText, ...source }: FolderSyncSource & { file: File; extractText: boolean }) =>
      sendForm<FolderSyncImportResult>(
        '/folder-sync/import-attachment',
        [
          ['file', file],
          ['sourcePathHash', source.sourcePathHash],
          ['relativePath', source.relativePath],
          ['filename', source.filename],
          ['sha256', source.sha256],
          ['targetNotebookId', source.targetNotebookId],
          ['conflictPolicy', source.conflictPolicy],
          ['extractText', extractText ? '1' : '0'],
          ['existingNoteId', source.existingNoteId],
        ],
        folderSyncCall,
      ),
    sourceDeleted: (sourcePathHash: string, policy: 'keep' | 'trash' | 'detach') =>
      directJson<unknown>('/folder-sync/source-deleted', {
        method: 'POST',
        body: { sourcePathHash, policy },
        ...folderSyncCall,
      }),
    /** Returns the files that were imported before. */
    checkDedup: (sourcePathHashes: readonly string[]) =>
      sendJson<{ existing: Record<string, { noteId: string; sha256?: string }> }>('POST', '/folder-sync/check-dedup', {
        sourcePathHashes,
      }),
  },
}

interface DownloadedPackage {
  blob: Blob
  filename: string
  /** Attachments that are missing on the server: their number, and the first ones by name. */
  missing?: { failed: number; failures: { src: string; noteTitle?: string }[] }
}

/** Downloads a package. No time limit, since large workspaces take long. */
function fetchPackage(path: string, defaultFilename?: string): Promise<DownloadedPackage> {
  const call = { headers: folderUnlockHeaders(), credentials: 'include' as const }
  return callServer(getBaseUrl() + path, call, async (response) => {
    if (!response.ok) {
      const error = await readErrorResponse(response, httpFailure)
      // The unlock tokens have expired: lock the folders, so that the user is asked for their passwords again.
      if (codeOf(error) === 'FOLDER_UNLOCK_REQUIRED') lockAllFolders()
      throw error
    }
    const filename = parsePackageFilename(response.headers.get('content-disposition'), defaultFilename)
    const missing = response.headers.get('x-missing-files')
    return {
      blob: await response.blob(),
      filename,
      ...(missing && { missing: JSON.parse(decodeURIComponent(missing)) }),
    }
  })
}

/** Parses the response line by line, since parsing a long list at once would block the page. */
async function readNotes(response: Response): Promise<ExportedNote[]> {
  const rows: ExportedNote[] = []
  let isComplete = false
  function parseLine(line: string): void {
    const record = line.replace(/,\s*$/, '').trim()
    if (record) isComplete = record.endsWith(']')
    if (record.startsWith('{')) rows.push(JSON.parse(record))
    else if (record.length > 2) rows.push(...JSON.parse(record))
  }
  if (!response.body) return response.json()
  let line: string[] = []
  const reader = response.body.pipeThrough(new TextDecoderStream()).getReader()
  for (let chunk = await reader.read(); !chunk.done; chunk = await reader.read()) {
    const [end = '', ...lines] = chunk.value.split('\n')
    line.push(end)
    for (const next of lines) {
      parseLine(line.join(''))
      line = [next]
    }
  }
  parseLine(line.join(''))
  // A proxy may end an incomplete response without an error.
  if (!isComplete) throw new TypeError(t('api.noNetwork'))
  return rows
}

/** Sends batches, since photos are large. The last one goes first: later imports are placed above earlier ones. */
async function importPhoneNotes(
  path: string,
  notes: readonly (OppoCloudNote | ICloudNote)[],
  notebookId?: string,
): Promise<ServiceImportAnswer> {
  const target = withQuery(path, workspaceQuery())
  const batches: (typeof notes)[number][][] = [[]]
  let size = 0
  for (const note of notes) {
    size += note.content.length
    if (size > maxRequestLength && batches.at(-1)?.length) {
      batches.push([])
      size = note.content.length
    }
    batches.at(-1)?.push(note)
  }
  const result: ServiceImportAnswer = { success: true, count: 0 }
  for (const notes of batches.reverse()) {
    const sent = await sendJson<ServiceImportAnswer | { job: BackgroundJob }>('POST', target, { notes, notebookId })
    const { success, count, errors = [] } = await waitForJob<ServiceImportAnswer>(sent)
    result.success &&= success
    result.count += count
    if (errors.length > 0) result.errors = [...(result.errors ?? []), ...errors]
  }
  return result
}
