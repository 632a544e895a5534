/*
 * Supplies the client with the notes to export and takes the converted Markdown back for packing.
 * The first route settles rights and locks for all rows up front, then streams the notes as a JSON
 * array, reading each one only when its turn comes. The job routes receive the converted notes as
 * a stream, start a job and report its status. Memory use stays low because neither direction
 * collects the whole export in a string.
 */
import { Readable } from 'node:stream'
import { setImmediate as yieldToOthers } from 'node:timers/promises'
import { createMarkdownJobs } from '../exports/markdownJob'
import { forbidden } from '../httpError'
import { createNodeLibrary } from '../notes/nodeLibrary'
import { clientFolderId, notebookKey, noteKey, subtree } from '../notes/tree'
import { receiveBodiesAsStreams } from '../requests/refusedBodies'
import type { IdParams, RouteFamily, SpaceQuery } from '../services'
import type { NodeKey, Resource } from '../types'

/** Number of notes after which other requests get a turn. */
const notesPerTurn = 50

/** Markdown exports: the client converts the notes, and the server packs them. */
export const markdownExportRoutes: RouteFamily = (app, services) => {
  const { auth, access, db } = services
  const library = createNodeLibrary(services)
  const jobs = createMarkdownJobs(services)
  // The LEFT JOIN keeps notes that are in no folder. Trash is checked again here, as a note can be
  // thrown away between the listing and its turn in the stream.
  const findText = db.prepare(
    `SELECT notes.id, title, notebookId, notebooks.name AS notebookName, notes.createdAt, notes.updatedAt,
       contentFormat, content, contentText
     FROM notes LEFT JOIN notebooks ON notebooks.id = notes.notebookId WHERE notes.id = ? AND isTrashed = 0`,
  )
  const findSizes = db.prepare(
    `SELECT id, size FROM file_uses JOIN attachments ON attachments.id = attachmentId WHERE file_uses.noteId = ?`,
  )

  app.get<SpaceQuery & { Querystring: { notebookId?: string } }>(
    '/export/notes',
    { config: { scope: 'export:import' } },
    (request, reply) => {
      const user = auth.requireUser(request)
      const { workspaceId, notebookId } = request.query
      // A given folder takes precedence over the workspace and becomes the resource that the
      // following checks refer to.
      const space: Resource = notebookId
        ? library.notebook(user, notebookId, 'read')
        : library.access.openSpace(user, workspaceId)
      // Both checks must pass before any row is read: transfers have to be enabled, and the user
      // needs the right to download.
      access.requireTransferEnabled(user, space, 'export')
      if (!access.mayDownload(user, space)) throw forbidden()

      const { where, values } = access.rowFilter(user, space, 'read')
      const rows = db
        .prepare(
          `SELECT notes.id, notes.notebookId FROM notes LEFT JOIN notebooks ON notebooks.id = notes.notebookId
           WHERE ${where} AND notes.isTrashed = 0 ORDER BY notebooks.sortOrder, notes.notebookId, notes.sortOrder, notes.id`,
        )
        .all(...values) as { id: string; notebookId: string | null }[]
      // Stays undefined without a folder, in which case the filter below lets every key through.
      const subtreeKeys = notebookId ? new Set<NodeKey>(subtree(db, notebookKey(notebookId))) : undefined
      const rightsOnNode = access.rightsInTree(user, space)
      // Being allowed to read a row is not enough; each note must also be downloadable for this
      // user.
      const downloadable = rows.filter(
        ({ id }) => (subtreeKeys?.has(noteKey(id)) ?? true) && rightsOnNode(noteKey(id))?.mayDownload,
      )
      const locked = access.lockedFoldersFor(request, user)
      // Locked notes are split off after the rights check, so the difference between the two lists
      // counts just those the user could export after unlocking.
      const unlocked = downloadable.filter(({ notebookId }) => !locked.has(notebookId ?? ''))

      /** Streams one note per line, each read when it is needed. */
      async function* streamNotes(): AsyncGenerator<string> {
        yield '['
        let count = 0
        for (const { id } of unlocked) {
          // Reading goes through the scheduler under the user's id, one note at a time, as the
          // next task starts only after this one has finished.
          const row = await services.scheduler.runTask(user.id, () => serializeNote(id))
          // A note deleted or trashed meanwhile is skipped before the separator is written. The
          // comma precedes every row but the first, so the array stays valid JSON.
          if (!row) continue
          yield `${count > 0 ? ',' : ''}\n${row}`
          count += 1
          // Pauses after rows 50, 100, 150 and so on, which lets the event loop handle other
          // requests.
          if (count % notesPerTurn === 0) await yieldToOthers()
        }
        yield '\n]'
      }

      // Flushes the note's document first, so the query that follows reads the row afterwards.
      // Returns undefined if the note is gone.
      function serializeNote(id: string): string | undefined {
        services.documents.flush(id)
        const note = findText.get(id) as { notebookId: string | null } | undefined
        if (!note) return undefined
        const sizes = findSizes.all(id) as { id: string; size: number }[]
        const attachmentSizes = Object.fromEntries(sizes.map((file) => [file.id, file.size]))
        // Later properties win over the spread row: they blank the folder name and replace the
        // stored folder id with the one meant for clients. Sizes appear only if the note has
        // attachments.
        return JSON.stringify({
          ...note,
          // The name of a folder is hidden from users who can't open it.
          ...(note.notebookId && !rightsOnNode(notebookKey(note.notebookId)) && { notebookName: null }),
          notebookId: clientFolderId({ ...space, notebookId: note.notebookId }),
          ...(sizes.length > 0 && { attachmentSizes }),
        })
      }

      // Headers have to go out before the body, which is why the locked notes are counted before
      // streaming.
      reply.headers({
        'Content-Type': 'application/json; charset=utf-8',
        'Cache-Control': 'no-store',
        'X-Locked-Notes': String(downloadable.length - unlocked.length),
      })
      return reply.send(Readable.from(streamNotes()))
    },
  )

  // Registering a scope of its own confines the streaming of bodies to this route; the others keep
  // their usual parsing.
  app.register(async (scope) => {
    // Without a size limit: notes are streamed to the disk.
    receiveBodiesAsStreams(scope)
    scope.post('/export/markdown-package/jobs', { bodyLimit: Number.MAX_SAFE_INTEGER }, async (request) => {
      const user = auth.requireUser(request)
      // A request without a body starts the job with an empty stream.
      return { job: await jobs.start(request, user, (request.body as Readable | undefined) ?? Readable.from([])) }
    })
  })

  app.get<IdParams>('/export/markdown-package/jobs/:id', (request) => ({
    job: jobs.getStatus(auth.requireUser(request), request.params.id),
  }))
}
