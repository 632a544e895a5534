import { useState } from 'react'
import { useAppActions, useAppValue, type ViewMode } from '@/shell/store'
import { useMediaQuery } from '@/ui/useMediaQuery'

export interface TreeColumn {
  isFolded: boolean
  toggle(): void
}

const withSidebar: readonly ViewMode[] = ['tasks', 'mindmaps', 'ai-chat']

/**
 * The user's choice counts, but for pages with a sidebar of their own: in a narrow window these have the tree's room
 * until somebody asks for it there. Nothing of this is written back to the choice.
 */
export function useTreeColumn(): TreeColumn {
  const { toggleSidebar } = useAppActions()
  const { isCollapsed, hasOwn } = useAppValue((state) => ({
    isCollapsed: state.sidebarCollapsed,
    hasOwn: withSidebar.includes(state.viewMode),
  }))
  const isNarrow = useMediaQuery('(max-width: 1499.98px)')
  const [isAskedFor, setAskedFor] = useState(false)
  if (!hasOwn || !isNarrow) return { isFolded: isCollapsed, toggle: toggleSidebar }
  return { isFolded: !isAskedFor, toggle: () => setAskedFor(!isAskedFor) }
}
