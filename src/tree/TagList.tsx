/*
 * Lists the tags from the app store in a collapsible section, where a click filters the notes by
 * tag. Those who may write in the space can also recolor a tag, by context menu or long press, and
 * delete it, by button or Delete key. These two changes follow one path: the server first, then
 * the notes open in both panes, then a fresh tag list for the store. The list is a single tab
 * stop, and arrow keys move the focus within it.
 */
import clsx from 'clsx'
import { ChevronRight, Tag as TagIcon, X } from 'lucide-react'
import { type KeyboardEvent, type TouchEvent, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { NoteTag, Tag } from '@/api/records'
import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'
import { updateNoteOnPage } from '@/notes/commands/updateNoteOnPage'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { mainPane, sidePane, useAppActions, useAppSnapshot, useAppValue } from '@/shell/store'
import { IconButton } from '@/ui/IconButton'
import { lazyComponent } from '@/ui/lazyComponent'
import { useMayWriteInSpace } from '@/workspace/workspaces'
import { failureMessage } from './treeStore'
import type { TreeVariant } from './useTreeNodes'

/**
 * Holds 'true' or 'false'. A missing entry counts as expanded, and any other text as collapsed.
 */
const expandedKey = 'sorna-tags-expanded'
/**
 * Milliseconds a finger must rest on a tag before the color picker opens.
 */
const longPressDelay = 500
export const TagColorPicker = lazyComponent(async () => (await import('@/ui/TagColorPicker')).TagColorPicker, {
  isOptional: true,
})

/** The tags of the space, at the bottom of the sidebar. */
export function TagList({ variant, areLoaded }: { variant: TreeVariant; areLoaded: boolean }) {
  const { t } = useTranslation()
  const tags = useAppValue(({ tags }) => tags)
  const selectedTagIds = useAppValue(({ selectedTagIds }) => selectedTagIds)
  const [isExpanded, setExpanded] = useState(() => (readLocalStorage(expandedKey) ?? 'true') === 'true')
  // The picker's tag and the viewport point where it was asked for; null while it is closed. The
  // tag is the object from that moment and is not renewed when the store's tags change.
  const [colorPicker, setColorPicker] = useState<{ tag: Tag; x: number; y: number } | null>(null)
  /** The tag in the tab order; arrow keys lead to the others. */
  const [tabStopId, setTabStopId] = useState<string | null>(null)
  // Guards each way to recolor or delete. Filtering by a tag stays possible without it.
  const mayChange = useMayWriteInSpace()
  const { toggleTagFilter, recolor, remove } = useTagActions(variant)
  // Kept in a ref so that a render between touch start and touch end doesn't lose the timer to be
  // cancelled.
  const longPressTimer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const cancelLongPress = () => clearTimeout(longPressTimer.current)
  // Without this, a timer still running at unmount would try to open the picker of a list that is
  // gone.
  useEffect(() => () => clearTimeout(longPressTimer.current), [])

  const toggle = () => {
    // State and storage both get the negation of the value from this render, so they agree.
    setExpanded(!isExpanded)
    writeLocalStorage(expandedKey, String(!isExpanded))
  }
  return (
    <section className="shrink-0 border-line border-t px-2 pt-1 pb-2">
      <button type="button" aria-expanded={isExpanded} onClick={toggle} className="ui-row ui-caption gap-1.5 pr-1">
        <ChevronRight className={clsx('size-3 text-faint transition-transform', isExpanded && 'rotate-90')} />
        <TagIcon className="size-3 text-faint" />
        <span className="flex-1">{t('sidebar.tags')}</span>
        <small className="px-1 font-normal text-quaternary text-xs tabular-nums">{areLoaded && tags.length}</small>
      </button>
      <div
        className={clsx(
          'grid transition-[grid-template-rows,opacity,visibility] duration-150',
          isExpanded ? 'grid-rows-[1fr]' : 'invisible grid-rows-[0fr] opacity-0',
        )}
      >
        <div
          role="toolbar"
          aria-orientation="vertical"
          aria-label={t('sidebar.tags')}
          onKeyDown={moveFocusByKey}
          className="max-h-[min(35vh,260px)] min-h-0 overflow-y-auto overscroll-contain"
        >
          {areLoaded && tags.length === 0 && <p className="px-2 py-1.5 text-sm text-tertiary">{t('sidebar.noTags')}</p>}
          {tags.map((tag, index) => (
            <div key={tag.id} className="ui-host relative">
              <button
                type="button"
                data-tag
                tabIndex={tag.id === tabStopId || (index === 0 && !tags.some(({ id }) => id === tabStopId)) ? 0 : -1}
                title={tag.name}
                aria-pressed={selectedTagIds.includes(tag.id)}
                aria-current={selectedTagIds.includes(tag.id)}
                onFocus={() => setTabStopId(tag.id)}
                onKeyDown={(event) => mayChange && event.key === 'Delete' && void remove(tag)}
                onClick={() => toggleTagFilter(tag.id)}
                onContextMenu={(event) => {
                  // Also suppresses the browser's own menu where the user may not change tags and
                  // no picker follows.
                  event.preventDefault()
                  // Holding a finger down can raise a contextmenu event as well, and the running
                  // timer would then open the picker a second time.
                  cancelLongPress()
                  if (mayChange) setColorPicker({ tag, x: event.clientX, y: event.clientY })
                }}
                onTouchStart={(event: TouchEvent) => {
                  // A further finger starts the wait anew instead of leaving two timers, of which
                  // only the later could be cancelled.
                  cancelLongPress()
                  const touch = event.touches[0]
                  if (!touch || !mayChange) return
                  // The position is read now, because the timer runs long after this event; the
                  // picker opens where the finger first touched.
                  const { clientX: x, clientY: y } = touch
                  longPressTimer.current = setTimeout(() => setColorPicker({ tag, x, y }), longPressDelay)
                }}
                onTouchMove={cancelLongPress}
                onTouchEnd={cancelLongPress}
                onTouchCancel={cancelLongPress}
                className="ui-row select-none gap-2 pr-9 [-webkit-touch-callout:none]"
              >
                <span
                  aria-hidden
                  style={{ backgroundColor: tag.color }}
                  className="mx-1 size-2 shrink-0 rounded-full ring-1 ring-line"
                />
                <span className="min-w-0 flex-1 truncate">{tag.name}</span>
              </button>
              {(tag.noteCount ?? 0) > 0 && (
                <small
                  className={clsx(
                    'pointer-events-none absolute inset-y-0 right-2 flex items-center text-quaternary text-xs tabular-nums',
                    mayChange && 'with-tools:invisible',
                  )}
                >
                  {tag.noteCount}
                </small>
              )}
              {mayChange && (
                <IconButton
                  label={`${t('common.delete')} ${tag.name}`}
                  title={t('common.delete')}
                  tabIndex={-1}
                  onClick={() => void remove(tag)}
                  className="ui-tools absolute top-[3px] right-1 size-[22px] pointer-coarse:hidden"
                >
                  <X className="size-3.5" />
                </IconButton>
              )}
            </div>
          ))}
        </div>
      </div>
      {colorPicker && (
        <TagColorPicker
          x={colorPicker.x}
          y={colorPicker.y}
          title={colorPicker.tag.name}
          currentColor={colorPicker.tag.color}
          onPick={(color) => void recolor(colorPicker.tag.id, color)}
          onClose={() => setColorPicker(null)}
        />
      )}
    </section>
  )
}

/**
 * Moves the focus among the tag buttons. It sets no state itself: focusing a button triggers its
 * onFocus, which makes it the tab stop. If the stored tab stop no longer exists, the first tag
 * takes over, so the list stays reachable by Tab.
 */
function moveFocusByKey(event: KeyboardEvent<HTMLElement>): void {
  // Read from the DOM at each key press, in the order shown. The delete buttons lack data-tag and
  // are thus left out.
  const tagButtons = [...event.currentTarget.querySelectorAll<HTMLElement>('[data-tag]')]
  const focusedIndex = tagButtons.indexOf(event.target as HTMLElement)
  // Down and Up wrap around. With 4 tags, Down from index 3 gives 4 % 4 = 0, and Up from index 0
  // gives at(-1), the last one. Other keys find no entry and yield undefined.
  const target = {
    ArrowDown: tagButtons[(focusedIndex + 1) % tagButtons.length],
    ArrowUp: tagButtons.at(focusedIndex - 1),
    Home: tagButtons[0],
    End: tagButtons.at(-1),
  }[event.key]
  // The index is -1 if the key came from something other than a tag button, such as a delete
  // button that was clicked. The targets computed from it above are then meaningless and must not
  // be used.
  if (focusedIndex === -1 || !target) return
  // Keeps the list from scrolling by these keys in addition to the move of focus.
  event.preventDefault()
  target.focus()
}

/**
 * The actions read the store through getState when they run, not from values of a render, so they
 * see changes made while a dialog or request was open.
 */
function useTagActions(variant: TreeVariant) {
  const { t } = useTranslation()
  const actions = useAppActions()
  const getState = useAppSnapshot()

  const reportFailure = (message: string, error: unknown) => {
    console.error(message, error)
    toast.error(failureMessage(error, 'tree.actionFailed'))
  }

  /** Updates the open notes of this page. Other pages are notified by the server. */
  const updateOpenNotes = (change: (tags: readonly NoteTag[]) => NoteTag[]) => {
    // Notes carry their own copies of tags, so changing the store's list alone would leave an open
    // note with the old color or a deleted tag. Panes without a note, or with a note lacking tags,
    // are skipped.
    for (const { getNote } of [mainPane, sidePane]) {
      const note = getNote(getState())
      if (note?.tags) updateNoteOnPage({ app: actions, getState }, { id: note.id, tags: change(note.tags) })
    }
  }

  return {
    toggleTagFilter: (id: string): void => {
      const { selectedTagIds } = getState()
      // Has to be computed before the toggle below changes the selection. With only A selected, a
      // click on A gives true and leads to all notes. With A and B selected, it gives false, and
      // the view stays filtered by B.
      const isOnlySelected = selectedTagIds.includes(id) && selectedTagIds.length === 1
      actions.toggleSelectedTag(id)
      // A tag filter replaces the choice of a notebook.
      actions.setSelectedNotebook(null)
      actions.setViewMode(isOnlySelected ? 'all' : 'tag')
      // On a phone the sidebar is a drawer over the notes, so it closes to reveal the filtered
      // list.
      if (variant === 'mobile') {
        actions.setMobileView('list')
        actions.setMobileSidebar(false)
      }
    },

    recolor: async (id: string, color: string): Promise<void> => {
      try {
        await api.updateTag(id, { color }, 'one value')
        // Done only after the server has accepted the color; if it refuses, the notes keep the old
        // one.
        updateOpenNotes((tags) => tags.map((tag) => (tag.id === id ? { ...tag, color } : tag)))
        actions.setTags(await api.getTags())
      } catch (error) {
        reportFailure('[Sidebar] failed to update tag color:', error)
      }
    },

    remove: async ({ id, name }: Tag): Promise<void> => {
      const isConfirmed = await showConfirmDialog({
        title: t('sidebar.deleteTagTitle'),
        description: t('sidebar.confirmDeleteTag', { name }),
        confirmText: t('sidebar.confirmDelete'),
        danger: true,
      })
      if (!isConfirmed) return
      try {
        await api.deleteTag(id)
        updateOpenNotes((tags) => tags.filter((tag) => tag.id !== id))
        // Read after the waits, since the selection may have changed while the dialog was open or
        // the request ran.
        const { selectedTagIds, viewMode } = getState()
        const remainingIds = selectedTagIds.filter((selected) => selected !== id)
        // If A was the only selected tag, none remains: the selection is cleared, and a tag view
        // becomes the view of all notes. With A and B selected, only B is kept and the view stays.
        // If A wasn't selected, neither branch runs.
        if (remainingIds.length === 0 && selectedTagIds.length > 0) {
          actions.clearSelectedTags()
          if (viewMode === 'tag') actions.setViewMode('all')
        } else if (remainingIds.length < selectedTagIds.length) actions.setSelectedTags(remainingIds)
        actions.setTags(await api.getTags())
      } catch (error) {
        reportFailure('[Sidebar] failed to delete tag:', error)
      }
    },
  }
}
