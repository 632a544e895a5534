import { codeOf } from '@/lib/errors'
import { mergeChange } from '@/lib/mergeChange'

/* A form about what is stored, which others may change while it stands open. */

export interface MergeableForm<T> {
  form: T
  /** What its writer saw when they began to change it. */
  filled: T
}

/** Fields that are chosen together. All others stand for themselves. */
type Groups<T> = readonly (readonly (keyof T)[])[]

/** Loaded again behind a half-done form: it shows what others have changed, and keeps what was changed in it. */
export function mergePreferringOurs<T extends object>(
  { form, filled }: MergeableForm<T>,
  next: T,
  groups: Groups<T> = [],
): MergeableForm<T> {
  const own = changedNames(filled, form, groups)
  return { form: { ...next, ...pick(form, own) }, filled: { ...next, ...pick(filled, own) } }
}

/** After a refusal: it shows what others have decided, and keeps the rest of what was typed. */
export function mergePreferringTheirs<T extends object>(
  { form, filled }: MergeableForm<T>,
  next: T,
  groups: Groups<T> = [],
): MergeableForm<T> {
  return { form: { ...form, ...pick(next, changedNames(filled, next, groups)) }, filled: next }
}

const overruling: ReadonlySet<string> = new Set(['ACCESS_CHANGED', 'SCHEDULE_CHANGED', 'SHARE_LINK_EXISTS'])

/** Others have changed the same, so the server has refused this save, and says so. */
export async function showTheirsOnConflict<Answer>(
  save: Promise<Answer>,
  showTheirs: () => Promise<void>,
): Promise<Answer> {
  try {
    return await save
  } catch (error) {
    // Until theirs could be read, the server refuses again.
    if (overruling.has(codeOf(error) ?? '')) await showTheirs().catch(() => {})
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
