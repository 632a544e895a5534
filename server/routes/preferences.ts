/*
 * Serves the settings of a user, the data that a mobile client loads at its start, and the icons
 * that a user gives to notes. Settings are one JSON object per user with a revision that rises
 * with each save; a save merges the sent keys into the stored object within a transaction, and a
 * read adds the revision to it. The mobile answer combines these settings with the lists of notes,
 * folders, tags and shares. Icons are stored per user and note, and are read and changed only
 * after a check of the user's right to read the note.
 */
import type { MobileBootstrap, UserPreferences } from '@/api/records'
import { isAllowedPreference, USER_PREFERENCE_KEYS } from '@/auth/preferences'
import { isDataImageIcon, isShortIcon } from '@/lib/noteIcon'
import { HttpError, invalid } from '../httpError'
import { listNotebooks, listSharedNotebooks } from '../notes/folders'
import { listSharedNoteIds } from '../notes/listedShares'
import { createNodeLibrary } from '../notes/nodeLibrary'
import { listNotes } from '../notes/noteList'
import { listTags } from '../notes/tags'
import { anyLength, inputOf, textOf } from '../requests/input'
import { parseStoredJson } from '../requests/json'
import { createSaveMerger } from '../requests/saveMerger'
import type { RouteFamily } from '../services'

/**
 * `preferences` holds JSON text, which `readStored` parses.
 */
interface StoredPreferences {
  preferences: string
  revision: number
}

type BootstrapQuery = Partial<Record<'workspaceId' | 'notes', string>>

const maxIcons = 200
/**
 * In bytes of the decoded picture, not in characters of its data URL.
 */
const maxPictureSize = 2 ** 20
/** Maximum number of characters of all icons in one response. */
const maxTotalIconSize = 32 * 2 ** 20

