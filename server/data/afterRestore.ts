/** Numbers that devices compare: they go on above the old ones, or a device would hold back its newer copy. */
export const countersOnDevices: readonly (readonly [table: string, key: string, column: string])[] = [
  ['notes', 'id', 'version'],
  ['mindmaps', 'id', 'version'],
  ['user_preferences', 'userId', 'revision'],
]

/** What was sealed with a key that didn't come along can't be read any more. */
export const withoutKey: readonly string[] = [
  'UPDATE main.users SET twoFactorSecret = NULL, twoFactorStep = 0, twoFactorSince = NULL',
  'DELETE FROM main.recovery_codes',
  'DELETE FROM main.task_calendar_copies',
  'DELETE FROM main.task_calendars',
  'UPDATE main.ai_profiles SET apiKey = NULL',
  'UPDATE main.ai_settings SET embeddingKey = NULL',
  "DELETE FROM main.settings WHERE key LIKE '%.sealed'",
]

const ofFolder = "key LIKE 'backup.directory%'"
/** With the passwords of the channels, which only this server's key opens. */
const ofBackups = "(key LIKE 'backup.%' OR key LIKE 'mail.%' OR key LIKE 'webdav.%')"

/**
 * What becomes of tables when another database takes the place of this server's: that one is called `main` here, the
 * former `old`. Everything else comes as the backup has it. Nothing goes along with what is deleted here: whatever refers to
 * it is named before it, or no backup of that database would be whole.
 */
export function afterRestore({ isForeign }: { isForeign: boolean }): readonly string[] {
  return [
    // Sessions stay this server's own, or ended ones would come back. Another server's people sign in again.
    'DELETE FROM main.sessions',
    isForeign ? '' : own('sessions', 'userId IN (SELECT id FROM main.users)'),
    // Where backups lie, when they are made, which way they go out, and which files wait for one of them.
    `DELETE FROM main.settings WHERE ${isForeign ? ofFolder : ofBackups}`,
    own('settings', isForeign ? ofFolder : ofBackups),
    'DELETE FROM main.kept_files',
    own('kept_files', '1'),
    // Where the bytes lie is this server's own matter.
    'DELETE FROM main.file_places',
    'DELETE FROM main.file_storages',
    own('file_storages', '1'),
    own('file_places', '1'),
    // Files of an import that was under way are known, or gone, by now.
    'DELETE FROM main.arriving_files',
    // What of it the backup caught stays.
    'DELETE FROM main.arriving_things',
    // What was revoked since stays so.
    `UPDATE main.access_tokens SET revokedAt = COALESCE(revokedAt,
       (SELECT revokedAt FROM old.access_tokens AS token WHERE token.id = main.access_tokens.id))`,
    // Answers to requests that were made against another state.
    'DELETE FROM main.block_patches',
    'DELETE FROM main.kept_answer_things',
    'DELETE FROM main.kept_answers',
    // Pages still hold the documents of shared notes as they were. Joined with those of the backup, they would undo it.
    'DELETE FROM main.note_document_changes',
    'DELETE FROM main.note_documents',
    'DELETE FROM main.note_sections',
    'DELETE FROM main.note_section_sets',
    // Copies on devices followed another history, and begin anew.
    'DELETE FROM main.offline_copies',
    "INSERT OR REPLACE INTO main.settings (key, value) VALUES ('notes.history', hex(randomblob(8)))",
  ].filter(Boolean)
}

function own(table: string, condition: string): string {
  return `INSERT INTO main.${table} SELECT * FROM old.${table} WHERE ${condition}`
}
