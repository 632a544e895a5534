import { isEqual } from '@/lib/mergeChange'
import { Refusal } from '../refusal'
import { type Input, inputOf } from '../requests/input'
import type { EffectiveRights } from '../types'
import { holds } from './access'
import { connectionFingerprint } from './connections'
import { isResourcePasswordCorrect } from './passwords'

/*
 * Who may do what, and how one gets in. Where two people have changed the same of it, the second doesn't undo the first
 * unseen: they are told, see how it stands now, and decide.
 */

interface Decided {
  /** What the sender saw when they chose. Without one, nothing is refused. */
  base: unknown
  now: object
  /** Those that are chosen together stand in one group. */
  fields: readonly (readonly string[])[]
}

/** `change`: what its sender has chosen (`mergeChange`). What stands there already may come once more. */
export function hasAccessConflict(change: Input, { base, now, fields }: Decided): boolean {
  if (typeof base !== 'object' || base === null) return false
  const stored = now as Input
  const differs = (some: Input, names: readonly string[]) =>
    names.some((name) => name in some && !isEqual(asShown(some[name]), asShown(stored[name])))
  return fields.some((names) => differs(change, names) && differs(base as Input, names))
}

export function refuseAccessConflict(change: Input, decided: Decided): void {
  if (!hasAccessConflict(change, decided)) return
  throw new Refusal(409, 'ACCESS_CHANGED', {
    en: 'Somebody else has changed the access here meanwhile, and theirs stands. If yours should, please choose again.',
    zh: '其他人已在此期间修改了这里的访问权限，目前以对方的设置为准。如需使用你的设置，请重新选择',
  })
}

/** Who counts from the beginning again lets in as many as the link says: they have to have seen how many. */
export const countingAgain = (isReset: unknown, limit: 'maxUses' | 'maxViews') =>
  isReset === true ? { [limit]: 'again' } : {}

interface Removal {
  remove(): void
  /** What they may do here, whoever has said so. */
  heldNow(): EffectiveRights | undefined
  /** What was said of them alone, by the name that it has in `base`. */
  now: Readonly<Record<string, unknown>>
  base: unknown
}

/** Inside a transaction. What is above may give somebody more than others have left them here meanwhile. */
export function removeDecided({ remove, heldNow, now, base }: Removal): void {
  const before = heldNow()
  remove()
  if (!isMorePermissive(heldNow(), before)) return
  const names = Object.keys(now)
  refuseAccessConflict(Object.fromEntries(names.map((name) => [name, null])), { base, now, fields: [names] })
}

/** Whether somebody may do anything that they couldn't before. */
export function isMorePermissive(after: EffectiveRights | undefined, before: EffectiveRights | undefined): boolean {
  if (!after || !before) return after !== undefined
  const gains = (name: 'mayDownload' | 'mayReshare') => after[name] && !before[name]
  return !holds(before.right, after.right) || gains('mayDownload') || gains('mayReshare')
}

/** Switches are stored as numbers, and forms show an end to the minute. */
function asShown(value: unknown): unknown {
  if (typeof value === 'boolean') return Number(value)
  return typeof value === 'string' ? (/^\d{4}-\d\d-\d\dT\d\d:\d\d/.exec(value)?.[0] ?? value) : value
}

/** Forms never learn a password, so they name the one that they have read of by its mark. */
export const passwordFingerprint = (hash: string | null | undefined) => (hash ? connectionFingerprint([], hash) : '')

interface Typed {
  password: string | undefined
  base: unknown
  hash: string | null | undefined
  userId: string
}

/** Whether a form sends the stored password once more, since the first answer was lost. */
export async function isSentAgain({ password, base, hash, userId }: Typed): Promise<boolean> {
  if (!password || !hash || !base || inputOf(base).passwordMark === passwordFingerprint(hash)) return false
  return isResourcePasswordCorrect(password, hash, userId)
}
