/*
 * Keeps the selected ids beside a flag for selection mode. Each update builds a new set, because
 * React would ignore one changed in place.
 */
import { useCallback, useState } from 'react'

/** The selected files. Checkboxes are visible only in selection mode. */
export function useFileSelection() {
  const [isSelecting, setSelecting] = useState(false)
  const [selectedIds, setSelectedIds] = useState<ReadonlySet<string>>(new Set())

  const toggle = useCallback((id: string) => {
    setSelectedIds((before) => {
      const next = new Set(before)
      if (!next.delete(id)) next.add(id)
      return next
    })
  }, [])

  return {
    isSelecting,
    selectedIds,
    setSelecting,
    toggle,
    clear: () => setSelectedIds(new Set()),
    deselect: (deleted: readonly string[]) =>
      setSelectedIds((before) => new Set([...before].filter((id) => !deleted.includes(id)))),
    togglePage: (pageIds: readonly string[], isPageSelected: boolean) => {
      // Selections on other pages are kept. With {a, x} selected and a page of [a, b], selecting
      // the page gives {x, a, b}, and deselecting it gives {x}.
      const others = [...selectedIds].filter((id) => !pageIds.includes(id))
      setSelectedIds(new Set(isPageSelected ? others : [...others, ...pageIds]))
    },
  }
}
