import type { AttachmentStorageConfig } from '@/api/routes/admin'
import type { FileStats } from '@/api/routes/files'
import { readSetting } from '../data/siteSettings'
import { parseStoredJson } from '../requests/json'
import { connectionFingerprint } from '../rights/serviceConnections'
import type { Services } from '../services'

export const storageConfigSetting = 'storage.bucket'
export const storageSecretSetting = 'storage.secret.sealed'
export const connectionFields = ['endpoint', 'region', 'bucket', 'accessKeyId'] as const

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
