/*
 * Requests for tags, their links to notes, and the notes that carry them. Reading the tag list has
 * a local fallback, which rebuilds the server's order and workspace filter from the tags on the
 * device. The other calls go to the server helpers without such a fallback here. New tags and note
 * searches get their workspace from `withWorkspace`, while changes to an existing tag or link are
 * addressed by id alone.
 */
import { compareCodePoints, type NoteQuery } from '../listedNotes'
import type { NoteListItem, SuccessResponse, Tag } from '../records'
import { getList, readNetworkFirst, route, sendJson, withQuery, withWorkspace, workspaceQuery } from '../routeHelpers'
import { apiServices, type OnSlowResponse } from '../services'
import { getCurrentWorkspace, personalWorkspace } from '../session'
import { type UpdateMergeBase, withBase } from '../updateBody'

type TagChange = Partial<Pick<Tag, 'name' | 'color'>>
type TaggedNoteQuery = NoteQuery & { tagMode?: 'and' | 'or' }

/** The tags of the note's workspace, which may not be the open one. */
export const getAvailableTags = (noteId: string) => getList<Tag>(withQuery('/tags', { noteId }))

export const tagRoutes = {
  getTags: (workspaceId: string = getCurrentWorkspace(), onSlowResponse?: OnSlowResponse<Tag[]>) =>
    readNetworkFirst(
      () => getList<Tag>(withQuery('/tags', workspaceQuery(workspaceId))),
      async () => {
        // Both the service and its result may be absent, which gives an empty list.
        const tags = (await apiServices().getAllTags?.()) ?? []
        tags.sort((a, b) => compareCodePoints(a.name.toLowerCase(), b.name.toLowerCase())) // like the server
        // A stored tag without a workspace id counts as personal, so it is listed only when
        // `workspaceId` equals `personalWorkspace`.
        return tags.filter((tag) => (tag.workspaceId || personalWorkspace) === workspaceId)
      },
      onSlowResponse,
    ),
  /** `noteId`: creates the tag in this note's workspace and adds it to the note. */
  createTag: (tag: Pick<Tag, 'name'> & Partial<Pick<Tag, 'color' | 'workspaceId'>> & { noteId?: string }) =>
    sendJson<Tag>('POST', '/tags', withWorkspace(tag)),
  updateTag: (id: string, changes: TagChange, base: UpdateMergeBase<TagChange>) =>
    sendJson<Tag>('PUT', route`/tags/${id}`, withBase(changes, base)),
  deleteTag: (id: string) => sendJson<SuccessResponse>('DELETE', route`/tags/${id}`),
  addTagToNote: (noteId: string, tagId: string) =>
    sendJson<SuccessResponse>('POST', route`/tags/note/${noteId}/tag/${tagId}`),
  removeTagFromNote: (noteId: string, tagId: string) =>
    sendJson<SuccessResponse>('DELETE', route`/tags/note/${noteId}/tag/${tagId}`),
  getNotesWithTag: (tagId: string, query: NoteQuery = {}) =>
    getList<NoteListItem>(withQuery('/notes', withWorkspace({ tagId, ...query }))),
  // Sorts a copy of the ids, so the same set gives the same URL in whatever order it was chosen:
  // ['b', 'a'] and ['a', 'b'] both send 'a,b'. `query` is spread last, so its `tagMode` replaces
  // the default 'and'.
  getNotesWithTags: (tagIds: readonly string[], query: TaggedNoteQuery = {}) =>
    getList<NoteListItem>(
      withQuery('/notes', withWorkspace({ tagIds: [...tagIds].sort().join(','), tagMode: 'and', ...query })),
    ),
}
