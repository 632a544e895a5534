/*
 * Shows one map as a row with its title, day, author and buttons, and reports what the user does
 * through callbacks. It keeps no state about the map: selecting, starring, deleting and dragging
 * are all left to the parent. Whether the user may write in the map decides which of these are
 * offered.
 */
import clsx from 'clsx'
import { Network, Star, Trash2, User } from 'lucide-react'
import type { DragEvent } from 'react'
import { useTranslation } from 'react-i18next'
import { getCurrentWorkspace, personalWorkspace } from '@/api/session'
import { formatDay } from '@/lib/formatDate'
import { IconButton } from '@/ui/IconButton'
import { useLongPress } from '@/ui/useLongPress'
import { mayWriteIn } from '../editor/createEditor'
import type { ListedMap } from '../localCopies'
import '../texts'

interface MindMapListItemProps {
  item: ListedMap
  active: boolean
  /**
   * Pixels added to the row's own left padding of 12, so a map at indent 16 starts at 28.
   */
  indent: number
  onSelect(): void
  onDelete(): void
  onToggleStar(): void
  onMenu(x: number, y: number): void
  onDragStart(): void
  onDragEnd(): void
}

export function MindMapListItem({
  item,
  active,
  indent,
  onSelect,
  onDelete,
  onToggleStar,
  onMenu,
  onDragStart,
  onDragEnd,
}: MindMapListItemProps) {
  const { t } = useTranslation()
  const longPressHandlers = useLongPress(onMenu)
  const { title, updatedAt, starred, creatorName } = item
  // Without write access the row can't be dragged and has no delete button. A starred map still
  // shows its star, but disabled, so that the mark remains visible.
  const mayWrite = mayWriteIn(item)
  // In the personal workspace the creator isn't shown.
  const author = getCurrentWorkspace() === personalWorkspace ? null : creatorName
  return (
    <li
      {...longPressHandlers}
      draggable={mayWrite}
      onContextMenu={(event) => {
        // Replaces the browser's menu. Stopping the event keeps handlers of surrounding elements
        // from reacting to the same click.
        event.preventDefault()
        event.stopPropagation()
        onMenu(event.clientX, event.clientY)
      }}
      onDragStart={(event: DragEvent) => {
        event.stopPropagation()
        event.dataTransfer.effectAllowed = 'move'
        // The text is what other drop targets receive, for example a text field. The list itself
        // doesn't read it on drop, but uses the map that the parent remembered in `onDragStart`.
        event.dataTransfer.setData('text/plain', title)
        onDragStart()
      }}
      onDragEnd={onDragEnd}
      className={clsx(
        'ui-host relative mx-2 flex h-11 items-center rounded-button',
        active
          ? 'bg-active before:absolute before:inset-y-2 before:left-0 before:w-0.5 before:rounded-full before:bg-accent'
          : 'hover:bg-hover',
      )}
    >
      <button
        type="button"
        aria-current={active || undefined}
        onClick={onSelect}
        style={{ paddingLeft: indent + 12 }}
        className={clsx(
          'flex h-full min-w-0 flex-1 items-center gap-2 text-left',
          // The title uses the space of the buttons until they are shown.
          mayWrite && 'with-tools:pr-16 pointer-coarse:pr-22',
          starred && 'pr-9',
        )}
      >
        <Network className={clsx('size-3.5', active ? 'text-accent-strong' : 'text-faint')} />
        <span className="min-w-0 flex-1">
          <span className="block truncate font-medium leading-[17px]">{title || t('mindMap.untitled')}</span>
          <span className="flex items-center gap-1 text-2xs text-quaternary tabular-nums">
            {formatDay(updatedAt)}
            {author && (
              <span title={author} className="flex min-w-0 items-center gap-1">
                · <User className="size-2.5" />
                <span className="truncate">{author}</span>
              </span>
            )}
          </span>
        </span>
      </button>
      <span className="absolute right-1.5 flex">
        {(mayWrite || starred) && (
          <IconButton
            label={t(starred ? 'mindMap.unstar' : 'mindMap.star')}
            disabled={!mayWrite}
            onClick={onToggleStar}
            className={starred ? 'text-star! [&_svg]:fill-current' : 'ui-tools'}
          >
            <Star />
          </IconButton>
        )}
        {mayWrite && (
          <IconButton danger label={t('mindMap.deleteMap')} onClick={onDelete} className="ui-tools">
            <Trash2 />
          </IconButton>
        )}
      </span>
    </li>
  )
}
