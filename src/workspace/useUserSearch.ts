import { useEffect, useState } from 'react'
import { api } from '@/api'
import { messageOf } from '@/lib/errors'
import type { Person } from './userDisplayName'

interface Search {
  results: Person[]
  isLoading: boolean
  /** null: it did not fail. An empty text: it failed without saying why. */
  error: string | null
  /** The highlighted result. */
  active: number | undefined
}

const typingDelay = 250
const idle: Search & { answers?: string } = { results: [], isLoading: false, error: null, active: undefined }

/** Looks for people while `isOn`, and again whenever what it is given changes. An answer that was overtaken is dropped. */
export function useUserSearch(query: string, isOn: boolean, disabled: ReadonlyMap<string, string>) {
  const [{ answers, ...search }, setSearch] = useState(idle)
  const sought = query.trim()

  useEffect(() => {
    if (!isOn) return
    let isCurrent = true
    // Whoever opens the same list again may pick from it at once.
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

  /** To the next person who can be picked, around both ends. */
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
