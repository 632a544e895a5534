/*
 * Picks the name to show for a user; an empty display name falls back to the username too.
 */
import type { User } from '@/api/records'

export type Person = Pick<User, 'id' | 'username' | 'displayName' | 'avatarUrl'>

export function userDisplayName({ displayName, username }: Pick<Person, 'displayName' | 'username'>): string {
  return displayName || username
}
