import type { User } from '@/api/records'

/** The public fields of a user. */
export type Person = Pick<User, 'id' | 'username' | 'displayName' | 'avatarUrl'>

export function userDisplayName({ displayName, username }: Pick<Person, 'displayName' | 'username'>): string {
  return displayName || username
}
