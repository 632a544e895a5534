import { isEqual } from '@/lib/mergeChange'
import { HttpError } from '../httpError'
import { type Input, inputOf } from '../requests/input'
import type { EffectiveRights } from '../types'
import { hasRight } from './access'
import { isResourcePasswordCorrect } from './passwords'
import { connectionFingerprint } from './serviceConnections'

/*
 * Conflict detection for permissions, links and passwords. These are never merged: if another user has changed the same
 * setting in the meantime, the save is refused, and the page shows the current state.
 */

interface StoredAccess {
  /** The values that the form had loaded. Without them, there are no conflicts. */
  base: unknown
  current: object
  /** Names of the fields, grouped if they depend on each other. */
  fields: readonly (readonly string[])[]
}

/** `change`: the changed fields (`mergeChange`). Saving the current value again is no conflict. */
export function hasAccessConflict(change: Input, { base, current, fields }: StoredAccess): boolean {
  if (typeof base !== 'object' || base === null) return false
  const stored = current as Input
  const differs = (values: Input, names: readonly string[]) =>
    names.some((name) => name in values && !isEqual(normalized(values[name]), normalized(stored[name])))
  return fields.some((names) => differs(change, names) && differs(base as Input, names))
}

export function refuseAccessConflict(change: Input, access: StoredAccess): void {
  if (!hasAccessConflict(change, access)) return
  throw new HttpError(409, 'ACCESS_CHANGED', {
    en: 'Someone else changed these access settings in the meantime. Their settings apply. To use yours, please choose them again.',
    zh: '其他人已在此期间修改了这里的访问权限，目前以对方的设置为准。如需使用你的设置，请重新选择',
  })
}

/** Resetting a link's counter admits up to the limit again, so it conflicts with a changed limit. */
export const counterResetChange = (isReset: unknown, limit: 'maxUses' | 'maxViews') =>
  isReset === true ? { [limit]: 'again' } : {}

interface Removal {
  remove(): void
  readRights(): EffectiveRights | undefined
  /** The stored values of the grant, named as in `base`. */
  current: Readonly<Record<string, unknown>>
  base: unknown
}

/**
 * Removes a grant. Call inside a transaction. Throws if that would extend the user's rights, because a folder above
 * gives more, and the grant has changed since the page was loaded.
 */
export function removeGrant({ remove, readRights, current, base }: Removal): void {
  const before = readRights()
  remove()
  if (!isMorePermissive(readRights(), before)) return
  const names = Object.keys(current)
  refuseAccessConflict(Object.fromEntries(names.map((name) => [name, null])), { base, current, fields: [names] })
}

/** Whether `after` allows anything that `before` doesn't. */
export function isMorePermissive(after: EffectiveRights | undefined, before: EffectiveRights | undefined): boolean {
  if (!after || !before) return after !== undefined
  const isGained = (name: 'mayDownload' | 'mayReshare') => after[name] && !before[name]
  return !hasRight(before.right, after.right) || isGained('mayDownload') || isGained('mayReshare')
}

/** Normalizes values for a comparison: booleans are stored as numbers, and forms show times without seconds. */
function normalized(value: unknown): unknown {
  if (typeof value === 'boolean') return Number(value)
  return typeof value === 'string' ? (/^\d{4}-\d\d-\d\dT\d\d:\d\d/.exec(value)?.[0] ?? value) : value
}

/** Identifies the stored password in `base`, since forms never receive it. '' without a password. */
export const passwordFingerprint = (hash: string | null | undefined) => (hash ? connectionFingerprint([], hash) : '')

interface TypedPassword {
  password: string | undefined
  base: unknown
  hash: string | null | undefined
  userId: string
}

/** Whether a form sends the stored password again, after the first response was lost. */
export async function isPasswordRetry({ password, base, hash, userId }: TypedPassword): Promise<boolean> {
  if (!password || !hash || !base || inputOf(base).passwordMark === passwordFingerprint(hash)) return false
  return isResourcePasswordCorrect(password, hash, userId)
}
