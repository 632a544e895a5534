import { createHash, randomUUID } from 'node:crypto'
import { createReadStream, existsSync } from 'node:fs'
import type { AttachmentStorageChange, AttachmentStorageConfig, RemoteStorageCheck } from '@/api/routes/admin'
import { messageOf } from '@/lib/errors'
import { formatBytes } from '@/lib/formatBytes'
import { readSetting, writeSetting } from '../data/siteSettings'
import { errorTextOf, HttpError, invalid, type Localize, type LocalizedText } from '../httpError'
import type { Services } from '../services'
import type { StorageEnvironment } from '../types'
import { diskTooFull } from './fileStore'
import { type ObjectStorage, openObjectStorage } from './objectStorage'
import { readStorageConfig, readStorageFolders, storageConfigSetting, storageSecretSetting } from './storageConfig'

interface StoredStorage extends Omit<StorageEnvironment, 'secretAccessKey'> {
  id: string
  sealedSecret: string
}

/** Milliseconds. */
const roundInterval = 60_000
/** Maximum number of files moved per round in each direction. */
const batchSize = 200

/**
 * Moves files between the disk and the configured bucket in the background, so that uploads work while the bucket is
 * unavailable. Files outlast restores, resets and changes of the bucket by these rules:
 * - A missing file is searched at its stored place (`file_places`), and then in all buckets that were ever configured
 *   here (`file_storages`).
 * - A file is only deleted from the disk right after the bucket has confirmed its size, and from a bucket that it leaves
 *   only once it is on the disk.
 * - This server writes objects only into its own folder, and deletes only those that it wrote: they have a stored place.
 *   It copies those of other servers.
 * - While a backup is made or restored, deleted files are kept, and no others move (`postponeRemovals`).
 */
