import { useCallback, useState } from 'react'
import { type MergeableForm, mergePreferringOurs, mergePreferringTheirs } from './mergeableForm'

/**
 * A form about what is stored. It follows what it shows (`fill`) until somebody changes it, field by field, and knows what
 * its writer had seen (`filled`), which goes along with a save.
 *
 * `groups`: fields that are chosen together; the same at each call.
 */
export function useMergeableForm<T extends object>(first: T, groups: readonly (readonly (keyof T)[])[] = none) {
  const [{ form, filled }, set] = useState<MergeableForm<T>>({ form: first, filled: first })
  const fill = useCallback((next: T) => set((before) => mergePreferringOurs(before, next, groups)), [groups])
  return {
    form,
    filled,
    fill,
    showTheirs: (next: T) => set((before) => mergePreferringTheirs(before, next, groups)),
    /** Nobody has seen theirs yet: what was chosen here for something new gives way. */
    replace: (next: T) => set({ form: next, filled: next }),
    write: (fields: Partial<T>) => set((before) => ({ ...before, form: { ...before.form, ...fields } })),
    /** What was saved waits for nothing any more. `told`: what the answer alone says. */
    settle: (saved: T, told: Partial<T> = {}) =>
      set(({ form }) => ({ form: { ...form, ...told }, filled: { ...saved, ...told } })),
  }
}

const none = [] as const
