/*
 * Opens, checks and lists journals, and tidies the folders of their archive. The two `getOrCreate`
 * methods wait for the server and then announce a change, so a failed request triggers no reload.
 * A clean-up is a chain of calls: the preview supplies a token and candidates, `cleanupArchive`
 * takes both and returns a `cleanupId`, and `restoreArchiveCleanup` needs that id to undo it.
 * Requests that must see into locked folders carry the unlock headers, for POST through
 * `postWithFolderUnlock`.
 */
import { announce } from '@/lib/events'
import { folderUnlockHeaders } from '../folderUnlock'
import { apiRequest } from '../request'
import { getJsonWithFolderUnlock, route, sendJson, withQuery } from '../routeHelpers'

export interface JournalAnswer {
  id: string
  title: string
  /** false if the note was just created. */
  existed: boolean
  /**
   * `getOrCreateWorkspace` treats a missing value like false and then announces nothing.
   */
  canWrite?: boolean
  workspaceId?: string | null
}

export interface JournalCheck {
  exists: boolean
  noteId: string | null
  canWrite?: boolean
  role?: string
  /** A folder above the journal has a password, whether unlocked or not. */
  isBehindPassword?: boolean
  /** Set while the journal is hidden behind a folder password: the folder to unlock first. */
  lockedFolder?: { id: string; name: string }
}

interface OrganizedArchive {
  moved: number
  foldersCreated: number
  organized: number
  skippedInvalidDate: number
  skippedWorkspaceJournal: number
}

interface ArchiveCleanupPreview {
  candidateCount: number
  blockedCount: number
  candidates: { id: string; name: string }[]
  /**
   * Has to be handed back to `cleanupArchive`, which ties the clean-up to this preview.
   */
  previewToken: string
}

interface JournalListItem {
  id: string
  title: string
  localDate?: string
  updatedAt?: string
}

export interface JournalArchiveMonth {
  year: number
  month: number
  journals: JournalListItem[]
}

export const journalRoutes = {
  journals: {
    // Announces a change even if the journal existed; only the reason differs. The day comes from
    // the caller, so it has to be the user's local day.
    getOrCreateToday: async (localDate: string) => {
      const journal = await sendJson<JournalAnswer>('POST', '/journals/today', { localDate })
      announceJournal(journal.existed ? 'journal-archive-repaired' : 'journal-created')
      return journal
    },
    checkToday: (date?: string) => getJsonWithFolderUnlock<JournalCheck>(withQuery('/journals/check', { date })),
    getOrCreateWorkspace: async (workspaceId: string, localDate: string) => {
      const path = route`/journals/workspace/${workspaceId}/resolve`
      const journal = await sendJson<JournalAnswer>('POST', path, { localDate })
      // Without write access the journal is still returned, but the tree isn't told to reload.
      if (journal.canWrite) {
        announceJournal(journal.existed ? 'workspace-journal-repaired' : 'workspace-journal-created', workspaceId)
      }
      return journal
    },
    checkWorkspace: (workspaceId: string, date?: string) =>
      getJsonWithFolderUnlock<JournalCheck>(withQuery(route`/journals/workspace/${workspaceId}/check`, { date })),
    /** Sorts the journals into folders by year and month. */
    organizeArchive: () => postWithFolderUnlock<OrganizedArchive>('/journals/organize'),
    /** Lists the empty folders that a clean-up would remove. */
    previewArchiveCleanup: () => getJsonWithFolderUnlock<ArchiveCleanupPreview>('/journals/cleanup-preview'),
    // `candidateIds` are ids from the `candidates` of the preview that also issued the token.
    cleanupArchive: (request: { previewToken: string; candidateIds: readonly string[] }) =>
      postWithFolderUnlock<{ cleaned: number; cleanupId: string }>('/journals/cleanup', request),
    restoreArchiveCleanup: (cleanupId: string) =>
      sendJson<{ restored: number; alreadyActive: number }>('POST', '/journals/cleanup/restore', { cleanupId }),
    // Pass no cursor for the first page, then the `nextCursor` of the page before.
    list: (cursor?: string | null, limit?: number) =>
      getJsonWithFolderUnlock<{ items: JournalListItem[]; hasMore?: boolean; nextCursor?: string | null }>(
        withQuery('/journals/list', { cursor, limit }),
      ),
    getArchive: () => getJsonWithFolderUnlock<{ archive: JournalArchiveMonth[] }>('/journals/archive'),
  },
}

/**
 * Uses `apiRequest` directly to add the unlock headers, which are read anew for each request.
 * Without a body, as in `organizeArchive`, `body &&` keeps undefined from being passed to
 * `JSON.stringify`.
 */
const postWithFolderUnlock = <T>(path: string, body?: object): Promise<T> =>
  apiRequest<T>(path, { method: 'POST', body: body && JSON.stringify(body), headers: folderUnlockHeaders() })

/** Lets the tree reload, since it shows journals, too. */
function announceJournal(reason: string, workspaceId?: string): void {
  // Outside a browser window there is no tree to reload, and the request itself must still
  // succeed.
  if (typeof window === 'undefined') return
  // Spreading undefined adds no key, so today's journal sends just `{ reason: 'journal-created'
  // }`, without an empty `workspaceId`.
  announce('sorna:knowledge-tree-changed', { reason, ...(workspaceId && { workspaceId }) })
}
