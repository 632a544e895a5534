/*
 * Stores and serves moments: a paged timeline, counts, creation, merged edits, deletion and the
 * files they show. Files are uploaded first, and a moment then refers to them by id. Creating and
 * editing validate the input with `readMoment` and write the row together with its `file_uses` in
 * one transaction. Notices to other clients follow after the transaction, as does the deletion of
 * files that an edit left unused, so that a rollback can't lose a file.
 */
import { randomUUID } from 'node:crypto'
import type { DiaryPost, DiaryStats, DiaryTimeline, MomentMedia } from '@/api/routes/diary'
import { createAttachments } from '../files/attachments'
import { isFileInUse } from '../files/fileUses'
import { mediaTypeOf } from '../files/mediaType'
import { HttpError, invalid, notFound } from '../httpError'
import { serverTimestamp } from '../notes/time'
import { localDay, startOfDay, timeZoneOf } from '../requests/clientTime'
import { anyLength, countOf, type Input, inputOf, textOf, textsOf, valuesOf } from '../requests/input'
import { parseStoredJson } from '../requests/json'
import { createLastSentMergeBase } from '../requests/lastSentMergeBase'
import { isFirstDelivery } from '../requests/newestWriteCheck'
import { createSaveMerger } from '../requests/saveMerger'
import { permissionOf } from '../rights/access'
import type { IdParams, RouteFamily, SpaceQuery } from '../services'
import { timeOf } from '../tasks/tasks'
import type { Principal, Resource, SignedInUser, Space } from '../types'

/**
 * Raw query text. `from` and `to` take a day or a timestamp, and "all" as `mediaType` means no
 * filter.
 */
type Filters = SpaceQuery['Querystring'] & { from?: string; to?: string; mediaType?: string; mood?: string; q?: string }

/**
 * A row as selected by `columns`. `media` is still JSON text here; `toPost` parses it.
 */
interface StoredMoment extends Space {
  id: string
  contentText: string
  mood: string
  media: string
  createdAt: string
  creatorName: string | null
}

/**
 * The creator is looked up only for moments in a workspace and is null otherwise. The stored
 * author name comes first, then the display name unless it is empty, then the username.
 */
const columns = `moments.id, moments.userId, moments.workspaceId, contentText, mood, media, moments.createdAt,
  (SELECT COALESCE(moments.authorName, NULLIF(displayName, ''), username) FROM users
     WHERE users.id = moments.userId AND moments.workspaceId IS NOT NULL) AS creatorName`

/** Fields of which the latest value counts. The others are merged, see `createSaveMerger`. */
const unmergedFields = ['mood', 'createdAt']
/**
 * Contains both `media` and `images`, because `readMedia` accepts either.
 */
const sentFields = ['contentText', 'media', 'images', ...unmergedFields]
const maxPictures = 9
/**
 * In bytes: 10 MiB for a picture and 100 MiB for a video.
 */
const maxSize = { image: 10 * 2 ** 20, video: 100 * 2 ** 20 }
const pageSize = 20
const moods = 'happy excited peaceful thinking tired sad angry sick love cool laugh shock'.split(' ')

