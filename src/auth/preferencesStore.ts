/*
 * Keeps the preferences in memory, in local storage and on the server in step. All state hangs on
 * `record`: publish replaces it and tells the listeners, and apply also saves it. refresh shows
 * the stored record first, then puts the server's answer under the pending edits and sends those.
 * setPref saves an edit before sending it. Windows share the storage and the user can change
 * during a request, so token and storage are read again after an answer arrives.
 */
import { api } from '@/api'
import type { UserPreferences } from '@/api/records'
import { getTokenUserId } from '@/api/session'
import { createListeners } from '@/lib/listeners'
import { randomUuid } from '@/lib/randomUuid'
import {
  DEFAULT_USER_PREFERENCES,
  loadUserPreferencesRecord,
  migrateLegacyPreferences,
  mirrorLegacyPreferences,
  normalizeUserPreferences,
  overlayPendingPreferences,
  type PreferenceOrigins,
  saveUserPreferencesRecord,
  USER_PREFERENCE_KEYS,
  type UserPreferencesRecord,
  userPreferencesKey,
} from './preferences'

export type PreferencesStore = ReturnType<typeof createPreferencesStore>

/**
 * The preferences of the signed-in user. An edit applies at once and stays pending on the device until the server has
 * confirmed it. The server's values win for all other settings. Each edit is sent with its merge base, so that
 * repeating it never reverts a newer choice from another device.
 */
