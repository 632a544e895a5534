import { createHash, randomUUID } from 'node:crypto'
import { createReadStream, existsSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import type { AttachmentStorageChange, AttachmentStorageConfig, RemoteStorageCheck } from '@/api/routes/admin'
import { messageOf } from '@/lib/errors'
import { readSetting, writeSetting } from '../data/siteSettings'
import { errorTextOf, type HttpError, invalid, type Localize, type LocalizedText } from '../httpError'
import type { Services } from '../services'
import type { StorageEnvironment } from '../types'
import { type ObjectStorage, openObjectStorage } from './objectStorage'
import { readStorageConfig, readStorageFolders, storageConfigSetting, storageSecretSetting } from './storageConfig'

interface StoredStorage extends Omit<StorageEnvironment, 'secretAccessKey'> {
  id: string
  sealedSecret: string
}

/** Milliseconds: age at which an upload is moved, lifetime of unused local copies, interval between the rounds. */
const minUploadAge = 60_000
const localCopyLifetime = 60 * 60_000
const roundInterval = 60_000
/** Maximum number of files moved per round in each direction. */
const batchSize = 200

/**
 * Moves attachments from the disk to the configured bucket in the background, so that uploads work while the bucket is
 * unavailable. The local file is deleted once size and checksum in the bucket match. `file_places` stores the bucket of
 * each file: after the configuration changes, files are still found, and are moved back to the disk. A restored database
 * may not know all places, so other files that aren't on the disk are searched for in the bucket.
 */
export function createFileMover({ db, secrets, files, settings, restoreGate }: Services) {
  const openStorages = new Map<string, Promise<ObjectStorage>>()
  const selectStorageId = db.prepare('SELECT storageId FROM file_places WHERE fileId = ?').pluck()
  const selectFolders = db.prepare('SELECT id FROM file_storages WHERE endpoint = ? AND bucket = ?').pluck()
  const selectStorage = db.prepare('SELECT * FROM file_storages WHERE id = ?')
  const selectUnplaced = db
    .prepare('SELECT id FROM attachments WHERE id NOT IN (SELECT fileId FROM file_places) ORDER BY random() LIMIT ?')
    .pluck()
  /** Files that were deleted while they moved, or while their bucket was unavailable. */
  const selectDeleted = db
    .prepare(
      `SELECT fileId FROM file_places
       WHERE fileId NOT IN (SELECT id FROM attachments) AND fileId NOT IN (SELECT id FROM kept_files)
       ORDER BY random() LIMIT ?`,
    )
    .pluck()
  const deleteLocation = db.prepare('DELETE FROM file_places WHERE fileId = ?')

  /** What the storage said at the last attempt to use it, if that failed. */
  let lastFailure: LocalizedText | undefined

  const config = () => readStorageConfig({ db, settings })

  /** An empty secret keeps the stored one, unless the endpoint changes. */
  function configure({ secretAccessKey, ...change }: AttachmentStorageChange): AttachmentStorageConfig {
    const previous = config()
    if (secretAccessKey) writeSetting(db, storageSecretSetting, secrets.seal(secretAccessKey))
    else if (previous.source !== 'settings' || previous.endpoint !== change.endpoint)
      writeSetting(db, storageSecretSetting, '')
    writeSetting(db, storageConfigSetting, JSON.stringify(change))
    lastFailure = undefined
    return config()
  }

  function reset(): AttachmentStorageConfig {
    db.prepare('DELETE FROM settings WHERE key IN (?, ?)').run(storageConfigSetting, storageSecretSetting)
    lastFailure = undefined
    return config()
  }

  /** Saves the configured bucket with its current settings. Returns the ids of its folders, this server's own first. */
  function saveConfiguredBucket(): string[] {
    const { enabled, endpoint, bucket } = config()
    return enabled && endpoint && bucket ? readStorageFolders(db).map(saveFolder) : []
  }

  function saveFolder(folder: string): string {
    const { source, endpoint, region, bucket, accessKeyId, ...rest } = config()
    const prefix = folder ? `${rest.prefix.replace(/\/+$/, '')}/${folder}` : rest.prefix
    const existing = db
      .prepare('SELECT * FROM file_storages WHERE endpoint = ? AND bucket = ? AND prefix = ?')
      .get(endpoint, bucket, prefix) as StoredStorage | undefined
    const sealedSecret =
      source === 'settings'
        ? readSetting(db, storageSecretSetting)
        : secrets.seal(settings.storage?.secretAccessKey ?? '')
    const id = existing?.id ?? randomUUID()
    const isChanged = existing?.accessKeyId !== accessKeyId || existing.region !== region
    if (isChanged || (source === 'settings' && existing.sealedSecret !== sealedSecret)) openStorages.delete(id)
    db.prepare(
      `INSERT INTO file_storages (id, endpoint, region, bucket, accessKeyId, prefix, sealedSecret)
       VALUES (@id, @endpoint, @region, @bucket, @accessKeyId, @prefix, @sealedSecret)
       ON CONFLICT (id) DO UPDATE SET region = excluded.region, accessKeyId = excluded.accessKeyId,
         sealedSecret = excluded.sealedSecret`,
    ).run({ id, endpoint, region, bucket, accessKeyId, prefix, sealedSecret })
    return id
  }

  function connect(id: string): Promise<ObjectStorage> {
    const { endpoint, region, bucket, accessKeyId, sealedSecret } = selectStorage.get(id) as StoredStorage
    const storage =
      openStorages.get(id) ??
      openObjectStorage({
        endpoint,
        region,
        bucket,
        accessKeyId,
        usePathStyle: true,
        secretAccessKey: sealedSecret ? secrets.unseal(sealedSecret) : '',
        // Allows endpoints in private networks, since only administrators can configure them.
        allowPrivateNetwork: true,
      })
    storage.catch(() => openStorages.delete(id))
    openStorages.set(id, storage)
    return storage
  }

  function objectKey(storageId: string, fileId: string): string {
    const { prefix } = selectStorage.get(storageId) as StoredStorage
    return `${prefix ? `${prefix.replace(/^\/+|\/+$/g, '')}/` : ''}${files.relativePath(fileId)}`
  }

  /** Asks the bucket for a file. undefined: it isn't there. */
  async function find(fileId: string): Promise<{ storageId: string; size: number } | undefined> {
    const knownStorageId = selectStorageId.get(fileId) as string | undefined
    for (const storageId of knownStorageId ? [knownStorageId] : findFolders()) {
      try {
        const size = await (await connect(storageId)).sizeOf(objectKey(storageId, fileId))
        if (size !== undefined) return { storageId, size }
      } catch (error) {
        // For access keys that can't list objects, this is also the response for missing ones.
        if (knownStorageId || (error as HttpError).code !== 'STORAGE_REFUSED') throw error
      }
    }
    return undefined
  }

  /** The folders that may have files without a stored place. */
  function findFolders(): string[] {
    const [ownStorageId] = saveConfiguredBucket()
    // All own files return to the disk when the bucket is turned off, but others may not be copied yet.
    if (!ownStorageId && readStorageFolders(db).length === 1) return []
    const { endpoint, bucket } = config()
    return selectFolders.all(endpoint, bucket) as string[]
  }

  // ---- access to files in the bucket, for the file store ----

  files.connectRemote({
    async fetch(fileId) {
      const storageId = (selectStorageId.get(fileId) as string | undefined) ?? (await find(fileId))?.storageId
      return storageId ? (await connect(storageId)).download(objectKey(storageId, fileId)) : undefined
    },
    sizeOf(fileId) {
      if (selectStorageId.get(fileId) === undefined) return 0
      return (db.prepare('SELECT size FROM attachments WHERE id = ?').pluck().get(fileId) as number) ?? 0
    },
    findSize: async (fileId) => (await find(fileId))?.size,
    async remove(fileId) {
      const storageId = selectStorageId.get(fileId) as string | undefined
      if (!storageId) return
      try {
        await (await connect(storageId)).remove(objectKey(storageId, fileId))
        deleteLocation.run(fileId)
      } catch (error) {
        // The next rounds try again, since the file keeps its place.
        reportFailure(error)
      }
    },
  })

  // ---- moving ----

  async function moveToBucket(fileId: string, storageId: string, minAge = minUploadAge): Promise<void> {
    const path = files.diskPath(fileId)
    const stats = await stat(path).catch(() => undefined)
    if (!stats || Date.now() - stats.mtimeMs < minAge) return
    const hash = createHash('md5')
    for await (const chunk of createReadStream(path)) hash.update(chunk as Buffer)
    const storage = await connect(storageId)
    const key = objectKey(storageId, fileId)
    await storage.upload(key, path, stats.size, hash.digest('base64'))
    if ((await storage.sizeOf(key)) !== stats.size) throw new Error(`${key} did not arrive whole`)
    // Too late for the database that is being restored: it has the places from before.
    if (!restoreGate.isOpen) return
    db.prepare('INSERT OR REPLACE INTO file_places (fileId, storageId) VALUES (?, ?)').run(fileId, storageId)
    await files.deleteLocalCopy(fileId)
    lastFailure = undefined
  }

  async function moveToDisk(fileId: string, storageId: string): Promise<void> {
    if (!existsSync(await files.localPath(fileId))) throw new Error(`${fileId} did not come back`)
    const key = objectKey(storageId, fileId)
    if (!restoreGate.isOpen) return
    deleteLocation.run(fileId)
    await (await connect(storageId)).remove(key)
    lastFailure = undefined
  }

  let isMoving = false

  function reportFailure(error: unknown): void {
    if (!db.open) return
    lastFailure = errorTextOf(error)
    console.error('Files wait for their storage:', messageOf(error))
  }

  /** Moves files one by one. Stops at the first error, since the bucket is probably down. */
  async function moveAll<T>(list: readonly T[], move: (item: T) => Promise<void>): Promise<void> {
    try {
      for (const item of list) await move(item)
    } catch (error) {
      reportFailure(error)
    }
  }

  /** Runs one round. Files are chosen at random, so that those that always fail don't block the others. */
  async function runRound(): Promise<void> {
    if (isMoving) return
    isMoving = true
    try {
      const folders = saveConfiguredBucket()
      const [target] = folders
      for (const fileId of selectDeleted.all(batchSize) as string[]) {
        await files.remove(fileId)
        // The bucket is down, or a running backup needs the file.
        if (selectStorageId.get(fileId)) break
      }
      const misplaced = db
        .prepare(
          `SELECT fileId, storageId FROM file_places WHERE storageId NOT IN (SELECT value FROM json_each(?))
           ORDER BY random() LIMIT ?`,
        )
        .all(JSON.stringify(folders), batchSize) as { fileId: string; storageId: string }[]
      // Files stay in their bucket until the new one works, or they would fill the disk.
      if (target && misplaced.length > 0) await test()
      await moveAll(misplaced, ({ fileId, storageId }) => moveToDisk(fileId, storageId))
      if (target) await moveAll(selectUnplaced.all(batchSize) as string[], (fileId) => moveToBucket(fileId, target))
      if (readStorageFolders(db).length > 1) await copyFromOtherServer(target)
      if (!target) return
      await files.deleteUnusedCopies(localCopyLifetime, (fileId) => selectStorageId.get(fileId) !== undefined)
    } catch (error) {
      reportFailure(error)
    } finally {
      isMoving = false
    }
  }

  /** Copies files of another server's data, since that server may delete them. */
  async function copyFromOtherServer(target: string | undefined): Promise<void> {
    const absent = (selectUnplaced.all(batchSize) as string[]).filter((fileId) => !existsSync(files.diskPath(fileId)))
    await moveAll(absent, async (fileId) => {
      await files.localPath(fileId)
      if (target) await moveToBucket(fileId, target, 0)
    })
  }

  const timer = setInterval(runRound, roundInterval)
  timer.unref()

  /** Checks the connection, and a random sample of `limit` files, since a bucket may have hundreds of thousands. */
  async function check(limit: number, localize: Localize): Promise<RemoteStorageCheck> {
    const placed = db.prepare('SELECT fileId FROM file_places ORDER BY random() LIMIT ?').pluck().all(limit) as string[]
    const absent = (selectUnplaced.all(limit) as string[]).filter((fileId) => !existsSync(files.diskPath(fileId)))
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
    const [id] = saveConfiguredBucket()
    if (!id) throw invalid('Please enter endpoint and bucket.', '请填写 Endpoint 和 Bucket')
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
    lastFailure: () => lastFailure,
    stop: () => clearInterval(timer),
  }
}
