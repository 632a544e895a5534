/*
 * Holds the types and small pure functions that the sharing views and their hook have in common.
 */
import type { NotebookPublication } from '@/api/routes/publication'
import type { NotebookMember, NotebookShareLink } from '@/api/routes/sharing'

/** The fields that the dialog needs. The tree has them without a request. */
export interface SharedFolder {
  id: string
  name: string
  icon: string
  /**
   * Null is a condition for offering a transfer of ownership.
   */
  workspaceId: string | null
}

export type NotebookShareScope = 'private' | 'invite' | 'public'

/**
 * Accepts flags sent as a number or as a boolean. Other values, such as undefined or the string
 * `1`, count as not set.
 */
export const isFlagSet = (flag: unknown) => flag === 1 || flag === true

/**
 * Empty names are skipped too, so the result falls back as far as the id.
 */
export function memberDisplayName({ displayName, username, userId }: Omit<NotebookMember, 'role'>): string {
  return displayName || username || userId
}

/**
 * An active publication wins over an invitation; an inactive one is disregarded.
 */
export function scopeOf(
  invitation: NotebookShareLink | null,
  publication: NotebookPublication | null,
): NotebookShareScope {
  if (isFlagSet(publication?.isActive)) return 'public'
  return invitation ? 'invite' : 'private'
}

/**
 * A blank search returns the same array, not a copy. Otherwise one matching field is enough,
 * regardless of case.
 */
export function findMembers<T extends Omit<NotebookMember, 'role'>>(
  members: readonly T[],
  search: string,
): readonly T[] {
  const query = search.trim().toLowerCase()
  if (!query) return members
  return members.filter(({ displayName, username, email }) =>
    [displayName, username, email].some((text) => text?.toLowerCase().includes(query)),
  )
}
