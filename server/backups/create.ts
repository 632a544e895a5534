import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { readdir, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import SqliteDatabase from 'better-sqlite3'
import type { BackupEntry, BackupType } from '@/api/routes/admin'
import type { OnProgress } from '@/lib/transferProgress'
import { writeZip, type ZipPart } from '../files/zip'
import { HttpError } from '../httpError'
import type { Services } from '../services'
import { copyDatabase } from './copyDatabase'
import { type Inspection, inspectDatabase, rowsOf } from './inspect'
import {
  type BackupManifest,
  type BackupOrigin,
  type BackupStore,
  databaseInZip,
  keyInZip,
  manifestInZip,
  moveFile,
} from './store'

export type BackupMaker = ReturnType<typeof createBackupMaker>

/** Creates backups, one at a time. Incomplete ones never appear in the list. */
export function createBackupMaker({ settings, db, files, documents }: Services, store: BackupStore) {
  let isRunning = false

  async function make(
    type: BackupType,
    origin: Exclude<BackupOrigin, 'upload'>,
    onProgress?: OnProgress,
  ): Promise<BackupEntry> {
    if (isRunning) {
      throw new HttpError(409, 'BACKUP_RUNNING', {
        en: 'Another backup is already in progress.',
        zh: '已有备份正在进行',
      })
    }
    isRunning = true
    // Files that the copied database refers to must not be deleted before they are packed.
    const allowRemovals = files.postponeRemovals()
    const work = join(store.folder(), `.making-${randomUUID()}`)
    const copy = `${work}.db`
    try {
      const folder = await store.openFolder()
      await dropRemains(folder)
      await requireRoom(folder, type)
      onProgress?.({ phase: 'database', current: 0, total: 1, message: '' })
      documents.settle()
      await copyDatabase(settings.dataFolder, copy)
      const found = await inspectDatabase(copy, { isCopy: true, isThorough: true })
      const filename = store.nameOf(origin, type)
      await writeZip(work, type === 'full' ? fullParts(copy, found, onProgress) : smallParts(copy, found))
      await moveFile(work, join(folder, filename))
      const entry = await store.describe(folder, filename)
      if (!entry) throw new Error('The backup could not be read again.')
      return entry
    } catch (error) {
      throw await explained(error as NodeJS.ErrnoException)
    } finally {
      allowRemovals()
      isRunning = false
      // Errors are ignored, so that they don't replace the original one.
      await Promise.allSettled([copy, `${copy}-journal`, work].map((path) => rm(path, { force: true })))
    }
  }

  async function explained(error: NodeJS.ErrnoException): Promise<Error> {
    if (error instanceof HttpError) return error
    if (/^(ENOSPC|EDQUOT|SQLITE_FULL)$/.test(error.code ?? '')) return noRoom()
    const folder = store.folder()
    if (await store.isWritable(folder)) return error
    return new HttpError(503, 'BACKUP_FOLDER_GONE', {
      en: `The backup folder ${folder} can't be written. Please check that its disk is mounted.`,
      zh: `无法写入备份目录 ${folder}，请检查磁盘是否已挂载`,
    })
  }

  async function requireRoom(folder: string, type: BackupType): Promise<void> {
    const database = (await stat(join(settings.dataFolder, 'sorna-note.db'))).size
    const uploads = db.prepare('SELECT COALESCE(SUM(size), 0) FROM attachments').pluck().get() as number
    // For the copy and the archive, which is less than half as large.
    const needed = type === 'full' ? 2 * database + uploads : 1.5 * database
    if ((store.freeBytes(folder) ?? Number.POSITIVE_INFINITY) > needed * 1.02 + 2 ** 20) return
    throw noRoom()
  }

  async function* fullParts(copy: string, found: Inspection, onProgress?: OnProgress): AsyncGenerator<ZipPart> {
    yield { name: databaseInZip, path: copy }
    yield { name: keyInZip, path: join(settings.dataFolder, 'secret.key') }
    const missing: string[] = []
    const stored = filesIn(copy)
    for (const [index, { id }] of stored.entries()) {
      const path = await files.localPath(id)
      // Not compressed, since most are pictures.
      if (path && existsSync(path)) yield { name: `files/${files.relativePath(id)}`, path, isPacked: true }
      else missing.push(id)
      if (index % 20 === 0) onProgress?.({ phase: 'files', current: index, total: stored.length, message: '' })
    }
    yield manifestOf(found, missing)
  }

  return { make, isRunning: () => isRunning }
}

/** Deletes incomplete backups of stopped servers. Files that are newer than this process may be uploads in progress. */
async function dropRemains(folder: string): Promise<void> {
  const startedAt = Date.now() - process.uptime() * 1000
  for (const name of await readdir(folder)) {
    if (!/^\.making-|\.part$/.test(name)) continue
    const path = join(folder, name)
    if ((await stat(path)).mtimeMs < startedAt) await rm(path, { force: true })
  }
}

function noRoom(): HttpError {
  return new HttpError(507, 'BACKUP_NO_SPACE', {
    en: 'There is not enough space for this backup in the backup folder.',
    zh: '备份目录空间不足，无法创建备份',
  })
}

/** The parts of a "db-only" backup. It is also an archive, since compression saves two thirds of the space. */
const smallParts = (copy: string, found: Inspection) => [{ name: databaseInZip, path: copy }, manifestOf(found, [])]

function manifestOf(found: Inspection, missing: string[]): ZipPart {
  const manifest: BackupManifest = {
    form: 1,
    createdAt: new Date().toISOString(),
    notes: rowsOf(found, 'notes'),
    notebooks: rowsOf(found, 'notebooks'),
    schemaVersion: found.migrations.length,
    missing,
  }
  return { name: manifestInZip, bytes: JSON.stringify(manifest) }
}

export function filesIn(database: string): { id: string; name: string; isFont: 0 | 1 }[] {
  const db = new SqliteDatabase(database, { readonly: true })
  try {
    const stored = 'SELECT id, filename AS name, 0 AS isFont FROM attachments UNION ALL SELECT id, name, 1 FROM fonts'
    return db.prepare(stored).all() as ReturnType<typeof filesIn>
  } finally {
    db.close()
  }
}
