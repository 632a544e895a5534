import { api } from '@/api'
import type { UserPreferences } from '@/api/records'
import { getTokenUserId } from '@/api/session'
import { createListeners } from '@/lib/listeners'
import {
  DEFAULT_USER_PREFERENCES,
  loadUserPreferencesRecord,
  migrateLegacyPreferences,
  mirrorLegacyPreferences,
  normalizeUserPreferences,
  overlayPendingPreferences,
  sanitizePreferencePatch,
  saveUserPreferencesRecord,
  USER_PREFERENCE_KEYS,
  type UserPreferencesRecord,
  userPreferencesKey,
} from './preferences'

export type PreferencesStore = ReturnType<typeof createPreferencesStore>

/**
 * The preferences of whoever is signed in. An edit counts at once, is kept on the device as pending, and travels to
 * the server, now or at the next refresh; the server's values hold for everything that is not pending.
 */
export function createPreferencesStore() {
  const listeners = createListeners()
  let record: Omit<UserPreferencesRecord, 'userId'> & { userId: string | null } = readInitial()
  let refreshes = 0
  /** Counts acknowledged edits: an answer that was asked for before one of them is too old to tell anything. */
  let acknowledged = 0

  function publish(next: typeof record): void {
    const isSame = USER_PREFERENCE_KEYS.every((key) => next.prefs[key] === record.prefs[key])
    record = isSame ? { ...next, prefs: record.prefs } : next
    if (!isSame) listeners.tell()
  }

  function apply(next: UserPreferencesRecord): void {
    publish(next)
    saveUserPreferencesRecord(localStorage, next)
  }

  function loadFor(userId: string | null): UserPreferencesRecord | null {
    const fresh = { version: 2, userId, prefs: DEFAULT_USER_PREFERENCES, revision: 0, pending: {} } as const
    if (userId === null) {
      publish(fresh)
      mirrorLegacyPreferences(DEFAULT_USER_PREFERENCES)
      return null
    }
    const stored = loadUserPreferencesRecord(localStorage, userId)
    apply(stored ?? { ...fresh, userId })
    return stored
  }

  async function refresh(): Promise<void> {
    refreshes += 1
    const [refreshed, known] = [refreshes, acknowledged]
    const userId = getTokenUserId()
    const local = loadFor(userId)
    if (userId === null) return
    const answer = await api.getUserPreferences().catch(() => null)
    if (!answer || refreshed !== refreshes || known !== acknowledged || getTokenUserId() !== userId) return
    if (answer.userId && answer.userId !== userId) return
    const stored = loadUserPreferencesRecord(localStorage, userId) ?? local
    const pending = stored?.pending ?? record.pending
    if (answer.hasPreferences) {
      const prefs = overlayPendingPreferences(normalizeUserPreferences(answer), pending)
      const revision = Math.max(stored?.revision ?? 0, Number(answer.revision) || 0)
      apply({ version: 2, userId, prefs, revision, pending })
      await push(userId, pending, false)
    } else {
      const base = local?.prefs ?? migrateLegacyPreferences(localStorage, userId) ?? record.prefs
      const prefs = overlayPendingPreferences(base, pending)
      apply({ version: 2, userId, prefs, revision: 0, pending: { ...prefs } })
      await push(userId, prefs, true)
    }
  }

  /** What fails stays pending and goes with the next refresh. */
  async function push(userId: string, changes: Partial<UserPreferences>, isMigration: boolean): Promise<void> {
    const sent = sanitizePreferencePatch(changes)
    const keys = Object.keys(sent) as (keyof UserPreferences)[]
    if (keys.length === 0) return
    const answer = await api
      .updateUserPreferences({ ...sent, _baseRevision: record.revision, _migration: isMigration }, 'not yet')
      .catch(() => null)
    if (!answer || getTokenUserId() !== userId || record.userId !== userId) return
    acknowledged += 1
    const stored = loadUserPreferencesRecord(localStorage, userId) ?? { ...record, userId }
    const pending = { ...stored.pending }
    for (const key of keys) if (pending[key] === sent[key]) delete pending[key]
    const revision = Number(answer.revision) || 0
    const base = revision < stored.revision ? stored.prefs : normalizeUserPreferences(answer)
    const prefs = overlayPendingPreferences(base, pending)
    apply({ version: 2, userId, prefs, revision: Math.max(stored.revision, revision), pending })
  }

  function setPref<T extends keyof UserPreferences>(key: T, value: UserPreferences[T]): void {
    if (record.prefs[key] === value) return
    const prefs = { ...record.prefs, [key]: value }
    const userId = getTokenUserId()
    if (userId === null) {
      publish({ ...record, prefs })
      return
    }
    const stored = loadUserPreferencesRecord(localStorage, userId)
    const pending = { ...(stored?.pending ?? record.pending), [key]: value }
    apply({ version: 2, userId, prefs, revision: stored?.revision ?? record.revision, pending })
    void push(userId, { [key]: value }, false)
  }

  /** Another tab has written this user's copy. */
  function adopt(storageKey: string | null): void {
    const userId = getTokenUserId()
    if (userId === null || storageKey !== userPreferencesKey(userId)) return
    const stored = loadUserPreferencesRecord(localStorage, userId)
    if (stored && stored.revision >= record.revision) publish(stored)
  }

  return {
    getPrefs: () => record.prefs,
    subscribe: listeners.add,
    refresh,
    setPref,
    adopt,
  }
}

function readInitial(): UserPreferencesRecord | (Omit<UserPreferencesRecord, 'userId'> & { userId: null }) {
  const userId = getTokenUserId()
  const stored = userId === null ? null : loadUserPreferencesRecord(localStorage, userId)
  if (userId !== null) mirrorLegacyPreferences(stored?.prefs ?? DEFAULT_USER_PREFERENCES, false)
  return stored ?? { version: 2, userId: null, prefs: DEFAULT_USER_PREFERENCES, revision: 0, pending: {} }
}
