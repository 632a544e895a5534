/** Counters that clients compare. They continue above the replaced values, or clients would ignore restored rows. */
export const clientVersionColumns: readonly (readonly [table: string, key: string, column: string])[] = [
  ['notes', 'id', 'version'],
  ['mindmaps', 'id', 'version'],
  ['user_preferences', 'userId', 'revision'],
]

/** Deletes everything that was encrypted with the other server's key, for backups without that key. */
export const encryptedDataDeletions: readonly string[] = [
  'UPDATE main.users SET twoFactorSecret = NULL, twoFactorStep = 0, twoFactorSince = NULL',
  'DELETE FROM main.recovery_codes',
  'DELETE FROM main.task_calendar_copies',
  'DELETE FROM main.task_calendars',
  'UPDATE main.ai_profiles SET apiKey = NULL',
  'UPDATE main.ai_settings SET embeddingKey = NULL',
  "DELETE FROM main.settings WHERE key LIKE '%.sealed' AND (key, value) NOT IN (SELECT key, value FROM old.settings)",
]

/** Folders, buckets and failures. A backup from another server must not bring its bucket: that server may still use it. */
const folderSettings =
  "(key LIKE 'backup.directory%' OR key LIKE 'storage.%' OR key IN ('backup.failures', 'webdav.status'))"
/** Includes schedule and channels. Their passwords are encrypted with this server's key. */
const backupSettings = "(key LIKE 'backup.%' OR key LIKE 'storage.%' OR key LIKE 'mail.%' OR key LIKE 'webdav.%')"

/**
 * Where restored data come from: from this server, from another one, or from this one before it tried out another one's
 * backup. The last are complete again, including the calendars that they publish.
 */
export type DataOrigin = 'here' | 'elsewhere' | 'beforeTrial'

/**
 * The SQL that adapts a restored database (`main`) to this server, with the replaced one attached as `old`. All other
 * tables stay as in the backup. Foreign keys don't cascade here: delete referring rows first, or later backups fail
 * their integrity check.
 */
export function restoreStatements(origin: DataOrigin): readonly string[] {
  const isFromHere = origin === 'here'
  const isFromElsewhere = origin === 'elsewhere'
  return [
    // Sessions in the backup may have ended since. Current ones continue, unless the users come from another server.
    'DELETE FROM main.sessions',
    isFromHere ? copyFromOld('sessions', 'userId IN (SELECT id FROM main.users)') : '',
    // A restore never changes where this server stores files and backups, and where it sends them.
    `DELETE FROM main.settings WHERE ${folderSettings}`,
    // The schedule comes along, but only new servers get the channels, since these would stay here after a trial.
    isFromElsewhere
      ? `DELETE FROM main.settings WHERE ${backupSettings} AND key <> 'backup.schedule' AND EXISTS (SELECT 1 FROM old.notes)`
      : '',
    // The other server goes on sending its backups.
    isFromElsewhere ? turnOff('backup.schedule', 'emailOnSuccess') : '',
    isFromElsewhere ? turnOff('webdav.server', 'uploadOnAutoBackup') : '',
    // New servers, and those after a factory reset, have no schedule and channels, and get those of the backup.
    `DELETE FROM main.settings WHERE ${backupSettings} AND key IN (SELECT key FROM old.settings)`,
    copyFromOld('settings', backupSettings),
    // The files that are only kept for backups.
    'DELETE FROM main.kept_files',
    copyFromOld('kept_files', '1'),
    // Files stay in the storage where this server has them.
    'DELETE FROM main.file_places',
    'DELETE FROM main.file_storages',
    copyFromOld('file_storages', '1'),
    copyFromOld('file_places', '1'),
    // Imports that were running during the backup: their files are stored or deleted by now.
    'DELETE FROM main.arriving_files',
    // Records that they had already written stay.
    'DELETE FROM main.arriving_things',
    // Tokens that were revoked after the backup stay revoked.
    `UPDATE main.access_tokens SET revokedAt = COALESCE(revokedAt,
       (SELECT revokedAt FROM old.access_tokens AS token WHERE token.id = main.access_tokens.id))`,
    // The same for calendar addresses that were reset or turned off.
    isFromHere
      ? `UPDATE main.task_calendars SET sealedToken = feed.sealedToken, tokenHash = feed.tokenHash,
           enabled = MIN(main.task_calendars.enabled, feed.enabled)
         FROM old.task_calendars AS feed WHERE feed.id = main.task_calendars.id`
      : '',
    // This server exports the same calendars as before. All others stay off, since another server may export them.
    // Without `storedHash`, its files stay.
    origin === 'beforeTrial' ? '' : 'UPDATE main.task_calendar_copies SET enabled = 0, storedHash = NULL',
    isFromHere
      ? `INSERT OR REPLACE INTO main.task_calendar_copies
         SELECT * FROM old.task_calendar_copies WHERE feedId IN (SELECT id FROM main.task_calendars)`
      : '',
    // Stored responses of idempotent requests, which belong to the replaced state.
    'DELETE FROM main.block_patches',
    'DELETE FROM main.kept_answer_things',
    'DELETE FROM main.kept_answers',
    // Open clients still have the replaced Yjs documents. Merged with the backup's, they would undo the restore.
    'DELETE FROM main.note_document_changes',
    'DELETE FROM main.note_documents',
    'DELETE FROM main.note_sections',
    'DELETE FROM main.note_section_sets',
    // Offline copies followed the replaced change log, and are downloaded again.
    'DELETE FROM main.offline_copies',
    "INSERT OR REPLACE INTO main.settings (key, value) VALUES ('notes.history', hex(randomblob(8)))",
  ].filter(Boolean)
}

const turnOff = (key: string, option: string) =>
  `UPDATE main.settings SET value = json_set(value, '$.${option}', json('false')) WHERE key = '${key}'`

function copyFromOld(table: string, condition: string): string {
  return `INSERT INTO main.${table} SELECT * FROM old.${table} WHERE ${condition}`
}
