/*
 * Feeds a user search: waits for a pause in typing, asks the API and keeps the results, the
 * loading flag, the error and the highlight in one state. The effect owns the request and drops
 * its answer once the text, the switch or the labels change. `move` and `highlight` change only
 * the index in that state. A user whose label isn't empty can't be picked by moving.
 */
import { useEffect, useState } from 'react'
import { api } from '@/api'
import { messageOf } from '@/lib/errors'
import type { Person } from './userDisplayName'

interface SearchState {
  results: Person[]
  isLoading: boolean
  /** null: no error. '': an error without a message. */
  error: string | null
  /** The highlighted result. */
  activeIndex: number | undefined
}

const typingDelay = 250
const idle: SearchState & { resultsQuery?: string } = {
  results: [],
  isLoading: false,
  error: null,
  activeIndex: undefined,
}

/** Searches for users while `isEnabled`. Ignores outdated responses. */
export function useUserSearch(query: string, isEnabled: boolean, disabledUserLabels: ReadonlyMap<string, string>) {
  const [{ resultsQuery, ...search }, setSearch] = useState(idle)
  const searchText = query.trim()

  // The labels are compared by identity: a Map built anew on each render would start the search
  // again each time.
  useEffect(() => {
    if (!isEnabled) return
    // Clearing the timer can't recall a request that was already sent, so each run also marks its
    // own answer as outdated.
    let isCurrent = true
    // The last results stay usable if the same search is opened again.
    setSearch((before) => ({ ...(before.resultsQuery === searchText ? before : idle), isLoading: true }))
    const loadResults = async () => {
      try {
        const results = await api.searchUsers(searchText || undefined)
        if (!isCurrent) return
        setSearch((before) => {
          // The highlight follows the user's id, not the position: someone highlighted at 2 who
          // now comes at 0 gets index 0. A new text starts from `idle`, so it highlights the first
          // user without a label.
          const activeId = before.activeIndex === undefined ? undefined : before.results[before.activeIndex]?.id
          const index = results.findIndex(({ id }) => id === activeId)
          const active = index === -1 ? results.findIndex(({ id }) => !disabledUserLabels.get(id)) : index
          return {
            ...idle,
            resultsQuery: searchText,
            results,
            activeIndex: active === -1 ? undefined : active,
          }
        })
      } catch (error) {
        if (isCurrent) setSearch({ ...idle, error: messageOf(error, '') })
      }
    }
    // An empty text has no typing to wait for, but still goes through the timer so that the
    // cleanup can cancel it.
    const timer = setTimeout(loadResults, searchText ? typingDelay : 0)
    return () => {
      isCurrent = false
      clearTimeout(timer)
    }
  }, [searchText, isEnabled, disabledUserLabels])

  /** Highlights the next user that can be picked, and wraps around. */
  const move = (step: 1 | -1) => {
    setSearch((before) => {
      const enabled = before.results.flatMap(({ id }, index) => (disabledUserLabels.get(id) ? [] : index))
      if (enabled.length === 0) return before
      const index = before.activeIndex === undefined ? -1 : enabled.indexOf(before.activeIndex)
      // With enabled indexes [1, 3], a step of -1 from 1 gives -1 % 2 = -1, which `at` reads as
      // the last entry, 3. Without a highlight, down starts at the first and up at the last.
      const next = index === -1 ? (step === 1 ? 0 : -1) : (index + step) % enabled.length
      return { ...before, activeIndex: enabled.at(next) }
    })
  }

  return { ...search, move, highlight: (activeIndex: number) => setSearch((before) => ({ ...before, activeIndex })) }
}
