import { randomUUID } from 'node:crypto'
import type { Tag } from '@/api/records'
import { colorOf, inputOf, requiredText, textOf } from '../input'
import { createLibrary, crossWorkspace } from '../notes/library'
import { listTags } from '../notes/tags'
import { serverTimestamp } from '../notes/time'
import { isSameSpace } from '../notes/tree'
import { forbidden } from '../refusal'
import type { InSpace, OneThing, RouteFamily } from '../services'
import type { Right, SignedInUser, Thing } from '../types'

interface TagOnNote {
  Params: { noteId: string; tagId: string }
}

type StoredTag = Omit<Tag, 'workspaceId'> & Thing

/** New tags take these in turn. */
const colors = ['#58a6ff', '#7ee787', '#f778ba', '#d2a8ff', '#ffa657', '#79c0ff', '#e3b341', '#ff7b72']
const forWriting = { config: { scope: 'tags:write' } } as const

export const tagRoutes: RouteFamily = (app, services) => {
  const { auth, access, db, transaction } = services
  const library = createLibrary(services)

  function tagOf(user: SignedInUser, id: string, right: Right): StoredTag {
    const tag = db.prepare('SELECT id, userId, workspaceId, name, color, NULL AS node FROM tags WHERE id = ?').get(id)
    return access.require(user, right, tag as StoredTag | undefined)
  }

  /** A program that may enter certain folders changes no tag, since the notes of all others carry it, too. */
  function ownTag(user: SignedInUser, id: string, right: Right): StoredTag {
    if (user.token?.notebooks) throw forbidden()
    return tagOf(user, id, right)
  }

  app.get<InSpace>('/tags', { config: { scope: 'tags:read' } }, (request) => {
    const user = auth.requireUser(request)
    const tags = listTags(services, user, access.openSpace(user, request.query.workspaceId))
    return user.token?.notebooks ? tags.filter(({ noteCount }) => noteCount) : tags
  })

  app.post<InSpace>('/tags', forWriting, (request) => {
    const user = auth.requireUser(request)
    const input = inputOf(request.body)
    const space = access.openSpace(user, textOf(input, 'workspaceId') ?? request.query.workspaceId, 'write')
    const name = requiredText(input, 'name', 100)
    return transaction(() => {
      const tags = listTags(services, user, space)
      const known = tags.find((tag) => tag.name === name)
      if (known) return known
      const color = colorOf(input) ?? colors[tags.length % colors.length] ?? '#58a6ff'
      const tag = { id: randomUUID(), userId: user.id, workspaceId: space.workspaceId, name, color }
      db.prepare(
        `INSERT INTO tags (id, userId, workspaceId, name, color, createdAt)
         VALUES (@id, @userId, @workspaceId, @name, @color, @createdAt)`,
      ).run({ ...tag, createdAt: serverTimestamp() })
      return { ...tag, noteCount: 0 }
    })
  })

  app.put<OneThing>('/tags/:id', forWriting, (request): Tag => {
    const { node: _, ...tag } = ownTag(auth.requireUser(request), request.params.id, 'write')
    const input = inputOf(request.body)
    const name = input.name === undefined ? tag.name : requiredText(input, 'name', 100)
    const color = colorOf(input) ?? tag.color
    db.prepare('UPDATE tags SET name = ?, color = ? WHERE id = ?').run(name, color, tag.id)
    return { ...tag, name, color }
  })

  app.delete<OneThing>('/tags/:id', forWriting, (request) => {
    const tag = ownTag(auth.requireUser(request), request.params.id, 'maintain')
    db.prepare('DELETE FROM tags WHERE id = ?').run(tag.id)
    return { success: true }
  })

  app.post<TagOnNote>('/tags/note/:noteId/tag/:tagId', forWriting, (request) => {
    const user = auth.requireUser(request)
    const note = library.note(user, request.params.noteId, 'write')
    const tag = tagOf(user, request.params.tagId, 'write')
    if (!isSameSpace(note, tag)) throw crossWorkspace()
    db.prepare('INSERT OR IGNORE INTO note_tags (noteId, tagId) VALUES (?, ?)').run(note.id, tag.id)
    return { success: true }
  })

  app.delete<TagOnNote>('/tags/note/:noteId/tag/:tagId', forWriting, (request) => {
    const note = library.note(auth.requireUser(request), request.params.noteId, 'write')
    db.prepare('DELETE FROM note_tags WHERE noteId = ? AND tagId = ?').run(note.id, request.params.tagId)
    return { success: true }
  })
}
