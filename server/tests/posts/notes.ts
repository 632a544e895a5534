import type { Note } from '@/api/records'
import type { NoteVersion } from '@/api/routes/sharing'
import { createRecord, formWith, type Posts, picture, textFile } from './post'

const noteFields = { title: 'Beds', content: '# One\n\nRoses\n\n# Two\n\nTulips', contentFormat: 'markdown' }

export const notePosts: Posts = {
  'POST /notebooks': () => ({
    path: '/notebooks',
    body: { name: 'Garden' },
    other: { name: 'Pond' },
    createsRowIn: 'notebooks',
  }),
  'POST /notes': () => ({
    path: '/notes',
    body: noteFields,
    other: { ...noteFields, title: 'Trees' },
    createsRowIn: 'notes',
  }),
  'POST /knowledge-tree/nodes': () => {
    const node = { path: '/knowledge-tree/nodes', body: { title: 'Beds', nodeType: 'markdown' } }
    return { ...node, other: { title: 'Trees', nodeType: 'markdown' }, createsRowIn: 'notes' }
  },
  'POST /note-transfers': async ({ ann }) => {
    const [note, moved] = [
      await createRecord<Note>(ann, '/notes', noteFields),
      await createRecord<Note>(ann, '/notes', noteFields),
    ]
    const { id: team } = await createRecord(ann, '/workspaces', { name: 'Team' })
    const path = '/note-transfers'
    const transferOf = ({ id, version }: Note, mode: string, place: object) => ({
      sourceNoteIds: [id],
      expectedVersions: { [id]: version },
      mode,
      ...place,
    })
    const inTeam = { targetWorkspaceId: team }
    const folders = [
      await createRecord(ann, '/notebooks', { name: 'Copies', workspaceId: team }),
      await createRecord(ann, '/notebooks', { name: 'More copies', workspaceId: team }),
    ]
    const [firstTarget, secondTarget] = folders.map(({ id }) => ({ ...inTeam, targetNotebookId: id }))
    return [
      {
        path,
        body: transferOf(note, 'copy', firstTarget!),
        other: transferOf(note, 'copy', secondTarget!),
        createsRowIn: 'notes',
      },
      { path, body: transferOf(moved, 'move', firstTarget!), createsRowIn: 'notes WHERE workspaceId IS NOT NULL' },
    ]
  },
  'POST /knowledge-tree/nodes/:id/unlock': 'a key, of which there may be many',
  'POST /note-transfers/preview': 'a question',
  'POST /notes/:id/split': async ({ ann }) => {
    const { id, version } = await createRecord<Note>(ann, '/notes', noteFields)
    return {
      path: `/notes/${id}/split`,
      body: { version, headingLevel: 1, sectionIndexes: [1] },
      createsRowIn: 'notes',
    }
  },
  'POST /notes/:id/split/:operationId/undo': 'what was taken back stays so',
  'POST /notes/:id/yjs/release-room': 'closes a document',
  'POST /notes/:id/yjs/exchange': 'an update, which changes nothing when it comes again',
  'POST /notes/:id/yjs/subdocuments/:sectionId': 'an update, which changes nothing when it comes again',
  'POST /blocks/:noteId/patch': 'names its operation',
  'POST /blocks/:noteId/:blockId/anchor': 'a mark, which stands there or not',
  'POST /shares/note/:id/versions/:versionId/restore': async ({ ann }) => {
    const { id, version } = await createRecord<Note>(ann, '/notes', noteFields)
    await ann.ask(`/notes/${id}`, { method: 'PUT', body: { content: 'Weeds', version } })
    const { body } = await ann.ask<{ versions: NoteVersion[] }>(`/shares/note/${id}/versions`)
    const path = `/shares/note/${id}/versions/${body.versions.at(-1)?.id}/restore`
    return { path, body: {}, createsRowIn: `note_versions WHERE noteId = '${id}' AND changeType = 'restore'` }
  },
  'POST /tags': () => ({ path: '/tags', body: { name: 'red' }, other: { name: 'blue' }, createsRowIn: 'tags' }),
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
    createsRowIn: 'mindmaps',
  }),
  'POST /mindmap-folders': () => {
    return {
      path: '/mindmap-folders',
      body: { name: 'Beds' },
      other: { name: 'Trees' },
      createsRowIn: 'mindmap_folders',
    }
  },
  'POST /diary': () => {
    return { path: '/diary', body: { contentText: 'Rain' }, other: { contentText: 'Sun' }, createsRowIn: 'moments' }
  },
  'POST /diary/attachments': () => ({
    path: '/diary/attachments',
    body: formWith(picture()),
    createsRowIn: 'attachments',
  }),
  'POST /attachments': async ({ ann }) => {
    const { id: noteId } = await createRecord(ann, '/notes', noteFields)
    return { path: '/attachments', body: formWith(textFile(), { noteId }), createsRowIn: 'attachments' }
  },
  'POST /attachment-folders': () => {
    const path = '/attachment-folders'
    return { path, body: { name: 'Beds' }, other: { name: 'Trees' }, createsRowIn: 'attachment_folders' }
  },
  'POST /files/upload': () => ({ path: '/files/upload', body: formWith(textFile()), createsRowIn: 'attachments' }),
  'POST /files/batch-delete': 'names the files',
}
