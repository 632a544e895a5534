/*
 * Decides which preference values are valid, and reads, writes and migrates them in the storage
 * that the caller passes. Values that come from JSON go through normalizeUserPreferences, which
 * returns a full set, or sanitizePreferencePatch, which returns only the keys that were given.
 * overlayPendingPreferences lays unconfirmed edits over a base. Errors of the passed storage are
 * caught here: loading and migrating then return null, and saving does nothing.
 */
import type { UserPreferences } from '@/api/records'
import { announce } from '@/lib/events'
import { isRecord } from '@/lib/isRecord'
import { writeLocalStorage } from '@/lib/localStorage'

/* The synchronized settings of an account: allowed values, the format on this device, migration from older versions. */

export interface UserPreferencesRecord {
  version: 2
  userId: string
  /**
   * The values in effect, with the pending edits already laid over them.
   */
  prefs: UserPreferences
  /**
   * The server revision that the values are based on, 0 if none is known.
   */
  revision: number
  pending: Partial<UserPreferences>
  /** The merge base of each pending edit. */
  origins: PreferenceOrigins
}

/** The value before an edit, and the edit's id, by which the server recognizes it if it is sent again. */
export type PreferenceOrigins = { [K in keyof UserPreferences]?: { value: UserPreferences[K]; writer: string } }

const codeBlockThemes = [
  'github-dark',
  'github-light',
  'dracula',
  'monokai',
  'solarized-light',
  'one-dark',
  'nord',
] as const

export const DEFAULT_USER_PREFERENCES: UserPreferences = {
  noteTitleAsAppTitle: false,
  outlineDefaultOpen: false,
  lockOnOpen: false,
  folderAutoLockMinutes: 15,
  folderLockOnBackground: true,
  readingDensity: 'cozy',
  showNoteListUpdatedTime: true,
  enableNoteTabs: false,
  markdownDefaultViewMode: 'source',
  defaultEditorMode: 'tiptap',
  codeBlockTheme: 'github-dark',
  noteListTitleOnly: false,
}

/**
 * Normalizing, saving and sending loop over this list, so a key without a default would be
 * dropped.
 */
export const USER_PREFERENCE_KEYS = Object.keys(DEFAULT_USER_PREFERENCES) as (keyof UserPreferences)[]

/**
 * Lists only the preferences that are not boolean. isAllowed takes a missing entry to mean that
 * true and false are the allowed values.
 */
const allowedValues: {
  [K in keyof UserPreferences as UserPreferences[K] extends boolean ? never : K]: readonly UserPreferences[K][]
} = {
  folderAutoLockMinutes: [0, 5, 15, 30, 60],
  readingDensity: ['cozy', 'compact'],
  markdownDefaultViewMode: ['source', 'preview', 'split'],
  defaultEditorMode: ['tiptap', 'md'],
  codeBlockTheme: codeBlockThemes,
}

const migratedKey = 'sorna.user-prefs.v1.migrated-user'

const legacyKeys = {
  defaultEditorMode: 'sorna.editor_mode',
  codeBlockTheme: 'sorna.codeBlockTheme',
  noteListTitleOnly: 'sorna.noteList.titleOnly',
} as const

/** The server rejects everything else. */
export function isAllowedPreference(key: string, value: unknown): boolean {
  // Without the check of the key, an unknown key with a boolean value would pass, because
  // isAllowed finds no list for it.
  return Object.hasOwn(DEFAULT_USER_PREFERENCES, key) && isAllowed(key as keyof UserPreferences, value)
}

function isAllowed(key: keyof UserPreferences, value: unknown): boolean {
  const allowed = (allowedValues as { [K in keyof UserPreferences]?: readonly unknown[] })[key]
  // Nothing is converted: the string '15' is not the number 15 and is refused.
  return allowed ? allowed.includes(value) : typeof value === 'boolean'
}

/** Completes the input: missing and invalid values come from `fallback`. */
export function normalizeUserPreferences(
  input: unknown,
  fallback: UserPreferences = DEFAULT_USER_PREFERENCES,
  legacyShowTime: boolean | null = null,
): UserPreferences {
  const values = toRecord(input)
  const entries = USER_PREFERENCE_KEYS.map((key) => {
    if (isAllowed(key, values[key])) return [key, values[key]]
    // The old setting ranks in the middle: a valid value in the input wins over it, and it wins
    // over the fallback.
    if (key === 'showNoteListUpdatedTime' && legacyShowTime !== null) return [key, legacyShowTime]
    return [key, fallback[key]]
  })
  return Object.fromEntries(entries) as unknown as UserPreferences
}

const toRecord = (input: unknown) => (isRecord(input) ? input : {})

/** Keeps only known keys of the input. Invalid values become the default. */
export function sanitizePreferencePatch(input: unknown): Partial<UserPreferences> {
  // For example, { lockOnOpen: true, codeBlockTheme: 'pink', other: 1 } becomes { lockOnOpen:
  // true, codeBlockTheme: 'github-dark' }.
  const values = toRecord(input)
  const normalized = normalizeUserPreferences(values)
  return Object.fromEntries(
    USER_PREFERENCE_KEYS.filter((key) => Object.hasOwn(values, key)).map((key) => [key, normalized[key]]),
  )
}

