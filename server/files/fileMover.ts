import { createHash, randomUUID } from 'node:crypto'
import { createReadStream, existsSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import type { AttachmentStorageChange, AttachmentStorageConfig, RemoteStorageCheck } from '@/api/routes/admin'
import { messageOf } from '@/lib/errors'
import { readSetting, writeSetting } from '../data/siteSettings'
import { errorTextOf, invalid, type Localize } from '../refusal'
import type { Services } from '../services'
import type { StorageEnvironment } from '../types'
import { type ObjectStorage, openObjectStorage } from './objectStorage'
import { readStorageConfig, storageConfigSetting, storageSecretSetting } from './storageConfig'

interface StoredStorage extends Omit<StorageEnvironment, 'secretAccessKey'> {
  id: string
  sealedSecret: string
}

/** Milliseconds: age at which an upload is moved, lifetime of unused local copies, interval between the rounds. */
const minAge = 60_000
const cacheTime = 60 * 60_000
const roundInterval = 60_000
/** Files per round. */
const portion = 200

/**
 * Moves files from the disk to the configured bucket in the background, so that uploads don't depend on it. The local file
 * is deleted once size and checksum in the bucket match. `file_places` stores the bucket of each file: after the
 * configuration changes, files are still found, and are moved back to the disk.
 */
export function createFileMover({ db, secrets, files, settings }: Services) {
  const opened = new Map<string, Promise<ObjectStorage>>()
  const findPlace = db.prepare('SELECT storageId FROM file_places WHERE fileId = ?').pluck()
  const findStorage = db.prepare('SELECT * FROM file_storages WHERE id = ?')
  const forget = db.prepare('DELETE FROM file_places WHERE fileId = ?')

  const config = () => readStorageConfig({ db, settings })

  /** An empty secret keeps the stored one, unless the endpoint changes. */
  function configure({ secretAccessKey, ...change }: AttachmentStorageChange): AttachmentStorageConfig {
    const before = config()
    if (secretAccessKey) writeSetting(db, storageSecretSetting, secrets.seal(secretAccessKey))
    else if (before.source !== 'settings' || before.endpoint !== change.endpoint)
      writeSetting(db, storageSecretSetting, '')
    writeSetting(db, storageConfigSetting, JSON.stringify(change))
    return config()
  }

  function reset(): AttachmentStorageConfig {
    db.prepare('DELETE FROM settings WHERE key IN (?, ?)').run(storageConfigSetting, storageSecretSetting)
    return config()
  }

  /** The id of the configured bucket, stored with its current settings. undefined: files stay on the disk. */
  function configuredStorage(): string | undefined {
    const { enabled, source, endpoint, region, bucket, accessKeyId, prefix } = config()
    if (!enabled || !endpoint || !bucket) return undefined
    const known = db
      .prepare('SELECT * FROM file_storages WHERE endpoint = ? AND bucket = ? AND prefix = ?')
      .get(endpoint, bucket, prefix) as StoredStorage | undefined
    const sealedSecret =
      source === 'settings'
        ? readSetting(db, storageSecretSetting)
        : secrets.seal(settings.storage?.secretAccessKey ?? '')
    const id = known?.id ?? randomUUID()
    const isChanged = known?.accessKeyId !== accessKeyId || known.region !== region
    if (isChanged || (source === 'settings' && known.sealedSecret !== sealedSecret)) opened.delete(id)
    db.prepare(
      `INSERT INTO file_storages (id, endpoint, region, bucket, accessKeyId, prefix, sealedSecret)
       VALUES (@id, @endpoint, @region, @bucket, @accessKeyId, @prefix, @sealedSecret)
       ON CONFLICT (id) DO UPDATE SET region = excluded.region, accessKeyId = excluded.accessKeyId,
         sealedSecret = excluded.sealedSecret`,
    ).run({ id, endpoint, region, bucket, accessKeyId, prefix, sealedSecret })
    return id
  }

  function open(id: string): Promise<ObjectStorage> {
    const { endpoint, region, bucket, accessKeyId, sealedSecret } = findStorage.get(id) as StoredStorage
    const storage =
      opened.get(id) ??
      openObjectStorage({
        endpoint,
        region,
        bucket,
        accessKeyId,
        usePathStyle: true,
        secretAccessKey: sealedSecret ? secrets.unseal(sealedSecret) : '',
        // Only administrators can configure it.
        mayBePrivate: true,
      })
    storage.catch(() => opened.delete(id))
    opened.set(id, storage)
    return storage
  }

  function keyOf(storageId: string, fileId: string): string {
    const { prefix } = findStorage.get(storageId) as StoredStorage
    return `${prefix ? `${prefix.replace(/^\/+|\/+$/g, '')}/` : ''}${files.place(fileId)}`
  }

  // ---- access to files in the bucket, for the file store ----

  files.connectRemote({
    async fetch(fileId) {
      const storageId = findPlace.get(fileId) as string | undefined
      return storageId ? (await open(storageId)).download(keyOf(storageId, fileId)) : undefined
    },
    sizeOf(fileId) {
      const isAway = findPlace.get(fileId) !== undefined
      return isAway ? ((db.prepare('SELECT size FROM attachments WHERE id = ?').pluck().get(fileId) as number) ?? 0) : 0
    },
    async remove(fileId) {
      const storageId = findPlace.get(fileId) as string | undefined
      if (!storageId) return
      await (await open(storageId)).remove(keyOf(storageId, fileId))
      forget.run(fileId)
    },
  })

  // ---- moving ----

  async function moveOut(fileId: string, storageId: string): Promise<void> {
    const path = files.diskPath(fileId)
    const found = await stat(path).catch(() => undefined)
    if (!found || Date.now() - found.mtimeMs < minAge) return
    const hash = createHash('md5')
    for await (const chunk of createReadStream(path)) hash.update(chunk as Buffer)
    const storage = await open(storageId)
    const key = keyOf(storageId, fileId)
    await storage.upload(key, path, found.size, hash.digest('base64'))
    if ((await storage.sizeOf(key)) !== found.size) throw new Error(`${key} did not arrive whole`)
    db.prepare('INSERT OR REPLACE INTO file_places (fileId, storageId) VALUES (?, ?)').run(fileId, storageId)
    await files.deleteLocalCopy(fileId)
  }

  async function moveBack(fileId: string, storageId: string): Promise<void> {
    if (!existsSync(await files.localPath(fileId))) throw new Error(`${fileId} did not come back`)
    const key = keyOf(storageId, fileId)
    forget.run(fileId)
    await (await open(storageId)).remove(key)
  }

  let isMoving = false

  /** Moves files one by one. Stops at the first error, since the bucket is probably down. */
  async function moveAll<T>(list: readonly T[], move: (one: T) => Promise<void>): Promise<void> {
    try {
      for (const one of list) await move(one)
    } catch (error) {
      if (db.open) console.error('Files wait for their storage:', messageOf(error))
    }
  }

  /** Runs one round. The files are chosen at random, so that one that always fails doesn't block the others for ever. */
  async function step(): Promise<void> {
    if (isMoving) return
    isMoving = true
    try {
      const target = configuredStorage()
      const elsewhere = db
        .prepare('SELECT fileId, storageId FROM file_places WHERE storageId IS NOT ? ORDER BY random() LIMIT ?')
        .all(target ?? null, portion) as { fileId: string; storageId: string }[]
      await moveAll(elsewhere, ({ fileId, storageId }) => moveBack(fileId, storageId))
      if (!target) return
      const here = db
        .prepare(
          'SELECT id FROM attachments WHERE id NOT IN (SELECT fileId FROM file_places) ORDER BY random() LIMIT ?',
        )
        .pluck()
        .all(portion) as string[]
      await moveAll(here, (fileId) => moveOut(fileId, target))
      await files.deleteUnusedCopies(cacheTime, (fileId) => findPlace.get(fileId) !== undefined)
    } catch (error) {
      if (db.open) console.error('Files wait for their storage:', messageOf(error))
    } finally {
      isMoving = false
    }
  }

  const timer = setInterval(step, roundInterval)
  timer.unref()

  /** Checks a random sample of `limit` files, since a bucket may have hundreds of thousands. */
  async function check(limit: number, say: Localize): Promise<RemoteStorageCheck> {
    const rows = db.prepare('SELECT fileId, storageId FROM file_places ORDER BY random() LIMIT ?').all(limit) as {
      fileId: string
      storageId: string
    }[]
    const missing: RemoteStorageCheck['missing'] = []
    const errors: RemoteStorageCheck['errors'] = []
    for (const { fileId, storageId } of rows) {
      const path = keyOf(storageId, fileId)
      try {
        if ((await (await open(storageId)).sizeOf(path)) === undefined) missing.push({ path })
      } catch (error) {
        errors.push({ path, error: say(errorTextOf(error)) })
      }
    }
    const total = db.prepare('SELECT COUNT(*) FROM file_places').pluck().get() as number
    const exists = rows.length - missing.length - errors.length
    return { ok: missing.length + errors.length === 0, checked: rows.length, total, exists, missing, errors }
  }

  /** Throws if the configured bucket can't be written. */
  async function test(): Promise<void> {
    const id = configuredStorage()
    if (!id) throw invalid('Please enter endpoint and bucket.', '请填写 Endpoint 和 Bucket')
    await (await open(id)).test(keyOf(id, 'xx').replace(/xx\/xx$/, ''))
  }

  return { config, configure, reset, check, test, step, stop: () => clearInterval(timer) }
}
