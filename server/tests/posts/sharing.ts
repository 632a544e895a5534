/*
 * Holds the cases for sharing notes, publishing notebooks and inviting people. Ann creates what is
 * shared and obtains a token or code from the server; then ann herself, ben or a visitor without
 * an account sends the request under test. The steps depend on each other, since each needs an id
 * or token from the answer before it. All of this happens before the first count, so only the last
 * request is measured.
 */
import type { NotebookPublication } from '@/api/routes/publication'
import type { NoteShare } from '@/api/routes/sharing'
import { type Posts, post } from './post'

/**
 * Sent before a visitor comments on a published note. That visitor neither verifies nor joins, so
 * access must be public and comments allowed.
 */
const publication = { accessMode: 'public', permission: 'write', allowComment: true, allowEdit: true }

export const sharingPosts: Posts = {
  'POST /shares': async ({ ann }) => {
    const { id: noteId } = await post(ann, '/notes', { title: 'Beds' })
    // The same note is shared twice with different permissions. These are two requests, so the
    // note must end up with two shares.
    const [body, other] = [
      { noteId, permission: 'view' },
      { noteId, permission: 'edit' },
    ]
    return { path: '/shares', body, other, adds: 'note_shares' }
  },
  'POST /shares/note/:id/comments': async ({ ann }) => {
    const { id } = await post(ann, '/notes', { title: 'Beds' })
    const [body, other] = [{ content: 'Roses?' }, { content: 'Tulips?' }]
    return { path: `/shares/note/${id}/comments`, body, other, adds: 'note_comments' }
  },
  'POST /shared/:token/verify': 'a key, of which there may be many',
  'POST /shared/:token/comments': async ({ ann, server }) => {
    const { id: noteId } = await post(ann, '/notes', { title: 'Beds' })
    // The permission has to allow comments, as the guest writes one through this share.
    const { shareToken } = await post<NoteShare>(ann, '/shares', { noteId, permission: 'comment' })
    // The same session header goes with the opening of the note and, through `headers` in the
    // case, with each comment. The guest thus stays one and the same for the server.
    const [client, headers] = [server.visitor(), { 'X-Share-Session': 'session-of-a-guest' }]
    // The guest opens the shared note before commenting on it.
    await client.ask(`/shared/${shareToken}/content`, { headers })
    const comment = (content: string) => ({ content, guestName: 'Jo' })
    const path = `/shared/${shareToken}/comments`
    return {
      client,
      path,
      headers,
      body: comment('Roses?'),
      other: comment('Tulips?'),
      adds: 'note_comments',
    }
  },
  'POST /shared/notebook-public/:token/verify': 'a key, of which there may be many',
  'POST /shared/notebook-public/:token/notes/:noteId/comments': async ({ ann, server }) => {
    const { id: notebookId } = await post(ann, '/notebooks', { name: 'Garden' })
    // The note is put into the notebook, because the comment path names both the notebook's token
    // and the note.
    const { id: noteId } = await post(ann, '/notes', { title: 'Beds', notebookId })
    const putPublication = { method: 'PUT', body: publication }
    // Publishing is a PUT, so `post` can't be used. The token in its answer opens the notebook to
    // the visitor.
    const { token } = (await ann.ask<NotebookPublication>(`/notebooks/${notebookId}/publication`, putPublication)).body
    const comment = (content: string) => ({ content, nickname: 'Jo' })
    const path = `/shared/notebook-public/${token}/notes/${noteId}/comments`
    return {
      client: server.visitor(),
      path,
      body: comment('Roses?'),
      other: comment('Tulips?'),
      adds: 'publication_comments',
    }
  },
  'POST /shared/notebook-public/:token/join': 'somebody is a member, or not',
  'POST /notebooks/share/:token/join': async ({ ann, ben }) => {
    const { id } = await post(ann, '/notebooks', { name: 'Garden' })
    // The link may be used once. A repetition must get the first answer again and not count as
    // another use.
    const { token } = await post<{ token: string }>(ann, `/notebooks/${id}/share-link`, {
      role: 'viewer',
      maxUses: 1,
    })
    // Ben joins, since ann owns the notebook already. The body is empty; the token in the path
    // says everything.
    return { client: ben, path: `/notebooks/share/${token}/join`, body: {}, adds: 'node_grants' }
  },
  'POST /notebooks/:id/members': 'a role, of which somebody has one',
  'POST /notebooks/:id/transfer-owner': 'one owner',
  'POST /notebooks/:id/share-link': async ({ ann }) => {
    const { id } = await post(ann, '/notebooks', { name: 'Garden' })
    return { path: `/notebooks/${id}/share-link`, body: { role: 'viewer' }, adds: 'notebook_invitations' }
  },
  'POST /workspaces': () => {
    return { path: '/workspaces', body: { name: 'Team' }, other: { name: 'Friends' }, adds: 'workspaces' }
  },
  'POST /workspaces/join': async ({ ann, ben }) => {
    const { id } = await post(ann, '/workspaces', { name: 'Team' })
    // As with the notebook link, one use is allowed, so repeating the request must not spend a
    // second one. Here the code travels in the body, not in the path.
    const { code } = await post<{ code: string }>(ann, `/workspaces/${id}/invites`, {
      role: 'viewer',
      maxUses: 1,
    })
    // Ann's own membership, if it is a row in this table, is there before the count, so the one
    // new row is ben's.
    return { client: ben, path: '/workspaces/join', body: { code }, adds: 'workspace_members' }
  },
  'POST /workspaces/:id/leave': 'somebody is a member, or not',
  'POST /workspaces/:id/invites': async ({ ann }) => {
    const { id } = await post(ann, '/workspaces', { name: 'Team' })
    // The roles make two different requests, and each must create an invitation of its own.
    const [body, other] = [{ role: 'viewer' }, { role: 'editor' }]
    return { path: `/workspaces/${id}/invites`, body, other, adds: 'workspace_invites' }
  },
}
