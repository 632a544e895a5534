/*
 * Serves daily notes for a user's own space and for workspaces: it finds or creates the note of a
 * day, lists notes by page or month, sorts them into folders and cleans folders up. The handlers
 * resolve the user and space first, then hand the work to the journal functions, with changes
 * wrapped in a transaction. Folders that are still locked for the request are worked out anew each
 * time and passed along. Other windows are notified only after the transaction has returned and if
 * something changed.
 */
import type { FastifyRequest } from 'fastify'
import type { JournalAnswer, JournalArchiveMonth, JournalCheck } from '@/api/routes/journals'
import { invalid, localizerFor } from '../httpError'
import { findNotebook } from '../notes/folders'
import {
  cleanUp,
  createJournal,
  findJournal,
  listJournals,
  organizeJournals,
  previewCleanup,
  undoCleanup,
} from '../notes/journals'
import { createNodeLibrary } from '../notes/nodeLibrary'
import type { StoredNote } from '../notes/notes'
import { splitNodeKey } from '../notes/tree'
import { localDay, requireDay, timeZoneOf } from '../requests/clientTime'
import { countOf, inputOf, textOf, textsOf } from '../requests/input'
import type { RouteFamily } from '../services'
import type { SignedInUser } from '../types'

interface WorkspaceParams {
  Params: { id: string }
  Querystring: { date?: string }
}

