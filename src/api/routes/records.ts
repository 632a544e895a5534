/*
 * Builds the requests for diary posts, journal notes and mind maps, and types their answers.
 * Functions compose an address, with `route` for ids and `withQuery` for parameters, and return
 * the promise of `getJson`, `sendJson` or `sendForm`; `urlFor` just returns the address. Listing
 * or creating posts and maps adds the current workspace, while requests for a known id send the id
 * alone. Personal journals name no workspace, and team journals carry it in the path. Getting or
 * creating a journal also announces it on the window once the server has answered.
 */
import { t } from '@/i18n'
import { announce } from '@/lib/events'
import type { Done } from '../records'
import { alwaysWorkspaceQuery, getJson, route, sendForm, sendJson, withQuery, workspaceQuery } from '../routeHelpers'
import { getBaseUrl } from '../serverAddress'
import type { DayRange } from './habits'

export interface MomentMedia {
  id: string
  type: 'image' | 'video'
  mimeType?: string
}

/** A moment: a short dated post. */
export interface DiaryPost {
  id: string
  /** Markdown. */
  contentText: string
  /** Empty: none. */
  mood: string
  media: MomentMedia[]
  /** Ids of pictures, counted only while `media` is empty. */
  images: string[]
  createdAt: string
  /** In team workspaces. */
  creatorName?: string
}

/**
 * The part that the client writes. Without `createdAt`, the request carries no date for the post.
 */
export type DiaryPostBody = Pick<DiaryPost, 'contentText' | 'mood' | 'media' | 'images'> &
  Partial<Pick<DiaryPost, 'createdAt'>>

export interface DiaryFilters extends DayRange {
  mediaType?: 'all' | 'image' | 'video' | 'text'
  mood?: string
  q?: string
}

/**
 * To go on, pass `nextCursor` back to `getDiaryTimeline`, but check `hasMore` first: a `null`
 * cursor is left out of the address, which then asks for the first page again.
 */
export interface DiaryTimeline {
  items: DiaryPost[]
  hasMore: boolean
  nextCursor: string | null
}

export interface DiaryStats {
  total: number
  todayCount: number
}

/** The journal note of a day, as the server answers. */
export interface JournalAnswer {
  id: string
  title: string
  /** The note was there before. */
  existed: boolean
  /**
   * Must be `true` for a team journal to be announced.
   */
  canWrite?: boolean
  workspaceId?: string | null
}

export interface JournalCheck {
  exists: boolean
  noteId: string | null
  canWrite?: boolean
  role?: string
}

export interface OrganizedArchive {
  moved: number
  foldersCreated: number
  organized: number
  skippedInvalidDate: number
  skippedWorkspaceJournal: number
}

/**
 * `cleanupArchive` takes the `previewToken` together with ids of `candidates`, so a preview has to
 * come before a clean-up.
 */
export interface ArchiveCleanupPreview {
  candidateCount: number
  blockedCount: number
  candidates: { id: string; name: string }[]
  previewToken: string
}

