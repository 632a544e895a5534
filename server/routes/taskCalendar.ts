/*
 * Offers a user's dated tasks to external calendars in two ways: under a secret address, and as
 * copies uploaded to object storages. Both use the same file, which is built from the database on
 * each occasion. A user has one feed with the settings, and the targets for copies belong to it. A
 * timer uploads each copy whose content has changed since the last upload; the stored hash tells
 * so, and failed uploads are repeated after growing pauses. Secrets and tokens are sealed in the
 * database.
 */
import { createHash, randomBytes, randomUUID } from 'node:crypto'
import type { FastifyRequest } from 'fastify'
import type { CalendarExportTarget, CalendarFeed } from '@/api/routes/habits'
import { messageOf } from '@/lib/errors'
import { mergeChange } from '@/lib/mergeChange'
import { type ObjectStorage, openObjectStorage } from '../files/objectStorage'
import { errorTextOf, invalid, type LocalizedText, localizerFor, notFound } from '../httpError'
import { timeZoneOf } from '../requests/clientTime'
import { flagOf, type Input, inputOf, numberOf, textOf } from '../requests/input'
import { parseStoredJson } from '../requests/json'
import { connectionFingerprint, mergeConnection } from '../rights/serviceConnections'
import type { IdParams, RouteFamily } from '../services'
import { type CalendarTask, writeTaskCalendar } from '../tasks/calendarFile'
import { createTaskStore } from '../tasks/tasks'

/**
 * A row of the table. SQLite has no booleans, so the flags are 0 or 1 and are converted for the
 * API by `feedResponse`.
 */
interface StoredFeed {
  id: string
  userId: string
  sealedToken: string
  enabled: number
  includeCompleted: number
  includeDescription: number
  defaultAlarmMinutes: number
  timeZone: string
  lastAccessedAt: string | null
}

/**
 * A row as stored: flags are numbers, the secret is sealed, and the fields that `toExportTarget`
 * computes are missing.
 */
type StoredTarget = Omit<CalendarExportTarget, 'enabled' | 'usePathStyle' | 'publicUrl' | 'connection'> & {
  enabled: number
  usePathStyle: number
  sealedSecret: string
  /**
   * Hash of the last file uploaded to the current place, or null if none is known there. Both the
   * timer and the public link depend on it.
   */
  storedHash: string | null
  /**
   * Failed uploads since the last success or the last edit. The pause before the next try grows
   * with it.
   */
  failures: number
  nextTryAt: string | null
}

/**
 * Together with the secret, these fields form the connection, from which the fingerprint sent to
 * clients is made.
 */
const connectionFields = ['endpoint', 'region', 'bucket', 'accessKeyId'] as const
const alarmMinutes = [0, 5, 10, 30, 60, 1440]
const fileType = 'text/calendar; charset=utf-8'
/**
 * In milliseconds. It is both the interval of the timer and the first pause after a failed upload.
 */
const copyInterval = 5 * 60_000
const maxRetryDelay = 60 * 60_000

/** Only the latest events are included, because anybody who knows the address may request the file repeatedly. */
const maxEvents = 10_000
/**
 * Total for all descriptions in one file, counted in characters.
 */
const maxDescriptionLength = 1_000_000

