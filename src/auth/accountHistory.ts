/*
 * Keeps a list of signed-in accounts and the id of the current one. Each operation uses the
 * desktop shell if it is present and otherwise the phone's secure storage, where the whole list is
 * one JSON value that is read, changed and written back. Those changes pass through a single
 * promise queue. Entries are normalized when read, and listing strips the tokens, which are loaded
 * separately by id. After a successful change, the current id is updated where needed and an event
 * is announced.
 */
import { normalizeServerUrl } from '@/api/serverAddress'
import { announce } from '@/lib/events'
import { readLocalStorage, removeFromLocalStorage, writeLocalStorage } from '@/lib/localStorage'
import { randomUuid } from '@/lib/randomUuid'
import { type DesktopAccount, getDesktopAccountHistory } from '@/platform/desktopBridge'
import { hasSecureStorage, openSecureStorage } from '@/platform/secureStorage'

/* Saved accounts with their tokens, in the desktop shell or the phone's secure storage. Browsers store none. */

/** Without its token. */
export type SavedAccount = DesktopAccount

const secureKey = 'sorna.accountHistory.secureRecords'
const currentKey = 'sorna-account-history-current-id'
/**
 * The tail of the queue for phone changes. Storage failures resolve to a `Failure` and do not
 * reject, so a failed change does not block the next one.
 */
let lastChange: Promise<unknown> = Promise.resolve()

interface AccountToSave {
  serverUrl: string
  token: string
  user: { id: string; username: string; displayName?: string | null; avatarUrl?: string | null }
  lastUsedAt?: number
}

interface Failure {
  ok: false
  error?: string
}

/**
 * The saved account also becomes the current one. Its id comes from the storage that was used, and
 * an answer without an id counts as a failure.
 */
export async function saveAccountHistoryRecord(account: AccountToSave): Promise<{ ok: true; id: string } | Failure> {
  const { token, user, lastUsedAt = Date.now() } = account
  const serverUrl = normalizeServerUrl(account.serverUrl)
  if (!serverUrl || !token || !user?.id || !user.username) return { ok: false, error: 'INVALID_PAYLOAD' }
  const record = {
    serverUrl,
    userId: user.id,
    username: user.username,
    displayName: user.displayName ?? '',
    avatarUrl: user.avatarUrl ?? '',
    token,
    lastUsedAt,
    requiresReauth: false,
  }
  const desktop = getDesktopAccountHistory()
  const answer = desktop ? await desktop.save(record) : await saveOnPhone(record)
  if (!answer.ok || !('id' in answer) || !answer.id) return { ok: false, error: 'error' in answer ? answer.error : '' }
  setCurrentAccountId(answer.id)
  announce('sorna:account-history-changed')
  return { ok: true, id: answer.id }
}

/** Newest first. [] on any failure. */
export async function listAccountHistory(): Promise<SavedAccount[]> {
  try {
    // Without a desktop shell the optional call gives undefined, so the phone's list is read.
    // Where neither storage exists, as in a browser, the result is [].
    const stored = (await getDesktopAccountHistory()?.list()) ?? (hasSecureStorage() ? await readPhoneAccounts() : [])
    const records = Array.isArray(stored) ? stored.flatMap((entry) => normalizeAccountHistoryRecord(entry) ?? []) : []
    return records.map(({ token: _token, ...account }) => account).sort((a, b) => b.lastUsedAt - a.lastUsedAt)
  } catch {
    return []
  }
}

export async function loadAccountHistoryToken(id: string): Promise<{ ok: true; token: string } | Failure> {
  const desktop = getDesktopAccountHistory()
  if (desktop) {
    const { ok, error, ...answer } = await desktop.loadToken(id)
    return ok && 'token' in answer && answer.token ? { ok: true, token: answer.token } : { ok: false, error }
  }
  try {
    const record = (await readPhoneAccounts()).find((account) => account.id === id)
    // Both conditions must hold. An account marked for a new sign-in yields no token, even if its
    // record still contains one.
    if (record?.token && !record.requiresReauth) return { ok: true, token: record.token }
    return { ok: false, error: 'TOKEN_UNAVAILABLE' }
  } catch {
    return { ok: false, error: 'STORAGE_ERROR' }
  }
}

interface AccountHistoryRecord extends SavedAccount {
  /** '' if the account has to sign in again. */
  token: string
}

export async function markAccountHistoryReauth(id: string): Promise<{ ok: true } | Failure> {
  function withoutToken(account: AccountHistoryRecord): AccountHistoryRecord {
    return account.id === id ? { ...account, token: '', requiresReauth: true } : account
  }
  const desktop = getDesktopAccountHistory()
  const answer = desktop
    ? await desktop.markRequiresReauth(id)
    : await changePhoneAccounts((accounts) =>
        accounts.some((account) => account.id === id) ? accounts.map(withoutToken) : null,
      )
  return finishChange(id, answer)
}

