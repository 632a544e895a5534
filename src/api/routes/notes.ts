import { t } from '@/i18n'
import { randomUuid } from '@/lib/randomUuid'
import { folderUnlockHeaders } from '../folderUnlock'
import { isBetween, type NoteQuery, selectNotes } from '../listedNotes'
import type { Note, NoteListItem, SearchHit, SuccessResponse } from '../records'
import { apiRequest } from '../request'
import {
  cacheNoteAnswer,
  getJson,
  getJsonWithFolderUnlock,
  getList,
  keepEmpty,
  readCurrentSpaceListing,
  readNetworkFirst,
  route,
  sendJson,
  withQuery,
  withWorkspace,
  workspaceQuery,
} from '../routeHelpers'
import { apiServices, type LocalNote, type OnSlowResponse } from '../services'
import { getCurrentWorkspace, personalWorkspace } from '../session'
import { withBase } from '../updateBody'
import { type SortPosition, sendOrder } from './notebooks'

/** Upper bound for the characters of `content` and `contentText` in one request. */
const maxTextLength = 20_000_000

export type NewNote = Pick<Note, 'notebookId'> &
  Partial<Note> & {
    /** The note that this one was copied from. Only the attachments that the new note uses are copied. */
    copyOf?: string
    /** The tree node above, for notes below other notes. */
    parentId?: string
    /** The note is an import, which the administrator may have disabled. */
    isImport?: true
  }

export type NoteChange = Partial<Note> & {
  /** Set by collaborative Markdown saves. */
  syncToYjs?: boolean
  /** Refuse the change if the note was locked since the text was written. */
  unlessLocked?: boolean
}

export interface NoteHeading {
  id: string
  level: number
  text: string
}

export interface NoteBacklink {
  sourceNoteId: string
  sourceBlockId?: string
  title: string
  linkType: 'note' | 'block'
  excerpt?: string
  linkText?: string
}

export interface EmptiedTrash {
  count: number
  /** Locked notes are kept. */
  skipped: number
  vacuumed: boolean
  freedBytesEstimate?: number
  noteIds: string[]
}

export type NotePickerItem = Pick<SearchHit, 'id' | 'title' | 'notebookId' | 'updatedAt'>

export interface SubdocumentManifest {
  rootGuid: string
  generation: number
  structureVersion: number
  sections: { id: string; guid: string; startBlock: number; endBlock: number }[]
}

/** The state of the collaborative document, and the note with the same text. */
export interface YjsExchange {
  note: Note
  stateBase64: string
}

export interface SubdocumentCommit extends Pick<Note, 'version' | 'content' | 'contentText'> {
  generation: number
  structureVersion: number
}

