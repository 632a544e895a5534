/*
 * Shows the selected tags as removable chips while the tag view is on, and nothing otherwise.
 * Selection and view mode both live in the app store. Removing the last tag or clearing them all
 * also leaves the tag view, for the selected notebook or else for all notes.
 */
import { X } from 'lucide-react'
import { useTranslation } from 'react-i18next'
import { useAppActions, useAppSnapshot, useAppValue } from '@/shell/store'

export function TagFilter() {
  const { t } = useTranslation()
  const actions = useAppActions()
  const getState = useAppSnapshot()
  const { tags, selectedTagIds } = useAppValue(({ tags, selectedTagIds }) => ({ tags, selectedTagIds }))
  // Other views, such as the trash, aren't filtered by tags.
  const isApplied = useAppValue(({ viewMode }) => viewMode === 'tag')
  // Has to stay below the hooks, which must run on every render.
  if (!isApplied || selectedTagIds.length === 0) return null

  const leaveTagView = () => actions.setViewMode(getState().selectedNotebookId ? 'notebook' : 'all')
  const remove = (id: string) => {
    actions.toggleSelectedTag(id)
    // `selectedTagIds` is the list of this render and still contains the tag just removed, so a
    // length of 1 means that none is left.
    if (selectedTagIds.length === 1) leaveTagView()
  }

  const clear = () => {
    actions.clearSelectedTags()
    leaveTagView()
  }
  return (
    <div className="flex shrink-0 items-center gap-1.5 overflow-x-auto px-4 pb-2 [scrollbar-width:none]">
      {selectedTagIds.map((id) => {
        // An id without a known tag draws no chip but still counts as selected: two ids, one of
        // them unknown, give one chip and the button that clears all.
        const tag = tags.find((entry) => entry.id === id)
        return (
          tag && (
            <span
              key={id}
              title={tag.name}
              className="flex h-6 max-w-36 shrink-0 items-center gap-1.5 rounded-full bg-hover pr-1 pl-2 text-secondary text-sm"
            >
              <span style={{ background: tag.color }} className="size-1.5 shrink-0 rounded-full" />
              <span className="truncate">{tag.name}</span>
              <button
                type="button"
                aria-label={`${t('noteList.clearFilter')} ${tag.name}`}
                onClick={() => remove(id)}
                className="grid size-4 shrink-0 place-items-center rounded-full text-faint hover:bg-hover hover:text-primary"
              >
                <X className="size-3" />
              </button>
            </span>
          )
        )
      })}
      {selectedTagIds.length > 1 && (
        <button type="button" onClick={clear} className="shrink-0 rounded-button px-1.5 text-accent-strong text-sm">
          {t('noteList.clearFilter')}
        </button>
      )}
    </div>
  )
}
