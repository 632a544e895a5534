import { useCallback, useState } from 'react'
import { type MergeableForm, mergePreferringOurs, mergePreferringTheirs } from './mergeableForm'

/**
 * The state of a form for stored settings. `updateUnedited` shows the stored values in all fields that the user hasn't
 * edited. Send `mergeBase` with each save. `groups`: fields merged as one; pass the same array at each render.
 */
export function useMergeableForm<T extends object>(initial: T, groups: readonly (readonly (keyof T)[])[] = noGroups) {
  const [{ form, mergeBase }, setState] = useState<MergeableForm<T>>({ form: initial, mergeBase: initial })
  const updateUnedited = useCallback(
    (stored: T) => setState((before) => mergePreferringOurs(before, stored, groups)),
    [groups],
  )
  return {
    form,
    mergeBase,
    updateUnedited,
    showTheirs: (stored: T) => setState((before) => mergePreferringTheirs(before, stored, groups)),
    /** Discards the user's edits. */
    replace: (stored: T) => setState({ form: stored, mergeBase: stored }),
    change: (fields: Partial<T>) => setState((before) => ({ ...before, form: { ...before.form, ...fields } })),
    /** Call after a save. `fromResponse`: fields that only the response contains. */
    markSaved: (saved: T, fromResponse: Partial<T> = {}) =>
      setState(({ form }) => ({ form: { ...form, ...fromResponse }, mergeBase: { ...saved, ...fromResponse } })),
  }
}

const noGroups = [] as const