export function createFileMover({ db, secrets, files, settings }: Services) {
  const openStorages = new Map<string, Promise<ObjectStorage>>()
  const selectIds = (sql: string) => db.prepare<unknown[], string>(sql).pluck()
  const selectPlace = selectIds('SELECT storageId FROM file_places WHERE fileId = ?')
  const savePlace = db.prepare('INSERT OR REPLACE INTO file_places (fileId, storageId) VALUES (?, ?)')
  const deletePlace = db.prepare('DELETE FROM file_places WHERE fileId = ?')
  const selectStorage = db.prepare<[string], StoredStorage>('SELECT * FROM file_storages WHERE id = ?')
  const selectStorageIds = selectIds('SELECT id FROM file_storages')
  /** Without the uploads of the last minute, which are probably being read. */
  const selectUnplaced = selectIds(
    `SELECT id FROM attachments
     WHERE id NOT IN (SELECT fileId FROM file_places) AND createdAt < datetime('now', '-1 minute')
     ORDER BY random() LIMIT ?`,
  )
  const selectMisplaced = selectIds(
    'SELECT fileId FROM file_places WHERE storageId NOT IN (SELECT value FROM json_each(?)) ORDER BY random() LIMIT ?',
  )
  /** Files that were deleted while they moved, or while their bucket was unavailable. */
  const selectDeleted = selectIds(
    `SELECT fileId FROM file_places
     WHERE fileId NOT IN (SELECT id FROM attachments) AND fileId NOT IN (SELECT id FROM kept_files)
     ORDER BY random() LIMIT ?`,
  )
  const selectOthers = selectIds(
    'SELECT fileId FROM file_places WHERE storageId = ? AND fileId <> ? ORDER BY random() LIMIT 3',
  )
  const config = () => readStorageConfig({ db, settings })

  /** What the storage said at the last attempt to use it, if that failed. */
  let lastFailure: LocalizedText | undefined
  /** Earlier buckets that don't answer, with their errors. Only the rounds ask them again, so that nobody else waits. */
  const unreachableStorages = new Map<string, unknown>()
  /** Files that no bucket has. The rounds skip them until the settings change, or the server restarts. */
  const lostFiles = new Set<string>()
  /** Ids of the configured bucket's folders, this server's own first. Empty: files belong on the disk. */
  let folders = saveBucket()

  /** An empty secret keeps the stored one, unless the endpoint changes. */
  function configure({ secretAccessKey, ...change }: AttachmentStorageChange): AttachmentStorageConfig {
    const previous = config()
    if (secretAccessKey) writeSetting(db, storageSecretSetting, secrets.seal(secretAccessKey))
    else if (previous.source !== 'settings' || previous.endpoint !== change.endpoint)
      writeSetting(db, storageSecretSetting, '')
    writeSetting(db, storageConfigSetting, JSON.stringify(change))
    return applyConfig()
  }

  function reset(): AttachmentStorageConfig {
    db.prepare('DELETE FROM settings WHERE key IN (?, ?)').run(storageConfigSetting, storageSecretSetting)
    return applyConfig()
  }

  /** Throws if the bucket is turned off, but its files don't fit on the disk. */
  function applyConfig(): AttachmentStorageConfig {
    const nextFolders = saveBucket()
    if (folders.length > 0 && nextFolders.length === 0) requireSpaceForAll()
    folders = nextFolders
    lastFailure = undefined
    lostFiles.clear()
    unreachableStorages.clear()
    return config()
  }

  function requireSpaceForAll(): void {
    const sql = 'SELECT COALESCE(SUM(size), 0) FROM attachments JOIN file_places ON fileId = id'
    const size = db.prepare(sql).pluck().get() as number
    if (size === 0 || !files.isFull(size)) return
    throw new HttpError(507, 'STORAGE_NO_SPACE', {
      en: `The bucket is still in use: the server's disk has too little space for its files (${formatBytes(size)}).`,
      zh: `存储桶仍在使用：服务器磁盘空间不足，放不下其中的文件（${formatBytes(size)}）`,
    })
  }

  /** Saves the configured bucket, so that its files are still found after later changes. Returns `folders`. */
  function saveBucket(): string[] {
    const { source, enabled, endpoint, region, bucket, accessKeyId, prefix } = config()
    if (!enabled || !endpoint || !bucket) return []
    const sealedSecret =
      source === 'settings'
        ? readSetting(db, storageSecretSetting)
        : secrets.seal(settings.storage?.secretAccessKey ?? '')
    const connection = { endpoint, region, bucket, accessKeyId, sealedSecret }
    const findId = selectIds('SELECT id FROM file_storages WHERE endpoint = ? AND bucket = ? AND prefix = ?')
    const ids = readStorageFolders(db).map((folder) => {
      const folderPrefix = folder ? `${prefix.replace(/\/+$/, '')}/${folder}` : prefix
      const id = findId.get(endpoint, bucket, folderPrefix) ?? randomUUID()
      db.prepare(
        `INSERT OR IGNORE INTO file_storages (id, endpoint, region, bucket, accessKeyId, prefix, sealedSecret)
         VALUES (@id, @endpoint, @region, @bucket, @accessKeyId, @prefix, @sealedSecret)`,
      ).run({ ...connection, id, prefix: folderPrefix })
      return id
    })
    // Also for folders with earlier prefixes.
    db.prepare(
      `UPDATE file_storages SET region = @region, accessKeyId = @accessKeyId, sealedSecret = @sealedSecret
       WHERE endpoint = @endpoint AND bucket = @bucket AND @sealedSecret <> ''`,
    ).run(connection)
    return ids
  }

  function connect(id: string): Promise<ObjectStorage> {
    const { endpoint, region, bucket, accessKeyId, sealedSecret } = selectStorage.get(id) as StoredStorage
    const connection = {
      endpoint,
      region,
      bucket,
      accessKeyId,
      usePathStyle: true,
      secretAccessKey: sealedSecret ? secrets.unseal(sealedSecret) : '',
      // Allows endpoints in private networks, since only administrators can configure them.
      allowPrivateNetwork: true,
    }
    const key = JSON.stringify(connection)
    const storage = openStorages.get(key) ?? openObjectStorage(connection)
    storage.catch(() => openStorages.delete(key))
    openStorages.set(key, storage)
    return storage
  }

  function objectKey(storageId: string, fileId: string): string {
    const { prefix } = selectStorage.get(storageId) as StoredStorage
    return `${prefix ? `${prefix.replace(/^\/+|\/+$/g, '')}/` : ''}${files.relativePath(fileId)}`
  }

  /** Sends a request about this file to a bucket. */
  async function requestFrom<T>(
    storageId: string,
    fileId: string,
    request: (storage: ObjectStorage, key: string) => Promise<T>,
  ): Promise<T> {
    if (unreachableStorages.has(storageId)) throw unreachableStorages.get(storageId)
    try {
      return await request(await connect(storageId), objectKey(storageId, fileId))
    } catch (error) {
      if (!isRefusal(error) && !folders.includes(storageId)) unreachableStorages.set(storageId, error)
      throw error
    }
  }

  const sizeIn = (storageId: string, fileId: string) =>
    requestFrom(storageId, fileId, (storage, key) => storage.sizeOf(key))
  const removeFrom = (storageId: string, fileId: string) =>
    requestFrom(storageId, fileId, (storage, key) => storage.remove(key))

  /** A bucket that no longer answers, or only allows reading, keeps its copy, so that the file can still move. */
  async function removeFromEarlier(storageId: string, fileId: string): Promise<void> {
    const size = await sizeIn(storageId, fileId).catch(() => undefined)
    if (size === undefined) return
    await removeFrom(storageId, fileId).catch((error) => {
      if (!isRefusal(error)) throw error
    })
  }

  const isInBucket = (fileId: string) => folders.includes(selectPlace.get(fileId) ?? '')

  /** Searches a file in all buckets, its stored place first. undefined: it is in none of them. */
  async function find(fileId: string): Promise<{ storageId: string; size: number } | undefined> {
    const place = selectPlace.get(fileId)
    let failure: unknown
    for (const storageId of new Set([...(place ? [place] : []), ...folders, ...selectStorageIds.all()])) {
      try {
        const size = await sizeIn(storageId, fileId)
        if (size !== undefined) return { storageId, size }
      } catch (error) {
        const mayHaveFile = isRefusal(error)
          ? storageId === place && !(await canReadOthers(storageId, fileId))
          : storageId === place || folders.includes(storageId)
        if (mayHaveFile) failure = error
      }
    }
    if (failure) throw failure
    return undefined
  }

  /** Access keys that can't list objects are refused for missing ones, too. They can still read the others. */
  async function canReadOthers(storageId: string, fileId: string): Promise<boolean> {
    for (const otherId of selectOthers.all(storageId, fileId)) {
      if ((await sizeIn(storageId, otherId).catch(() => undefined)) !== undefined) return true
    }
    return false
  }

  // ---- access to files in the bucket, for the file store ----

  files.connectRemote({
    async fetch(fileId) {
      const found = await find(fileId)
      return found && (await connect(found.storageId)).download(objectKey(found.storageId, fileId))
    },
    sizeOf(fileId) {
      if (!selectPlace.get(fileId)) return undefined
      return db.prepare<[string], number>('SELECT size FROM attachments WHERE id = ?').pluck().get(fileId)
    },
    findSize: async (fileId) => (await find(fileId))?.size,
    async remove(fileId) {
      const place = selectPlace.get(fileId)
      if (!place) return
      try {
        await removeFrom(place, fileId)
        deletePlace.run(fileId)
      } catch (error) {
        // The next rounds try again, since the file keeps its place.
        reportFailure(error)
      }
    },
  })

  // ---- moving ----

  /** Moves a file to where files belong now: to the configured bucket, or to the disk if there is none. */
  async function move(fileId: string): Promise<void> {
    if (isAbsent(fileId)) await files.download(fileId)
    const size = await files.sizeOnDisk(fileId)
    if (size === undefined) {
      if (unreachableStorages.size === 0) lostFiles.add(fileId)
      return
    }
    const place = selectPlace.get(fileId)
    if (place && !folders.includes(place)) {
      deletePlace.run(fileId)
      // Before the upload: the new settings may describe the same bucket in other words.
      await removeFromEarlier(place, fileId)
    }
    const [target] = folders
    if (target && (!place || !folders.includes(place) || (await sizeIn(place, fileId)) !== size)) {
      const path = files.diskPath(fileId)
      const hash = createHash('md5')
      for await (const chunk of createReadStream(path)) hash.update(chunk as Buffer)
      const key = objectKey(target, fileId)
      await (await connect(target)).upload(key, path, size, hash.digest('base64'))
      if ((await sizeIn(target, fileId)) !== size) throw new Error(`${key} did not arrive whole`)
      savePlace.run(fileId, target)
    }
    if (target) files.deleteLocalCopy(fileId)
    if ((target || place) && !hasRoundFailed) lastFailure = undefined
  }

  let isMoving = false
  let hasRoundFailed = false

  function reportFailure(error: unknown): void {
    if (!db.open) return
    lastFailure = errorTextOf(error)
    hasRoundFailed = true
    console.error('Files wait for their storage:', messageOf(error))
  }

  /** Moves files one by one. Stops if the configured bucket fails, since it is probably down. */
  async function moveAll(fileIds: readonly string[]): Promise<void> {
    let failure: unknown
    for (const fileId of fileIds) {
      if (files.areRemovalsPostponed()) break
      try {
        await move(fileId)
      } catch (error) {
        failure = error
        // Files of an earlier bucket that fails don't stop the others.
        const place = selectPlace.get(fileId)
        if (!place || folders.includes(place)) break
      }
    }
    if (failure) reportFailure(failure)
  }

  const isAbsent = (fileId: string) => !existsSync(files.diskPath(fileId))
  const isLost = (fileId: string) => lostFiles.has(fileId) && isAbsent(fileId)

  /** Runs one round. Files are chosen at random, so that those that always fail don't block the others. */
  async function runRound(): Promise<void> {
    await retryUnreachable()
    if (isMoving) return
    isMoving = true
    hasRoundFailed = false
    try {
      // Without any bucket, all files are on the disk.
      if (!selectStorageIds.get()) return
      for (const fileId of selectDeleted.all(batchSize)) {
        if (unreachableStorages.has(selectPlace.get(fileId) ?? '')) continue
        await files.remove(fileId)
        // The bucket is down, or a running backup needs the file.
        if (selectPlace.get(fileId)) break
      }
      const misplaced = selectMisplaced.all(JSON.stringify(folders), batchSize).filter((fileId) => !isLost(fileId))
      // Files stay in their bucket until the new one works, or they would fill the disk.
      if (folders.length > 0 && misplaced.length > 0) await test()
      await moveAll(misplaced)
      // Without a bucket, most of these are on the disk already, and only missing ones have to be moved.
      const unplaced = selectUnplaced.all(folders.length > 0 ? batchSize : 20 * batchSize)
      await moveAll(unplaced.filter((fileId) => !isLost(fileId)))
      if (folders.length === 0) return
      await moveAll(await files.findUnused(isInBucket))
    } catch (error) {
      reportFailure(error)
    } finally {
      isMoving = false
    }
  }

  /** Asks earlier buckets again while files are stored there. Until they answer, nobody else waits for them. */
  async function retryUnreachable(): Promise<void> {
    for (const storageId of unreachableStorages.keys()) {
      try {
        const [fileId] = selectOthers.all(storageId, '')
        if (fileId) await (await connect(storageId)).sizeOf(objectKey(storageId, fileId))
        unreachableStorages.delete(storageId)
      } catch (error) {
        if (isRefusal(error)) unreachableStorages.delete(storageId)
      }
    }
  }

  const timer = setInterval(runRound, roundInterval)
  timer.unref()

  /** Checks the connection, and a random sample of `limit` files, since a bucket may have hundreds of thousands. */
  async function check(limit: number, localize: Localize): Promise<RemoteStorageCheck> {
    const placed = db.prepare('SELECT fileId FROM file_places ORDER BY random() LIMIT ?').pluck().all(limit) as string[]
    const absent = selectUnplaced.all(limit).filter(isAbsent)
    const missing: RemoteStorageCheck['missing'] = []
    const errors: RemoteStorageCheck['errors'] = []
    for (const fileId of [...placed, ...absent]) {
      const path = files.relativePath(fileId)
      try {
        if (!(await find(fileId))) missing.push({ path })
      } catch (error) {
        errors.push({ path, error: localize(errorTextOf(error)) })
      }
    }
    const checked = placed.length + absent.length
    const total = (db.prepare('SELECT COUNT(*) FROM file_places').pluck().get() as number) + absent.length
    const exists = checked - missing.length - errors.length
    const { enabled, bucket } = config()
    if (enabled) await test().catch((error) => errors.push({ path: bucket, error: localize(errorTextOf(error)) }))
    return { ok: missing.length + errors.length === 0, checked, total, exists, missing, errors }
  }

  async function test(): Promise<void> {
    const [id] = folders
    if (!id) throw invalid('Please enter endpoint and bucket, and turn it on.', '请填写 Endpoint 和 Bucket，并启用')
    try {
      // The configured prefix: the key of a placeholder file without its own path.
      await (await connect(id)).test(objectKey(id, 'xx').replace(/xx\/xx$/, ''))
      lastFailure = undefined
    } catch (error) {
      lastFailure = errorTextOf(error)
      throw error
    }
  }

  return {
    config,
    configure,
    reset,
    check,
    test,
    runRound,
    lastFailure: () => (folders.length > 0 && files.isFull(0) ? diskTooFull : lastFailure),
    stop: () => clearInterval(timer),
  }
}

/** For access keys that can't list objects, this is also the response for missing ones. */
const isRefusal = (error: unknown) => (error as HttpError).code === 'STORAGE_REFUSED'
