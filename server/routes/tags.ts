/*
 * Manages the tags of a space and their links to notes. Handlers find the user, then check the
 * tag, the note or the space, change the database, and finally announce the changed list to the
 * space. There are two ways to get at a tag: changing the tag itself needs rights on it, while
 * tagging a note needs the right to write that note and to see the tag. Whether a tag can be seen
 * is decided by the same listing that the users get.
 */
import { randomUUID } from 'node:crypto'
import type { Tag } from '@/api/records'
import { mergeChange } from '@/lib/mergeChange'
import { forbidden, notFound } from '../httpError'
import { createNodeLibrary, crossWorkspace } from '../notes/nodeLibrary'
import type { StoredNote } from '../notes/notes'
import { findOrCreateTag, listTags } from '../notes/tags'
import { serverTimestamp } from '../notes/time'
import { isSameSpace, spaceFilter, spaceIdOf } from '../notes/tree'
import { colorOf, inputOf, requiredText, textOf } from '../requests/input'
import type { IdParams, RouteFamily, SpaceQuery } from '../services'
import type { Resource, Right, SignedInUser } from '../types'

interface NoteTagParams {
  Params: { noteId: string; tagId: string }
}

type StoredTag = Omit<Tag, 'workspaceId'> & Resource

const colors = ['#58a6ff', '#7ee787', '#f778ba', '#d2a8ff', '#ffa657', '#79c0ff', '#e3b341', '#ff7b72']
/**
 * Goes through the eight colors in turn: with 9 existing tags, 9 % 8 = 1 gives the second color.
 * The fallback is there for the type checker, as the remainder is always a valid index.
 */
const nextColor = (count: number) => colors[count % colors.length] ?? '#58a6ff'
const forReading = { config: { scope: 'tags:read' } } as const
const forWriting = { config: { scope: 'tags:write' } } as const
/**
 * Adding a tag to a note twice has the same result as adding it once, so this route needs no
 * protection against repeated requests.
 */
const forTagging = { config: { scope: 'tags:write', skipsIdempotency: true } } as const

