import { deleteDB } from 'idb'
import { getAuthToken } from '@/api/session'
import { listOrphanedDrafts } from '../drafts/drafts'
import { notesWithUnsentChanges } from '../drafts/unsentText'
import { dropMergeBases } from '../mergeBase/mergeBases'
import { dropUnneededFiles } from '../store/attachments'
import { documentDbPrefix, localDbName, openLocalDb, runWithFallback } from '../store/db'
import { clearAll } from '../store/spaces'
import { forgetTrace } from '../trace'
import {
  type Account,
  dropTaskCaches,
  getOfflineScope,
  getServerScope,
  listSignedOutAccounts,
  type SignedOutAccount,
  scopeOf,
  unmarkAccountSignedOut,
} from './scope'
import { isConfirmedSlot, type LongTexts, readDraftIndex, readStoredDraft, removeStoredDraft } from './storageQuota'

/* Deletes local copies of notes that the user may no longer read, except those with unsent text. */

/** Call when notes were deleted, or the user has lost access to them. */
export async function forgetNotes(userId: string, noteIds: readonly string[]): Promise<void> {
  if (noteIds.length === 0) return
  const deleted = new Set(noteIds)
  await runWithFallback('dropUnneededFiles', undefined, dropUnneededFiles)
  await dropDocuments({ server: getServerScope(), userId }, (noteId) => deleted.has(noteId))
  await dropMergeBases((noteId) => !deleted.has(noteId), 0)
}

/** Deletes the merge bases of notes without unsent text. */
export async function forgetOldTexts(): Promise<void> {
  const unsent = new Set([...notesWithUnsentChanges(), ...listOrphanedDrafts().map(({ noteId }) => noteId)])
  await dropMergeBases((noteId) => unsent.has(noteId))
}

/** Deletes the databases of collaboratively edited notes for whose id `isDeleted` returns true. */
async function dropDocuments(account: Account, isDeleted: (noteId: string) => boolean): Promise<void> {
  const prefix = documentDbPrefix(account)
  const names = ((await indexedDB.databases?.()) ?? []).flatMap(({ name }) => name ?? [])
  const deleted = names.filter((name) => name.startsWith(prefix) && isDeleted(name.slice(prefix.length)))
  await Promise.all(deleted.map((name) => deleteDB(name)))
}

/** Deletes the data of signed-out accounts, also if an earlier attempt was interrupted. */
export async function forgetSignedOutAccounts(): Promise<void> {
  for (const account of listSignedOutAccounts()) {
    const isSignedInAgain = getAuthToken() !== null && scopeOf(account) === getOfflineScope()
    if (!isSignedInAgain) await forgetAccount(account)
    unmarkAccountSignedOut(account)
  }
}

async function forgetAccount(account: SignedOutAccount): Promise<void> {
  const unsent = new Set(account.unsent)
  dropTaskCaches(account.userId, () => true)
  dropConfirmedDrafts(scopeOf(account))
  await forgetTrace(scopeOf(account))
  const name = localDbName(account)
  if (unsent.size === 0) await deleteDB(name)
  else {
    const db = await openLocalDb(name)
    await clearAll(db, () => unsent)
    db.close()
  }
  await dropDocuments(account, (noteId) => !unsent.has(noteId))
  await dropMergeBases((noteId) => unsent.has(noteId), 0)
}

function dropConfirmedDrafts(scope: string): void {
  for (const slot of readDraftIndex()) {
    const draft = readStoredDraft<LongTexts & { scope?: string; title?: string }>(slot)
    if (draft?.scope !== scope || !isConfirmedSlot(slot, draft)) continue
    removeStoredDraft(slot)
  }
}