export const noteRoutes = {
  getNotes: (query: NoteQuery = {}, onSlowResponse?: OnSlowResponse<NoteListItem[]>) => {
    const workspaceId = query.workspaceId || getCurrentWorkspace()
    return readNetworkFirst(
      async () => {
        const path = withQuery('/notes', withWorkspace({ ...query }))
        const listing = await readCurrentSpaceListing(workspaceId)
        const listed = (listing && selectNotes(listing, query)) ?? (await getList<NoteListItem>(path))
        const newNotes = pickLocalNotes((await apiServices().getNewNotes?.()) ?? [], query, workspaceId)
        return [...newNotes.filter(({ id }) => !listed.some((note) => note.id === id)), ...listed]
      },
      async () => {
        const { getAllNotes, listCachedWorkspaceIds } = apiServices()
        const found = pickLocalNotes((await getAllNotes?.()) ?? [], query, workspaceId)
        const isCached =
          found.length > 0 || !listCachedWorkspaceIds || (await listCachedWorkspaceIds()).includes(workspaceId)
        if (!isCached) throw new TypeError(t('api.noNetwork'))
        return found
      },
      onSlowResponse,
    )
  },
  getNote: (id: string) => {
    const request = async () => cacheNoteAnswer(await getJson<Note>(route`/notes/${id}`))
    return apiServices().getNoteOfflineFirst?.(id, request) ?? request()
  },
  getNoteSlim: (id: string) => getJson<Omit<Note, 'content'>>(withQuery(route`/notes/${id}`, { slim: 1 })),
  getNoteHeadings: (id: string) => getList<NoteHeading>(route`/notes/${id}/headings`),
  /** The client sets the id, so that a repeated request creates no second note. */
  createNote: (note: NewNote) =>
    apiRequest<Note>('/notes', {
      method: 'POST',
      body: JSON.stringify(withoutLongPlainText({ ...note, id: note.id || randomUuid() })),
    }),
  /** Wrapped by the save chain (`offline/saveChain/install.ts`), which every save has to pass. */
  updateNote: async (id: string, changes: NoteChange) =>
    cacheNoteAnswer(
      await sendJson<Note>(
        'PUT',
        route`/notes/${id}`,
        // Distinguishes a move from the outdated `notebookId` that older versions of this page send.
        withBase(
          { ...withoutLongPlainText(changes), ...(changes.notebookId !== undefined && { isMoved: 1 }) },
          'version',
        ),
      ),
    ),
  deleteNote: (id: string) => sendJson<SuccessResponse>('DELETE', route`/notes/${id}`),
  reorderNotes: (items: readonly SortPosition[], before: readonly { id: string }[]) =>
    sendOrder('/notes/reorder/batch', items, before),
  getBacklinks: (id: string, limit = 50) =>
    getJsonWithFolderUnlock<{ backlinks: NoteBacklink[] }>(
      withQuery(route`/notes/${id}/backlinks`, { limit: keepEmpty(limit) }),
    ),
  getTrashSummary: () =>
    getJsonWithFolderUnlock<{ count: number }>(withQuery('/notes/trash/summary', workspaceQuery())),
  emptyTrash: () =>
    apiRequest<EmptiedTrash>(withQuery('/notes/trash/empty', workspaceQuery()), {
      method: 'DELETE',
      headers: folderUnlockHeaders(),
    }),

  search: (query: string) =>
    getJsonWithFolderUnlock<SearchHit[]>(withQuery('/search', { q: keepEmpty(query), ...workspaceQuery() })),
  /** Quick search for pickers. `noteId`: search in the workspace of this note. */
  searchNotes: async (query: string, limit = 10, noteId?: string): Promise<NotePickerItem[]> => {
    const q = query.trim()
    if (!q) return []
    const answer = await getJsonWithFolderUnlock<SearchHit[] | { items?: SearchHit[] }>(
      withQuery('/search', { q, noteId }),
    )
    const hits = Array.isArray(answer) ? answer : (answer?.items ?? [])
    return hits.slice(0, limit).map(({ id, title, notebookId, updatedAt }) => ({ id, title, notebookId, updatedAt }))
  },

  releaseYjsRoom: (noteId: string) => sendJson<SuccessResponse>('POST', route`/notes/${noteId}/yjs/release-room`),
  exchangeYjsDocument: (noteId: string, updateBase64: string) =>
    sendJson<YjsExchange>('POST', route`/notes/${noteId}/yjs/exchange`, { updateBase64 }),
  getYjsSubdocumentManifest: (noteId: string) => getJson<SubdocumentManifest>(route`/notes/${noteId}/yjs/subdocuments`),
  getYjsSubdocumentState: (noteId: string, subdocumentId: string) =>
    getJson<{ guid: string; stateBase64: string }>(route`/notes/${noteId}/yjs/subdocuments/${subdocumentId}`),
  applyYjsSubdocumentUpdate: (noteId: string, subdocumentId: string, updateBase64: string, generation: number) =>
    sendJson<SubdocumentCommit>('POST', route`/notes/${noteId}/yjs/subdocuments/${subdocumentId}`, {
      updateBase64,
      generation,
    }),
}

/** Leaves out `contentText` of very long notes, which would exceed the size of a request. The server derives it. */
function withoutLongPlainText<T extends Partial<Note>>(note: T): T {
  const length = (note.content?.length ?? 0) + (note.contentText?.length ?? 0)
  return note.content && length > maxTextLength ? { ...note, contentText: undefined } : note
}

/** Always sorts by date, newest first. Other orders need the server. */
function pickLocalNotes(notes: readonly LocalNote[], query: NoteQuery, workspaceId: string): NoteListItem[] {
  return notes
    .filter(
      (note) =>
        (note.workspaceId || personalWorkspace) === workspaceId &&
        (!query.notebookId || note.notebookId === query.notebookId) &&
        (query.isFavorite !== '1' || !!note.isFavorite) &&
        !!note.isTrashed === (query.isTrashed === '1') &&
        isBetween(note.updatedAt, query.dateFrom, query.dateTo),
    )
    .sort((a, b) => (a.updatedAt < b.updatedAt ? 1 : a.updatedAt > b.updatedAt ? -1 : 0))
    .map(({ content, __detailCached, __earlier, ...note }) => note)
}
