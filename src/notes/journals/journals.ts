/*
 * Looks up or creates the journal of a day, in the personal space or in a workspace. A scope picks
 * the endpoint and defaults to the current workspace, so callers working elsewhere have to pass
 * one. Server answers are brought into fixed shapes, with ids as strings and missing values as
 * `null` or booleans. Two of these fields then choose the wording of the toast.
 */
import { api } from '@/api'
import type { JournalCheck } from '@/api/routes/journals'
import { getCurrentWorkspace, personalWorkspace } from '@/api/session'
import { t } from '@/i18n'
import './texts'

export interface JournalScope {
  kind: 'personal' | 'workspace'
  workspaceId: string | null
  key: string
  label: string
}

export function resolveJournalScope(workspaceId: string | null = getCurrentWorkspace()): JournalScope {
  // Both ways of saying "personal" end up as a `null` id, so the functions below can choose the
  // endpoint by testing the id alone.
  if (!workspaceId || workspaceId === personalWorkspace) {
    return { kind: 'personal', workspaceId: null, key: 'personal', label: t('journal.scope.personal') }
  }
  const label = t('journal.scope.workspace')
  return { kind: 'workspace', workspaceId, key: `workspace:${workspaceId}`, label }
}

interface JournalEntry {
  id: string
  title: string
  existed: boolean
  canWrite: boolean
  workspaceId: string | null
  scope: JournalScope['kind']
}

export async function getOrCreateJournal(
  dateKey: string,
  { kind, workspaceId } = resolveJournalScope(),
): Promise<JournalEntry> {
  // The id selects the endpoint while `kind` affects the write permission, so a scope passed in
  // must keep the two consistent.
  const answer = workspaceId
    ? await api.journals.getOrCreateWorkspace(workspaceId, dateKey)
    : await api.journals.getOrCreateToday(dateKey)
  // An empty title falls back to the date key. In a workspace only an explicit `false` denies
  // writing; a missing `canWrite` counts as permission.
  return {
    id: String(answer.id),
    title: answer.title || dateKey,
    existed: !!answer.existed,
    canWrite: kind === 'personal' || answer.canWrite !== false,
    workspaceId,
    scope: kind,
  }
}

export interface JournalStatus {
  exists: boolean
  noteId: string | null
  canWrite: boolean
  /** The folder to unlock before the journal may be shown. */
  lockedFolder: JournalCheck['lockedFolder'] | null
  isBehindPassword: boolean
}

export async function checkJournal(
  dateKey: string,
  { kind, workspaceId } = resolveJournalScope(),
): Promise<JournalStatus> {
  const answer = workspaceId
    ? await api.journals.checkWorkspace(workspaceId, dateKey)
    : await api.journals.checkToday(dateKey)
  return {
    exists: !!answer.exists,
    noteId: answer.noteId ? String(answer.noteId) : null,
    canWrite: kind === 'personal' || answer.canWrite !== false,
    lockedFolder: answer.lockedFolder ?? null,
    isBehindPassword: !!answer.isBehindPassword,
  }
}

export function journalLinkToastText(
  { existed, scope }: Pick<JournalEntry, 'existed' | 'scope'>,
  date: string,
): string {
  if (scope === 'workspace') {
    return t(existed ? 'journal.linkedWorkspace' : 'journal.madeForWorkspace', { date })
  }
  return t(existed ? 'journal.linked' : 'journal.createdAndLinked', { date })
}