export interface JournalListItem {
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

export interface MindMap {
  id: string
  userId: string
  workspaceId: string | null
  title: string
  /** The document as JSON text; lists may leave it out. */
  data: string
  createdAt: string
  updatedAt: string
  starred?: boolean
  folderId?: string | null
  creatorName?: string
}

export interface MindMapFolder {
  id: string
  name: string
  parentId: string | null
}

/** The knowledge tree shows journals too and reloads on this. */
function announceJournal(reason: string, workspaceId?: string): void {
  // Outside a browser page there is no window on which anything could listen.
  if (typeof window === 'undefined') return
  // Spreading `undefined` or an empty string adds no key, so a personal journal gives just `{
  // reason: 'journal-created' }`.
  announce('sorna:knowledge-tree-changed', { reason, ...(workspaceId && { workspaceId }) })
}

/**
 * Shared by the timeline and the statistics, so that both filter alike. 'all' becomes `undefined`,
 * which `withQuery` leaves out: `{ mediaType: 'all', mood: 'x' }` gives `?mood=x`.
 */
const diaryQuery = ({ mediaType, mood, q, from, to }: DiaryFilters) => ({
  mediaType: mediaType === 'all' ? undefined : mediaType,
  mood,
  q,
  from,
  to,
})

export const recordRoutes = {
  postDiary: (moment: DiaryPostBody) => sendJson<DiaryPost>('POST', withQuery('/diary', workspaceQuery()), moment),
  // Without arguments in the personal workspace, the address is plain `/diary/timeline`. A `limit`
  // of 0 is dropped too, since a zero needs `keepEmpty` to get through `withQuery`.
  getDiaryTimeline: (cursor?: string | null, limit?: number, filters: DiaryFilters = {}) =>
    getJson<DiaryTimeline>(
      withQuery('/diary/timeline', { cursor, limit, ...diaryQuery(filters), ...workspaceQuery() }),
    ),
  deleteDiary: (id: string) => sendJson<Done>('DELETE', route`/diary/${id}`),
  updateDiary: (id: string, changes: Partial<DiaryPostBody>) =>
    sendJson<DiaryPost>('PUT', route`/diary/${id}`, changes),
  getDiaryStats: (filters: DiaryFilters = {}) => {
    const { mediaType, mood, q, from, to } = diaryQuery(filters)
    return getJson<DiaryStats>(withQuery('/diary/stats', { from, to, mediaType, mood, q, ...workspaceQuery() }))
  },

  diaryImages: {
    // The returned medium can then go into the `media` of a post, which takes a second request:
    // `postDiary` or `updateDiary`.
    upload: (file: File) =>
      sendForm<MomentMedia>(withQuery('/diary/attachments', workspaceQuery()), [['file', file]], {
        // Translated at the moment of failure, not when the module loads, so the text follows the
        // language in use.
        failure: (status) => t('fixed.api.failed.picture', { status }),
      }),
    remove: (id: string) => sendJson<Done>('DELETE', route`/diary/attachments/${id}`),
    // Sends nothing. The base URL is read at each call, so an address built earlier doesn't follow
    // a later change of server.
    urlFor: (id: string) => getBaseUrl() + route`/diary/attachments/${id}`,
  },

  journals: {
    getOrCreateToday: async (localDate: string) => {
      const journal = await sendJson<JournalAnswer>('POST', '/journals/today', { localDate })
      // Not reached if the request fails. Anything but `true` in `existed` counts as newly
      // created. `canWrite` isn't checked here, unlike for team journals.
      announceJournal(journal.existed === true ? 'journal-archive-repaired' : 'journal-created')
      return journal
    },
    checkToday: (date?: string) => getJson<JournalCheck>(withQuery('/journals/check', { date })),
    getOrCreateWorkspace: async (workspaceId: string, localDate: string) => {
      const path = route`/journals/workspace/${workspaceId}/resolve`
      const journal = await sendJson<JournalAnswer>('POST', path, { localDate })
      // Users who can't write the journal still get it, but without an announcement. A missing
      // `canWrite` is treated the same way.
      if (journal.canWrite === true) {
        announceJournal(
          journal.existed === true ? 'workspace-journal-repaired' : 'workspace-journal-created',
          workspaceId,
        )
      }
      return journal
    },
    checkWorkspace: (workspaceId: string, date?: string) =>
      getJson<JournalCheck>(withQuery(route`/journals/workspace/${workspaceId}/check`, { date })),
    /** Sorts the journals into folders by year and month. */
    organizeArchive: () => sendJson<OrganizedArchive>('POST', '/journals/organize'),
    /** The empty folders that a clean-up would remove. */
    previewArchiveCleanup: () => getJson<ArchiveCleanupPreview>('/journals/cleanup-preview'),
    // Keep the `cleanupId` of the answer: `restoreArchiveCleanup` needs it to bring the folders
    // back.
    cleanupArchive: (request: { previewToken: string; candidateIds: string[] }) =>
      sendJson<{ cleaned: number; cleanupId: string }>('POST', '/journals/cleanup', request),
    restoreArchiveCleanup: (cleanupId: string) =>
      sendJson<{ restored: number; alreadyActive: number }>('POST', '/journals/cleanup/restore', { cleanupId }),
    list: (cursor?: string | null, limit?: number) =>
      getJson<{ items: JournalListItem[]; hasMore?: boolean; nextCursor?: string | null }>(
        withQuery('/journals/list', { cursor, limit }),
      ),
    getArchive: () => getJson<{ archive: JournalArchiveMonth[] }>('/journals/archive'),
  },

  // The personal workspace goes unnamed here, while the folder requests below name it as well:
  // `/mindmaps` against `/mindmap-folders?workspaceId=personal`.
  getMindMaps: () => getJson<MindMap[]>(withQuery('/mindmaps', workspaceQuery())),
  getMindMap: (id: string) => getJson<MindMap>(route`/mindmaps/${id}`),
  createMindMap: (map: Pick<MindMap, 'title' | 'data'>) =>
    sendJson<MindMap>('POST', withQuery('/mindmaps', workspaceQuery()), map),
  // Properties left out of `changes` are absent from the body, so a rename needn't send the
  // document.
  updateMindMap: (id: string, changes: Partial<Pick<MindMap, 'title' | 'data'>>) =>
    sendJson<MindMap>('PUT', route`/mindmaps/${id}`, changes),
  deleteMindMap: (id: string) => sendJson<Done>('DELETE', route`/mindmaps/${id}`),
  // The request can't say which state is wanted; take the resulting one from `starred`.
  toggleStarMindMap: (id: string) => sendJson<{ starred: boolean }>('PATCH', route`/mindmaps/${id}/star`),
  getMindMapFolders: () => getJson<MindMapFolder[]>(withQuery('/mindmap-folders', alwaysWorkspaceQuery())),
  createMindMapFolder: (folder: Pick<MindMapFolder, 'name'>) =>
    sendJson<MindMapFolder>('POST', withQuery('/mindmap-folders', alwaysWorkspaceQuery()), folder),
  updateMindMapFolder: (id: string, changes: Pick<MindMapFolder, 'name'>) =>
    sendJson<MindMapFolder>('PATCH', route`/mindmap-folders/${id}`, changes),
  deleteMindMapFolder: (id: string) => sendJson<Done>('DELETE', route`/mindmap-folders/${id}`),
  /** `null` takes the map out of every folder. */
  moveMindMap: (id: string, folderId: string | null) =>
    sendJson<Done>('PATCH', route`/mindmaps/${id}/move`, { folderId }),
}
