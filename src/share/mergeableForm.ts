import { codeOf } from '@/lib/errors'
import { mergeChange } from '@/lib/mergeChange'

/* Forms for stored settings, which other users may change while the form is open. */

export interface MergeableForm<T> {
  form: T
  /** The merge base: the stored values that the user has seen. */
  filled: T
}

/** Fields that only make sense together, and are merged as one. */
type Groups<T> = readonly (readonly (keyof T)[])[]

/** After a reload: fields that the user has edited stay, all others show the stored values. */
export function mergePreferringOurs<T extends object>(
  { form, filled }: MergeableForm<T>,
  next: T,
  groups: Groups<T> = [],
): MergeableForm<T> {
  const edited = changedNames(filled, form, groups)
  return { form: { ...next, ...pick(form, edited) }, filled: { ...next, ...pick(filled, edited) } }
}

/** After a conflict: fields that others have changed show the stored values, all others keep the user's. */
export function mergePreferringTheirs<T extends object>(
  { form, filled }: MergeableForm<T>,
  next: T,
  groups: Groups<T> = [],
): MergeableForm<T> {
  return { form: { ...form, ...pick(next, changedNames(filled, next, groups)) }, filled: next }
}

const conflictCodes: ReadonlySet<string> = new Set(['ACCESS_CHANGED', 'SCHEDULE_CHANGED', 'SHARE_LINK_EXISTS'])

/** Calls `showTheirs` if the server refuses the save since others have changed the same fields. Rethrows the error. */
export async function showTheirsOnConflict<Answer>(
  save: Promise<Answer>,
  showTheirs: () => Promise<void>,
): Promise<Answer> {
  try {
    return await save
  } catch (error) {
    // If loading fails, the form keeps its old merge base, so the next save is refused again.
    if (conflictCodes.has(codeOf(error) ?? '')) await showTheirs().catch(() => {})
    throw error
  }
}

function changedNames<T extends object>(before: T, after: T, groups: Groups<T>): ReadonlySet<keyof T> {
  const changed = Object.keys(mergeChange({ ...after, base: before })) as (keyof T)[]
  return new Set([...changed, ...groups.filter((names) => names.some((name) => changed.includes(name))).flat()])
}

function pick<T extends object>(some: T, names: ReadonlySet<keyof T>): Partial<T> {
  return Object.fromEntries(Object.entries(some).filter(([name]) => names.has(name as keyof T))) as Partial<T>
}