/** Tasks for external calendars: a secret link, and copies in an object storage. */
export const taskCalendarRoutes: RouteFamily = (app, services) => {
  const { db, auth, secrets } = services
  const store = createTaskStore(services)

  function findFeed(userId: string): StoredFeed | undefined {
    return db.prepare('SELECT * FROM task_calendars WHERE userId = ?').get(userId) as StoredFeed | undefined
  }

  function feedResponse(feed: StoredFeed | undefined): { feed: CalendarFeed | null } {
    if (!feed) return { feed: null }
    const { id, enabled, includeCompleted, includeDescription, defaultAlarmMinutes, lastAccessedAt } = feed
    return {
      feed: {
        id,
        token: secrets.unseal(feed.sealedToken),
        enabled: enabled === 1,
        includeCompleted: includeCompleted === 1,
        includeDescription: includeDescription === 1,
        defaultAlarmMinutes,
        lastAccessedAt,
      },
    }
  }

  // The token is stored twice, for two purposes: sealed, so that the owner can be shown the
  // address again, and as a hash, by which a request for the file finds its feed. Both must be
  // replaced together, or the address shown would no longer work.
  function createToken() {
    const token = randomBytes(32).toString('base64url')
    return { sealedToken: secrets.seal(token), tokenHash: hashOf(token) }
  }

  function requireFeed(request: FastifyRequest): StoredFeed {
    const feed = findFeed(auth.requireUser(request).id)
    if (!feed) throw notFound()
    return feed
  }

  app.get('/task-calendar/feed', (request) => {
    const user = auth.requireUser(request)
    const zone = timeZoneOf(request)
    // The calendar follows the time zone in which its owner last opened these settings. The last
    // condition avoids a write when the zone is the same.
    db.prepare('UPDATE task_calendars SET timeZone = ? WHERE userId = ? AND timeZone <> ?').run(zone, user.id, zone)
    return feedResponse(findFeed(user.id))
  })

  /** Enables the calendar link. An existing link is kept. */
  app.post('/task-calendar/feed', { config: { skipsIdempotency: true } }, (request) => {
    const user = auth.requireUser(request)
    // A token is made in any case, but on a conflict only `enabled` changes. The new token is then
    // dropped, and calendars that already use the address keep working.
    db.prepare(
      `INSERT INTO task_calendars (id, userId, sealedToken, tokenHash, timeZone)
       VALUES (@id, @userId, @sealedToken, @tokenHash, @timeZone) ON CONFLICT (userId) DO UPDATE SET enabled = 1`,
    ).run({ id: randomUUID(), userId: user.id, timeZone: timeZoneOf(request), ...createToken() })
    return feedResponse(findFeed(user.id))
  })

  app.patch('/task-calendar/feed', (request) => {
    const feed = requireFeed(request)
    const input = mergeChange(inputOf(request.body))
    // Fields that weren't sent keep their stored value, here and in the update below.
    const minutes = numberOf(input, 'defaultAlarmMinutes') ?? feed.defaultAlarmMinutes
    if (!alarmMinutes.includes(minutes)) throw invalid('This alarm is not offered.', '不支持该提醒时间')
    db.prepare(
      `UPDATE task_calendars SET enabled = ?, includeCompleted = ?, includeDescription = ?, defaultAlarmMinutes = ?
       WHERE id = ?`,
    ).run(
      flagOf(input, 'enabled') ?? feed.enabled,
      flagOf(input, 'includeCompleted') ?? feed.includeCompleted,
      flagOf(input, 'includeDescription') ?? feed.includeDescription,
      minutes,
      feed.id,
    )
    return feedResponse(findFeed(feed.userId))
  })

  app.post('/task-calendar/feed/rotate-token', (request) => {
    const feed = requireFeed(request)
    // The old address stops working at once, because its hash is no longer in the table.
    db.prepare('UPDATE task_calendars SET sealedToken = @sealedToken, tokenHash = @tokenHash WHERE id = @id').run({
      id: feed.id,
      ...createToken(),
    })
    return feedResponse(findFeed(feed.userId))
  })

  /** The calendar file with the user's tasks in all spaces that they may still read. */
  function buildCalendarFile(feed: StoredFeed): string {
    const owner = { id: feed.userId }
    const spaces = db.prepare('SELECT DISTINCT workspaceId FROM tasks WHERE userId = ?').pluck().all(feed.userId) as (
      | string
      | null
    )[]
    // Rights are checked whenever the file is built, so tasks disappear from it once their owner
    // can't read the space any more.
    const readable = spaces.filter((workspaceId) =>
      store.access.may(owner, 'read', { userId: feed.userId, workspaceId, node: null }),
    )
    // `isCompleted <= ?` covers both settings: with 0 only open tasks match, with 1 completed ones
    // do too. `IN` never matches NULL, so tasks without a workspace need a substitute value, which
    // must be the same in the condition and in the list passed to it. Sorting by the latest date
    // first makes the limit drop the oldest tasks.
    const tasks = db
      .prepare(
        `SELECT id, substr(title, 1, 500) AS title, substr(description, 1, 2000) AS description, isCompleted, dueAt, dueDate,
           updatedAt,
           (SELECT json_group_array(offsetMinutes) FROM task_reminders
            WHERE taskId = tasks.id AND task_reminders.userId = tasks.userId AND enabled = 1) AS reminders
         FROM tasks WHERE userId = ? AND (dueDate IS NOT NULL OR dueAt IS NOT NULL) AND isCompleted <= ?
           AND COALESCE(workspaceId, '') IN (SELECT value FROM json_each(?))
         ORDER BY COALESCE(dueAt, dueDate) DESC, id LIMIT ${maxEvents}`,
      )
      .all(feed.userId, feed.includeCompleted, JSON.stringify(readable.map((id) => id ?? ''))) as (Omit<
      CalendarTask,
      'reminders'
    > & { reminders: string })[]
    // Starting at 0 leaves out all descriptions, as the test below asks for more than 0.
    let remainingLength = feed.includeDescription === 1 ? maxDescriptionLength : 0
    return writeTaskCalendar(
      tasks.map(({ description, reminders, ...task }) => {
        // Depends on the order of the tasks: the latest ones get their descriptions until the
        // limit is used up. With descriptions of 2,000 characters, the 499th leaves 2,000 and is
        // included; the 500th leaves 0 and is not. The length never grows again, so all later ones
        // are empty as well, even short ones.
        remainingLength -= description.length
        return { ...task, description: remainingLength > 0 ? description : '', reminders: parseStoredJson(reminders) }
      }),
      { ...feed, includeDescription: feed.includeDescription === 1 },
    )
  }

  // Open to requests without a sign-in, since calendar programs only know the address. The token
  // in it takes the place of one.
  app.get<{ Params: { token: string } }>('/calendar/ics/:token', { config: { open: true } }, (request, reply) => {
    const feed = db
      .prepare('SELECT * FROM task_calendars WHERE tokenHash = ? AND enabled = 1')
      .get(hashOf(request.params.token)) as StoredFeed | undefined
    // Comparing with 0 also refuses a user whose row no longer exists. Unknown tokens, disabled
    // feeds and disabled users get the same answer.
    if (!feed || auth.userRow(feed.userId)?.isDisabled !== 0) throw notFound()
    const now = Date.now()
    // Calendar programs may ask often, so the time is written only if the stored one is more than
    // a minute old. A feed that was never read counts as last read in 1970.
    if (now - Date.parse(feed.lastAccessedAt ?? '1970-01-01') > 60_000) {
      db.prepare('UPDATE task_calendars SET lastAccessedAt = ? WHERE id = ?').run(new Date(now).toISOString(), feed.id)
    }
    const file = buildCalendarFile(feed)
    // The tag is made from the content, so it changes exactly when the file does. `no-cache` lets
    // clients keep the file but makes them ask each time, and the answer can then be an empty 304.
    const etag = `"${hashOf(file)}"`
    reply.headers({ 'Content-Type': fileType, 'Cache-Control': 'private, no-cache', ETag: etag })
    // The header may list several tags, and proxies may mark them as weak. For `W/"a", "b"`, both
    // `"a"` and `"b"` are compared.
    const isCached = request.headers['if-none-match']?.split(',').some((one) => one.trim().replace(/^W\//, '') === etag)
    return isCached ? reply.status(304).send() : reply.send(file)
  })

  function target(request: FastifyRequest<IdParams>): StoredTarget {
    const user = auth.requireUser(request)
    // The user is part of the query, so the id of somebody else's target is answered like one that
    // doesn't exist.
    const found = db
      .prepare('SELECT * FROM task_calendar_copies WHERE id = ? AND userId = ?')
      .get(request.params.id, user.id) as StoredTarget | undefined
    if (!found) throw notFound()
    return found
  }

  // The owner's role is read each time a storage is opened, so a change of role also applies to
  // existing targets. The converted fields must follow `...stored`, because they replace the raw
  // ones.
  function storageOf(stored: StoredTarget): Promise<ObjectStorage> {
    return openObjectStorage({
      ...stored,
      secretAccessKey: secrets.unseal(stored.sealedSecret),
      usePathStyle: stored.usePathStyle === 1,
      allowPrivateNetwork: auth.userRow(stored.userId)?.role === 'admin',
    })
  }

  /** Deletes the file of a target, unless another target uses the same path. Returns `false` if the file remains. */
  async function removeFile(stored: StoredTarget): Promise<boolean> {
    // Only the same user's targets need comparing, as the path contains the user's id. Comparing
    // the results of `keyOf` treats the prefixes `a` and `/a/` as equal.
    const isShared = (
      db
        .prepare('SELECT * FROM task_calendar_copies WHERE userId = ? AND id <> ?')
        .all(stored.userId, stored.id) as StoredTarget[]
    ).some(
      (other) => other.endpoint === stored.endpoint && other.bucket === stored.bucket && keyOf(other) === keyOf(stored),
    )
    // Nothing is left behind in either case: a shared file still belongs to the other target, and
    // without a hash no upload is on record.
    if (isShared || !stored.storedHash) return true
    try {
      await (await storageOf(stored)).remove(keyOf(stored))
      return true
    } catch (error) {
      // The error isn't passed on, so a storage that can't be reached doesn't keep the user from
      // changing or deleting the target.
      console.warn('A calendar stays in its object storage:', messageOf(error))
      return false
    }
  }

  app.get('/task-calendar/export-targets', (request) => {
    const user = auth.requireUser(request)
    const targets = db.prepare('SELECT * FROM task_calendar_copies WHERE userId = ? ORDER BY rowid').all(user.id)
    return { targets: (targets as StoredTarget[]).map((one) => toExportTarget(one, request)) }
  })

  app.post('/task-calendar/export-targets', (request) => {
    const feed = requireFeed(request)
    const input = inputOf(request.body)
    // A user has a single feed, so any other id is either outdated or belongs to somebody else.
    if (textOf(input, 'feedId') !== feed.id) throw notFound()
    const id = randomUUID()
    const secret = textOf(input, 'secretAccessKey')
    if (!secret) throw invalid('The secret is missing.', '新建时密钥必填')
    const fields = { ...fieldsOf(input, undefined), sealedSecret: secrets.seal(secret) }
    // The column names come from the object built in `fieldsOf`, not from the request. Values are
    // passed as parameters.
    db.prepare(
      `INSERT INTO task_calendar_copies (id, userId, feedId, ${Object.keys(fields).join(', ')})
       VALUES (@id, @userId, @feedId, ${Object.keys(fields)
         .map((name) => `@${name}`)
         .join(', ')})`,
    ).run({ id, userId: feed.userId, feedId: feed.id, ...fields })
    return {
      target: toExportTarget(
        db.prepare('SELECT * FROM task_calendar_copies WHERE id = ?').get(id) as StoredTarget,
        request,
      ),
    }
  })

  app.put<IdParams>('/task-calendar/export-targets/:id', async (request) => {
    const stored = target(request)
    const input = mergeConnection(inputOf(request.body), {
      names: connectionFields,
      secret: 'secretAccessKey',
      current: toExportTarget(stored, request),
      // Passed as a function, so the secret is unsealed only if the merge asks for it.
      storedSecret: () => secrets.unseal(stored.sealedSecret),
    })
    const secret = textOf(input, 'secretAccessKey')
    // Saving also clears the failures, so a corrected target is tried at the next run of the timer
    // instead of after the rest of its pause. The sealed secret is replaced only if there is a new
    // one.
    const next = {
      ...stored,
      ...fieldsOf(input, stored),
      ...(secret && { sealedSecret: secrets.seal(secret) }),
      failures: 0,
      nextTryAt: null,
    }
    // Only endpoint, bucket and path decide where the file is. A new access key or region leaves
    // it in place.
    const hasMoved = next.endpoint !== stored.endpoint || next.bucket !== stored.bucket || keyOf(next) !== keyOf(stored)
    // Without this, the timer would compare the unchanged calendar with the old hash and never
    // upload it to the new place. It also hides the public link until a file is there.
    if (hasMoved) next.storedHash = null
    // Every field of `next` becomes a column in the update, so it may only hold names that exist
    // in the table. `id` is left out here but is still needed for the condition.
    const names = Object.keys(next).filter((name) => name !== 'id')
    db.prepare(
      `UPDATE task_calendar_copies SET ${names.map((name) => `${name} = @${name}`).join(', ')} WHERE id = @id`,
    ).run(next)
    // The old file is removed after the new settings are saved, and with `stored`, which still
    // knows its old place, secret and hash.
    const isFileRemaining = hasMoved && !(await removeFile(stored))
    return { target: toExportTarget(next, request), ...(isFileRemaining && { fileRemains: isFileRemaining }) }
  })

  /** Deletes a target even if its storage returns an error. */
  app.delete<IdParams>('/task-calendar/export-targets/:id', async (request) => {
    const stored = target(request)
    // The file goes first: if the server stops in between, the target is still listed and can be
    // deleted again.
    const isDeleted = await removeFile(stored)
    db.prepare('DELETE FROM task_calendar_copies WHERE id = ?').run(stored.id)
    return { success: true, ...(!isDeleted && { fileRemains: true }) }
  })

  app.post<IdParams>(
    '/task-calendar/export-targets/:id/test',
    { config: { skipsIdempotency: true } },
    async (request) => {
      const stored = target(request)
      try {
        // Tests the folder rather than the file: `cal/u1/f1.ics` becomes `cal/u1/`.
        await (await storageOf(stored)).test(keyOf(stored).replace(/[^/]*$/, ''))
        return { ok: true }
      } catch (error) {
        return { ok: false, error: errorMessageOf(error, request) }
      }
    },
  )

  /** Copies the file to a target. Returns the error, or `undefined`. */
  async function uploadCopy(stored: StoredTarget, file: string): Promise<unknown> {
    const now = new Date()
    try {
      // Caches may keep the copy for 300 seconds, which is as long as the interval between two
      // runs of the timer.
      await (await storageOf(stored)).put(keyOf(stored), file, fileType, 'public, max-age=300')
      // Stores the hash of exactly the text that was uploaded, as tasks may have changed during
      // the upload.
      db.prepare(
        `UPDATE task_calendar_copies SET lastStatus = 'success', lastError = NULL, lastExportAt = ?, storedHash = ?,
           failures = 0, nextTryAt = NULL WHERE id = ?`,
      ).run(now.toISOString(), hashOf(file), stored.id)
      return undefined
    } catch (error) {
      // `failures` doesn't include this attempt yet, so the pauses are 5, 10, 20 and 40 minutes;
      // the fifth would be 80 and is cut to 60.
      const delay = Math.min(maxRetryDelay, copyInterval * 2 ** stored.failures)
      // The stored hash stays, because the file from the last successful upload may still be
      // there. The error is saved in both languages, since the language of the later reader isn't
      // known yet.
      db.prepare(
        `UPDATE task_calendar_copies SET lastStatus = 'failed', lastError = ?, lastExportAt = ?, failures = failures + 1,
           nextTryAt = ? WHERE id = ?`,
      ).run(
        JSON.stringify(errorTextOf(error)),
        now.toISOString(),
        new Date(now.getTime() + delay).toISOString(),
        stored.id,
      )
      // Returned instead of thrown, so that one broken storage doesn't keep `uploadDueCopies` from
      // serving the next target.
      return error
    }
  }

  app.post<IdParams>(
    '/task-calendar/export-targets/:id/export-now',
    { config: { skipsIdempotency: true } },
    async (request) => {
      const stored = target(request)
      // Uploads even if the target is disabled, waiting for its next try or already up to date,
      // since the user asked for it.
      const error = await uploadCopy(stored, buildCalendarFile(requireFeed(request)))
      return error === undefined ? { success: true } : { success: false, error: errorMessageOf(error, request) }
    },
  )

  // A run with slow storages can take longer than the interval. The next one is then skipped, so
  // no target is uploaded twice at the same time.
  let isCopying = false

  async function uploadDueCopies(): Promise<void> {
    if (isCopying) return
    isCopying = true
    try {
      // The times are compared as text in the query. That works because ISO strings in UTC with
      // the same length sort by time.
      const now = Date.now()
      // A pause longer than the maximum was stored while the clock was wrong, so it is ignored.
      const due = db
        .prepare(
          `SELECT task_calendar_copies.* FROM task_calendar_copies JOIN task_calendars ON task_calendars.id = feedId
           WHERE task_calendar_copies.enabled = 1 AND task_calendars.enabled = 1
             AND (COALESCE(nextTryAt, '') <= ? OR nextTryAt > ?)`,
        )
        .all(new Date(now).toISOString(), new Date(now + maxRetryDelay).toISOString()) as StoredTarget[]
      for (const stored of due) {
        // Read again for each target, because earlier uploads take time and the feed may have
        // changed meanwhile.
        const feed = findFeed(stored.userId)
        const file = feed && auth.userRow(stored.userId)?.isDisabled === 0 ? buildCalendarFile(feed) : undefined
        // Targets with unchanged content are skipped without a write, so their last export time
        // stays that of the last attempt.
        if (file && hashOf(file) !== stored.storedHash) await uploadCopy(stored, file)
      }
    } catch (error) {
      // Nobody awaits the promise that the timer gets, so an error leaving this function would be
      // an unhandled rejection.
      console.error('Copying the calendars failed:', error)
    } finally {
      isCopying = false
    }
  }

  // `unref` keeps the timer from holding the process open. The first run comes one interval after
  // the start.
  const timer = setInterval(uploadDueCopies, copyInterval).unref()
  app.addHook('onClose', async () => clearInterval(timer))
}

/**
 * Turns a row into what clients may see. The fields named here are held back or converted, and all
 * others are sent as they are, so a new column that should stay on the server must be added to
 * this list.
 */
function toExportTarget(target: StoredTarget, request: FastifyRequest): CalendarExportTarget {
  const { sealedSecret, storedHash, failures, nextTryAt, enabled, usePathStyle, lastError, ...rest } = target
  // Each part is encoded by itself to keep the slashes: `my #1/u1` becomes `my%20%231/u1`.
  const path = keyOf(target).split('/').map(encodeURIComponent).join('/')
  // Stays null until a file has been uploaded, so no link leads to a missing file. Slashes at the
  // end of the base are removed to avoid a double one.
  const publicUrl = storedHash && `${target.publicBaseUrl.replace(/\/+$/, '')}/${path}`
  return {
    ...rest,
    connection: connectionFingerprint(
      connectionFields.map((name) => target[name]),
      sealedSecret,
    ),
    enabled: enabled === 1,
    usePathStyle: usePathStyle === 1,
    lastError: lastError && localizerFor(request)(parseStoredError(lastError)),
    publicUrl,
  }
}

/** Reads a stored message. Messages are stored in both languages; older ones are plain text. */
function parseStoredError(text: string): LocalizedText {
  // The check relies on `en` being the first key when the message is stored. Plain text such as
  // `timeout` is used for both languages.
  return text.startsWith('{"en":') ? parseStoredJson<LocalizedText>(text) : { en: text, zh: text }
}

const errorMessageOf = (error: unknown, request: FastifyRequest) => localizerFor(request)(errorTextOf(error))

/**
 * Used for tokens as well as files. With a different hash, the stored ones would no longer match,
 * and existing calendar addresses would stop working.
 */
const hashOf = (text: string) => createHash('sha256').update(text).digest('hex')

/**
 * With the prefix `/cal/`, user `u1` and feed `f1`, the path is `cal/u1/f1.ics`; without a prefix
 * it is `u1/f1.ics`. Existing files are found by this path again, so changing the format would
 * leave them behind.
 */
function keyOf({ pathPrefix, userId, feedId }: StoredTarget): string {
  return `${pathPrefix ? `${pathPrefix.replace(/^\/+|\/+$/g, '')}/` : ''}${userId}/${feedId}.ics`
}

/**
 * Reads the editable fields for both creating and changing a target. The keys of the result are
 * used as column names. `stored` is undefined for a new target, so missing fields then become
 * empty or get their default.
 */
function fieldsOf(input: Input, stored: StoredTarget | undefined) {
  function text(name: keyof StoredTarget & string, isRequired = false): string {
    // A field that wasn't sent keeps its stored value, so the check for required fields only fails
    // if there is no older value either.
    const value = (textOf(input, name) ?? String(stored?.[name] ?? '')).trim()
    if (isRequired && !value) throw invalid('Please fill in all required fields.', '请填写所有必填字段')
    return value.slice(0, 2000)
  }

  function readUrl(name: 'endpoint' | 'publicBaseUrl'): string {
    const value = text(name, true)
    // The pattern also asks for the two slashes, which the URL parser alone would not insist on.
    if (!/^https?:\/\//i.test(value) || !URL.canParse(value)) {
      throw invalid('Addresses begin with http or https.', '地址必须以 http 或 https 开头')
    }
    return value
  }

  // New targets start enabled and with path-style addresses. The request calls the latter
  // `forcePathStyle`, while the column is `usePathStyle`.
  return {
    name: text('name'),
    enabled: flagOf(input, 'enabled') ?? stored?.enabled ?? 1,
    endpoint: readUrl('endpoint'),
    region: text('region'),
    bucket: text('bucket', true),
    accessKeyId: text('accessKeyId', true),
    pathPrefix: text('pathPrefix'),
    publicBaseUrl: readUrl('publicBaseUrl'),
    usePathStyle: flagOf(input, 'forcePathStyle') ?? stored?.usePathStyle ?? 1,
  }
}
