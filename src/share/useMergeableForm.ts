import { useCallback, useState } from 'react'
import { type MergeableForm, mergePreferringOurs, mergePreferringTheirs } from './mergeableForm'

/**
 * The state of a form for stored settings. `fill` updates all fields that the user hasn't edited. Send `filled`,
 * the merge base, with each save.
 *
 * `groups`: fields that are merged as one. Pass the same array at each render.
 */
export function useMergeableForm<T extends object>(first: T, groups: readonly (readonly (keyof T)[])[] = none) {
  const [{ form, filled }, set] = useState<MergeableForm<T>>({ form: first, filled: first })
  const fill = useCallback((next: T) => set((before) => mergePreferringOurs(before, next, groups)), [groups])
  return {
    form,
    filled,
    fill,
    showTheirs: (next: T) => set((before) => mergePreferringTheirs(before, next, groups)),
    /** Discards the user's edits. */
    replace: (next: T) => set({ form: next, filled: next }),
    write: (fields: Partial<T>) => set((before) => ({ ...before, form: { ...before.form, ...fields } })),
    /** Call after a save. `reported`: fields that only the response contains. */
    settle: (saved: T, reported: Partial<T> = {}) =>
      set(({ form }) => ({ form: { ...form, ...reported }, filled: { ...saved, ...reported } })),
  }
}

const none = [] as const
