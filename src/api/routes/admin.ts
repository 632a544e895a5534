/*
 * Maps the administration endpoints of the server to typed calls: the database file, backups with
 * their email and WebDAV delivery, SMTP settings, and the attachment storage with its repairs. An
 * entry in `adminRoutes` builds a path and a body and hands both to a shared request helper;
 * several then pass the response through `waitForJob`, so that their promise settles with the
 * final result. The two downloads share `downloadWithSudo`, which fetches the bytes itself and
 * then saves them. Nothing is kept between calls: the caller passes the `sudoToken` each time and
 * holds on to the settings that a later update needs as its `base`.
 */
import { t } from '@/i18n'
import { callServer } from '../callServer'
import { saveBlobToDevice } from '../downloadLink'
import type { SuccessResponse } from '../records'
import {
  getJson,
  getList,
  ifDefined,
  keepEmpty,
  postEachTime,
  readErrorResponse,
  route,
  sendForm,
  sendJson,
  withQuery,
} from '../routeHelpers'
import { getBaseUrl } from '../serverAddress'
import { type UpdateMergeBase, withBase } from '../updateBody'
import { waitForJob } from '../waitForJob'
import { parsePackageFilename } from './transfer'

interface FileCount {
  count: number
  bytes: number
}

export interface DataFileInfo {
  user: { totalBytes: number; notes: FileCount; attachments: FileCount; notebookCount: number }
  /** The database file and its side files, in bytes. */
  dbFile: { total: number; main: number; wal: number; shm: number }
  system: { noteCount: number; userCount: number; dataDirBytes?: number }
}

/**
 * `cleanupOrphans` returns this type with and without `dryRun`, and no field tells the two apart.
 * The caller has to remember which one it asked for before it reports anything as removed.
 */
export interface OrphanCleanup {
  dbOrphansRemoved: number
  dbOrphanFilesRemoved: number
  contentOrphansRemoved: number
  contentOrphanFilesRemoved: number
  diskOrphansRemoved: number
  diskOrphanBytes: number
  totalRemovedItems: number
  totalFreedBytes: number
}

export type BackupType = 'db-only' | 'full'

/**
 * `list`, `create` and `upload` return this type. Its `filename` is the key by which `download`,
 * `restore`, `remove`, `sendEmail` and `webDav.upload` address the backup.
 */
export interface BackupEntry {
  filename: string
  size: number
  type: BackupType
  createdAt: string
  noteCount: number
  notebookCount: number
  schemaVersion: number
  /** Number of files that a full backup lacks, since the server had lost them. */
  missingFiles?: number
}

export interface BackupStatus {
  backupDir: string
  dataDir: string
  backupDirWritable: boolean
  backupDirFreeBytes?: number
  sameVolume: boolean
  degraded: boolean
  consecutiveFailures: number
  lastFailureReason?: string | null
  /** Why the last automatic backup wasn't sent by email or WebDAV. */
  notSentReason?: string | null
  /** null: never. */
  hoursSinceLastSuccess: number | null
  autoBackupRunning: boolean
  autoBackupIntervalHours: number
  autoBackupMode?: 'interval' | 'daily'
  /** `HH:MM` in the server's time. */
  autoBackupDailyAt?: string
  autoBackupKeepCount?: number
  autoBackupEmailOnSuccess?: boolean
  autoBackupEmailTo?: string
}

/**
 * Holds the same values as the `autoBackup…` fields of `BackupStatus`, but under shorter names:
 * `autoBackupKeepCount` there is `keepCount` here. A form that is filled from the status has to
 * rename them, and to handle those that are optional there.
 */
export interface AutoBackupSettings {
  enabled: boolean
  intervalHours: number
  mode: 'interval' | 'daily'
  dailyAt: string
  keepCount: number
  emailOnSuccess: boolean
  emailTo: string
}

/**
 * Arrives in the `dryRun` field of the response to `restore`, not as the response itself.
 */
export interface BackupRestorePlan {
  tables: { name: string; willClear: number; willInsert: number }[]
  files: { attachments: number; fonts: number; plugins: number }
  schemaVersion: number
  /** Consequences to confirm, such as that all users have to sign in again. Absent from older servers. */
  warnings?: string[]
}

/**
 * The answer of `setDir` to a dry run and to the real change alike. Only `ok` is certain to be
 * present, so test the other fields before showing them.
 */
export interface BackupDirCheck {
  ok: boolean
  resolved?: string
  freeBytes?: number
  sameVolume?: boolean
  message?: string
  reason?: string
}

interface SentBackup extends Partial<SuccessResponse> {
  filename?: string
  generatedNew?: boolean
  /** The mail server's last reply. */
  lastResponse?: string
}

/** Fingerprint of address, account and password, to detect changes by another form. Empty: none is stored. */
interface ConnectionFingerprint {
  connection: string
}

