/*
 * Holds the cases for notes, notebooks, tags, mind maps, diary entries and attachments. Simple
 * routes get two small bodies that differ in one value, where the second must count as a new
 * request under the same key. Routes that act on an existing note first create it through `post`
 * and pass on its id, and its version where the route asks for one. The `adds` text is narrowed by
 * a `WHERE` clause where the number of all rows would not show the effect.
 */
import type { Note } from '@/api/records'
import type { NoteVersion } from '@/api/routes/sharing'
import { formWith, type Posts, picture, post, textFile } from './post'

/**
 * The two headings matter to the split case below, which needs a note with more than one section
 * at level 1.
 */
const fields = { title: 'Beds', content: '# One\n\nRoses\n\n# Two\n\nTulips', contentFormat: 'markdown' }

export const notePosts: Posts = {
  'POST /notebooks': () => ({
    path: '/notebooks',
    body: { name: 'Garden' },
    other: { name: 'Pond' },
    adds: 'notebooks',
  }),
  'POST /notes': () => ({
    path: '/notes',
    body: fields,
    other: { ...fields, title: 'Trees' },
    adds: 'notes',
  }),
  'POST /knowledge-tree/nodes': () => {
    // The node is sent to the tree route, but its effect is counted in `notes`.
    const node = { path: '/knowledge-tree/nodes', body: { title: 'Beds', nodeType: 'markdown' } }
    return { ...node, other: { title: 'Trees', nodeType: 'markdown' }, adds: 'notes' }
  },
  'POST /note-transfers': async ({ ann }) => {
    // One note is copied and the other moved, so that the move doesn't touch the note on which the
    // copies depend. The awaits run one after the other.
    const [note, moved] = [await post<Note>(ann, '/notes', fields), await post<Note>(ann, '/notes', fields)]
    const { id: team } = await post(ann, '/workspaces', { name: 'Team' })
    const path = '/note-transfers'
    // Versions are keyed by note id, so a transfer names the state of the note that it expects, as
    // read when the note was created.
    const transferOf = ({ id, version }: Note, mode: string, place: object) => ({
      sourceNoteIds: [id],
      expectedVersions: { [id]: version },
      mode,
      ...place,
    })
    const inTeam = { targetWorkspaceId: team }
    // Two folders in the same workspace give two copy requests that differ only in their target.
    // The second is therefore no repetition of the first.
    const folders = [
      await post(ann, '/notebooks', { name: 'Copies', workspaceId: team }),
      await post(ann, '/notebooks', { name: 'More copies', workspaceId: team }),
    ]
    const [firstTarget, secondTarget] = folders.map(({ id }) => ({ ...inTeam, targetNotebookId: id }))
    // The test takes these in order, each with a new key and a new count. A move need not add a
    // note, so the second case counts the notes that lie in a workspace: if the two copies made
    // that 2, the move must make it 3.
    return [
      {
        path,
        body: transferOf(note, 'copy', firstTarget!),
        other: transferOf(note, 'copy', secondTarget!),
        adds: 'notes',
      },
      { path, body: transferOf(moved, 'move', firstTarget!), adds: 'notes WHERE workspaceId IS NOT NULL' },
    ]
  },
  'POST /knowledge-tree/nodes/:id/unlock': 'a key, of which there may be many',
  'POST /note-transfers/preview': 'a question',
  'POST /notes/:id/split': async ({ ann }) => {
    const { id, version } = await post<Note>(ann, '/notes', fields)
    return {
      path: `/notes/${id}/split`,
      body: { version, headingLevel: 1, sectionIndexes: [1] },
      adds: 'notes',
    }
  },
  'POST /notes/:id/split/:operationId/undo': 'what was taken back stays so',
  'POST /notes/:id/yjs/release-room': 'closes a document',
  'POST /notes/:id/yjs/exchange': 'an update, which changes nothing when it comes again',
  'POST /notes/:id/yjs/subdocuments/:sectionId': 'an update, which changes nothing when it comes again',
  'POST /blocks/:noteId/patch': 'names its operation',
  'POST /blocks/:noteId/:blockId/anchor': 'a mark, which stands there or not',
  'POST /shares/note/:id/versions/:versionId/restore': async ({ ann }) => {
    const { id, version } = await post<Note>(ann, '/notes', fields)
    // Changes the note before its versions are listed, so that there is an earlier state to
    // restore. The version from the creation goes along.
    await ann.ask(`/notes/${id}`, { method: 'PUT', body: { content: 'Weeds', version } })
    const { body } = await ann.ask<{ versions: NoteVersion[] }>(`/shares/note/${id}/versions`)
    // Takes the last version in the list. If the list were empty, the path would contain the text
    // `undefined`.
    const path = `/shares/note/${id}/versions/${body.versions.at(-1)?.id}/restore`
    // Counts only restores of this one note, so versions saved for other reasons don't blur the
    // result.
    return { path, body: {}, adds: `note_versions WHERE noteId = '${id}' AND changeType = 'restore'` }
  },
  'POST /tags': () => ({ path: '/tags', body: { name: 'red' }, other: { name: 'blue' }, adds: 'tags' }),
  'POST /tags/note/:noteId/tag/:tagId': 'a tag, which is on the note or not',
  'POST /journals/today': 'one for each day',
  'POST /journals/workspace/:id/resolve': 'one for each day',
  'POST /journals/organize': 'the second time, nothing is left to be sorted',
  'POST /journals/cleanup': 'names the folders that it empties',
  'POST /journals/cleanup/restore': 'names the cleanup that it takes back',
  'POST /mindmaps': () => ({
    path: '/mindmaps',
    body: { title: 'Beds' },
    other: { title: 'Trees' },
    adds: 'mindmaps',
  }),
  'POST /mindmap-folders': () => {
    return {
      path: '/mindmap-folders',
      body: { name: 'Beds' },
      other: { name: 'Trees' },
      adds: 'mindmap_folders',
    }
  },
  'POST /diary': () => {
    // Diary entries are counted in the table `moments`.
    return { path: '/diary', body: { contentText: 'Rain' }, other: { contentText: 'Sun' }, adds: 'moments' }
  },
  'POST /diary/attachments': () => ({
    path: '/diary/attachments',
    body: formWith(picture()),
    adds: 'attachments',
  }),
  'POST /attachments': async ({ ann }) => {
    // The note must exist first, since the form names it as the place of the attachment.
    const { id: noteId } = await post(ann, '/notes', fields)
    return { path: '/attachments', body: formWith(textFile(), { noteId }), adds: 'attachments' }
  },
  'POST /attachment-folders': () => {
    const path = '/attachment-folders'
    return { path, body: { name: 'Beds' }, other: { name: 'Trees' }, adds: 'attachment_folders' }
  },
  'POST /files/upload': () => ({ path: '/files/upload', body: formWith(textFile()), adds: 'attachments' }),
  'POST /files/batch-delete': 'names the files',
}