export const tagRoutes: RouteFamily = (app, services) => {
  const { auth, access, db, transaction, realtime } = services
  const library = createNodeLibrary(services)

  // `node` is selected as NULL because rights are checked on a `Resource`, which has this field.
  // It is not part of the API, so handlers remove it before they return a tag.
  const findTag = (id: string) =>
    db.prepare('SELECT id, userId, workspaceId, name, color, NULL AS node FROM tags WHERE id = ?').get(id) as
      | StoredTag
      | undefined

  // Passes the tag itself as the space to list, so the tag is looked for among those that this
  // user gets to see there.
  const canSee = (user: SignedInUser, tag: StoredTag) => listTags(services, user, tag).some(({ id }) => id === tag.id)

  /** Users with rights on only a part of a space can use the tags of the notes that they see. */
  function requireTagForNote(user: SignedInUser, note: StoredNote, id: string): StoredTag {
    const tag = findTag(id)
    // Missing tags and tags of other spaces are left to the general check. It may return a tag of
    // another space to a user with rights there, so the caller still has to compare the spaces.
    if (!tag || !isSameSpace(note, tag)) return access.require(user, 'write', tag)
    // Answers as if the tag didn't exist, so that its existence isn't given away.
    if (!canSee(user, tag)) throw notFound()
    return tag
  }

  /** Tokens limited to certain folders can't change tags, because other notes use them as well. */
  function requireTag(user: SignedInUser, id: string, right: Right): StoredTag {
    if (user.token?.notebooks) throw forbidden()
    const tag = access.require(user, right, findTag(id))
    if (!canSee(user, tag)) throw notFound()
    return tag
  }

  /** Lists the tags of a space, or of the space that a note belongs to. */
  app.get<{ Querystring: SpaceQuery['Querystring'] & { noteId?: string } }>('/tags', forReading, (request) => {
    const user = auth.requireUser(request)
    const { workspaceId, noteId } = request.query
    // A note can stand for its space here, because it carries the same fields that identify one.
    const space = noteId ? library.note(user, noteId, 'read') : access.openSpace(user, workspaceId)
    const tags = listTags(services, user, space)
    // For tokens limited to certain folders, tags with a count of 0 are left out.
    return user.token?.notebooks ? tags.filter(({ noteCount }) => noteCount) : tags
  })

  app.post<SpaceQuery>('/tags', forWriting, (request) => {
    const user = auth.requireUser(request)
    const input = inputOf(request.body)
    const name = requiredText(input, 'name', 100)
    const noteId = textOf(input, 'noteId')
    // With a note, the right to write that note is enough. Without one, the user must be allowed
    // to write to the space.
    if (noteId) {
      const note = library.note(user, noteId, 'write')
      const tag = transaction(() => createNoteTag(note, name, colorOf(input)))
      // Announced after the transaction, so clients that reload the list in response find the new
      // tag.
      realtime.publishList('tags', note, user)
      return tag
    }
    const space = access.openSpace(user, textOf(input, 'workspaceId') ?? request.query.workspaceId, 'write')
    // Looking for the name and inserting the tag belong together: otherwise two requests could
    // both find nothing and create the same tag twice.
    const tag = transaction(() => {
      const tags = listTags(services, user, space)
      const existing = tags.find((tag) => tag.name === name)
      // An existing tag is returned as it is, even if the request names another color.
      if (existing) return existing
      const color = colorOf(input) ?? nextColor(tags.length)
      const tag = { id: randomUUID(), userId: user.id, workspaceId: space.workspaceId, name, color }
      db.prepare(
        `INSERT INTO tags (id, userId, workspaceId, name, color, createdAt)
         VALUES (@id, @userId, @workspaceId, @name, @color, @createdAt)`,
      ).run({ ...tag, createdAt: serverTimestamp() })
      return { ...tag, noteCount: 0 }
    })
    realtime.publishList('tags', space, user)
    return tag
  })

  /** Creates a tag for a note in the note's space and adds it. Needs only the right to write the note. */
  function createNoteTag(note: StoredNote, name: string, color?: string): Tag {
    // The filter and its parameter must come from the same note, as the filter's SQL is written
    // for that note's kind of space.
    const count = db
      .prepare(`SELECT COUNT(*) FROM tags WHERE ${spaceFilter(note)}`)
      .pluck()
      .get(spaceIdOf(note))
    const { id } = findOrCreateTag(db, note, { name, color: color ?? nextColor(count as number) })
    addToNote(note.id, id)
    // Read back from the database because the tag may have existed before, with a color other than
    // the one passed above.
    const { node: _, ...tag } = findTag(id) as StoredTag
    return tag
  }

  // `OR IGNORE` turns a link that already exists into no change instead of an error.
  // `createNoteTag` can use this constant although it stands above it, because it runs only when a
  // request arrives.
  const addToNote = (noteId: string, tagId: string) =>
    db.prepare('INSERT OR IGNORE INTO note_tags (noteId, tagId) VALUES (?, ?)').run(noteId, tagId)

  app.put<IdParams>('/tags/:id', forWriting, (request): Tag => {
    const user = auth.requireUser(request)
    const stored = requireTag(user, request.params.id, 'write')
    const { node: _, ...tag } = stored
    const input = mergeChange(inputOf(request.body))
    // A name that isn't sent stays as it is, but one that is sent has to pass the same check as
    // for a new tag.
    const name = input.name === undefined ? tag.name : requiredText(input, 'name', 100)
    const color = colorOf(input) ?? tag.color
    db.prepare('UPDATE tags SET name = ?, color = ? WHERE id = ?').run(name, color, tag.id)
    // Uses `stored` rather than `tag`, because the space is passed on as a complete resource,
    // including `node`.
    realtime.publishList('tags', stored, user)
    return { ...tag, name, color }
  })

  app.delete<IdParams>('/tags/:id', forWriting, (request) => {
    const user = auth.requireUser(request)
    // Deleting asks for `maintain`, whereas renaming asks for `write`, because a deleted tag is
    // lost to all notes that use it.
    const tag = requireTag(user, request.params.id, 'maintain')
    db.prepare('DELETE FROM tags WHERE id = ?').run(tag.id)
    realtime.publishList('tags', tag, user)
    return { success: true }
  })

  app.post<NoteTagParams>('/tags/note/:noteId/tag/:tagId', forTagging, (request) => {
    const user = auth.requireUser(request)
    const note = library.note(user, request.params.noteId, 'write')
    const tag = requireTagForNote(user, note, request.params.tagId)
    // Needed although the tag was checked: a user with rights in both spaces gets this far with a
    // tag from the other one.
    if (!isSameSpace(note, tag)) throw crossWorkspace()
    addToNote(note.id, tag.id)
    realtime.publishList('tags', note, user)
    return { success: true }
  })

  app.delete<NoteTagParams>('/tags/note/:noteId/tag/:tagId', forWriting, (request) => {
    const user = auth.requireUser(request)
    const note = library.note(user, request.params.noteId, 'write')
    // The tag itself isn't looked up, as the right to write the note is enough to remove a link
    // from it. If there is no such link, no row is deleted and the answer is still a success.
    db.prepare('DELETE FROM note_tags WHERE noteId = ? AND tagId = ?').run(note.id, request.params.tagId)
    realtime.publishList('tags', note, user)
    return { success: true }
  })
}
