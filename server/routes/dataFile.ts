/*
 * Reports on, copies, replaces and shrinks the SQLite database file, and finds and repairs broken
 * attachments. Every signed-in user may ask for figures; the other routes need an administrator,
 * and export, import and repairs go through `requireSudoAdmin`. Import, vacuum and the health
 * report are handed to `longWork` as jobs. The repair routes make their change first and then
 * return a new report, so that the client sees the state after the repair.
 */
import { randomUUID } from 'node:crypto'
import { statSync } from 'node:fs'
import { open, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { FastifyRequest } from 'fastify'
import type { DataFileInfo } from '@/api/routes/admin'
import { createBackups } from '../backups/backups'
import { copyDatabase } from '../backups/copyDatabase'
import { countFiles } from '../data/dataFolder'
import { checkpointWal } from '../data/db'
import { readSetting } from '../data/siteSettings'
import { openWorkFolder } from '../exports/workFolder'
import { contentDisposition } from '../files/attachments'
import { createFileHealth } from '../files/fileHealth'
import { defaultGraceHours, orphanCondition } from '../files/fileLibrary'
import { invalid } from '../httpError'
import { createNodeLibrary } from '../notes/nodeLibrary'
import { amountOf, inputOf, textsOf } from '../requests/input'
import type { IdParams, RouteFamily } from '../services'

/** Download, import, size and maintenance of the database file. */
export const databaseFileRoutes: RouteFamily = (app, services) => {
  const { auth, db, settings, longWork } = services
  const library = createNodeLibrary(services)
  const health = createFileHealth(services, library)
  const database = join(settings.dataFolder, 'sorna-note.db')
  const exportFolder = openWorkFolder(settings.dataFolder, 'database')

  // Adds up the main file and its SQLite side files. Recent writes can sit in `-wal` until a
  // checkpoint, so the main file alone may understate the size.
  function filesOnDisk() {
    const [main, wal, shm] = ['', '-wal', '-shm'].map((ext) => fileSizeOf(database + ext)) as [number, number, number]
    return { main, wal, shm, total: main + wal + shm }
  }

  /** Users see figures about their own data; administrators see those of the whole server. */
  app.get('/data-file/info', async (request): Promise<DataFileInfo> => {
    const user = auth.requireUser(request)

    // The queries passed here are aggregates without GROUP BY, which return one row even for a
    // user without data. COALESCE then turns the NULL sum into 0.
    function queryTotals(sql: string, ...values: unknown[]) {
      return db.prepare(sql).get(...values) as { count: number; bytes: number }
    }

    // `octet_length` counts bytes where `length` would count characters, so that the result can be
    // added to the file sizes of the attachments.
    const notes = queryTotals(
      `SELECT COUNT(*) AS count, COALESCE(SUM(octet_length(content) + octet_length(contentText)), 0) AS bytes
       FROM notes WHERE userId = ?`,
      user.id,
    )
    const attachments = queryTotals(
      'SELECT COUNT(*) AS count, COALESCE(SUM(size), 0) AS bytes FROM attachments WHERE userId = ?',
      user.id,
    )

    // `table` and `where` become part of the SQL text, so pass constants only. Anything that
    // varies belongs in `values`, which are bound.
    function count(table: string, where = '1', ...values: unknown[]): number {
      return db
        .prepare(`SELECT COUNT(*) FROM ${table} WHERE ${where}`)
        .pluck()
        .get(...values) as number
    }

    const userTotals = {
      totalBytes: notes.bytes + attachments.bytes,
      notes,
      attachments,
      notebookCount: count('notebooks', 'userId = ? AND isDeleted = 0', user.id),
    }
    // Other users get an answer of the same shape, with zeros for the file and system counts that
    // cover only themselves.
    if (user.role !== 'admin') {
      return {
        user: userTotals,
        dbFile: { total: 0, main: 0, wal: 0, shm: 0 },
        system: { noteCount: userTotals.notes.count, userCount: 1 },
      }
    }
    return {
      user: userTotals,
      dbFile: filesOnDisk(),
      system: {
        noteCount: count('notes'),
        userCount: count('users'),
        dataDirBytes: (await countFiles(settings.dataFolder)).bytes,
      },
    }
  })

  app.get('/data-file/export', async (request, reply) => {
    auth.requireSudoAdmin(request)
    const copy = join(exportFolder, randomUUID())
    // Comes before the copy, because anything flushed later would be missing from the export.
    services.documents.flush()
    // The open file can be read after it was deleted, so that no copy stays on the disk.
    const file = await copyDatabase(settings.dataFolder, copy)
      .then(() => open(copy))
      .finally(() => rm(copy, { force: true }))
    // The first 19 characters of an ISO time reach to the seconds. Colons are not allowed in file
    // names on every system, so a time such as `T07:08:09` becomes `T07-08-09`.
    const filename = `sorna-note-${new Date().toISOString().replace(/[:.]/g, '-').slice(0, 19)}.data`
    // The length is read from the open handle, since the path is already deleted at this point.
    reply.headers({
      'Content-Type': 'application/octet-stream',
      'Content-Length': (await file.stat()).size,
      'Content-Disposition': contentDisposition(filename, true),
      'Cache-Control': 'no-store',
    })
    return reply.send(file.createReadStream())
  })

  /** Imports a database file in the same way as restoring a backup. */
  app.post('/data-file/import', async (request) => {
    const user = auth.requireSudoAdmin(request)
    const { store, restorer, restart } = createBackups(services)
    const part = await request.file({ limits: { fileSize: Number.POSITIVE_INFINITY } })
    if (!part) throw invalid('The file is missing.', '缺少文件')
    // The upload stream belongs to the request, so it is stored in full before the job starts. The
    // job then works from the path.
    const path = await store.receive(part.file)
    return longWork.start(user, async (onProgress, jobId) => {
      const { filename } = await restorer.addUpload(path)
      // The answer contains a value that only `prepare` can supply, so `prepare` receives a
      // function that builds the answer from it.
      const buildResult = (preImportBackup: string) => ({ success: true, preImportBackup })
      const answer = await restorer.prepare(filename, { jobId, userId: user.id, onProgress, buildResult })
      // Reached only if `prepare` succeeds, so a failed import does not trigger a restart.
      restart()
      return answer
    })
  })

  /** Frees space in small steps, so that requests don't wait. Older databases need one complete run first. */
  app.post('/data-file/vacuum', (request) => {
    const user = auth.requireAdmin(request)
    return longWork.start(user, async () => {
      const before = filesOnDisk()
      if (db.pragma('auto_vacuum', { simple: true }) === 2) {
        // A round frees up to 500 pages and then pauses for 20 ms. The database calls are
        // synchronous, so other requests get their turn only in these pauses. With 1,200 free
        // pages, the list shrinks to 700, 200 and 0 in three rounds if nobody else writes.
        while ((db.pragma('freelist_count', { simple: true }) as number) > 0) {
          db.pragma('incremental_vacuum(500)')
          await wait(20)
        }
      } else {
        db.pragma('auto_vacuum = INCREMENTAL')
        db.exec('VACUUM')
      }
      // Until the checkpoint, the changes of the vacuum may still sit in the `-wal` file, and the
      // sizes measured next would not show the gain.
      checkpointWal(db)
      const after = filesOnDisk()
      // Other writes during the pauses can add more than was freed. The result is then 0 instead
      // of a negative number.
      return { before, after, freed: Math.max(0, before.total - after.total) }
    })
  })

  /** The host names of this server, in lower case. */
  function hostsOf(request: FastifyRequest): Set<string> {
    const origins = [readSetting(db, 'site_public_web_origin'), settings.publicWebOrigin ?? '']
    // Origins that don't parse are left out, because `new URL` would throw on them. A port that is
    // not the default of its scheme stays part of the host.
    return new Set([
      request.host,
      ...origins.filter((origin) => URL.canParse(origin)).map((origin) => new URL(origin).host),
    ])
  }

  app.get<{ Querystring: { graceHours?: string } }>('/attachments/_health/report', (request) => {
    const user = auth.requireAdmin(request)
    return longWork.start(user, () => health.report(readGraceHours(request.query), hostsOf(request)))
  })

  app.get<{ Querystring: { graceHours?: string } }>('/attachments/_orphans/scan', (request) => {
    auth.requireAdmin(request)
    const { sql, values } = orphanCondition(readGraceHours(request.query))
    const orphaned = db.prepare(`SELECT id, noteId, filename, size FROM attachments WHERE ${sql}`).all(...values) as {
      noteId: string | null
      size: number
    }[]
    // Splits the orphans by whether their row still names a note. Both groups count as
    // reclaimable: one of 300 bytes without a note and one of 200 bytes with a note give 500.
    return {
      dbOrphans: orphaned.filter(({ noteId }) => noteId === null),
      contentOrphans: orphaned.filter(({ noteId }) => noteId !== null),
      reclaimableBytes: orphaned.reduce((sum, { size }) => sum + size, 0),
      totalAttachmentBytes: db.prepare('SELECT COALESCE(SUM(size), 0) FROM attachments').pluck().get(),
    }
  })

  app.post<IdParams>('/attachments/_repair/missing/:id/upload', async (request) => {
    auth.requireSudoAdmin(request)
    const part = await request.file({ limits: { fileSize: Number.POSITIVE_INFINITY } })
    if (!part) throw invalid('The file is missing.', '缺少文件')
    // The presence of the field decides, not its value. Multipart data is parsed in order, so a
    // client has to send `force` before the file.
    const isForced = 'force' in part.fields
    const repaired = await health.replaceMissing(request.params.id, part.file, { mustMatch: !isForced })
    return { ...repaired, health: await health.report(defaultGraceHours, hostsOf(request)) }
  })

  app.post('/attachments/_repair/dangling/remove', { config: { invalidatesResponses: true } }, async (request) => {
    const user = auth.requireSudoAdmin(request)
    const input = inputOf(request.body)
    const hosts = hostsOf(request)
    const removed = health.removeDangling(
      user,
      textsOf(input, 'attachmentIds') ?? [],
      textsOf(input, 'noteIds') ?? [],
      hosts,
    )
    return { ...removed, health: await health.report(defaultGraceHours, hosts) }
  })
}

const readGraceHours = ({ graceHours }: { graceHours?: string }) => amountOf(graceHours, defaultGraceHours)

function fileSizeOf(path: string): number {
  try {
    return statSync(path).size
  } catch {
    return 0 // the `-wal` and `-shm` files only exist at times
  }
}
