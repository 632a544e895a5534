import { useCallback, useState } from 'react'

export type FileSelection = ReturnType<typeof useFileSelection>

/** Which files are ticked. The ticks can only be seen while somebody selects. */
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
    drop: (gone: readonly string[]) =>
      setSelectedIds((before) => new Set([...before].filter((id) => !gone.includes(id)))),
    /** All files of a page, or none of them. */
    togglePage: (pageIds: readonly string[], isPageSelected: boolean) => {
      const others = [...selectedIds].filter((id) => !pageIds.includes(id))
      setSelectedIds(new Set(isPageSelected ? others : [...others, ...pageIds]))
    },
  }
}