export interface SmtpSettings extends ConnectionFingerprint {
  enabled: boolean
  host: string
  port: number
  secure: boolean
  username: string
  fromName: string
  fromEmail: string
  hasPassword: boolean
  updatedAt?: string | null
}

/** Without a password, the stored one stays. */
export type SmtpSettingsChange = Omit<SmtpSettings, 'hasPassword' | 'updatedAt' | 'connection'> & { password?: string }

export interface WebDavSettings {
  enabled: boolean
  endpoint: string
  username: string
  password?: string
  remotePath: string
  uploadOnAutoBackup: boolean
}

/**
 * Leaves out `password` and has `passwordSet` instead, so a form can show that a password is
 * stored but can't fill it in.
 */
export interface WebDavConfig extends Omit<WebDavSettings, 'password'>, ConnectionFingerprint {
  configured: boolean
  passwordSet: boolean
  remoteDirectory: string
  status: {
    lastTestAt: string | null
    lastTestOk?: boolean
    lastUploadAt: string | null
    lastFilename: string | null
    lastError: string | null
  }
}

export interface AttachmentStorageStatus {
  /** 's3': object storage. Any other value: local files. */
  storage: { driver: string; bucket?: string; endpoint?: string; prefix?: string }
  db: { rows: number; bytes: number }
  local: { files: number; bytes: number; dir: string }
  migrationCommand?: string
  /** Why the server's last attempt to use the object storage failed. */
  failure?: string
}

export interface AttachmentStorageConfig extends ConnectionFingerprint {
  /**
   * `string & {}` accepts any other string, yet keeps the two literals as suggestions in the
   * editor. A plain `string` would absorb them. Code that branches on `source` therefore needs a
   * default case.
   */
  source: 'settings' | 'env' | (string & {})
  enabled: boolean
  endpoint: string
  region: string
  bucket: string
  accessKeyId: string
  prefix: string
  secretAccessKeySet: boolean
}

/** Without a secret, the stored one stays. */
export type AttachmentStorageChange = Omit<AttachmentStorageConfig, 'source' | 'secretAccessKeySet' | 'connection'> & {
  secretAccessKey?: string
}

/**
 * `errors` is separate from `missing`: a path whose lookup failed isn't thereby reported as lost.
 */
export interface RemoteStorageCheck {
  ok: boolean
  checked: number
  total: number
  exists: number
  missing: { path: string }[]
  errors: { path: string; status?: number; error: string }[]
}

/**
 * The entries are `unknown`, so without a type check callers can use only the lengths of the two
 * lists.
 */
interface OrphanScan {
  dbOrphans: unknown[]
  contentOrphans: unknown[]
  reclaimableBytes: number
  totalAttachmentBytes: number
}

/**
 * Returned by `scanHealth` and, as `health`, by both repair calls, so a view can show the state
 * after a repair without another scan.
 */
export interface AttachmentHealthReport {
  ok: boolean
  checkedAt: string
  totalAttachments: number
  totalPhysicalFiles: number
  totalAttachmentBytes: number
  missingPhysicalFiles: {
    id: string
    noteId: string | null
    noteTitle: string
    filename: string
    size: number
    referencedBy: number
  }[]
  danglingReferences: { attachmentId: string; noteId: string; noteTitle: string }[]
  sharedPhysicalFiles: unknown[]
  orphans: { reclaimableBytes: number }
}

