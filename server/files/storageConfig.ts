import { randomUUID } from 'node:crypto'
import type { AttachmentStorageConfig } from '@/api/routes/admin'
import type { FileStats } from '@/api/routes/files'
import { readSetting, writeSetting } from '../data/siteSettings'
import { parseStoredJson } from '../requests/json'
import { connectionFingerprint } from '../rights/serviceConnections'
import type { Services } from '../services'
import type { Database } from '../types'

export const storageConfigSetting = 'storage.bucket'
export const storageSecretSetting = 'storage.secret.sealed'
/**
 * The folders below the bucket's prefix, this server's own first. A server that restores another one's backup gets a new
 * one: the other may still use its objects, so they are only read. The first server's folder is the prefix itself: ''.
 * Servers with the same key are told apart by it.
 */
const foldersSetting = 'bucket.folders'
export const connectionFields = ['endpoint', 'region', 'bucket', 'accessKeyId'] as const

export function readStorageFolders(db: Database): [own: string, ...others: string[]] {
  return parseStoredJson(readSetting(db, foldersSetting, '[""]'))
}

/** Call for each restored database: adds this server's folders to those of the backup. */
export function takeOverStorageFolders(
  restored: Database,
  current: Database,
  { hasOtherKey }: { hasOtherKey: boolean },
): void {
  const [ownFolder, ...others] = readStorageFolders(current)
  const nextFolder = ownFolder || (hasOtherKey ? `server-${randomUUID().slice(0, 8)}` : '')
  const folders = new Set([nextFolder, ...readStorageFolders(restored), ownFolder, ...others])
  writeSetting(restored, foldersSetting, JSON.stringify([...folders]))
}

/** The administrator's settings, or else those of the environment variables. */
export function readStorageConfig({ db, settings }: Pick<Services, 'db' | 'settings'>): AttachmentStorageConfig {
  const stored = parseStoredJson<AttachmentStorageConfig | null>(readSetting(db, storageConfigSetting, 'null'))
  const { storage: environment } = settings
  const source = stored ? 'settings' : environment ? 'env' : 'local'
  const { endpoint = '', region = 'auto', bucket = '', accessKeyId = '', prefix = '' } = stored ?? environment ?? {}
  const sealed = readSetting(db, storageSecretSetting)
  return {
    source,
    connection: stored ? connectionFingerprint([endpoint, region, bucket, accessKeyId], sealed) : '',
    endpoint,
    region,
    bucket,
    accessKeyId,
    prefix,
    enabled: stored ? stored.enabled : environment !== undefined,
    secretAccessKeySet: stored ? sealed !== '' : !!environment?.secretAccessKey,
  }
}

/** The part of the configuration that all users may see. */
export function storageInUse(config: AttachmentStorageConfig): NonNullable<FileStats['storage']> {
  const { enabled, endpoint, bucket, accessKeyId, secretAccessKeySet, prefix } = config
  if (!enabled) return { mode: 'local' }
  const isComplete = endpoint && bucket && accessKeyId && secretAccessKeySet
  return { mode: isComplete ? 'object' : 'fallback', bucket, prefix }
}
