/*
 * Stores habits and their daily check-ins, and answers lists, history and statistics. Handlers
 * resolve the user first, then either a space through openSpace or one habit through requireHabit,
 * which also checks the right. Title and check-in edits pass through mergeSave together with the
 * stored text, so that edits by several clients can be combined. Changes are announced through
 * notifyOthers, which waits for the commit, and a changed habit or check-in is read again for the
 * answer.
 */
import { randomUUID } from 'node:crypto'
import type { CheckinStatus, Habit, HabitCheckin, HabitStats } from '@/api/routes/habits'
import { addDaysToDateKey, isSupportedDay } from '@/lib/dateKeys'
import { afterCommit } from '../data/db'
import { invalid } from '../httpError'
import { serverTimestamp } from '../notes/time'
import { localDay, timeZoneOf } from '../requests/clientTime'
import { colorOf, type Input, inputOf, requiredText, textOf } from '../requests/input'
import { createSaveMerger } from '../requests/saveMerger'
import type { IdParams, RouteFamily } from '../services'
import { createTaskStore } from '../tasks/tasks'
import { requireTextQuota } from '../tasks/textQuota'
import type { Principal, Right, SignedInUser, Space } from '../types'

interface Query {
  workspaceId?: string
  includeArchived?: string
  checkinDate?: string
  from?: string
  to?: string
}

const statuses: readonly CheckinStatus[] = ['success', 'partial', 'failure']

/**
 * Shared by the list and requireHabit, so both return the same shape. creatorName is null for a
 * habit without a workspace, and NULLIF lets an empty display name fall back to the username.
 */
const fields = `id, userId, workspaceId, title, icon, color, sortOrder, archivedAt, createdAt, updatedAt,
  (SELECT COALESCE(NULLIF(displayName, ''), username) FROM users
     WHERE users.id = habits.userId AND habits.workspaceId IS NOT NULL) AS creatorName`