/** Get a `sudoToken` by `withSudo`. */
export const adminRoutes = {
  dataFile: {
    getInfo: () => getJson<DataFileInfo>('/data-file/info'),
    // The name is computed when the download starts and serves only as the fallback passed to
    // `downloadWithSudo`.
    downloadExport: (sudoToken: string) => downloadWithSudo('/data-file/export', databaseFilename(), sudoToken),
    /** Replaces the whole database. The response names the backup that was made before. */
    uploadImport: async (file: File, sudoToken: string) =>
      waitForJob(
        await sendForm<Partial<SuccessResponse> & { preImportBackup?: string }>('/data-file/import', [['file', file]], {
          sudoToken,
          failure: importFailed,
        }),
      ),
    // Without arguments this isn't a dry run: `dryRun` has to be set explicitly. `graceHours` has
    // no default here, whereas `scanOrphans` sends 24, so pass the same value to both if their
    // results are to be compared.
    cleanupOrphans: ({ dryRun, graceHours }: { dryRun?: boolean; graceHours?: number } = {}) =>
      sendJson<OrphanCleanup>(
        'POST',
        withQuery('/data-file/cleanup-orphans', {
          dryRun: dryRun ? '1' : undefined,
          graceHours: ifDefined(graceHours),
        }),
      ),
    vacuum: async () =>
      waitForJob(
        await sendJson<{ before: { total: number }; after: { total: number }; freed: number }>(
          'POST',
          '/data-file/vacuum',
        ),
      ),
  },

  backup: {
    status: () => getJson<BackupStatus>('/backups/status'),
    list: () => getList<BackupEntry>('/backups'),
    // The token comes before the description. To give a description without a token, pass
    // `undefined` in between.
    create: async (type: BackupType = 'db-only', sudoToken?: string, description?: string) =>
      waitForJob(await postEachTime<BackupEntry>('/backups', { type, description }, sudoToken)),
    upload: async (file: File, sudoToken: string, description?: string) =>
      waitForJob(
        await sendForm<BackupEntry>(
          '/backups/upload',
          [
            ['file', file],
            ['description', description],
          ],
          { sudoToken, failure: importFailed },
        ),
      ),
    // `otherSettings` is spread last, so it wins over the positional arguments: `setAuto(true, 24,
    // token, { intervalHours: 12 })` sends 12.
    setAuto: (
      enabled: boolean,
      intervalHours: number,
      sudoToken: string,
      otherSettings?: Partial<AutoBackupSettings>,
      base: UpdateMergeBase<AutoBackupSettings> = 'one value',
    ) =>
      sendJson<SuccessResponse & { message?: string }>(
        'POST',
        '/backups/auto',
        withBase({ enabled, intervalHours, ...otherSettings }, base),
        sudoToken,
      ),
    // The `undefined` stands in the place of the body, so that the token lands in the fourth
    // parameter of `sendJson`.
    remove: (filename: string, sudoToken: string) =>
      sendJson<SuccessResponse>('DELETE', route`/backups/${filename}`, undefined, sudoToken),
    /** A dry run only returns the plan and needs no `sudoToken`. */
    restore: async (filename: string, dryRun: boolean, sudoToken?: string) =>
      waitForJob(
        await sendJson<SuccessResponse & { error?: string; dryRun?: BackupRestorePlan }>(
          'POST',
          withQuery(route`/backups/${filename}/restore`, { dryRun: dryRun ? '1' : '0' }),
          { dryRun },
          dryRun ? undefined : sudoToken,
        ),
      ),
    getDir: () => getJson<{ backupDir: string }>('/backups/dir'),
    // A dry run only checks the path. The token is dropped for it even if the caller passes one,
    // so the check can run before the user has confirmed with `withSudo`. Query and body carry the
    // same flag and have to stay in agreement.
    setDir: (path: string, dryRun: boolean, sudoToken?: string) =>
      sendJson<BackupDirCheck>(
        'POST',
        withQuery('/backups/dir', { dryRun: dryRun ? '1' : '0' }),
        { path, dryRun },
        dryRun ? undefined : sudoToken,
      ),
    /** `createNew`: 'current' sends this file, other values a new backup of that type. */
    sendEmail: async (
      filename: string,
      to: string,
      sudoToken: string,
      note?: string,
      createNew: 'current' | BackupType = 'current',
    ) =>
      waitForJob(
        await postEachTime<SentBackup>(route`/backups/${filename}/send-email`, { to, note, createNew }, sudoToken),
      ),
    /** Downloads a stored backup. It contains the data of all users, so it is never staged behind a download link. */
    download: (filename: string, sudoToken: string) =>
      downloadWithSudo(route`/backups/${filename}/download`, filename, sudoToken),
    webDav: {
      get: () => getJson<WebDavConfig>('/backups/webdav'),
      // The type of `base` includes `connection`, which `settings` lacks: it is the fingerprint
      // that `get` returned with the values the form started from.
      put: (
        settings: WebDavSettings,
        base: UpdateMergeBase<WebDavSettings & ConnectionFingerprint>,
        sudoToken: string,
      ) => sendJson<WebDavConfig>('PUT', '/backups/webdav', withBase(settings, base), sudoToken),
      /** Tests the given settings, also before they are saved. */
      test: async (settings: WebDavSettings, sudoToken: string) =>
        waitForJob(await sendJson<{ message: string }>('POST', '/backups/webdav/test', settings, sudoToken)),
      upload: async (filename: string, sudoToken: string) =>
        waitForJob(
          await sendJson<{ message: string }>('POST', route`/backups/webdav/upload/${filename}`, {}, sudoToken),
        ),
      clear: (sudoToken: string) => sendJson<WebDavConfig>('DELETE', '/backups/webdav', undefined, sudoToken),
    },
  },

  email: {
    getSmtp: () => getJson<SmtpSettings>('/email/smtp'),
    putSmtp: (
      settings: SmtpSettingsChange,
      base: UpdateMergeBase<SmtpSettingsChange & ConnectionFingerprint>,
      sudoToken: string,
    ) => sendJson<SmtpSettings>('PUT', '/email/smtp', withBase(settings, base), sudoToken),
    // The body holds just the recipient, so values in a form that aren't saved yet play no part in
    // the test. `webDav.test` differs, since it sends the settings along.
    testSmtp: async (to: string, sudoToken: string) =>
      waitForJob(
        await sendJson<SuccessResponse & { error?: string; lastResponse?: string }>(
          'POST',
          '/email/smtp/test',
          { to },
          sudoToken,
        ),
      ),
  },

  attachmentsAdmin: {
    getStorageStatus: () => getJson<AttachmentStorageStatus>('/attachments/_storage/status'),
    getStorageConfig: () => getJson<AttachmentStorageConfig>('/attachments/_storage/config'),
    putStorageConfig: (
      settings: AttachmentStorageChange,
      base: UpdateMergeBase<AttachmentStorageChange & ConnectionFingerprint>,
      sudoToken: string,
    ) => sendJson<AttachmentStorageConfig>('PUT', '/attachments/_storage/config', withBase(settings, base), sudoToken),
    /** Restores the setting from the server's environment, or local files. */
    deleteStorageConfig: (sudoToken: string) =>
      sendJson<AttachmentStorageConfig>('DELETE', '/attachments/_storage/config', undefined, sudoToken),
    // Sends no settings, so save a change with `putStorageConfig` first if the test is to cover
    // it.
    testStorageConfig: (sudoToken: string) =>
      sendJson<{ ok: boolean; error?: string }>('POST', '/attachments/_storage/test', undefined, sudoToken),
    checkRemoteStorage: (limit = 50) =>
      getJson<RemoteStorageCheck>(withQuery('/attachments/_storage/remote-check', { limit: keepEmpty(limit) })),
    // Unlike `scanHealth`, this expects the result directly in the response and doesn't go through
    // `waitForJob`.
    scanOrphans: (graceHours = 24) =>
      getJson<OrphanScan>(withQuery('/attachments/_orphans/scan', { graceHours: keepEmpty(graceHours) })),
    scanHealth: async (graceHours = 24) =>
      waitForJob(
        await getJson<AttachmentHealthReport>(
          withQuery('/attachments/_health/report', { graceHours: keepEmpty(graceHours) }),
        ),
      ),
    /** Fails with ANOTHER_FILE if the content isn't that of the missing file, unless `force` is set. */
    uploadMissingReplacement: (id: string, file: File, sudoToken: string, options: { force?: boolean } = {}) =>
      sendForm<{ repairedRows: number; size?: number; health: AttachmentHealthReport }>(
        route`/attachments/_repair/missing/${id}/upload`,
        [
          ['force', options.force ? '1' : undefined],
          ['file', file],
        ],
        { sudoToken, failure: (status) => t('api.failed.repair', { status }) },
      ),
    // The ids correspond to `attachmentId` and `noteId` in `danglingReferences` of the health
    // report.
    removeDanglingReferences: (
      request: { attachmentIds?: readonly string[]; noteIds?: readonly string[] },
      sudoToken: string,
    ) =>
      sendJson<{ referencesRemoved: number; notesUpdated: number; health: AttachmentHealthReport }>(
        'POST',
        '/attachments/_repair/dangling/remove',
        request,
        sudoToken,
      ),
  },
}

