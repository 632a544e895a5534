/*
 * Renders the row that leads to all notes, with a count if one is known. The count comes from the
 * tree once it has nodes or has loaded, and until then from the notebook counts in the app state.
 * A click resets the filters in the app state, which in turn marks the row as active.
 */
import { Files } from 'lucide-react'
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { useObservableValue } from '@/lib/observableValue'
import { useAppActions, useAppValue } from '@/shell/store'
import { useLayoutFallback } from '@/shell/useLayoutFallback'
import { treeStore } from './treeStore'
import type { TreeVariant } from './useTreeNodes'

/** On the desktop, the entry is only shown beside a visible note list. */
export function useHasAllNotesEntry(variant: TreeVariant): boolean {
  const foldReason = useLayoutFallback()
  const hasList = useAppValue(({ noteListCollapsed }) => !noteListCollapsed && !foldReason)
  return variant === 'mobile' || hasList
}

export function AllNotesEntry({ variant, compact }: { variant: TreeVariant; compact: boolean }) {
  const { t } = useTranslation()
  const actions = useAppActions()
  const isShown = useHasAllNotesEntry(variant)
  const { nodes, hasLoaded } = useObservableValue(treeStore)
  // Notes below shared folders are left out, so the number covers only the space itself.
  const treeNoteCount = useMemo(
    () => nodes.filter(({ resourceType, sharedRootId }) => resourceType === 'note' && !sharedRootId).length,
    [nodes],
  )

  const { isActive, notebookNoteCount } = useAppValue(
    ({ viewMode, selectedNotebookId, selectedTagIds, notebooks, notes }) => {
      const isActive = viewMode === 'all' && !selectedNotebookId && selectedTagIds.length === 0
      // A sum is used only if each notebook has a numeric count: 3 and 5 give 8. If one is
      // missing, the loaded notes are counted while this view is active; otherwise the count stays
      // undefined and is not shown.
      const haveCounts = notebooks.every(({ noteCount }) => typeof noteCount === 'number')
      // A negative count adds 0, so it can't reduce the total.
      const total = notebooks.reduce((sum, { noteCount }) => sum + Math.max(0, noteCount), 0)
      return { isActive, notebookNoteCount: haveCounts ? total : isActive ? notes.length : undefined }
    },
  )

  // The tree also contains notes outside of notebooks.
  const count = hasLoaded || nodes.length > 0 ? treeNoteCount : notebookNoteCount

  // Notebook and tags must be cleared along with the mode, since `isActive` requires all three. On
  // phones, the list must also come to the front and the sidebar close.
  const showAll = () => {
    actions.setSelectedNotebook(null)
    actions.clearSelectedTags()
    actions.setSearchQuery('')
    actions.setViewMode('all')
    actions.setMobileView('list')
    if (variant === 'mobile') actions.setMobileSidebar(false)
  }

  // Returns only after all hooks, which React needs in the same order in each render.
  if (!isShown) return null
  return (
    <button
      type="button"
      data-knowledge-tree-all-notes
      aria-label={count === undefined ? t('tree.allNotes.view') : t('tree.allNotes.withCount', { count })}
      aria-current={isActive ? 'page' : undefined}
      onClick={showAll}
      className="ui-row"
    >
      <Files className="size-3.5 text-faint" />
      <span className="min-w-0 flex-1 truncate">{t('tree.allNotes.label')}</span>
      {!compact && count !== undefined && (
        <small data-knowledge-tree-all-notes-count className="font-normal text-quaternary text-xs tabular-nums">
          {count}
        </small>
      )}
    </button>
  )
}