export async function removeAccountHistoryRecord(id: string): Promise<{ ok: true } | Failure> {
  const desktop = getDesktopAccountHistory()
  const answer = desktop
    ? await desktop.remove(id)
    : await changePhoneAccounts((accounts) => accounts.filter((account) => account.id !== id))
  return finishChange(id, answer)
}

function finishChange(id: string, answer: { ok: boolean; error?: string }): { ok: true } | Failure {
  if (!answer.ok) return { ok: false, error: answer.error }
  // The current id is dropped both when its account is removed and when it must sign in again.
  // Other accounts leave it as it is.
  if (getCurrentAccountId() === id) setCurrentAccountId(null)
  announce('sorna:account-history-changed')
  return { ok: true }
}

/** Reads a record of the shell or of an earlier version. null: invalid. */
function normalizeAccountHistoryRecord(value: unknown): AccountHistoryRecord | null {
  if (!value || typeof value !== 'object') return null
  const stored = value as Partial<Record<keyof AccountHistoryRecord, unknown>>
  const serverUrl = normalizeServerUrl(String(stored.serverUrl ?? ''))
  // Identity fields are required, and an entry without them is discarded. Missing display fields
  // only become ''.
  if (!stored.id || !stored.userId || !stored.username || !serverUrl) return null
  const text = (field: unknown) => (typeof field === 'string' ? field : '')
  const token = text(stored.token)
  // A record stored with `token: ''` therefore requires a new sign-in, while one that has no
  // `token` key does not. A `lastUsedAt` that is not a finite number, such as the string '1700',
  // becomes 0 and sorts last among positive times.
  return {
    id: String(stored.id),
    serverUrl,
    userId: String(stored.userId),
    username: String(stored.username),
    displayName: text(stored.displayName),
    avatarUrl: text(stored.avatarUrl),
    token,
    lastUsedAt: Number.isFinite(stored.lastUsedAt) ? (stored.lastUsedAt as number) : 0,
    // The desktop shell lists its accounts without tokens.
    requiresReauth: stored.requiresReauth === true || (!token && 'token' in stored),
  }
}

// ---- the current account ----

/** null if nothing is stored. The account is then identified by its server. */
export const getCurrentAccountId = () => readLocalStorage(currentKey)

function setCurrentAccountId(id: string | null): void {
  if (id) writeLocalStorage(currentKey, id)
  else removeFromLocalStorage(currentKey)
}

// ---- the phone's list, stored as one JSON text ----

async function readPhoneAccounts(): Promise<AccountHistoryRecord[]> {
  try {
    const stored = await (await openSecureStorage()).get(secureKey)
    const accounts: unknown = typeof stored === 'string' && stored ? JSON.parse(stored) : stored
    return Array.isArray(accounts) ? accounts.flatMap((entry) => normalizeAccountHistoryRecord(entry) ?? []) : []
  } catch (error) {
    console.warn('[accountHistory] secure storage read failed:', error)
    // The error must reach the callers. If a failed read looked like an empty list, the next save
    // would overwrite all stored accounts.
    throw error
  }
}

/** Changes run one by one, or two sign-ins at once would overwrite each other. `change` returns null if not found. */
function changePhoneAccounts(
  change: (accounts: readonly AccountHistoryRecord[]) => AccountHistoryRecord[] | null,
): Promise<{ ok: true } | Failure> {
  async function run(): Promise<{ ok: true } | Failure> {
    // The list is read inside the queued step, so it includes the result of the change before it.
    const accounts = await readPhoneAccounts().catch(() => null)
    if (!accounts) return { ok: false, error: 'STORAGE_ERROR' }
    const changed = change(accounts)
    if (!changed) return { ok: false, error: 'NOT_FOUND' }
    try {
      await (await openSecureStorage()).set(secureKey, JSON.stringify(changed))
      return { ok: true }
    } catch (error) {
      console.warn('[accountHistory] secure storage write failed:', error)
      return { ok: false, error: 'WRITE_FAILED' }
    }
  }
  const result = lastChange.then(run)
  // No await separates reading and replacing the tail. If saves A and B start together, B waits
  // for A's write and then reads a list that already contains A.
  lastChange = result
  return result
}

async function saveOnPhone(record: Omit<AccountHistoryRecord, 'id'>): Promise<{ ok: true; id: string } | Failure> {
  if (!hasSecureStorage()) return { ok: false, error: 'UNSUPPORTED' }
  let id = randomUuid()
  const answer = await changePhoneAccounts((accounts) => {
    function isSame({ serverUrl, userId }: AccountHistoryRecord): boolean {
      return serverUrl === record.serverUrl && userId === record.userId
    }
    // A repeated sign-in keeps its earlier id. If the list holds X with id 'a' and Y with id 'b',
    // saving Y again gives Y, still 'b', followed by X, with no duplicate. The outer `id` is set
    // here because the return below needs it after the write.
    id = accounts.find(isSame)?.id ?? id
    return [{ ...record, id }, ...accounts.filter((account) => !isSame(account))]
  })
  return answer.ok ? { ok: true, id } : answer
}
