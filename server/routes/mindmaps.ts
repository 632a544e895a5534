/*
 * Stores mind maps and their folders, and tells other clients about changes. Handlers resolve the
 * user, load the row through a method that checks the needed right, write, and then notify. Saves
 * use optimistic locking: new data is accepted only on the current version, and each change of
 * data raises it by one. Deleting merely marks a map, and its content is erased later, at the
 * start or on another deletion.
 */
import { randomUUID } from 'node:crypto'
import type { MindMap, MindMapFolder } from '@/api/records'
import { isRecord } from '@/lib/isRecord'
import { afterCommit } from '../data/db'
import { HttpError, invalid } from '../httpError'
import { serverTimestamp } from '../notes/time'
import { spaceFilter, spaceIdOf } from '../notes/tree'
import { anyLength, type Input, idOf, inputOf, numberOf, requiredText, textOf } from '../requests/input'
import { parseJson } from '../requests/json'
import { createSaveMerger } from '../requests/saveMerger'
import { permissionOf } from '../rights/access'
import type { IdParams, RouteFamily, SpaceQuery } from '../services'
import type { Principal, Right, SignedInUser, Space } from '../types'

/**
 * The row as SQLite holds it, with 0 or 1 for the star; permission isn't stored but worked out for
 * each user.
 */
type StoredMap = Omit<MindMap, 'starred' | 'permission'> & { starred: 0 | 1 }
type StoredFolder = MindMapFolder & Space

/**
 * 30 days in milliseconds: 30 × 86,400,000 = 2,592,000,000.
 */
const deletedRetention = 30 * 86_400_000

/**
 * Leaves out data, so lists stay small; requireMap adds it. The creator's name is filled only for
 * maps in workspaces and falls back to the username if the display name is empty.
 */
const fields = `id, userId, workspaceId, title, version, createdAt, updatedAt, starred, folderId,
  (SELECT COALESCE(NULLIF(displayName, ''), username) FROM users
     WHERE users.id = mindmaps.userId AND mindmaps.workspaceId IS NOT NULL) AS creatorName`

