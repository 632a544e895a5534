import type { Note } from '@/api/records'
import type { NoteVersion } from '@/api/routes/sharing'
import { anyFile, formWith, make, type Posts, picture } from './post'

const words = { title: 'Beds', content: '# One\n\nRoses\n\n# Two\n\nTulips', contentFormat: 'markdown' }

export const notePosts: Posts = {
  'POST /notebooks': () => ({
    path: '/notebooks',
    body: { name: 'Garden' },
    other: { name: 'Pond' },
    makes: 'notebooks',
  }),
  'POST /notes': () => ({ path: '/notes', body: words, other: { ...words, title: 'Trees' }, makes: 'notes' }),
  'POST /knowledge-tree/nodes': () => {
    const node = { path: '/knowledge-tree/nodes', body: { title: 'Beds', nodeType: 'markdown' } }
    return { ...node, other: { title: 'Trees', nodeType: 'markdown' }, makes: 'notes' }
  },
  'POST /note-transfers': async ({ ann }) => {
    const [note, moved] = [await make<Note>(ann, '/notes', words), await make<Note>(ann, '/notes', words)]
    const { id: team } = await make(ann, '/workspaces', { name: 'Team' })
    const path = '/note-transfers'
    const order = ({ id, version }: Note, mode: string, place: object) => ({
      sourceNoteIds: [id],
      expectedVersions: { [id]: version },
      mode,
      ...place,
    })
    const inTeam = { targetWorkspaceId: team }
    const folders = [
      await make(ann, '/notebooks', { name: 'Copies', workspaceId: team }),
      await make(ann, '/notebooks', { name: 'More copies', workspaceId: team }),
    ]
    const [here, there] = folders.map(({ id }) => ({ ...inTeam, targetNotebookId: id }))
    return [
      { path, body: order(note, 'copy', here!), other: order(note, 'copy', there!), makes: 'notes' },
      { path, body: order(moved, 'move', here!), makes: 'notes WHERE workspaceId IS NOT NULL' },
    ]
  },
  'POST /knowledge-tree/nodes/:id/unlock': 'a key, of which there may be many',
  'POST /note-transfers/preview': 'a question',
  'POST /notes/:id/split': async ({ ann }) => {
    const { id, version } = await make<Note>(ann, '/notes', words)
    return { path: `/notes/${id}/split`, body: { version, headingLevel: 1, sectionIndexes: [1] }, makes: 'notes' }
  },
  'POST /notes/:id/split/:operationId/undo': 'what was taken back stays so',
  'POST /notes/:id/yjs/release-room': 'closes a document',
  'POST /notes/:id/yjs/exchange': 'an update, which changes nothing when it comes again',
  'POST /notes/:id/yjs/subdocuments/:sectionId': 'an update, which changes nothing when it comes again',
  'POST /blocks/:noteId/patch': 'names its operation',
  'POST /blocks/:noteId/:blockId/anchor': 'a mark, which stands there or not',
  'POST /shares/note/:id/versions/:versionId/restore': async ({ ann }) => {
    const { id, version } = await make<Note>(ann, '/notes', words)
    await ann.ask(`/notes/${id}`, { method: 'PUT', body: { content: 'Weeds', version } })
    const { body } = await ann.ask<{ versions: NoteVersion[] }>(`/shares/note/${id}/versions`)
    const path = `/shares/note/${id}/versions/${body.versions.at(-1)?.id}/restore`
    return { path, body: {}, makes: `note_versions WHERE noteId = '${id}' AND changeType = 'restore'` }
  },
  'POST /tags': () => ({ path: '/tags', body: { name: 'red' }, other: { name: 'blue' }, makes: 'tags' }),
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
    makes: 'mindmaps',
  }),
  'POST /mindmap-folders': () => {
    return { path: '/mindmap-folders', body: { name: 'Beds' }, other: { name: 'Trees' }, makes: 'mindmap_folders' }
  },
  'POST /diary': () => {
    return { path: '/diary', body: { contentText: 'Rain' }, other: { contentText: 'Sun' }, makes: 'moments' }
  },
  'POST /diary/attachments': () => ({
    path: '/diary/attachments',
    body: formWith(picture()),
    makes: 'attachments',
  }),
  'POST /attachments': async ({ ann }) => {
    const { id: noteId } = await make(ann, '/notes', words)
    return { path: '/attachments', body: formWith(anyFile(), { noteId }), makes: 'attachments' }
  },
  'POST /attachment-folders': () => {
    const path = '/attachment-folders'
    return { path, body: { name: 'Beds' }, other: { name: 'Trees' }, makes: 'attachment_folders' }
  },
  'POST /files/upload': () => ({ path: '/files/upload', body: formWith(anyFile()), makes: 'attachments' }),
  'POST /files/batch-delete': 'names the files',
}