/** Short dated posts with pictures or a video. */
export const diaryRoutes: RouteFamily = (app, services) => {
  const { db, auth, files, transaction, access: allAccess, realtime } = services
  const access = allAccess.forFeature('diaries')
  const attachments = createAttachments(services)
  const mergeSave = createSaveMerger(db)
  const withLastSentBase = createLastSentMergeBase(db)
  const findMoment = db.prepare(`SELECT ${columns} FROM moments WHERE id = ?`)
  const findFile = db.prepare('SELECT userId, mimeType FROM attachments WHERE id = ?')

  // Loads a moment and checks the right on it. A missing row is passed on as undefined, and the
  // cast in the last line relies on `access.require` throwing in that case.
  function requireMoment(user: Principal, id: string, right: 'read' | 'write' | 'maintain'): StoredMoment {
    const row = findMoment.get(id) as StoredMoment | undefined
    access.require(user, right, row && { ...row, node: null })
    return row as StoredMoment
  }

  function withAccessUrls<T extends object>(user: Principal, response: T, posts: readonly DiaryPost[]) {
    const ids = posts.flatMap(({ media }) => media.map(({ id }) => id))
    return { ...response, accessUrls: attachments.signedUrlsFor(user, ids) }
  }

  // Builds the condition shared by the timeline and the stats, so that both cover the same moments
  // for the same query. Placeholders are matched by position, so a condition and its values must
  // be added together and in the same order.
  function momentFilter(user: Principal, space: Resource, query: Filters, zone: string) {
    const { where, values } = allAccess.rowFilter(user, space, 'read', { table: 'moments' })
    const conditions = [where]
    const boundValues: unknown[] = [...values]
    function addCondition(condition: string, ...more: unknown[]): void {
      conditions.push(condition)
      boundValues.push(...more)
    }
    // Timestamps are strings and compared as text, so they all need one format that sorts by time.
    if (query.from) addCondition('createdAt >= ?', instantFor(query.from, zone))
    // A day as `to` stands for its start and is exclusive: the 8th includes moments up to the end
    // of the 7th. A timestamp as `to` is inclusive.
    if (query.to) addCondition(isDay(query.to) ? 'createdAt < ?' : 'createdAt <= ?', instantFor(query.to, zone))
    if (query.mediaType && query.mediaType !== 'all') addCondition('mediaType = ?', query.mediaType)
    if (query.mood) addCondition('mood = ?', query.mood)
    // `instr` instead of `LIKE`, so that "%" finds a percent sign.
    if (query.q?.trim()) addCondition('instr(lower(contentText), lower(?)) > 0', query.q.trim())
    return { where: conditions.join(' AND '), values: boundValues }
  }

  app.get<{ Querystring: Filters & { cursor?: string; limit?: string } }>(
    '/diary/timeline',
    (request): DiaryTimeline => {
      const user = auth.requireUser(request)
      const space = access.openSpace(user, request.query.workspaceId)
      const { where, values } = momentFilter(user, space, request.query, timeZoneOf(request))
      const [time = '', id = ''] = request.query.cursor?.split('|') ?? []
      const limit = countOf(request.query.limit, pageSize, 200)
      // The row comparison uses the same two columns as the sorting, so moments with equal times
      // are neither skipped nor repeated between pages. One row more than the limit is read: with
      // a limit of 20, a 21st row sets `hasMore` and is not returned.
      const rows = db
        .prepare(
          `SELECT ${columns} FROM moments WHERE ${where} ${time ? 'AND (moments.createdAt, moments.id) < (?, ?)' : ''}
           ORDER BY moments.createdAt DESC, moments.id DESC LIMIT ?`,
        )
        .all(...values, ...(time ? [time, id] : []), limit + 1) as StoredMoment[]
      const items = rows.slice(0, limit).map(toPost)
      const hasMore = rows.length > limit
      const last = items.at(-1)
      // Sent as `permission` for a workspace only; the answer for a personal space lacks the
      // field.
      const right = access.rightsOn(user, space)?.right
      return withAccessUrls(
        user,
        {
          items,
          hasMore,
          nextCursor: hasMore && last ? `${last.createdAt}|${last.id}` : null,
          ...(space.workspaceId && right && { permission: permissionOf(right) }),
        },
        items,
      )
    },
  )

  app.get<{ Querystring: Filters }>('/diary/stats', (request) => {
    const user = auth.requireUser(request)
    const zone = timeZoneOf(request)
    const space = access.openSpace(user, request.query.workspaceId)
    const { where, values } = momentFilter(user, space, request.query, zone)
    const today = startOfDay(localDay(zone), zone)
    // A comparison yields 1 or 0 in SQLite, so its sum counts the moments since midnight in the
    // device's zone. `today` is bound first, because its placeholder precedes those of the WHERE
    // clause.
    return db
      .prepare(`SELECT COUNT(*) AS total, COALESCE(SUM(createdAt >= ?), 0) AS todayCount FROM moments WHERE ${where}`)
      .get(today, ...values) as DiaryStats
  })

  /** A moment may only contain files that its author has uploaded or that it already shows. */
  function readMedia(user: Principal, input: Input, before?: readonly MomentMedia[]): MomentMedia[] {
    // `media` holds objects with an id, `images` plain ids. `images` is used only if `media` is
    // missing or empty.
    const mediaFieldIds = valuesOf(input, 'media')?.map((item) => textOf(inputOf(item), 'id') ?? '') ?? []
    const ids = mediaFieldIds.length > 0 ? mediaFieldIds : (textsOf(input, 'images') ?? [])
    // The set drops repeated ids and keeps the order of their first appearance: a, b, a becomes a,
    // b.
    const media = [...new Set(ids)].map((id): MomentMedia => {
      const existing = before?.find((item) => item.id === id)
      const file = findFile.get(id) as { userId: string; mimeType: string } | undefined
      // An unknown id and the file of someone else get the same answer. The type below is read
      // from the stored file row, not from the input.
      if (!file || (!existing && file.userId !== user.id)) throw notFound()
      return { id, type: file.mimeType.startsWith('video/') ? 'video' : 'image', mimeType: file.mimeType }
    })
    const videos = media.filter(({ type }) => type === 'video').length
    // Two videos, a video with a picture, and ten pictures are all refused.
    if (videos > 1 || (videos === 1 && media.length > 1) || media.length > maxPictures) {
      const [en, zh] = ['A moment takes nine pictures or one video', '一条说说最多包含 9 张图片或 1 个视频']
      // In an edit, the list can be the result of a merge. Six pictures of this user and four
      // added by others make ten, although nobody sent too many, hence the longer message.
      if (!before) throw invalid(`${en}.`, zh)
      throw invalid(`${en}, and others have added some meanwhile.`, `${zh}，其他人在此期间已添加了一些`)
    }
    return media
  }

  // Turns input into the columns to store, for new moments and edits alike. A field missing from
  // the input keeps its value from `before`. Both callers use the keys of the result as column
  // names, so a key added here needs a column in `moments`.
  function readMoment(user: Principal, input: Input, before?: StoredMoment) {
    const existing = before && parseStoredJson<MomentMedia[]>(before.media)
    // If neither list is sent, the stored media are kept without checking their files again.
    const media = 'media' in input || 'images' in input ? readMedia(user, input, existing) : (existing ?? [])
    const contentText = (textOf(input, 'contentText', anyLength) ?? before?.contentText ?? '').trim()
    const mood = textOf(input, 'mood') ?? before?.mood ?? ''
    // Runs after the stored values were filled in, so an edit may clear the text as long as media
    // remain.
    if (!contentText && media.length === 0) throw invalid('This moment is empty.', '内容不能为空')
    if (contentText.length > 100_000) {
      throw new HttpError(413, 'TOO_LARGE', { en: 'This text is too long.', zh: '内容过长' })
    }
    if (mood && !moods.includes(mood)) throw invalid('This mood is unknown.', '未知的心情')
    // The first item can decide `mediaType`, because a video never shares a moment with pictures.
    // Without media it is "text".
    return {
      contentText,
      mood,
      media: JSON.stringify(media),
      mediaType: media[0]?.type ?? 'text',
      createdAt: timeOf(input, 'createdAt') ?? before?.createdAt ?? serverTimestamp(),
      updatedAt: serverTimestamp(),
    }
  }

  // Brings `file_uses` in line with the media of a moment. If a and b are recorded and the new
  // list is b and c, the row of a is deleted, b stays and c is added. Call it in the transaction
  // that writes the moment, so that the two can't disagree.
  function updateFileUses(momentId: string, media: string): void {
    const ids = parseStoredJson<MomentMedia[]>(media).map(({ id }) => id)
    db.prepare('DELETE FROM file_uses WHERE momentId = ? AND attachmentId NOT IN (SELECT value FROM json_each(?))').run(
      momentId,
      JSON.stringify(ids),
    )
    for (const id of ids) {
      db.prepare('INSERT OR IGNORE INTO file_uses (momentId, attachmentId) VALUES (?, ?)').run(momentId, id)
    }
  }

  // Reads the moment back from the database, so that the answer shows what was stored, including
  // the creator's name. The id must belong to an existing row.
  function getMoment(user: Principal, id: string) {
    const post = toPost(findMoment.get(id) as StoredMoment)
    return withAccessUrls(user, post, [post])
  }

  function notifyOthers(user: SignedInUser, { userId, workspaceId }: Space): void {
    realtime.publishList('moments', { userId, workspaceId, node: null }, user)
  }

  app.post<SpaceQuery>('/diary', (request) => {
    const user = auth.requireUser(request)
    const input = inputOf(request.body)
    const space = access.openSpace(user, request.query.workspaceId, 'write')
    // An empty key counts as none. Without a key, a resent moment can't be recognized and is
    // stored again.
    const clientKey = textOf(input, 'clientKey')?.slice(0, 200) || null
    const post = transaction(() => {
      const existing = clientKey
        ? db.prepare('SELECT id FROM moments WHERE userId = ? AND clientKey = ?').pluck().get(user.id, clientKey)
        : undefined
      // A repeated key returns the stored moment and changes nothing, even if the text differs.
      // Keys are looked up per user, so two users may send the same one.
      if (existing) return getMoment(user, existing as string)
      const fields = { id: randomUUID(), userId: user.id, workspaceId: space.workspaceId, clientKey }
      const row = { ...fields, ...readMoment(user, input) }
      const names = Object.keys(row)
      db.prepare(
        `INSERT INTO moments (${names.join(', ')}) VALUES (${names.map((name) => `@${name}`).join(', ')})`,
      ).run(row)
      updateFileUses(row.id, row.media)
      // Records what was sent: a client that missed the response sends it again, perhaps with further changes.
      if (clientKey)
        withLastSentBase(user, `moment ${row.id}`, { ...input, writer: clientKey.slice(0, 100), base: {} }, sentFields)
      const stored = getMoment(user, row.id)
      // Resent after it was deleted: the client gets a normal answer, and the moment stays deleted.
      const isDeleted = clientKey && !isFirstDelivery(db, `moment ${user.id} ${clientKey}`, row.contentText)
      // The row is inserted and removed again within the transaction. That way the answer is built
      // as for any other moment, and the row never becomes visible to others.
      if (isDeleted) db.prepare('DELETE FROM moments WHERE id = ?').run(row.id)
      return stored
    })
    // Sent after the transaction, so that a client that reloads at once finds the new moment.
    notifyOthers(user, space)
    return post
  })

  // Deletes those of the given files that nothing uses any more. The check and the deletion of the
  // row share a transaction, so no new use can come between them, and the file on disk goes only
  // after its row. A file that belongs to a note matches no row because of `noteId IS NULL`, and
  // is therefore kept.
  async function deleteUnusedFiles(ids: readonly string[]): Promise<void> {
    for (const id of ids) {
      const isDeleted = transaction(() => {
        if (isFileInUse(db, id)) return false
        return db.prepare('DELETE FROM attachments WHERE id = ? AND noteId IS NULL').run(id).changes > 0
      })
      if (isDeleted) await files.remove(id)
    }
  }

  app.put<IdParams>('/diary/:id', async (request) => {
    const user = auth.requireUser(request)
    // Reading, merging and writing share one transaction, so a save from another client can't fall
    // in between and be overwritten.
    const stored = transaction(() => {
      const before = requireMoment(user, request.params.id, 'write')
      // The merge compares the fields in the form in which clients receive and send them, not as
      // stored JSON.
      const { contentText, media, images } = toPost(before)
      const texts = { contentText, media, images }
      const input = mergeSave(user, `moment ${before.id}`, inputOf(request.body), texts, unmergedFields)
      const row = readMoment(user, input, before)
      db.prepare(
        `UPDATE moments SET ${Object.keys(row)
          .map((name) => `${name} = @${name}`)
          .join(', ')} WHERE id = @id`,
      ).run({ ...row, id: before.id })
      updateFileUses(before.id, row.media)
      // Returns the moment as it was before the edit. Its media are the candidates for deletion
      // below: files that are still shown are in use and stay, dropped ones may go.
      return before
    })
    notifyOthers(user, stored)
    await deleteUnusedFiles(mediaIds(stored))
    return getMoment(user, request.params.id)
  })

  app.delete<IdParams>('/diary/:id', async (request) => {
    const user = auth.requireUser(request)
    // Loaded before the deletion, because its space and its media ids are needed afterwards.
    const stored = requireMoment(user, request.params.id, 'maintain')
    db.prepare('DELETE FROM moments WHERE id = ?').run(stored.id)
    notifyOthers(user, stored)
    await deleteUnusedFiles(mediaIds(stored))
    return { success: true }
  })

  app.post<SpaceQuery>('/diary/attachments', async (request) => {
    const user = auth.requireUser(request)
    const file = await attachments.receive(request, user, () => {
      const { workspaceId } = access.openSpace(user, request.query.workspaceId, 'write')
      return { workspaceId }
    })
    // The first 64 bytes of the stored file decide the type, not what the client claims.
    const mimeType = mediaTypeOf(await files.readStart(file.id, 64))
    const type = mimeType?.startsWith('video/') ? 'video' : 'image'
    // The upload already has a row and a file at this point, so a refusal must remove both. A file
    // of 12 MiB is too large as a picture but accepted as a video. SVG is refused like an unknown
    // type; such files can carry scripts.
    if (!mimeType || mimeType === 'image/svg+xml' || file.size > maxSize[type]) {
      db.prepare('DELETE FROM attachments WHERE id = ?').run(file.id)
      await files.remove(file.id)
      if (!mimeType || mimeType === 'image/svg+xml') {
        throw invalid('This file type is not supported.', '不支持该文件类型')
      }
      throw new HttpError(413, 'TOO_LARGE', { en: 'This file is too large.', zh: '文件过大' })
    }
    // `readMedia` later relies on this stored type to tell videos from pictures.
    db.prepare('UPDATE attachments SET mimeType = ? WHERE id = ?').run(mimeType, file.id)
    return { id: file.id, type, mimeType, accessUrls: file.accessUrls }
  })

  app.get<{ Querystring: { ids?: string } }>('/diary/attachments/access/urls', (request) => {
    const user = auth.requireUser(request)
    // Ids after the 200th are ignored without an error.
    const ids = (request.query.ids ?? '').split(',').slice(0, 200)
    return { urls: attachments.signedUrlsFor(user, ids) }
  })

  app.get<IdParams>('/diary/attachments/:id', { config: { open: true } }, (request, reply) =>
    attachments.serve(request, reply, request.params.id.toLowerCase()),
  )

  /** Keeps files in use: another window may still hold the draft of a moment that was posted. */
  app.delete<IdParams>('/diary/attachments/:id', async (request) => {
    const user = auth.requireUser(request)
    const { id } = request.params
    const file = findFile.get(id) as { userId: string } | undefined
    // Only the uploader may delete a file here. Others get the same answer as for a file that
    // doesn't exist.
    if (!file || file.userId !== user.id) throw notFound()
    if (isFileInUse(db, id)) {
      throw new HttpError(409, 'ATTACHMENT_IN_USE', { en: 'This file is in use.', zh: '文件正在使用中' })
    }
    await deleteUnusedFiles([id])
    return { success: true }
  })
}

/**
 * Converts a row to the form that clients get. `images` repeats the ids of the pictures in
 * `media`. The user id is included only together with a creator name, and thus only for moments in
 * a workspace.
 */
function toPost({ id, userId, contentText, mood, media: stored, createdAt, creatorName }: StoredMoment): DiaryPost {
  const media = parseStoredJson<MomentMedia[]>(stored)
  const images = media.filter(({ type }) => type === 'image').map(({ id }) => id)
  return { id, contentText, mood, media, images, createdAt, ...(creatorName && { creatorName, userId }) }
}

const mediaIds = ({ media }: Pick<StoredMoment, 'media'>) => parseStoredJson<MomentMedia[]>(media).map(({ id }) => id)

/**
 * Checks the shape only, so a thirteenth month passes as well.
 */
const isDay = (text: string) => /^\d{4}-\d{2}-\d{2}$/.test(text)

/** Converts a day to the timestamp of its start in the device's time zone. Timestamps are returned unchanged. */
const instantFor = (text: string, zone: string) => (isDay(text) ? startOfDay(text, zone) : text)