export function createPreferencesStore() {
  const listeners = createListeners()
  let record: Omit<UserPreferencesRecord, 'userId'> & { userId: string | null } = readInitial()
  // Number of the latest refresh. An earlier one that is still waiting drops its answer.
  let refreshCount = 0
  /** Number of acknowledged edits. Responses to requests from before the last one are outdated. */
  let acknowledged = 0
  /** Edits are sent one by one, so that they arrive in order. */
  let sending = Promise.resolve()

  function publish(next: typeof record): void {
    const isSame = USER_PREFERENCE_KEYS.every((key) => next.prefs[key] === record.prefs[key])
    // Equal values keep the old `prefs` object, so a subscriber that compares references sees no
    // change. Revision and pending edits are replaced all the same.
    record = isSame ? { ...next, prefs: record.prefs } : next
    if (!isSame) listeners.notify()
  }

  function apply(next: UserPreferencesRecord): void {
    publish(next)
    saveUserPreferencesRecord(localStorage, next)
  }

  function loadStored(userId: string | null): UserPreferencesRecord | null {
    const defaultRecord = {
      version: 2,
      userId,
      prefs: DEFAULT_USER_PREFERENCES,
      revision: 0,
      pending: {},
      origins: {},
    } as const
    // After signing out, the defaults replace the previous user's values, also in the mirrored
    // keys.
    if (userId === null) {
      publish(defaultRecord)
      mirrorLegacyPreferences(DEFAULT_USER_PREFERENCES)
      return null
    }
    const stored = loadUserPreferencesRecord(localStorage, userId)
    // Replaces the values of a previous user at once, without waiting for the server.
    apply(stored ?? { ...defaultRecord, userId })
    // Returns what was stored before, not the defaults that were just saved. By the null, refresh
    // knows that this user had no record here and tries the migration.
    return stored
  }

  async function refresh(): Promise<void> {
    refreshCount += 1
    const [refreshNumber, acksBefore] = [refreshCount, acknowledged]
    const userId = getTokenUserId()
    const local = loadStored(userId)
    if (userId === null) return
    const answer = await api.getUserPreferences().catch(() => null)
    // The answer is outdated if a newer refresh has started, an edit was acknowledged or the user
    // changed since the request.
    if (!answer || refreshNumber !== refreshCount || acksBefore !== acknowledged || getTokenUserId() !== userId) return
    if (answer.userId && answer.userId !== userId) return
    // Read again, because this or another window may have stored an edit during the request.
    const stored = loadUserPreferencesRecord(localStorage, userId) ?? local
    const { pending, origins } = stored ?? record
    if (answer.hasPreferences) {
      const prefs = overlayPendingPreferences(normalizeUserPreferences(answer), pending)
      // The revision never falls: with 7 stored and 5 in the answer, it stays 7.
      const revision = Math.max(stored?.revision ?? 0, Number(answer.revision) || 0)
      apply({ version: 2, userId, prefs, revision, pending, origins })
    } else {
      // The first upload takes the record from before this refresh, or else the old settings of
      // the device, or else the values in effect.
      const base = local?.prefs ?? migrateLegacyPreferences(localStorage, userId) ?? record.prefs
      const prefs = overlayPendingPreferences(base, pending)
      apply({ version: 2, userId, prefs, revision: 0, pending, origins })
      // The migration is never pending: if another device has migrated meanwhile, this state is outdated.
      if (!(await send(userId, { ...prefs, _migration: true }, 'one value'))) return
    }
    await sendEdits(userId, pending, origins)
  }

  /** Failed edits stay pending and are sent with the next refresh. */
  function sendEdits(userId: string, changes: Partial<UserPreferences>, origins: PreferenceOrigins): Promise<void> {
    // Each batch waits for the one before. A failed request ends in false and not in a rejection,
    // so the chain goes on after it.
    sending = sending.then(async () => {
      for (const key of USER_PREFERENCE_KEYS) {
        const [value, origin] = [changes[key], origins[key]]
        // Only undefined means unchanged: false and 0 are values to send.
        if (value === undefined) continue
        const change = { [key]: value, _migration: false, writer: origin?.writer }
        // The first failure ends the batch, and the remaining edits stay pending.
        if (!(await send(userId, change, origin ? { [key]: origin.value } : 'one value'))) return
      }
    })
    return sending
  }

  type Change = Parameters<typeof api.updateUserPreferences>

  async function send(userId: string, change: Change[0], base: Change[1]): Promise<boolean> {
    // Checked before the request and after it. Otherwise an answer for one user could end up in
    // the record of the next.
    const isSameUser = () => getTokenUserId() === userId && record.userId === userId
    if (!isSameUser()) return false
    const answer = await api
      .updateUserPreferences({ ...change, _baseRevision: record.revision }, base)
      .catch(() => null)
    if (!answer || !isSameUser()) return false
    acknowledged += 1
    const stored = loadUserPreferencesRecord(localStorage, userId) ?? { ...record, userId }
    const [pending, origins] = [{ ...stored.pending }, { ...stored.origins }]
    for (const key of change._migration ? [] : USER_PREFERENCE_KEYS) {
      // An edit is confirmed only if its value is still the one sent. If 'nord' was sent and
      // 'dracula' chosen meanwhile, 'dracula' stays pending. A migration confirms no edits.
      if (change[key] === undefined || pending[key] !== change[key]) continue
      delete pending[key]
      delete origins[key]
    }
    const revision = Number(answer.revision) || 0
    // An answer with a lower revision than the stored one, such as 5 after 6, confirms the edit
    // but does not bring back its older values.
    const serverPrefs = revision < stored.revision ? stored.prefs : normalizeUserPreferences(answer)
    const prefs = overlayPendingPreferences(serverPrefs, pending)
    apply({ version: 2, userId, prefs, revision: Math.max(stored.revision, revision), pending, origins })
    return true
  }

  function setPref<T extends keyof UserPreferences>(key: T, value: UserPreferences[T]): void {
    const previousValue = record.prefs[key]
    if (previousValue === value) return
    const userId = getTokenUserId()
    if (userId === null) {
      // Without a user, the change lives in memory only and is not sent.
      publish({ ...record, prefs: { ...record.prefs, [key]: value } })
      return
    }
    const stored = loadUserPreferencesRecord(localStorage, userId) ?? record
    // Another window may have stored a newer revision.
    const { prefs: confirmedPrefs, revision } = stored.revision > record.revision ? stored : record
    const pending = { ...stored.pending, [key]: value }
    // The merge base is the value before the first unconfirmed edit: going from 'nord' to
    // 'dracula' and then to 'monokai' keeps 'nord'.
    const isNew = stored.pending[key] === undefined
    const origins = { ...stored.origins, ...(isNew && { [key]: { value: previousValue, writer: randomUuid() } }) }
    apply({ version: 2, userId, prefs: overlayPendingPreferences(confirmedPrefs, pending), revision, pending, origins })
    // Sends only this key. Older pending edits wait for the next refresh.
    void sendEdits(userId, { [key]: value }, origins)
  }

  /** Call when another tab has changed the stored record. */
  function reloadStored(storageKey: string | null): void {
    const userId = getTokenUserId()
    if (userId === null || storageKey !== userPreferencesKey(userId)) return
    const stored = loadUserPreferencesRecord(localStorage, userId)
    // Published without saving, because the record comes from storage. One with a lower revision
    // is ignored.
    if (stored && stored.revision >= record.revision) publish(stored)
  }

  return {
    getPrefs: () => record.prefs,
    subscribe: listeners.add,
    refresh,
    /** Call when the connection is back. */
    sendPending: () => void (Object.keys(record.pending).length > 0 && refresh()),
    setPref,
    reloadStored,
  }
}

function readInitial(): UserPreferencesRecord | (Omit<UserPreferencesRecord, 'userId'> & { userId: null }) {
  const userId = getTokenUserId()
  const stored = userId === null ? null : loadUserPreferencesRecord(localStorage, userId)
  // Updates the old keys without events, as the store is still being created.
  if (userId !== null) mirrorLegacyPreferences(stored?.prefs ?? DEFAULT_USER_PREFERENCES, false)
  // A signed-in user without a record starts with the id null as well. `send` refuses to work
  // until refresh or setPref has put the id into the record.
  return stored ?? { version: 2, userId: null, prefs: DEFAULT_USER_PREFERENCES, revision: 0, pending: {}, origins: {} }
}