export function overlayPendingPreferences(base: UserPreferences, pending: Partial<UserPreferences>): UserPreferences {
  // With `base` as the fallback too, an invalid pending value leaves the base value in effect
  // instead of the default.
  return normalizeUserPreferences({ ...base, ...pending }, base)
}

export const userPreferencesKey = (userId: string) => `sorna.user-prefs.v2:${encodeURIComponent(userId)}`

type PreferenceStorage = Pick<Storage, 'getItem' | 'setItem'>

export function loadUserPreferencesRecord(storage: PreferenceStorage, userId: string): UserPreferencesRecord | null {
  try {
    // A missing entry is parsed as 'null', becomes an empty object and fails the version check
    // below.
    const record = toRecord(JSON.parse(storage.getItem(userPreferencesKey(userId)) ?? 'null'))
    if (record.version !== 2 || record.userId !== userId) return null
    // Negative, fractional and non-numeric revisions are read as 0.
    const revision = Number.isInteger(record.revision) ? Math.max(0, Number(record.revision)) : 0
    return {
      version: 2,
      userId,
      prefs: normalizeUserPreferences(record.prefs),
      revision,
      pending: sanitizePreferencePatch(record.pending),
      origins: toRecord(record.origins),
    }
  } catch {
    return null // unreadable
  }
}

export function saveUserPreferencesRecord(storage: PreferenceStorage, record: UserPreferencesRecord): void {
  try {
    // Values are checked on the way out as well. A revision of 3.7 is stored as 3, and NaN, which
    // Math.trunc passes on, as 0.
    const normalized = {
      version: 2,
      userId: record.userId,
      prefs: normalizeUserPreferences(record.prefs),
      revision: Math.max(0, Math.trunc(record.revision) || 0),
      pending: sanitizePreferencePatch(record.pending),
      origins: record.origins,
    }
    storage.setItem(userPreferencesKey(record.userId), JSON.stringify(normalized))
  } catch {
    // Storage is full or blocked: the settings last as long as the page.
  }
}

/** Older versions stored settings for the whole device. The first user who signs in gets them, no one else. */
export function migrateLegacyPreferences(storage: PreferenceStorage, userId: string): UserPreferences | null {
  try {
    const migrated = storage.getItem(migratedKey)
    if (migrated && migrated !== userId) return null
    const record = storage.getItem('sorna.user-prefs.v1')
    const showTime = storage.getItem('sorna.noteList.showTime')
    const mode = storage.getItem(legacyKeys.defaultEditorMode)
    const theme = storage.getItem(legacyKeys.codeBlockTheme)
    const titleOnly = storage.getItem(legacyKeys.noteListTitleOnly)
    // Returns before the mark is written, so a user who finds no old settings does not claim them.
    if (!record && [showTime, mode, theme, titleOnly].every((value) => value === null)) return null
    // The separate keys overrule the record, if their values are allowed. The exception is
    // showTime, which counts only if the record has no valid value of its own.
    const legacy = { ...toRecord(parseJson(record)) }
    if (isAllowed('defaultEditorMode', mode)) legacy.defaultEditorMode = mode
    if (isAllowed('codeBlockTheme', theme)) legacy.codeBlockTheme = theme
    if (titleOnly !== null) legacy.noteListTitleOnly = titleOnly === 'true'
    // Marks before handing out: if this write throws, the result is null, and no settings are
    // given away without a mark.
    storage.setItem(migratedKey, userId)
    return normalizeUserPreferences(legacy, DEFAULT_USER_PREFERENCES, showTime === null ? null : showTime === 'true')
  } catch {
    return null // storage is blocked
  }
}

/**
 * Has its own catch so that a damaged record does not end the migration: the separate keys are
 * still used.
 */
function parseJson(text: string | null): unknown {
  try {
    return JSON.parse(text ?? 'null')
  } catch {
    return null // damaged
  }
}

/** Editors and lists read these three settings from their own keys and events. */
export function mirrorLegacyPreferences(prefs: UserPreferences, shouldNotify = true): void {
  writeLocalStorage(legacyKeys.defaultEditorMode, prefs.defaultEditorMode)
  writeLocalStorage(legacyKeys.codeBlockTheme, prefs.codeBlockTheme)
  writeLocalStorage(legacyKeys.noteListTitleOnly, String(prefs.noteListTitleOnly))
  document.documentElement.dataset.codeTheme = prefs.codeBlockTheme
  if (!shouldNotify) return
  // The events come after the writes, so that a listener that reads its key finds the new value.
  announce('sorna:editor-mode-change', prefs.defaultEditorMode)
  announce('sorna:codeblock-theme-change', prefs.codeBlockTheme)
  announce('sorna:note-list-title-only-change', prefs.noteListTitleOnly)
}