export const preferenceRoutes: RouteFamily = (app, services) => {
  const { db, auth, transaction, realtime } = services
  const library = createNodeLibrary(services)
  const mergeSave = createSaveMerger(db)

  // A user without a row gets revision 0 and no settings. `hasPreferences` tells this apart from a
  // stored object that is empty.
  function readStored(userId: string) {
    const row = db.prepare('SELECT preferences, revision FROM user_preferences WHERE userId = ?').get(userId) as
      | StoredPreferences
      | undefined
    const preferences = row ? parseStoredJson<Partial<UserPreferences>>(row.preferences) : {}
    return { userId, hasPreferences: row !== undefined, revision: row?.revision ?? 0, preferences }
  }

  function getPreferences(userId: string) {
    const { preferences, ...rest } = readStored(userId)
    // The spread order matters: a stored key named `revision` or `userId` can't replace the real
    // value.
    return { ...preferences, ...rest }
  }

  app.get('/user-preferences', (request) => getPreferences(auth.requireUser(request).id))

  /** Reads all lists in one transaction, so that they are consistent. `notes=0` omits the notes. */
  app.get<{ Querystring: BootstrapQuery }>('/user-preferences/mobile-bootstrap', (request) => {
    const user = auth.requireUser(request)
    const space = library.access.openSpace(user, request.query.workspaceId)
    const includesNotes = request.query.notes !== '0'
    // Runs before the transaction, so that the list of notes read in it includes what the flush
    // has written.
    if (includesNotes) services.documents.flush()
    const readBootstrap = db.transaction(
      (): MobileBootstrap => ({
        schemaVersion: 1,
        workspaceId: space.workspaceId ?? 'personal',
        notes: includesNotes ? listNotes(services, user, space, {}) : [],
        notebooks: listNotebooks(services, user, space),
        tags: listTags(services, user, space),
        sharedNoteIds: listSharedNoteIds(library, user),
        sharedNotebooks: listSharedNotebooks(services, user),
        preferences: getPreferences(user.id),
      }),
    )
    // `db.transaction` above only wraps the function. The lists are read here.
    return readBootstrap()
  })

  /** The latest value of each key counts. `_migration`: old settings of a device, which never replace stored ones. */
  app.put('/user-preferences', (request) => {
    const user = auth.requireUser(request)
    const { id } = user
    // Reading, merging and writing share one transaction. Otherwise two devices saving at once
    // could each write back an object that lacks the other's change.
    return transaction(() => {
      const input = mergeSave(user, 'preferences', inputOf(request.body), {}, USER_PREFERENCE_KEYS)
      const changes = Object.fromEntries(
        Object.entries(input).filter(([key, value]) => isAllowedPreference(key, value)),
      )
      const { preferences, revision } = readStored(id)
      // With `{a: 1}` stored and `{a: 2, b: 3}` sent, a normal save gives `{a: 2, b: 3}`, and a
      // migration gives `{a: 1, b: 3}`.
      const merged = input._migration === true ? { ...changes, ...preferences } : { ...preferences, ...changes }
      db.prepare('INSERT OR REPLACE INTO user_preferences (userId, preferences, revision) VALUES (?, ?, ?)').run(
        id,
        JSON.stringify(merged),
        revision + 1,
      )
      return getPreferences(id)
    })
  })

  /** Returns icons only for notes that the user may still read. */
  app.get<{ Querystring: { ids?: string } }>('/user-preferences/note-icons', (request) => {
    const user = auth.requireUser(request)
    // Repeated and empty ids are removed before the cut, so `a,,b,a` counts as two. Ids beyond the
    // limit are ignored, not refused.
    const ids = [...new Set((request.query.ids ?? '').split(',').filter(Boolean))].slice(0, maxIcons)
    // The ids are passed as one JSON parameter, so the statement stays the same for any number of
    // them.
    const rows = db
      .prepare('SELECT noteId, icon FROM note_icons WHERE userId = ? AND noteId IN (SELECT value FROM json_each(?))')
      .all(user.id, JSON.stringify(ids)) as { noteId: string; icon: string }[]
    let remainingSize = maxTotalIconSize
    // The filter keeps a running total. An icon that no longer fits is left out, but a smaller one
    // after it may still fit. The size is subtracted after the check of rights, so unreadable
    // notes use up nothing.
    const readable = rows.filter(({ noteId, icon }) => {
      const note = library.access.noteResource(noteId)
      if (!note || icon.length > remainingSize || !library.access.may(user, 'read', note)) return false
      remainingSize -= icon.length
      return true
    })
    return { icons: Object.fromEntries(readable.map(({ noteId, icon }) => [noteId, icon])) }
  })

  app.put<{ Params: { noteId: string } }>('/user-preferences/note-icons/:noteId', (request) => {
    const user = auth.requireUser(request)
    // A missing or blank icon becomes `null`, which removes the stored one. The length is left
    // open here because `isValidIcon` limits pictures and short texts differently.
    const icon = textOf(inputOf(request.body), 'icon', anyLength)?.trim() || null
    if (icon !== null && !isValidIcon(icon)) {
      throw invalid(
        'An icon is a picture of at most 1 MiB, or up to 32 characters without line breaks.',
        '图标须为不超过 1 MiB 的图片，或不超过 32 个字符且不含换行的文字',
        'INVALID_ICON',
      )
    }
    // The right to read is enough, as the icon is stored for this user and the note itself isn't
    // changed.
    const note = library.note(user, request.params.noteId, 'read')
    if (note.isLocked) {
      throw new HttpError(409, 'NOTE_LOCKED', {
        en: 'This note is locked and its icon cannot be changed.',
        zh: '笔记已锁定，无法修改图标',
      })
    }
    if (icon === null) db.prepare('DELETE FROM note_icons WHERE userId = ? AND noteId = ?').run(user.id, note.id)
    else {
      db.prepare('INSERT OR REPLACE INTO note_icons (userId, noteId, icon) VALUES (?, ?, ?)').run(
        user.id,
        note.id,
        icon,
      )
    }
    realtime.publishNoteIcon(note.id, icon, user)
    return { icon }
  })
}

function isValidIcon(icon: string): boolean {
  // Four base64 characters hold three bytes: 1,398,101 characters give 1,048,575.75 and pass, one
  // more gives 1,048,576.5 and fails. The prefix of the data URL is counted too, so the real limit
  // for a picture is slightly below 1 MiB.
  return isDataImageIcon(icon) ? (icon.length * 3) / 4 <= maxPictureSize : isShortIcon(icon)
}
