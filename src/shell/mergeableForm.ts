import { codeOf } from '@/lib/errors'
import { mergeChange } from '@/lib/mergeChange'

/* Forms for stored settings, which other users may change while the form is open. */

export interface MergeableForm<T> {
  form: T
  /** The merge base: the stored values that the user has seen. */
  mergeBase: T
}

/** Fields that only make sense together, and are merged as one. */
type FieldGroups<T> = readonly (readonly (keyof T)[])[]

/** After a reload: fields that the user has edited stay, all others show the stored values. */
export function mergePreferringOurs<T extends object>(
  { form, mergeBase }: MergeableForm<T>,
  stored: T,
  groups: FieldGroups<T> = [],
): MergeableForm<T> {
  const edited = changedFields(mergeBase, form, groups)
  return { form: { ...stored, ...pick(form, edited) }, mergeBase: { ...stored, ...pick(mergeBase, edited) } }
}

/** After a conflict: fields that others have changed show the stored values, all others keep the user's. */
export function mergePreferringTheirs<T extends object>(
  { form, mergeBase }: MergeableForm<T>,
  stored: T,
  groups: FieldGroups<T> = [],
): MergeableForm<T> {
  return { form: { ...form, ...pick(stored, changedFields(mergeBase, stored, groups)) }, mergeBase: stored }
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

function changedFields<T extends object>(before: T, after: T, groups: FieldGroups<T>): ReadonlySet<keyof T> {
  const changed = Object.keys(mergeChange({ ...after, base: before })) as (keyof T)[]
  return new Set([...changed, ...groups.filter((names) => names.some((name) => changed.includes(name))).flat()])
}

function pick<T extends object>(source: T, names: ReadonlySet<keyof T>): Partial<T> {
  return Object.fromEntries(Object.entries(source).filter(([name]) => names.has(name as keyof T))) as Partial<T>
}