/**
 * Declared below `adminRoutes`, which works because the routes read it only when they are called,
 * after the module has been evaluated.
 */
const importFailed = (status: number) => t('api.failed.import', { status })

/**
 * Colons and dots become hyphens, as file names can't contain colons on some systems. The cut at
 * 19 characters keeps date and time up to the seconds: `T03:04:05.678Z` ends as `T03-04-05`. The
 * time is UTC, not the user's local time.
 */
const databaseFilename = () => `sorna-note-${new Date().toISOString().replace(/[:.]/g, '-').slice(0, 19)}.data`

/** Downloads by a request, since a plain link couldn't carry the `sudoToken`. */
async function downloadWithSudo(
  path: string,
  fallback: string,
  sudoToken: string,
): Promise<{ filename: string; size: number }> {
  const headers = { 'X-Sudo-Token': sudoToken }
  const { file, filename } = await callServer(getBaseUrl() + path, { headers }, async (response) => {
    // Has to come before the body is read as a file. Otherwise an error response would be saved to
    // the device under the name of a backup.
    if (!response.ok) throw await readErrorResponse(response, (status) => t('api.failed.export', { status }))
    const filename = parsePackageFilename(response.headers.get('content-disposition'), fallback)
    // Reads the whole body inside the callback, so a transfer that breaks off rejects here and
    // nothing is saved.
    return { file: await response.blob(), filename }
  })
  await saveBlobToDevice(file, filename)
  // The size is that of the bytes received, not a number announced by the server. The caller gets
  // it only after saving has succeeded, as a failure in `saveBlobToDevice` rejects the whole call.
  return { filename, size: file.size }
}