/** Mind maps and their folders. A map is always saved as a whole, together with the version it is based on. */
export const mindMapRoutes: RouteFamily = (app, { db, auth, access: allAccess, transaction, realtime }) => {
  const access = allAccess.forFeature('mindmaps')
  const mergeSave = createSaveMerger(db)

  // Loads a map that isn't deleted and checks the right in one step. An unknown id reaches
  // access.require as undefined, so handlers never continue without a map.
  function requireMap(user: Principal, id: string, right: Right): StoredMap {
    const find = db.prepare(`SELECT ${fields}, data FROM mindmaps WHERE id = ? AND isDeleted = 0`)
    const map = find.get(id) as StoredMap | undefined
    return access.require(user, right, map && { ...map, node: null })
  }

  // Always asks for the right to write, because its callers change the folder or put something
  // into it.
  function requireFolder(user: Principal, id: string): StoredFolder {
    const folder = db.prepare('SELECT * FROM mindmap_folders WHERE id = ?').get(id) as StoredFolder | undefined
    return access.require(user, 'write', folder && { ...folder, node: null })
  }

  // Turns a row into the answer for one user: node is dropped and the star becomes a boolean.
  // Permission is added only for maps that aren't the user's own personal ones.
  function toResponse(user: Principal, { node: _, ...map }: StoredMap & { node?: null }): MindMap {
    const userRights = access.rightsOn(user, { ...map, node: null })
    const isOwn = map.workspaceId === null && map.userId === user.id
    return {
      ...map,
      starred: map.starred === 1,
      ...(userRights && !isOwn && { permission: permissionOf(userRights.right) }),
    }
  }

  function notifyOthers(user: SignedInUser, { userId, workspaceId }: Space): void {
    realtime.publishList('mindmaps', { userId, workspaceId, node: null }, user)
  }

  app.get<SpaceQuery>('/mindmaps', (request) => {
    const user = auth.requireUser(request)
    const space = access.openSpace(user, request.query.workspaceId)
    const maps = db
      .prepare(
        `SELECT ${fields} FROM mindmaps WHERE isDeleted = 0 AND ${spaceFilter(space)} ORDER BY updatedAt DESC, id`,
      )
      .all(spaceIdOf(space)) as StoredMap[]
    return maps.map((map) => toResponse(user, map))
  })

  app.post<SpaceQuery>('/mindmaps', (request) => {
    const user = auth.requireUser(request)
    const space = access.openSpace(user, request.query.workspaceId, 'write')
    const input = inputOf(request.body)
    const title = titleOf(input) ?? ''
    const root = { id: 'root', text: title, children: [] }
    // Without data from the client, the map starts as a single root that bears the title.
    const map = {
      id: randomUUID(),
      userId: user.id,
      workspaceId: space.workspaceId,
      title,
      data: dataOf(input) ?? JSON.stringify({ root }),
      now: serverTimestamp(),
    }
    db.prepare(
      `INSERT INTO mindmaps (id, userId, workspaceId, title, data, createdAt, updatedAt)
       VALUES (@id, @userId, @workspaceId, @title, @data, @now, @now)`,
    ).run(map)
    notifyOthers(user, map)
    // Reads the row back, because the insert leaves version, star and folder to the database.
    return toResponse(user, requireMap(user, map.id, 'read'))
  })

  app.get<IdParams>('/mindmaps/:id', (request) => {
    const user = auth.requireUser(request)
    return toResponse(user, requireMap(user, request.params.id, 'read'))
  })

  app.put<IdParams>('/mindmaps/:id', (request) => {
    const user = auth.requireUser(request)
    const { id } = request.params
    // Loading, comparing and writing share one transaction, so the version can't change between
    // the check and the update.
    return transaction(() => {
      const map = requireMap(user, id, 'write')
      const input = mergeSave(user, `map ${id}`, inputOf(request.body), { title: map.title })
      // A missing title falls back to the stored one, while missing data stays undefined and
      // counts as unchanged.
      const [title = map.title, data, version] = [titleOf(input), dataOf(input), numberOf(input, 'version')]
      const isDataChanged = data !== undefined && data !== map.data
      const isRenamed = title !== map.title
      // With version 2 stored, different data based on version 1 ends in a 409 that names version
      // 2. Identical data passes, so a client may repeat a save whose answer got lost. A request
      // without a version skips this check.
      if (isDataChanged && version !== undefined && version !== map.version) {
        const message = { en: 'Somebody has changed this mind map meanwhile.', zh: '该思维导图已被其他人修改' }
        throw new HttpError(409, 'VERSION_CONFLICT', message, { currentVersion: map.version })
      }
      // A save that changes nothing writes nothing, so updatedAt and the order of the list stay as
      // they are.
      if (isDataChanged || isRenamed) {
        db.prepare('UPDATE mindmaps SET title = ?, data = ?, version = version + ?, updatedAt = ? WHERE id = ?').run(
          title,
          data ?? map.data,
          isDataChanged ? 1 : 0,
          serverTimestamp(),
          id,
        )
      }
      const saved = requireMap(user, id, 'read')
      // Waits for the commit, so that others never hear of a save that was rolled back. Changed
      // data is published with the map itself, a new title through the list.
      afterCommit(db, () => {
        if (isDataChanged) realtime.publishMindMap({ ...saved, node: null }, user)
        if (isRenamed) notifyOthers(user, saved)
      })
      return toResponse(user, saved)
    })
  })

  /** Erases the content of deleted maps after a month. Until then, administrators can restore it from the database. */
  function eraseOldDeletedMaps(): void {
    const cutoff = serverTimestamp(new Date(Date.now() - deletedRetention))
    // For deleted maps, updatedAt is the time of deletion. Timestamps such as 2020-01-01 00:00:00
    // compare correctly as text. Rows that are already empty are left alone.
    db.prepare("UPDATE mindmaps SET data = '' WHERE isDeleted = 1 AND updatedAt < ? AND data <> ''").run(cutoff)
  }

  // Runs once when the routes are set up, so old content also goes if nobody deletes another map.
  eraseOldDeletedMaps()
  app.delete<IdParams>('/mindmaps/:id', (request) => {
    const user = auth.requireUser(request)
    const map = requireMap(user, request.params.id, 'maintain')
    // The fresh timestamp starts the retention period, which is why the erasing right after it
    // spares this map.
    db.prepare('UPDATE mindmaps SET isDeleted = 1, updatedAt = ? WHERE id = ?').run(serverTimestamp(), map.id)
    eraseOldDeletedMaps()
    notifyOthers(user, map)
    return { success: true }
  })

  // Flips the star. It sits in the map's own row, so everybody with access sees the same one, and
  // changing it takes the right to write.
  app.patch<IdParams>('/mindmaps/:id/star', (request) => {
    const user = auth.requireUser(request)
    const map = requireMap(user, request.params.id, 'write')
    const { id, starred } = map
    db.prepare('UPDATE mindmaps SET starred = ? WHERE id = ?').run(1 - starred, id)
    notifyOthers(user, map)
    // Here starred still holds the old value, so 0 means that the star has just been set.
    return { starred: starred === 0 }
  })

  app.patch<IdParams>('/mindmaps/:id/move', (request) => {
    const user = auth.requireUser(request)
    // A missing folderId becomes null, which takes the map out of its folder.
    const folderId = idOf(inputOf(request.body), 'folderId') ?? null
    const map = requireMap(user, request.params.id, 'write')
    if (folderId !== null) {
      const folder = requireFolder(user, folderId)
      // Equal workspaces are enough within a workspace. Two personal items both have null there,
      // so their owners must match as well.
      const isSameSpace = folder.workspaceId === map.workspaceId && (folder.workspaceId || folder.userId === map.userId)
      if (!isSameSpace) {
        throw invalid('The folder belongs to another space.', '文件夹不属于同一空间', 'CROSS_WORKSPACE_MOVE_FORBIDDEN')
      }
    }
    db.prepare('UPDATE mindmaps SET folderId = ? WHERE id = ?').run(folderId, map.id)
    notifyOthers(user, map)
    return { success: true }
  })

  app.get<SpaceQuery>('/mindmap-folders', (request) => {
    const user = auth.requireUser(request)
    const space = access.openSpace(user, request.query.workspaceId)
    return db
      .prepare(`SELECT id, name, parentId FROM mindmap_folders WHERE ${spaceFilter(space)} ORDER BY createdAt, name`)
      .all(spaceIdOf(space)) as MindMapFolder[]
  })

  app.post<SpaceQuery>('/mindmap-folders', (request): MindMapFolder => {
    const user = auth.requireUser(request)
    const space = access.openSpace(user, request.query.workspaceId, 'write')
    const folder = { id: randomUUID(), name: requiredText(inputOf(request.body), 'name', 200), parentId: null }
    db.prepare(
      `INSERT INTO mindmap_folders (id, userId, workspaceId, name, createdAt)
       VALUES (@id, @userId, @workspaceId, @name, @createdAt)`,
    ).run({ ...folder, userId: user.id, workspaceId: space.workspaceId, createdAt: serverTimestamp() })
    notifyOthers(user, space)
    return folder
  })

  app.patch<IdParams>('/mindmap-folders/:id', (request): MindMapFolder => {
    const user = auth.requireUser(request)
    const folder = requireFolder(user, request.params.id)
    const { id, parentId } = folder
    const name = requiredText(inputOf(request.body), 'name', 200)
    db.prepare('UPDATE mindmap_folders SET name = ? WHERE id = ?').run(name, id)
    notifyOthers(user, folder)
    return { id, name, parentId }
  })

  /** Deletes a folder. Its maps move out of it, and its subfolders move up one level. */
  app.delete<IdParams>('/mindmap-folders/:id', (request) => {
    const user = auth.requireUser(request)
    const folder = requireFolder(user, request.params.id)
    const { id, parentId } = folder
    // Subfolders are attached to the parent before the folder goes: with A > B > C, deleting B
    // leaves C in A, and deleting a top folder gives them null. No statement here touches the
    // maps; clearing their folderId is left to the database schema.
    transaction(() => {
      db.prepare('UPDATE mindmap_folders SET parentId = ? WHERE parentId = ?').run(parentId, id)
      db.prepare('DELETE FROM mindmap_folders WHERE id = ?').run(id)
    })
    notifyOthers(user, folder)
    return { success: true }
  })
}

/**
 * Allows up to 10,000 characters. A missing title stays undefined, which lets callers tell it from
 * an empty one.
 */
function titleOf(input: Input): string | undefined {
  const title = textOf(input, 'title')
  if (title && title.length > 10_000) throw invalid('This title is too long.', '标题过长')
  return title
}

/**
 * Lifts the usual length limit for texts, since a map arrives as one string, and checks its shape
 * before it is stored.
 */
function dataOf(input: Input): string | undefined {
  const data = textOf(input, 'data', anyLength)
  if (data !== undefined && !hasRoot(data)) throw invalid('This is no mind map.', '思维导图数据无效')
  return data
}

/**
 * Looks no deeper than the root: {"root":{}} passes, [] doesn't.
 */
function hasRoot(data: string): boolean {
  const map = parseJson(data)
  return isRecord(map) && isRecord(map.root)
}
