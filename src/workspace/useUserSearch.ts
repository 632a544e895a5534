import { useEffect, useState } from 'react'
import { api } from '@/api'
import { messageOf } from '@/lib/errors'
import type { Person } from './userDisplayName'

interface Search {
  results: Person[]
  isLoading: boolean
  /** null: no error. '': an error without a message. */
  error: string | null
  /** The highlighted result. */
  active: number | undefined
}

const typingDelay = 250
const idle: Search & { answers?: string } = { results: [], isLoading: false, error: null, active: undefined }

/** Searches for users while `isOn`. Ignores outdated responses. */
export function useUserSearch(query: string, isOn: boolean, disabled: ReadonlyMap<string, string>) {
  const [{ answers, ...search }, setSearch] = useState(idle)
  const sought = query.trim()

  useEffect(() => {
    if (!isOn) return
    let isCurrent = true
    // The last results stay usable if the same search is opened again.
    setSearch((before) => ({ ...(before.answers === sought ? before : idle), isLoading: true }))
    const ask = async () => {
      try {
        const results = await api.searchUsers(sought || undefined)
        if (!isCurrent) return
        setSearch((before) => {
          const chosen = before.active === undefined ? undefined : before.results[before.active]?.id
          const at = results.findIndex(({ id }) => id === chosen)
          const first = at === -1 ? results.findIndex(({ id }) => !disabled.get(id)) : at
          return { ...idle, answers: sought, results, active: first === -1 ? undefined : first }
        })
      } catch (error) {
        if (isCurrent) setSearch({ ...idle, error: messageOf(error, '') })
      }
    }
    const timer = setTimeout(ask, sought ? typingDelay : 0)
    return () => {
      isCurrent = false
      clearTimeout(timer)
    }
  }, [sought, isOn, disabled])

  /** Highlights the next user that can be picked, and wraps around. */
  const move = (step: 1 | -1) => {
    setSearch((before) => {
      const enabled = before.results.flatMap(({ id }, index) => (disabled.get(id) ? [] : index))
      if (enabled.length === 0) return before
      const at = before.active === undefined ? -1 : enabled.indexOf(before.active)
      const next = at === -1 ? (step === 1 ? 0 : -1) : (at + step) % enabled.length
      return { ...before, active: enabled.at(next) }
    })
  }

  return { ...search, move, highlight: (active: number) => setSearch((before) => ({ ...before, active })) }
}
