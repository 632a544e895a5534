import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { readdir, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import SqliteDatabase from 'better-sqlite3'
import type { BackupEntry, BackupType } from '@/api/routes/admin'
import type { OnProgress } from '@/lib/transferProgress'
import { freeBytes } from '../data/freeBytes'
import { writeZip, type ZipPart } from '../files/zip'
import { HttpError } from '../httpError'
import type { Services } from '../services'
import { copyDatabase } from './copyDatabase'
import { countRows, type Inspection, inspectDatabase } from './inspect'
import {
  type BackupManifest,
  type BackupOrigin,
  type BackupStore,
  databaseInZip,
  keyInZip,
  manifestInZip,
} from './store'

export type BackupMaker = ReturnType<typeof createBackupMaker>

/** Creates backups, one at a time. Incomplete ones never appear in the list. */
export function createBackupMaker({ settings, db, files, documents }: Services, store: BackupStore) {
  let isLocked = false

  /**
   * Backups and restores exclude each other, and need the files that are deleted in the meantime. Returns the function
   * that ends this.
   */
  function lock(): () => void {
    if (isLocked) {
      throw new HttpError(409, 'BACKUP_RUNNING', {
        en: 'Another backup is still being made or restored. Please try again once that is complete.',
        zh: '正在创建或恢复其他备份，请在完成后重试',
      })
    }
    isLocked = true
    const allowRemovals = files.postponeRemovals()
    return () => {
      isLocked = false
      allowRemovals()
    }
  }

  async function make(
    type: BackupType,
    origin: Exclude<BackupOrigin, 'upload'>,
    onProgress?: OnProgress,
  ): Promise<BackupEntry> {
    const unlock = lock()
    const temp = join(store.folder(), `.making-${randomUUID()}`)
    const dbCopy = `${temp}.db`
    try {
      const folder = await store.openFolder()
      await deleteIncompleteBackups(folder)
      requireFreeSpace(folder, type)
      onProgress?.({ phase: 'database', current: 0, total: 1, message: '' })
      documents.flush()
      await copyDatabase(settings.dataFolder, dbCopy)
      const inspection = await inspectDatabase(dbCopy, { isCopy: true, isThorough: true })
      await writeZip(
        temp,
        type === 'full' ? fullParts(dbCopy, inspection, onProgress) : databaseOnlyParts(dbCopy, inspection),
      )
      return await store.add(temp, origin, type)
    } catch (error) {
      throw await toHttpError(error as NodeJS.ErrnoException)
    } finally {
      unlock()
      // Errors are ignored, so that they don't replace the original one.
      await Promise.allSettled([dbCopy, `${dbCopy}-journal`, temp].map((path) => rm(path, { force: true })))
    }
  }

  async function toHttpError(error: NodeJS.ErrnoException): Promise<Error> {
    if (error instanceof HttpError) return error
    if (/^(ENOSPC|EDQUOT|SQLITE_FULL)$/.test(error.code ?? '')) return noSpaceError()
    const folder = store.folder()
    if (await store.isWritable(folder)) return error
    return new HttpError(503, 'BACKUP_FOLDER_GONE', {
      en: `The backup folder ${folder} can't be written. Please check that its disk is mounted.`,
      zh: `无法写入备份目录 ${folder}，请检查磁盘是否已挂载`,
    })
  }

  function requireFreeSpace(folder: string, type: BackupType): void {
    // Includes the write-ahead log.
    const sql = 'SELECT page_count * page_size FROM pragma_page_count, pragma_page_size'
    const database = db.prepare(sql).pluck().get() as number
    const uploads = db.prepare('SELECT COALESCE(SUM(size), 0) FROM attachments').pluck().get() as number
    // For the copy and the archive, which is less than half as large.
    const needed = type === 'full' ? 2 * database + uploads : 1.5 * database
    if (freeBytes(folder) > needed * 1.02 + 2 ** 20) return
    throw noSpaceError()
  }

  async function* fullParts(dbCopy: string, inspection: Inspection, onProgress?: OnProgress): AsyncGenerator<ZipPart> {
    yield { name: databaseInZip, path: dbCopy }
    yield { name: keyInZip, path: join(settings.dataFolder, 'secret.key') }
    const missing: string[] = []
    const storedFiles = listReferencedFiles(dbCopy)
    for (const [index, { id }] of storedFiles.entries()) {
      // The files of a bucket may not fit on the disk all at once.
      const fetched = existsSync(files.diskPath(id)) ? undefined : await files.fetchRemote(id)
      const path = fetched ? join(files.folder, fetched.relativePath) : files.diskPath(id)
      // Stored without compression, since most are pictures.
      try {
        if (existsSync(path)) yield { name: `files/${files.relativePath(id)}`, path, isCompressed: true }
        else missing.push(id)
      } finally {
        await fetched?.discard()
      }
      if (index % 20 === 0) onProgress?.({ phase: 'files', current: index, total: storedFiles.length, message: '' })
    }
    yield createManifestPart(inspection, missing)
  }

  return { make, lock, isLocked: () => isLocked, requireFreeSpace }
}

/**
 * Deletes what killed servers left. Another server with the same folder may be making a backup, but never pauses writing
 * for an hour. Other programs may have `.part` files here, too.
 */
async function deleteIncompleteBackups(folder: string): Promise<void> {
  const latest = Date.now() - 3_600_000
  for (const name of await readdir(folder)) {
    if (!/^\.making-|^pre-restore-.*\.bak\.part/.test(name)) continue
    const path = join(folder, name)
    // The other server may have just renamed it.
    const { mtimeMs } = await stat(path).catch(() => ({ mtimeMs: latest }))
    if (mtimeMs < latest) await rm(path, { force: true })
  }
}

function noSpaceError(): HttpError {
  return new HttpError(507, 'BACKUP_NO_SPACE', {
    en: 'There is not enough space in the backup folder.',
    zh: '备份目录空间不足',
  })
}

/** The parts of a "db-only" backup. It is also an archive, since compression saves two thirds of the space. */
const databaseOnlyParts = (dbCopy: string, inspection: Inspection) => [
  { name: databaseInZip, path: dbCopy },
  createManifestPart(inspection, []),
]

function createManifestPart(inspection: Inspection, missing: string[]): ZipPart {
  const manifest: BackupManifest = {
    form: 1,
    createdAt: new Date().toISOString(),
    notes: countRows(inspection, 'notes'),
    notebooks: countRows(inspection, 'notebooks'),
    schemaVersion: inspection.migrations.length,
    missing,
  }
  return { name: manifestInZip, bytes: JSON.stringify(manifest) }
}

export function listReferencedFiles(database: string): { id: string; name: string; isFont: 0 | 1 }[] {
  const db = new SqliteDatabase(database, { readonly: true })
  try {
    const sql = 'SELECT id, filename AS name, 0 AS isFont FROM attachments UNION ALL SELECT id, name, 1 FROM fonts'
    return db.prepare(sql).all() as ReturnType<typeof listReferencedFiles>
  } finally {
    db.close()
  }
}
