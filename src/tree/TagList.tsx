import clsx from 'clsx'
import { ChevronRight, Tag as TagIcon, X } from 'lucide-react'
import { type KeyboardEvent, type TouchEvent, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { NoteTag, Tag } from '@/api/records'
import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'
import { noteChanged } from '@/notes/commands/noteChanged'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { mainPlace, sidePlace, useAppActions, useAppSnapshot, useAppValue } from '@/shell/store'
import { IconButton } from '@/ui/IconButton'
import { lazyComponent } from '@/ui/lazyComponent'
import { useMayWriteInSpace } from '@/workspace/workspaces'
import { failureMessage } from './treeStore'
import type { TreeVariant } from './useTreeNodes'

const expandedKey = 'sorna-tags-expanded'
const longPress = 500
export const TagColorPicker = lazyComponent(async () => (await import('@/ui/TagColorPicker')).TagColorPicker, {
  isOptional: true,
})

/** The tags of the space, at the bottom of the sidebar. */
export function TagList({ variant, areKnown }: { variant: TreeVariant; areKnown: boolean }) {
  const { t } = useTranslation()
  const tags = useAppValue(({ tags }) => tags)
  const selectedTagIds = useAppValue(({ selectedTagIds }) => selectedTagIds)
  const [isExpanded, setExpanded] = useState(() => (readLocalStorage(expandedKey) ?? 'true') === 'true')
  const [coloring, setColoring] = useState<{ tag: Tag; x: number; y: number } | null>(null)
  /** The tag in the tab order; arrow keys lead to the others. */
  const [stop, setStop] = useState<string | null>(null)
  const mayChange = useMayWriteInSpace()
  const { choose, recolor, remove } = useTagActions(variant)
  const press = useRef<ReturnType<typeof setTimeout>>(undefined)
  const cancelPress = () => clearTimeout(press.current)
  useEffect(() => () => clearTimeout(press.current), [])

  const toggle = () => {
    setExpanded(!isExpanded)
    writeLocalStorage(expandedKey, String(!isExpanded))
  }
  return (
    <section className="shrink-0 border-line border-t px-2 pt-1 pb-2">
      <button type="button" aria-expanded={isExpanded} onClick={toggle} className="ui-row ui-caption gap-1.5 pr-1">
        <ChevronRight className={clsx('size-3 text-faint transition-transform', isExpanded && 'rotate-90')} />
        <TagIcon className="size-3 text-faint" />
        <span className="flex-1">{t('sidebar.tags')}</span>
        <small className="px-1 font-normal text-quaternary text-xs tabular-nums">{areKnown && tags.length}</small>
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
          onKeyDown={walk}
          className="max-h-[min(35vh,260px)] min-h-0 overflow-y-auto overscroll-contain"
        >
          {areKnown && tags.length === 0 && <p className="px-2 py-1.5 text-sm text-tertiary">{t('sidebar.noTags')}</p>}
          {tags.map((tag, index) => (
            <div key={tag.id} className="ui-host relative">
              <button
                type="button"
                data-tag
                tabIndex={tag.id === stop || (index === 0 && !tags.some(({ id }) => id === stop)) ? 0 : -1}
                title={tag.name}
                aria-pressed={selectedTagIds.includes(tag.id)}
                aria-current={selectedTagIds.includes(tag.id)}
                onFocus={() => setStop(tag.id)}
                onKeyDown={(event) => mayChange && event.key === 'Delete' && void remove(tag)}
                onClick={() => choose(tag.id)}
                onContextMenu={(event) => {
                  event.preventDefault()
                  cancelPress()
                  if (mayChange) setColoring({ tag, x: event.clientX, y: event.clientY })
                }}
                onTouchStart={(event: TouchEvent) => {
                  cancelPress()
                  const touch = event.touches[0]
                  if (!touch || !mayChange) return
                  const { clientX: x, clientY: y } = touch
                  press.current = setTimeout(() => setColoring({ tag, x, y }), longPress)
                }}
                onTouchMove={cancelPress}
                onTouchEnd={cancelPress}
                onTouchCancel={cancelPress}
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
      {coloring && (
        <TagColorPicker
          x={coloring.x}
          y={coloring.y}
          title={coloring.tag.name}
          currentColor={coloring.tag.color}
          onPick={(color) => void recolor(coloring.tag.id, color)}
          onClose={() => setColoring(null)}
        />
      )}
    </section>
  )
}

function walk(event: KeyboardEvent<HTMLElement>): void {
  const all = [...event.currentTarget.querySelectorAll<HTMLElement>('[data-tag]')]
  const at = all.indexOf(event.target as HTMLElement)
  const target = {
    ArrowDown: all[(at + 1) % all.length],
    ArrowUp: all.at(at - 1),
    Home: all[0],
    End: all.at(-1),
  }[event.key]
  if (at === -1 || !target) return
  event.preventDefault()
  target.focus()
}

function useTagActions(variant: TreeVariant) {
  const { t } = useTranslation()
  const actions = useAppActions()
  const getState = useAppSnapshot()

  const fail = (message: string, error: unknown) => {
    console.error(message, error)
    toast.error(failureMessage(error, 'tree.actionFailed'))
  }

  /** Updates the open notes of this page. Other pages are notified by the server. */
  const showOnNotes = (change: (tags: readonly NoteTag[]) => NoteTag[]) => {
    for (const { read } of [mainPlace, sidePlace]) {
      const note = read(getState())
      if (note?.tags) noteChanged({ app: actions, getState }, { id: note.id, tags: change(note.tags) })
    }
  }

  return {
    choose: (id: string): void => {
      const { selectedTagIds } = getState()
      const isLastOff = selectedTagIds.includes(id) && selectedTagIds.length === 1
      actions.toggleSelectedTag(id)
      actions.setSelectedNotebook(null)
      actions.setViewMode(isLastOff ? 'all' : 'tag')
      if (variant === 'mobile') {
        actions.setMobileView('list')
        actions.setMobileSidebar(false)
      }
    },

    recolor: async (id: string, color: string): Promise<void> => {
      try {
        await api.updateTag(id, { color }, 'one value')
        showOnNotes((tags) => tags.map((tag) => (tag.id === id ? { ...tag, color } : tag)))
        actions.setTags(await api.getTags())
      } catch (error) {
        fail('[Sidebar] failed to update tag color:', error)
      }
    },

    remove: async ({ id, name }: Tag): Promise<void> => {
      const isAgreed = await showConfirmDialog({
        title: t('sidebar.deleteTagTitle'),
        description: t('sidebar.confirmDeleteTag', { name }),
        confirmText: t('sidebar.confirmDelete'),
        danger: true,
      })
      if (!isAgreed) return
      try {
        await api.deleteTag(id)
        showOnNotes((tags) => tags.filter((tag) => tag.id !== id))
        const { selectedTagIds, viewMode } = getState()
        const rest = selectedTagIds.filter((selected) => selected !== id)
        if (rest.length === 0 && selectedTagIds.length > 0) {
          actions.clearSelectedTags()
          if (viewMode === 'tag') actions.setViewMode('all')
        } else if (rest.length < selectedTagIds.length) actions.setSelectedTags(rest)
        actions.setTags(await api.getTags())
      } catch (error) {
        fail('[Sidebar] failed to delete tag:', error)
      }
    },
  }
}
