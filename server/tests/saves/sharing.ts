/*
 * Maps routes that save sharing settings to the way two edits of the same record combine. An entry
 * is either a sentence about the route or an object whose setUp creates the record through the API
 * and returns a path, two edits and a reader. Both edits start from base: mine and theirs change
 * different parts of it, and merged holds the fields read should give once both are applied.
 * Set-up requests run in sequence, since later ones need ids or tokens from earlier answers.
 */
import type { Note, Notebook, User } from '@/api/records'
import type { PersonalAccessToken } from '@/api/routes/accounts'
import type { NotebookPermissionOverrides, NotebookPublication } from '@/api/routes/publication'
import type { NotebookShareLink, NoteShare } from '@/api/routes/sharing'
import type { TestClient } from '../testServer'
import type { Saves } from './save'

/**
 * Drops the status and returns only the body, so a refused request shows up as missing fields in
 * the caller, not as an exception here.
 */
const post = async <T>(client: TestClient, path: string, body: object) =>
  (await client.ask<T>(path, { method: 'POST', body })).body

const createFolder = async (client: TestClient, name = 'Garden') =>
  (await post<Notebook>(client, '/notebooks', { name })).id

/**
 * Computed once at load, 24 hours ahead, so an edit and its merged result hold the identical
 * string.
 */
const tomorrow = new Date(Date.now() + 86_400_000).toISOString()

export const sharingSaves: Saves = {
  'PATCH /notebooks/:id/publication/comments/:commentId': 'whether a comment is hidden, or settled',
  'PATCH /notebooks/:id/members/:userId': 'a role, which nobody changes back unseen',
  'POST /notebooks/:id/share-link': 'A new invitation: where one stands already, it is refused.',
  'PUT /knowledge-tree/nodes/:id/permissions': 'a role, which nobody changes back unseen',
  'PATCH /shares/note/:id/comments/:commentId/resolve': 'whether a comment is settled',
  'PUT /shares/:id': {
    clientFunction: 'useNoteShares.save',
    // Mine changes only maxViews, theirs everything else, so merged takes 5 from one and the rest
    // from the other. The password is sent as text but looked for only as hasPassword.
    async setUp({ ann }) {
      const { id: noteId } = await post<Note>(ann, '/notes', { title: 'Beds' })
      const base = { permission: 'edit', expiresAt: null, maxViews: null }
      const link = await post<NoteShare>(ann, '/shares', { noteId, permission: 'edit' })
      return {
        path: `/shares/${link.id}`,
        base,
        mine: { ...base, maxViews: 5 },
        theirs: { ...base, permission: 'view', expiresAt: tomorrow, password: 'tulip' },
        read: async () => (await ann.ask(`/shares/${link.id}`)).body,
        merged: { permission: 'view', expiresAt: tomorrow, maxViews: 5, hasPassword: true },
      }
    },
  },
  'PUT /notebooks/:id/publication': {
    clientFunction: 'useSharingScope.savePublication',
    async setUp({ ann }) {
      const path = `/notebooks/${await createFolder(ann)}/publication`
      // Sent as booleans but expected back as numbers: allowReshare true in mine becomes 1 in
      // merged.
      const switches = { allowDownload: true, allowComment: false, allowEdit: true, allowReshare: false }
      const settings = { accessMode: 'link', permission: 'write', expiresAt: null, ...switches }
      // This first PUT creates the publication, and its token joins base so that both edits carry
      // the same one.
      const { body } = await ann.ask<NotebookPublication>(path, { method: 'PUT', body: settings })
      const base = { ...settings, token: body.token }
      const stricter = { accessMode: 'password', permission: 'read', allowEdit: false, allowDownload: false }
      return {
        path,
        base,
        mine: { ...base, allowReshare: true },
        theirs: { ...base, ...stricter, secret: 'tulip' },
        read: async () => (await ann.ask(path)).body,
        merged: { accessMode: 'password', hasSecret: true, permission: 'read', allowDownload: 0, allowReshare: 1 },
      }
    },
  },
  'PATCH /notebooks/:id/share-link': {
    clientFunction: 'useSharingScope.saveInvite',
    async setUp({ ann }) {
      // The same path serves to create, change and read the invitation. It has to be posted before
      // there is a token for base.
      const path = `/notebooks/${await createFolder(ann)}/share-link`
      const settings = { role: 'editor', maxUses: null, expiresAt: null }
      const { token } = await post<NotebookShareLink>(ann, path, settings)
      const base = { ...settings, token }
      return {
        path,
        base,
        mine: { ...base, maxUses: 5 },
        theirs: { ...base, role: 'viewer', expiresAt: tomorrow },
        read: async () => (await ann.ask(path)).body,
        merged: { role: 'viewer', expiresAt: tomorrow, maxUses: 5 },
      }
    },
  },
  'PUT /notebooks/:id/permission-overrides/:userId': {
    clientFunction: 'useNotebookSharing.changeRule',
    async setUp({ ann, ben }) {
      const rules = `/notebooks/${await createFolder(ann)}/permission-overrides`
      // A rule belongs to one user, so Ben's id completes the path, while Ann makes the requests.
      const path = `${rules}/${(await ben.ask<User>('/me')).body.id}`
      const base = { permission: 'read', allowDownload: true, allowReshare: true }
      await ann.ask(path, { method: 'PUT', body: base })
      return {
        path,
        base,
        mine: { ...base, permission: 'comment' },
        theirs: { ...base, allowDownload: false, allowReshare: false },
        // Reads the list of rules. The notebook is new and has a rule for Ben alone, so his is at
        // index 0.
        read: async () => (await ann.ask<NotebookPermissionOverrides>(rules)).body.direct[0],
        merged: { permission: 'comment', allowDownload: 0, allowReshare: 0 },
      }
    },
  },
  'PATCH /tokens/:id/resources': {
    clientFunction: 'AccessTokensPage.edit',
    async setUp({ ann }) {
      const entry = async (name: string) => {
        return {
          notebookId: await createFolder(ann, name),
          notebookName: name,
          permission: 'write',
          includeDescendants: false,
        }
      }
      const [beds, letters, pots] = [await entry('Beds'), await entry('Letters'), await entry('Pots')]
      const base = { resourceMode: 'restricted', notebookResources: [beds, letters] }
      await post(ann, '/tokens', { ...base, name: 'Reader', scopes: ['notes:read'], expiresInDays: 30 })
      // Finds the id for the path and later reads the outcome. It takes the first token listed, so
      // Ann must have no other ahead of it.
      const read = async () => (await ann.ask<{ tokens: PersonalAccessToken[] }>('/tokens')).body.tokens[0]
      // Mine includes subfolders for Beds and Letters and adds Pots; theirs makes Beds read-only
      // and removes Letters. Merged keeps both changes to Beds, leaves Letters out although mine
      // edited it, and keeps Pots.
      const [withSubfolders, readOnly] = [{ includeDescendants: true }, { permission: 'read' }]
      return {
        path: `/tokens/${(await read())?.id}/resources`,
        base,
        mine: { ...base, notebookResources: [{ ...beds, ...withSubfolders }, { ...letters, ...withSubfolders }, pots] },
        theirs: { ...base, notebookResources: [{ ...beds, ...readOnly }] },
        read,
        merged: { notebookResources: [{ ...beds, ...withSubfolders, ...readOnly }, pots] },
      }
    },
  },
}