/** Daily notes: personal ones and those of workspaces. */
export const journalRoutes: RouteFamily = (app, services) => {
  const { db, auth, transaction, realtime } = services
  const library = createNodeLibrary(services)
  const { access } = library

  // Returns the journal of the given day, creating it if there is none. An existing one needs only
  // the right to read it; write permission for the space is demanded just before a creation, so
  // readers can still open today's note.
  function findOrCreateJournal(request: FastifyRequest, user: SignedInUser, workspaceId: string | null): JournalAnswer {
    const localDate = textOf(inputOf(request.body), 'localDate') ?? ''
    const space = access.openSpace(user, workspaceId)
    // Lookup and creation share one transaction, so that no second journal for the same day can
    // slip in between them.
    const { note, existed } = transaction(() => {
      const existing = findJournal(db, space, localDate)
      if (existing) return { note: access.require(user, 'read', existing), existed: true }
      access.openSpace(user, workspaceId, 'write')
      return { note: createJournal(library, user, space, requireDay(localDate), localizerFor(request)), existed: false }
    })
    // Placed after the transaction, so a creation that throws announces nothing.
    if (!existed) realtime.publishTreeChanged(space, 'journal-created')
    const { id, title } = note
    return { id, title, existed, canWrite: access.may(user, 'write', note), workspaceId }
  }

  // Reports on a day without creating anything. A journal the user may not read counts as absent,
  // and canWrite then tells whether the space would accept a new one.
  function check(request: FastifyRequest, workspaceId: string | null, date: string | undefined): JournalCheck {
    const user = auth.requireUser(request)
    const space = access.openSpace(user, workspaceId)
    // An empty date is treated like a missing one; both mean today in the time zone of the client,
    // not of the server.
    const day = requireDay(date || localDay(timeZoneOf(request)))
    const note = findJournal(db, space, day)
    const exists = note !== undefined && access.may(user, 'read', note)
    return {
      exists,
      noteId: exists ? note.id : null,
      canWrite: access.may(user, 'write', exists ? note : space),
      isBehindPassword: exists && access.isBehindPassword(note.node),
      lockedFolder: exists ? findLockedFolder(note, access.lockedFoldersFor(request, user)) : undefined,
    }
  }

  /** The topmost `locked` folder above the note, whose password has to be entered first. */
  function findLockedFolder({ node }: StoredNote, locked: ReadonlySet<string>): JournalCheck['lockedFolder'] {
    // Keys of other tables and folders that aren't locked turn into empty arrays, which flatMap
    // drops.
    const folders = access.pathOf(node).flatMap((key) => {
      const { table, id } = splitNodeKey(key) ?? {}
      return table === 'notebooks' && locked.has(id ?? '') ? (findNotebook(db, id ?? '') ?? []) : []
    })
    // The path runs from the note upwards, so the last match is the outermost folder: for a
    // journal in Inner within a locked Safe, this is Safe. Without a match the result is
    // undefined.
    const folder = folders.at(-1)
    return folder && { id: folder.id, name: folder.name }
  }

  /** Notifies other windows of changed folders, so that they don't create notes in deleted ones. */
  const notifyFolderChange = (user: SignedInUser) =>
    realtime.publishTreeChanged(access.openSpace(user, null), 'tree-changed')

  app.post('/journals/today', (request) => findOrCreateJournal(request, auth.requireUser(request), null))
  app.post<WorkspaceParams>('/journals/workspace/:id/resolve', (request) =>
    findOrCreateJournal(request, auth.requireUser(request), request.params.id),
  )
  app.get<{ Querystring: { date?: string } }>('/journals/check', (request) => check(request, null, request.query.date))
  app.get<WorkspaceParams>('/journals/workspace/:id/check', (request) =>
    check(request, request.params.id, request.query.date),
  )

  // The list and the archive both read through this method, so they hide the same journals.
  function readJournals(request: FastifyRequest): ReturnType<typeof listJournals> {
    const user = auth.requireUser(request)
    return listJournals(db, user, access.lockedFoldersFor(request, user))
  }

  app.get<{ Querystring: { cursor?: string; limit?: string } }>('/journals/list', (request) => {
    const { cursor, limit } = request.query
    // Dates written as YYYY-MM-DD sort as text in calendar order. The cursor itself is excluded:
    // 2026-05-06 continues with 2026-05-05 or earlier. Paging therefore relies on the newest
    // journals coming first.
    const rest = readJournals(request).filter(({ localDate }) => !cursor || localDate < cursor)
    const items = rest.slice(0, countOf(limit, 50, 200))
    // Compares with what is left after the cursor, so a page that ends exactly at the last journal
    // offers no further one.
    const hasMore = items.length < rest.length
    return { items, hasMore, nextCursor: hasMore ? (items.at(-1)?.localDate ?? null) : null }
  })

  app.get('/journals/archive', (request) => {
    // A Map keeps the order of insertion, so the months appear in the order of their first
    // journals.
    const months = new Map<string, JournalArchiveMonth>()
    for (const journal of readJournals(request)) {
      // For 2026-05-06 the key is 2026-05, which gives year 2026 and month 5.
      const key = journal.localDate.slice(0, 7)
      const [year = 0, month = 0] = key.split('-').map(Number)
      const monthEntry = months.get(key) ?? { year, month, journals: [] }
      monthEntry.journals.push(journal)
      months.set(key, monthEntry)
    }
    return { archive: [...months.values()] }
  })

  app.post('/journals/organize', (request) => {
    const user = auth.requireUser(request)
    const result = transaction(() =>
      organizeJournals(db, user, access.lockedFoldersFor(request, user), localizerFor(request)),
    )
    // New folders matter even if no note was moved, hence the sum. A run that changed nothing
    // stays silent.
    if (result.moved + result.foldersCreated > 0) notifyFolderChange(user)
    return result
  })

  app.get('/journals/cleanup-preview', (request) => {
    const user = auth.requireUser(request)
    return previewCleanup(db, user, access.lockedFoldersFor(request, user))
  })

  app.post('/journals/cleanup', { config: { invalidatesResponses: true } }, (request) => {
    const user = auth.requireUser(request)
    const input = inputOf(request.body)
    const ids = textsOf(input, 'candidateIds')
    if (!ids) throw invalid('The folders are missing.', '缺少目录')
    const locked = access.lockedFoldersFor(request, user)
    // The chosen ids are not taken as they are: cleanUp also receives the locked folders and the
    // preview token, and a missing token arrives as an empty string.
    const result = transaction(() => cleanUp(db, user, locked, textOf(input, 'previewToken') ?? '', ids))
    if (result.cleaned > 0) notifyFolderChange(user)
    return result
  })

  app.post('/journals/cleanup/restore', { config: { invalidatesResponses: true } }, (request) => {
    const user = auth.requireUser(request)
    const cleanupId = textOf(inputOf(request.body), 'cleanupId') ?? ''
    const result = transaction(() => undoCleanup(db, user, cleanupId))
    if (result.restored > 0) notifyFolderChange(user)
    return result
  })
}