/** Habits belong to a space, like tasks. There is one check-in per habit and day. */
export const habitRoutes: RouteFamily = (app, services) => {
  const { db, auth, transaction } = services
  const store = createTaskStore(services)
  const { access } = store
  const mergeSave = createSaveMerger(db)

  // Publishing waits for the commit, so a client that reloads at once finds the new state.
  const notifyOthers = ({ userId, workspaceId }: Space, user: SignedInUser) =>
    afterCommit(db, () => services.realtime.publishList('habits', { userId, workspaceId, node: null }, user))

  // A missing row reaches access.require as undefined, and the final cast relies on that call
  // throwing for it. Every route for a single habit goes through here, with the right that its
  // action needs.
  function requireHabit(user: Principal, id: string, right: Right): Habit & Space {
    const row = db.prepare(`SELECT ${fields} FROM habits WHERE id = ?`).get(id) as (Habit & Space) | undefined
    access.require(user, right, row && { ...row, node: null })
    return row as Habit & Space
  }

  app.get<{ Querystring: Query }>('/habits', (request): Habit[] => {
    const user = auth.requireUser(request)
    const space = access.openSpace(user, request.query.workspaceId)
    const day = parseDay(request.query.checkinDate) ?? localDay(timeZoneOf(request))
    const canManage = access.may(user, 'write', space)
    // The page also adds new habits at the top.
    const newestFirst = 'sortOrder, createdAt DESC, rowid DESC'
    const habits = store
      .list<Habit>(user, space, 'habits', `${fields}, clientKey`, newestFirst)
      .filter(({ archivedAt }) => request.query.includeArchived === '1' || !archivedAt)
    // One query covers all listed habits, instead of one per habit.
    const dayCheckins = checkinsOf(
      habits.map(({ id }) => id),
      { from: day, to: day },
    )
    // There is at most one check-in per habit on this single day, so no entry overwrites another.
    const checkins = new Map(dayCheckins.map((checkin) => [checkin.habitId, checkin]))
    return habits.map((one) => {
      const checkin = checkins.get(one.id)
      return {
        ...one,
        canManage,
        todayStatus: checkin?.status ?? null,
        todayNote: checkin?.note ?? null,
        todayCheckinDate: checkin ? day : null,
      }
    })
  })

  app.post<{ Querystring: Query }>('/habits', (request) => {
    const user = auth.requireUser(request)
    const input = inputOf(request.body)
    const space = access.openSpace(user, textOf(input, 'workspaceId') ?? request.query.workspaceId, 'write')
    // Cut before both the lookup and the insert, so an overlong key still matches itself when it
    // is sent again.
    const clientKey = textOf(input, 'clientKey')?.slice(0, 200) || null
    return transaction(() => {
      // A repeated request with the same key gets the habit that the first one created, without
      // another insert or notice. Keys are looked up per user, so two people may use the same one.
      // Without a key, each request creates a habit.
      const known = clientKey && db.prepare('SELECT id FROM habits WHERE userId = ? AND clientKey = ?').pluck()
      const first = known && (known.get(user.id, clientKey) as string | undefined)
      if (first) return requireHabit(user, first, 'read')
      const id = randomUUID()
      const now = serverTimestamp()
      db.prepare(
        `INSERT INTO habits (id, userId, workspaceId, title, icon, color, clientKey, createdAt, updatedAt)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      ).run(
        id,
        user.id,
        space.workspaceId,
        requiredText(input, 'title', 500),
        textOf(input, 'icon')?.slice(0, 32) || '🎯',
        colorOf(input) ?? '#6366f1',
        clientKey,
        now,
        now,
      )
      notifyOthers(space, user)
      return requireHabit(user, id, 'read')
    })
  })

  app.put<IdParams>('/habits/:id', (request) => {
    const user = auth.requireUser(request)
    return transaction(() => {
      const stored = requireHabit(user, request.params.id, 'write')
      const { id, title } = stored
      // The stored title is passed along as the current text to merge with. The key names the
      // habit, which keeps its saves apart from those of other habits.
      const input = mergeSave(user, `habit ${id}`, inputOf(request.body), { title })
      // A title or color that wasn't sent keeps its stored value. A title that was sent must still
      // pass requiredText.
      db.prepare('UPDATE habits SET title = ?, color = ?, updatedAt = ? WHERE id = ?').run(
        input.title === undefined ? title : requiredText(input, 'title', 500),
        colorOf(input) ?? stored.color,
        serverTimestamp(),
        id,
      )
      notifyOthers(stored, user)
      return requireHabit(user, id, 'read')
    })
  })

  app.patch<IdParams>('/habits/:id/archive', (request) => {
    const user = auth.requireUser(request)
    const stored = requireHabit(user, request.params.id, 'write')
    // Only an explicit false restores the habit. A body without the field archives it.
    const isArchived = inputOf(request.body).archived !== false
    const now = serverTimestamp()
    db.prepare('UPDATE habits SET archivedAt = ?, updatedAt = ? WHERE id = ?').run(
      isArchived ? now : null,
      now,
      stored.id,
    )
    notifyOthers(stored, user)
    return requireHabit(user, stored.id, 'read')
  })

  app.delete<IdParams>('/habits/:id', (request) => {
    const user = auth.requireUser(request)
    // Deleting asks for 'maintain', while editing and archiving ask for 'write'.
    const stored = requireHabit(user, request.params.id, 'maintain')
    db.prepare('DELETE FROM habits WHERE id = ?').run(stored.id)
    notifyOthers(stored, user)
    return { success: true }
  })

  /** Check-ins, newest first. They include the habit's name when several habits are requested. */
  function checkinsOf(habitIds: readonly string[], { from, to }: Query): HabitCheckin[] {
    // Days are YYYY-MM-DD text, which sorts in date order, so these bounds leave a side open when
    // its date is missing or unsupported.
    const first = parseDay(from) ?? '0000-00-00'
    const last = parseDay(to) ?? '9999-12-31'
    // The ids travel as one JSON parameter, so the statement stays the same for any number of
    // habits, and an empty list matches nothing.
    return db
      .prepare(
        `SELECT habit_checkins.*, title AS habitTitle, color AS habitColor, icon AS habitIcon,
           archivedAt AS habitArchivedAt FROM habit_checkins JOIN habits ON habits.id = habitId
         WHERE habitId IN (SELECT value FROM json_each(?)) AND checkinDate BETWEEN ? AND ?
         ORDER BY checkinDate DESC, habit_checkins.updatedAt DESC`,
      )
      .all(JSON.stringify(habitIds), first, last) as HabitCheckin[]
  }

  app.get<{ Querystring: Query }>('/habits/checkins', (request) => {
    const user = auth.requireUser(request)
    const space = access.openSpace(user, request.query.workspaceId)
    // History includes archived habits unless '0' is sent. The habit list and the statistics leave
    // them out unless '1' is sent.
    const habits = store
      .list<Habit>(user, space, 'habits', 'id, archivedAt', 'id')
      .filter(({ archivedAt }) => request.query.includeArchived !== '0' || !archivedAt)
    return checkinsOf(
      habits.map(({ id }) => id),
      request.query,
    )
  })

  app.get<{ Querystring: Query }>('/habits/stats', (request): HabitStats => {
    const user = auth.requireUser(request)
    const space = access.openSpace(user, request.query.workspaceId)
    const habits = store
      .list<Habit>(user, space, 'habits', 'id, archivedAt', 'id')
      .filter(({ archivedAt }) => request.query.includeArchived === '1' || !archivedAt)
    const checkins = db
      .prepare('SELECT checkinDate, status FROM habit_checkins WHERE habitId IN (SELECT value FROM json_each(?))')
      .all(JSON.stringify(habits.map(({ id }) => id))) as DayStatus[]
    const count = (status: CheckinStatus) => checkins.filter((checkin) => checkin.status === status).length
    // Check-ins and days differ once there are several habits: two habits checked in on one date
    // add 2 to totalCheckins but 1 to checkinDays.
    return {
      totalCheckins: checkins.length,
      checkinDays: new Set(checkins.map(({ checkinDate }) => checkinDate)).size,
      currentStreak: currentStreak(checkins, parseDay(request.query.checkinDate) ?? localDay(timeZoneOf(request))),
      successCount: count('success'),
      partialCount: count('partial'),
      failureCount: count('failure'),
      habitCount: habits.length,
    }
  })

  app.get<IdParams & { Querystring: Query }>('/habits/:id/checkins', (request) => {
    const stored = requireHabit(auth.requireUser(request), request.params.id, 'read')
    return checkinsOf([stored.id], request.query)
  })

  /** Creates or changes the check-in of a day. Several people may edit its result and note. */
  app.post<IdParams>('/habits/:id/checkins', { config: { skipsIdempotency: true } }, (request) => {
    const user = auth.requireUser(request)
    return transaction(() => {
      const stored = requireHabit(user, request.params.id, 'write')
      const sent = inputOf(request.body)
      // The result is undefined for a missing status and for an unknown one. The next line refuses
      // only the unknown one, because a request may change just the note.
      const sentStatus = statuses.find((one) => one === sent.status)
      if (!sentStatus && sent.status !== undefined) throw invalidStatus()
      const day = parseDay(textOf(sent, 'checkinDate')) ?? localDay(timeZoneOf(request))
      const known = checkinsOf([stored.id], { from: day, to: day })[0]
      const { note: storedNote = '' } = known ?? {}
      // The key contains the day, so saves for different days of a habit are kept apart.
      const input = mergeSave(user, `habit ${stored.id} ${day}`, sent, { note: storedNote }, ['status'])
      // The merge can drop a late status. If 'failure' is stored and an older 'partial' arrives,
      // input.status is undefined and 'failure' stays, while the note may still change.
      const status = known && input.status === undefined ? known.status : sentStatus
      // Reached without a status when the day has no check-in yet and the request names no result.
      if (!status) throw invalidStatus()
      const note = input.note === undefined ? storedNote : noteOf(input)
      // A save that changes nothing keeps updatedAt, uses no quota and notifies nobody.
      if (known?.status === status && storedNote === note) return known
      requireTextQuota(db, stored, 'habit_checkins', note, storedNote)
      const now = serverTimestamp()
      // On an existing day only the result, note and updatedAt are replaced. The first id and
      // createdAt stay, so the new random id is dropped, and the row has to be read again for the
      // answer.
      db.prepare(
        `INSERT INTO habit_checkins (id, habitId, checkinDate, status, note, createdAt, updatedAt)
         VALUES (?, ?, ?, ?, ?, ?, ?)
         ON CONFLICT (habitId, checkinDate) DO UPDATE SET status = excluded.status, note = excluded.note,
           updatedAt = excluded.updatedAt`,
      ).run(randomUUID(), stored.id, day, status, note, now, now)
      notifyOthers(stored, user)
      return checkinsOf([stored.id], { from: day, to: day })[0]
    })
  })
}

const invalidStatus = () => invalid('This result is unknown.', '打卡状态无效')

type DayStatus = Pick<HabitCheckin, 'checkinDate' | 'status'>

/** Consecutive days without a failure up to today, or up to yesterday while today has no check-in. */
function currentStreak(checkins: readonly DayStatus[], today: string): number {
  // One failure spoils the day for all habits, even if others succeeded. Partial results keep the
  // streak going.
  const failed = new Set(checkins.filter(({ status }) => status === 'failure').map(({ checkinDate }) => checkinDate))
  const days = new Set(checkins.map(({ checkinDate }) => checkinDate).filter((day) => !failed.has(day)))
  // With no check-in today, the 23rd, successes on the 22nd and 21st and a failure on the 20th,
  // counting starts on the 22nd and gives 2. A failure today makes today the start, which isn't in
  // days, so the streak is 0.
  let day = days.has(today) || failed.has(today) ? today : addDaysToDateKey(today, -1)
  let streak = 0
  for (; days.has(day); day = addDaysToDateKey(day, -1)) streak += 1
  return streak
}

/**
 * Longer notes are cut at 20,000 characters without an error.
 */
const noteOf = (input: Input) => (textOf(input, 'note') ?? '').slice(0, 20_000)

/**
 * An unsupported day is treated like a missing one, so callers use their fallback instead of
 * refusing the request.
 */
const parseDay = (text: string | undefined) => (text && isSupportedDay(text) ? text : undefined)
