import { folderUnlockHeaders } from './folderUnlock'
import { directJson, route } from './routeHelpers'

/** Notes with the versions that the user has seen. Notes that changed since are skipped. */
export interface NoteSelection {
  noteIds: string[]
  expectedVersions: Record<string, number>
}

/** `notebookId` includes its subfolders. */
export type ImageLocalizationScope = NoteSelection | { notebookId: string }

export interface ImageLocalizationScan {
  /** The notes that a job would process. */
  snapshot?: NoteSelection
  noteCount: number
  notesWithRemoteImages: number
  remoteReferenceCount: number
  uniqueRemoteUrlCount: number
  skippedNoteCount: number
}

export interface ImageLocalizationJob {
  id: string
  /** 'queued' and 'running' are active. 'completed' is a full success; all others have ended otherwise. */
  status: 'queued' | 'running' | 'completed' | 'partial' | 'failed' | 'cancelled' | (string & {})
  cancelRequested: boolean
  currentNoteTitle?: string
  currentUrl?: string
  summary: {
    totalNotes: number
    processedNotes: number
    updatedNotes: number
    localizedReferences: number
    deduplicatedAttachments: number
    failedUrls: number
    downloadedBytes: number
    reusedDownloads: number
  }
  noteResults: { noteId: string; status: 'completed' | 'partial' | 'failed' | 'conflict' | 'parse_error' }[]
  failures: { noteId: string; code: string; message: string; url?: string }[]
}

const base = '/attachments/remote-image-localization'
/** The result of the last scan, for the next job. */
let snapshot: NoteSelection | null = null

export const remoteImageLocalizationClient = {
  scan: async (scope: ImageLocalizationScope): Promise<ImageLocalizationScan> => {
    const scan = await request<ImageLocalizationScan>('/scan', 'POST', scope)
    snapshot = scan.snapshot ?? null
    return scan
  },
  createJob: (scope: ImageLocalizationScope): Promise<ImageLocalizationJob> => {
    const selection = snapshot && snapshot.noteIds.length > 0 ? snapshot : scope
    snapshot = null
    return request('/jobs', 'POST', selection)
  },
  getJob: (id: string): Promise<ImageLocalizationJob> => request(route`/jobs/${id}`),
  listJobs: (limit = 20): Promise<{ jobs: ImageLocalizationJob[] }> => request(route`/jobs?limit=${limit}`),
  cancelJob: (id: string): Promise<ImageLocalizationJob> => request(route`/jobs/${id}/cancel`, 'POST', {}),
  /** Creates a new job for the failed URLs. */
  retryJob: (id: string): Promise<ImageLocalizationJob> => request(route`/jobs/${id}/retry`, 'POST', {}),
}

function request<T>(path: string, method: 'GET' | 'POST' = 'GET', body?: object): Promise<T> {
  return directJson<T>(base + path, {
    method,
    body,
    headers: folderUnlockHeaders(),
    failure: (status) => `HTTP ${status}`,
  })
}
