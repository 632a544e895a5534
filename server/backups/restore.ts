/*
 * Checks backups, previews and prepares their restoration, resets the server, and takes in or
 * deletes backup files. A backup is first copied or unpacked into a temporary folder and inspected
 * there. The preview ends with that, while a restore moves the checked copy to the place of the
 * next database, and migrates and adapts it with the current one attached. Committing the swap is
 * the last step, so a failure before it discards the prepared database and lets requests in again.
 * The lock of the backup maker is held until the restart, or until such a failure.
 */
import { randomUUID } from 'node:crypto'
import { createWriteStream, existsSync, readFileSync } from 'node:fs'
import { chmod, copyFile, mkdir, rename, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import SqliteDatabase from 'better-sqlite3'
import type { BackupEntry, BackupRestorePlan, BackupType } from '@/api/routes/admin'
import { forEachConcurrent } from '@/lib/forEachConcurrent'
import { formatBytes } from '@/lib/formatBytes'
import type { OnProgress } from '@/lib/transferProgress'
import { clientVersionColumns, type DataOrigin, encryptedDataDeletions, restoreStatements } from '../data/afterRestore'
import {
  beginDatabaseSwap,
  commitDatabaseSwap,
  discardDatabaseSwap,
  newDatabasePath,
  newKeyPath,
} from '../data/dataFolder'
import { migrate } from '../data/db'
import { freeBytes } from '../data/freeBytes'
import { migrations } from '../data/migrations'
import { readSetting, writeSetting } from '../data/siteSettings'
import { removeDeletedFiles } from '../files/attachments'
import { readStorageFolders, takeOverStorageFolders } from '../files/storageConfig'
import { type Archive, ArchiveError, openZip } from '../files/zip'
import { HttpError, type Localize, type LocalizedText } from '../httpError'
import { createSecrets } from '../rights/secrets'
import type { Services } from '../services'
import type { Database } from '../types'
import { type BackupMaker, listReferencedFiles } from './create'
import { type Inspection, inspectDatabase } from './inspect'
import { keyFingerprint, keyFingerprintSetting } from './keyFingerprint'
import {
  type BackupStore,
  createFilename,
  databaseInZip,
  directorySetting,
  isArchive,
  keyInZip,
  manifestInZip,
  notABackup,
  otherDiskSetting,
  ownBackupsSetting,
  readManifest,
} from './store'

/** A backup that passed all checks. Call `cleanUp` to delete its temporary files. */
interface CheckedBackup {
  /**
   * A copy that may be modified. `prepare` moves it out of the temporary folder before `cleanUp`
   * runs.
   */
  databasePath: string
  inspection: Inspection
  /**
   * Stays open until `cleanUp`, since `addMissingFiles` still reads from it. Undefined if the
   * backup is a bare database.
   */
  archive?: Archive
  origin: DataOrigin
  /** The other server's key from its full backup, or an earlier one of this server. */
  otherKey?: Buffer
  /** The backup's secrets can't be decrypted. */
  lacksKey: boolean
  cleanUp(): Promise<void>
}

/**
 * `jobId` and `userId` are stored along with the result when the swap is committed, since the job
 * ends in another process than it began in.
 */
interface RestoreRequest<T> {
  jobId: string
  userId: string
  onProgress: OnProgress
  /** Builds the job's result. `preRestore`: name of the backup of the replaced database. */
  buildResult(preRestore: string): T
}

const maxListedFiles = 10

export function createRestorer(services: Services, store: BackupStore, maker: BackupMaker) {
  const { settings, db, files, secrets } = services
  const keyPath = join(settings.dataFolder, 'secret.key')
  /** The keys that restored backups have replaced. Earlier backups of this server, which may lack them, need them again. */
  const formerKeysFolder = join(settings.dataFolder, 'former-keys')

  /** Unpacks and verifies the whole backup before anything is changed. */
  async function check(filename: string): Promise<CheckedBackup> {
    // Comes first, so that an unknown name leaves no temporary folder behind.
    const { path } = await store.find(filename)
    // The random name keeps simultaneous checks apart.
    const tempFolder = join(settings.dataFolder, `.checking-${randomUUID()}`)
    await mkdir(tempFolder, { mode: 0o700 })
    const databasePath = join(tempFolder, 'database.db')
    let archive: Archive | undefined
    // Runs here if the check fails, and is otherwise the duty of the caller. The archive is still
    // undefined if the failure came before it was opened.
    async function cleanUp(): Promise<void> {
      archive?.close()
      await rm(tempFolder, { recursive: true, force: true })
    }
    try {
      // The current database becomes a backup. Without space for a copy, it is moved, but only within its disk.
      const folder = dirname(path)
      if (!store.isSameVolume(folder)) maker.requireFreeSpace(folder, 'db-only')
      if (await isArchive(path)) {
        // No limit here: `requireDiskSpace` checks the disk space, and skips files that are already stored here.
        archive = await openZip(path, { maxBytes: Number.POSITIVE_INFINITY })
        const { entries } = archive
        const databaseEntry = entries.get(databaseInZip)
        if (!databaseEntry || !entries.has(manifestInZip)) throw notABackup()
        // Has to precede the unpacking, which would otherwise fill the disk before the lack of
        // space is noticed.
        await requireDiskSpace(entries, databaseEntry.size)
        await pipeline(await databaseEntry.open(), createWriteStream(databasePath, { mode: 0o600 }))
        // Reading an entry to its end verifies its checksum.
        for (const entry of entries.values()) {
          // The pipeline above has already read the database entry to its end. The loop body is
          // empty because only the reading matters.
          if (entry !== databaseEntry) for await (const _ of await entry.open());
        }
      } else await copyFile(path, databasePath)
      // A copied file may have taken over the permissions of the backup, but the inspection needs
      // to write to it.
      await chmod(databasePath, 0o600)
      const inspection = await inspectDatabase(databasePath, { isCopy: true, isThorough: true })
      requireKnownSchema(inspection)
      // Undefined for a bare database as well as for an archive without a key.
      const key = await archive?.entries.get(keyInZip)?.bytes()
      return { databasePath, inspection, archive, ...readOrigin(filename, databasePath, key), cleanUp }
    } catch (error) {
      await cleanUp()
      // These errors already carry a message for the user, such as the one about disk space.
      // Others are translated.
      if (error instanceof HttpError) throw error
      throw toBackupError(error)
    }
  }

  async function requireDiskSpace(entries: Archive['entries'], databaseSize: number): Promise<void> {
    // Counts the database in full, but files only if their ID, the last part of the entry's name,
    // isn't on this disk yet.
    let needed = databaseSize
    for (const { name, size } of entries.values()) {
      const id = name.split('/').pop() ?? ''
      if (name.startsWith('files/') && !existsSync(files.diskPath(id))) needed += size
    }
    // Leaves a margin of 2%: if 1000 MB are needed, more than 1020 MB have to be free.
    if (needed * 1.02 < freeBytes(settings.dataFolder)) return
    throw new HttpError(507, 'RESTORE_NO_SPACE', {
      en: `Restoring this backup requires ${formatBytes(needed)} of free disk space.`,
      zh: `恢复该备份需要数据目录所在磁盘有 ${formatBytes(needed)} 可用空间，目前不足`,
    })
  }

  /** A server that has restored another one's backup has the same key, but its own folder in buckets. */
  function readOrigin(
    filename: string,
    database: string,
    key: Buffer | undefined,
  ): Pick<CheckedBackup, 'origin' | 'otherKey' | 'lacksKey'> {
    const backup = new SqliteDatabase(database, { readonly: true })
    try {
      const fingerprint = readSetting(backup, keyFingerprintSetting)
      // A key in the archive is compared directly. Without one, the fingerprint in the backup's
      // database tells whether its key is the current one.
      const hasOtherKey = key ? !key.equals(readFileSync(keyPath)) : fingerprint !== keyFingerprint(secrets)
      const formerKey = readFormerKey(fingerprint)
      // The archive's own key takes precedence over one that was kept here. If neither exists,
      // `lacksKey` is set.
      const otherKey = hasOtherKey ? (key ?? formerKey) : undefined
      const lacksKey = hasOtherKey && !otherKey
      const isFromHere = !hasOtherKey && readStorageFolders(backup)[0] === readStorageFolders(db)[0]
      // Example: this server made a backup, then restored one with another key. The earlier backup
      // now has a different fingerprint, but its key lies in `former-keys`. So `hasOtherKey` is
      // true, `isFromHere` false and `isMadeHere` true, which gives 'beforeTrial' together with
      // that former key.
      const isMadeHere = store.isOwn(filename) && (!hasOtherKey || formerKey !== undefined)
      return { origin: isFromHere ? 'here' : isMadeHere ? 'beforeTrial' : 'elsewhere', otherKey, lacksKey }
    } finally {
      backup.close()
    }
  }

  /** `fingerprint`: from an uploaded file, so it may be anything. */
  function readFormerKey(fingerprint: string): Buffer | undefined {
    const path = join(formerKeysFolder, fingerprint)
    // The pattern is tested before the disk is accessed. It admits neither slashes nor dots, so
    // the path can't lead out of the folder.
    return /^[\w-]+$/.test(fingerprint) && existsSync(path) ? readFileSync(path) : undefined
  }

  async function plan(filename: string, localize: Localize): Promise<{ success: boolean; dryRun: BackupRestorePlan }> {
    // The same check as for a real restore, so a damaged backup already fails in the preview.
    const checked = await check(filename)
    try {
      const { inspection, databasePath } = checked
      const packedFiles = { attachments: 0, fonts: 0 }
      // Counts the packed files while filtering. What remains has to be found on this server or in
      // its bucket.
      const otherFiles = listReferencedFiles(databasePath).filter(({ id, isFont }) => {
        const isPacked = checked.archive?.entries.has(`files/${files.relativePath(id)}`)
        if (isPacked) packedFiles[isFont ? 'fonts' : 'attachments'] += 1
        return !isPacked
      })
      const sizes = new Map<string, number | undefined>()
      // A local variable, so that replacing it affects this preview only. Lookups that are already
      // under way when the bucket fails each end in the `catch` below and try again with the
      // replacement.
      let { findSize } = files
      async function readSize({ id }: { id: string }): Promise<void> {
        const size = findSize(id).catch(() => {
          // The bucket doesn't answer. The database replaces it from now on, or each file would wait for the timeout.
          findSize = files.sizeOf
          return findSize(id)
        })
        sizes.set(id, await size)
      }
      await forEachConcurrent(otherFiles, readSize, 16)
      // A size of `undefined` means that the file wasn't found.
      const missing = otherFiles.filter(({ id }) => sizes.get(id) === undefined).map(({ name }) => name)
      // Only called for names in `currentTables`. A table that exists only in the backup has
      // nothing to clear, and querying it would throw.
      const countRows = (name: string) => db.prepare(`SELECT COUNT(*) FROM "${name}"`).pluck().get() as number
      const currentTables = new Set(
        db.prepare("SELECT name FROM sqlite_master WHERE type = 'table'").pluck().all() as string[],
      )
      // Has to be built before `cleanUp`, since the warnings may open the checked database once
      // more.
      return {
        success: true,
        dryRun: {
          tables: inspection.tables.map(({ name, rows }) => ({
            name,
            willClear: currentTables.has(name) ? countRows(name) : 0,
            willInsert: rows,
          })),
          files: { ...packedFiles, plugins: 0 },
          schemaVersion: inspection.migrations.length,
          warnings: warningsFor(missing, checked, db).map(localize),
        },
      }
    } finally {
      await checked.cleanUp()
    }
  }

  /** Prepares the restore for the next start of the server. Returns the job's result, which survives the restart. */
  async function prepare<T extends object>(
    filename: string,
    { onProgress, buildResult, ...jobInfo }: RestoreRequest<T>,
  ): Promise<T> {
    // On success, it lasts until the restart.
    const unlock = maker.lock()
    // Stays undefined if `check` throws, which has then cleaned up by itself.
    let checked: CheckedBackup | undefined
    try {
      checked = await check(filename)
      // Happens while the server still answers requests, since copying many files can take long.
      // Only then does `beginRestore` shut them out.
      await addMissingFiles(checked.archive, onProgress)
      beginRestore()
      const nextPath = newDatabasePath(settings.dataFolder)
      // Moving needs no space for a second copy, and `cleanUp` no longer finds the database in its
      // folder.
      await rename(checked.databasePath, nextPath)
      const preRestore = createFilename('pre-restore', 'db-only')
      if (checked.otherKey) {
        await mkdir(formerKeysFolder, { recursive: true, mode: 0o700 })
        // Stored under its fingerprint, which is how `readFormerKey` finds it when a backup from
        // before this restore is chosen.
        await copyFile(keyPath, join(formerKeysFolder, keyFingerprint(secrets)))
        // Has to be written before `adaptDatabase`, because `sealOwnSecrets` encrypts with the key
        // in this folder. `flush` brings it to the disk before the swap is committed.
        await writeFile(newKeyPath(settings.dataFolder), checked.otherKey, { mode: 0o600, flush: true })
      }
      // The file doesn't exist yet: the current database gets this name through `oldGoesTo`.
      store.addOwn(preRestore)
      adaptDatabase(nextPath, checked, preRestore)
      // Precedes the commit, since the result is stored with it, and an error in `buildResult` can
      // still cancel the restore.
      const result = buildResult(preRestore)
      commitDatabaseSwap(settings.dataFolder, {
        oldGoesTo: join(await store.openFolder(), preRestore),
        bringsKey: checked.otherKey !== undefined,
        isReset: false,
        answer: { ...jobInfo, result },
      })
      return result
    } catch (error) {
      // Also runs if `check` or `addMissingFiles` failed, so before `beginRestore`. Both of its
      // steps therefore have to tolerate that no swap has begun.
      cancelRestore()
      unlock()
      throw error
    } finally {
      await checked?.cleanUp()
    }
  }

  /** Blocks all other requests. */
  function beginRestore(): void {
    // The gate has to close before the flush, or a request could still change a document after it
    // was written.
    beginDatabaseSwap(settings.dataFolder)
    services.restoreGate.close()
    services.documents.flush()
  }

  function cancelRestore(): void {
    discardDatabaseSwap(settings.dataFolder)
    services.restoreGate.open()
  }

  /** Afterwards, all files of the archive are on the disk, since a bucket may have lost its own. */
  async function addMissingFiles(archive: Archive | undefined, onProgress?: OnProgress): Promise<void> {
    // Without an archive, the list is empty and nothing happens.
    const entries = [...(archive?.entries.values() ?? [])].filter(({ name }) => name.startsWith('files/'))
    for (const [index, entry] of entries.entries()) {
      // Reports every 20th file: of 45 files, those with index 0, 20 and 40.
      if (index % 20 === 0) onProgress?.({ phase: 'files', current: index, total: entries.length, message: '' })
      const id = entry.name.split('/').pop() ?? ''
      // An entry only counts if it lies exactly where this server would store a file with that ID.
      // Others are skipped without an error.
      if (entry.name !== `files/${files.relativePath(id)}` || !/^[\w-]+$/.test(id)) continue
      // Files never change.
      if ((await files.sizeOnDisk(id)) === entry.size) continue
      const received = await files.receive(await entry.open())
      await received.commit(id)
    }
  }

  /** Migrates the restored database, and adds what it takes over from the current one (`restoreStatements`). */
  function adaptDatabase(path: string, checked: CheckedBackup, preRestore: string): void {
    const { origin, otherKey, lacksKey } = checked
    const next = new SqliteDatabase(path)
    try {
      next.pragma('foreign_keys = OFF')
      // Comes first, so that the statements below find the tables of the current version on both
      // sides.
      migrate(next, migrations)
      next.prepare('ATTACH ? AS old').run(join(settings.dataFolder, 'sorna-note.db'))
      // `main` is the restored database here and `old` the current one. Either all of the takeover
      // is applied or nothing.
      next.transaction(() => {
        for (const statement of restoreStatements(origin)) next.exec(statement)
        takeOverStorageFolders(next, db, { hasOtherKey: lacksKey || otherKey !== undefined })
        if (otherKey) sealOwnSecrets(next)
        raiseVersions(next)
        // `lacksKey` implies that there is no `otherKey`, so secrets are either sealed again or
        // deleted, not both.
        if (lacksKey) for (const statement of encryptedDataDeletions) next.exec(statement)
        // Files that only the replaced database refers to are kept as long as its backup.
        next
          .prepare(
            `INSERT OR IGNORE INTO kept_files (id, backup)
             SELECT id, ? FROM (SELECT id FROM old.attachments UNION SELECT id FROM old.fonts)
             WHERE id NOT IN (SELECT id FROM main.attachments UNION SELECT id FROM main.fonts)`,
          )
          .run(preRestore)
        // Takes over the list of files to be deleted, then strikes off those in use. It has to
        // follow the insertion above: a file that is only in the replaced database is protected by
        // its new row in `kept_files`, and one that the restored database refers to by its row in
        // `attachments` or `fonts`.
        next.exec(`INSERT OR IGNORE INTO gone_files SELECT id FROM old.gone_files;
          DELETE FROM gone_files WHERE id IN (
            SELECT id FROM kept_files UNION SELECT id FROM attachments UNION SELECT id FROM fonts)`)
      })()
      // SQLite can't detach a database within a transaction, so this waits for its end.
      next.exec('DETACH old')
      // Leaves a single file without a write-ahead log beside it, so that it can be moved on its
      // own.
      next.pragma('journal_mode = DELETE')
    } finally {
      next.close()
    }
  }

  /** Buckets and channels are this server's own, but the backup brings another key. */
  function sealOwnSecrets(next: Database): void {
    const nextSecrets = createSecrets(dirname(newKeyPath(settings.dataFolder)))
    // Decrypts with the current key and encrypts with the next one. Empty values stay empty, and
    // one that can't be decrypted becomes empty instead of stopping the restore.
    next.function('seal_again', (sealed: string) => {
      try {
        return sealed && nextSecrets.seal(secrets.unseal(sealed))
      } catch {
        return '' // Encrypted with an even earlier key.
      }
    })
    next.exec('UPDATE main.file_storages SET sealedSecret = seal_again(sealedSecret)')
    // Only a value that equals the one in the current database is encrypted with the current key.
    // The backup's own values are already sealed with the key that comes with it, and have to stay
    // as they are.
    next.exec(`UPDATE main.settings SET value = seal_again(value)
      WHERE key LIKE '%.sealed' AND (key, value) IN (SELECT key, value FROM old.settings)`)
  }

  /** Factory reset: restores an empty database, and deletes all files. */
  async function reset(): Promise<void> {
    // Precedes the lock, so there is nothing to undo when it throws.
    if (files.areRemovalsPostponed()) {
      throw new HttpError(409, 'BACKUP_RUNNING', {
        en: 'A backup or an export is still in progress. Please reset the server once it is complete.',
        zh: '备份或导出仍在进行，请在完成后再重置',
      })
    }
    const unlock = maker.lock()
    try {
      beginRestore()
      const next = new SqliteDatabase(newDatabasePath(settings.dataFolder))
      migrate(next, migrations)
      // Existing backups remain available.
      for (const key of [directorySetting, otherDiskSetting, ownBackupsSetting]) {
        // These settings tell where the backups are and which of them are this server's own.
        writeSetting(next, key, readSetting(db, key))
      }
      takeOverStorageFolders(next, db, { hasOtherKey: false })
      // Has to be closed before the swap is committed, so that no connection still holds the file.
      next.close()
      // Unlike a restore, a reset makes no backup of the current database, and the key stays the
      // same.
      commitDatabaseSwap(settings.dataFolder, { oldGoesTo: null, bringsKey: false, isReset: true })
    } catch (error) {
      cancelRestore()
      unlock()
      throw error
    }
  }

  /** Adds an uploaded backup to the list if it is valid. Deletes it otherwise. */
  async function addUpload(path: string): Promise<BackupEntry> {
    try {
      // An archive is only judged by its manifest here, and its contents are verified by `check`
      // later. A bare database is inspected at once.
      let type: BackupType = 'db-only'
      if (await isArchive(path)) {
        if ((await readManifest(path)).hasKey) type = 'full'
      } else requireKnownSchema(await inspectDatabase(path, { isCopy: true, isThorough: true }))
      // Without `await`, a failure of `store.add` would bypass the `catch` block, and the uploaded
      // file would remain.
      return await store.add(path, 'upload', type)
    } catch (error) {
      await rm(path, { force: true })
      if (error instanceof HttpError) throw error
      throw toBackupError(error)
    }
  }

  /** Deletes a backup, and the files that were only kept for it. */
  async function deleteBackup(filename: string): Promise<void> {
    await store.remove(filename)
    // The insertion reads the rows that the deletion removes, so the order matters, and the
    // transaction keeps one from happening without the other.
    services.transaction(() => {
      // Example: a file is kept for backups A and B. Deleting A removes only its row. Deleting B
      // afterwards puts the file on the list `gone_files`, unless an attachment or a font here
      // still refers to it.
      db.prepare(
        `INSERT OR IGNORE INTO gone_files (id) SELECT id FROM kept_files
         WHERE backup = ? AND id NOT IN (SELECT id FROM attachments UNION SELECT id FROM fonts
           UNION SELECT id FROM kept_files WHERE backup <> ?)`,
      ).run(filename, filename)
      db.prepare('DELETE FROM kept_files WHERE backup = ?').run(filename)
    })
    // Waits for the transaction, since deleted files couldn't be rolled back with it.
    await removeDeletedFiles(services)
  }

  return { plan, prepare, reset, addUpload, deleteBackup }
}

function toBackupError(error: unknown): Error {
  const { message, code } = error as NodeJS.ErrnoException
  // The disk is full, so the backup could not be checked.
  if (/^(ENOSPC|EDQUOT|SQLITE_FULL)$/.test(code ?? '')) return error as Error
  // SQLite reports this code if the file isn't a database at all, which is a wrong file rather
  // than a damaged backup.
  if (code === 'SQLITE_NOTADB') return notABackup()
  // The text of the message is what identifies this case, so it has to match the one that the zip
  // reader throws.
  if (error instanceof ArchiveError && message === 'behind a password') {
    return new HttpError(422, 'BACKUP_LOCKED', {
      en: 'This archive has a password. Backups of sorna-note have none.',
      zh: '该压缩包设有密码，sorna-note 的备份不带密码',
    })
  }
  // The actual cause only goes to the log. The user gets a general message.
  console.warn('A backup could not be read:', message)
  return new HttpError(422, 'BACKUP_DAMAGED', {
    en: 'This backup is damaged. Nothing was changed.',
    zh: '备份已损坏，可能在复制途中受损。当前数据未作任何更改',
  })
}

/** The buckets with files of the backup that were never configured here, with prefixes. Older backups have no such table. */
function findUnknownBuckets(database: string, db: Database): string[] {
  // Normalizes the slashes, so that different spellings compare as equal: endpoint `host/`, bucket
  // `b` and prefix `/p/` become `host/b/p`, and without a prefix `host/b`.
  const address = "rtrim(rtrim(endpoint, '/') || '/' || bucket || '/' || trim(prefix, '/'), '/')"
  const sql = `SELECT DISTINCT ${address} FROM file_storages`
  const known = db.prepare(sql).pluck().all()
  const backup = new SqliteDatabase(database, { readonly: true })
  try {
    if (!backup.prepare("SELECT 1 FROM sqlite_master WHERE name = 'file_places'").get()) return []
    // Leaves out storages that were configured but hold none of the backup's files.
    const used = backup.prepare(`${sql} WHERE id IN (SELECT storageId FROM file_places)`).pluck().all() as string[]
    return used.filter((bucket) => !known.includes(bucket))
  } finally {
    backup.close()
  }
}

function warningsFor(
  missing: readonly string[],
  { databasePath, origin, lacksKey }: CheckedBackup,
  db: Database,
): LocalizedText[] {
  const warnings: LocalizedText[] = []
  if (missing.length > 0) {
    const names = missing.slice(0, maxListedFiles).join('\n')
    // With 12 missing files, 10 are named and `more` is 2. With 10 or fewer, it isn't positive and
    // the addition is left out.
    const more = missing.length - maxListedFiles
    warnings.push({
      en: `These files will be missing, since they are neither in this backup nor on this server (${missing.length}):\n${names}${more > 0 ? `\nand ${more} more` : ''}`,
      zh: `恢复后将缺少以下文件（共 ${missing.length} 个），它们既不在该备份中，也不在本服务器上：\n${names}${more > 0 ? `\n以及另外 ${more} 个` : ''}`,
    })
  }
  if (origin === 'beforeTrial')
    warnings.push({ en: 'Everyone has to sign in again.', zh: '恢复后所有人都需要重新登录' })
  if (origin === 'elsewhere') {
    warnings.push({
      en: 'This backup comes from another server. Everyone has to sign in again. Exports of calendars stay off until you turn them on here. Please check the settings of automatic backups, too: their sending may be off.',
      zh: '该备份来自另一台服务器，恢复后所有人都需要重新登录。日历导出保持关闭，需在此重新开启。另请检查自动备份设置：发送可能处于关闭状态',
    })
  }
  // If no file is missing, the buckets don't matter, and the backup isn't opened again.
  const buckets = missing.length > 0 ? findUnknownBuckets(databasePath, db).join(', ') : ''
  if (buckets) {
    warnings.push({
      en: `The files of this backup were in a bucket (${buckets}). To get them, enter the same bucket and prefix in the settings after restoring. If another server uses it, its files stay unchanged.`,
      zh: `该备份的文件保存在存储桶（${buckets}）中。如需取回，请在恢复后于设置中填写同一存储桶和前缀。若另有服务器在使用，其文件保持不变`,
    })
  }
  if (lacksKey) {
    warnings.push({
      en: 'It has no key: two-factor authentication will be off, and stored passwords of other services will be deleted.',
      zh: '备份不含密钥：恢复后两步验证将关闭，其他服务的已存密码将清空',
    })
  }
  return warnings
}

/** Clients ignore lower record versions than theirs, so restored records get a higher one than in both databases. */
function raiseVersions(next: Database): void {
  // Example: a record with version 3 in the backup and 7 in the current database gets 1 + 7 = 8.
  // If the current database lacks it, and the highest version in its table is 20, it gets 1 + 3 +
  // 20 = 24, which is above all versions there.
  for (const [table, key, column] of clientVersionColumns) {
    next.exec(
      `UPDATE main.${table} SET ${column} = 1 + COALESCE(
         (SELECT MAX(replaced.${column}, ${table}.${column}) FROM old.${table} AS replaced
          WHERE replaced.${key} = ${table}.${key}),
         ${column} + (SELECT COALESCE(MAX(${column}), 0) FROM old.${table}))`,
    )
  }
}

/** Throws if the database is from a newer version, or has triggers or views that no migration creates. */
function requireKnownSchema({ migrations: applied, programs }: Inspection): void {
  const knownMigrations = new Set(migrations.map(({ name }) => name))
  // A name that isn't known here belongs to a migration that this version lacks. An empty list is
  // refused, too.
  if (applied.length === 0 || applied.some((name) => !knownMigrations.has(name))) {
    throw new HttpError(422, 'BACKUP_TOO_NEW', {
      en: 'This backup was made by a newer version. Please update first.',
      zh: '该备份由更新的版本创建，请先升级',
    })
  }
  // Built in memory with just the migrations that the backup has, since later ones may add or
  // change triggers and views, and an older backup would then differ from them.
  const reference = new SqliteDatabase(':memory:')
  migrate(
    reference,
    migrations.filter(({ name }) => applied.includes(name)),
  )
  const expectedSql = new Map(
    (
      reference.prepare("SELECT name, sql FROM sqlite_master WHERE type IN ('trigger', 'view')").all() as {
        name: string
        sql: string
      }[]
    ).map(({ name, sql }) => [name, sql]),
  )
  reference.close()
  // The SQL has to match to the letter. A trigger or view that the reference lacks yields
  // `undefined`, and so is refused like a changed one.
  if (programs.some(({ name, sql }) => expectedSql.get(name) !== sql)) {
    throw new HttpError(422, 'BACKUP_FOREIGN', {
      en: 'This database contains unknown triggers or views, and can’t be restored.',
      zh: '该数据库包含非本系统的触发器或视图，已拒绝恢复',
    })
  }
}
