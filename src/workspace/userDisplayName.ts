import type { User } from '@/api/records'

/** Somebody among the users of the server, as far as others may know them. */
export type Person = Pick<User, 'id' | 'username' | 'displayName' | 'avatarUrl'>

export function userDisplayName({ displayName, username }: Pick<Person, 'displayName' | 'username'>): string {
  return displayName || username
}
