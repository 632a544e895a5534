/*
 * Renders one row of the note list from props alone: header with icon and flags, text preview,
 * optional notebook, and a footer with the time and either author or length. Cards hold no state
 * and attach no event handlers, because the list finds the note through the data attributes.
 * During a search, title and preview switch from plain text to highlighted matches.
 */
import clsx from 'clsx'
import type { TFunction } from 'i18next'
import { BookText, GripVertical, Lock, Pin, Share2, Star, User } from 'lucide-react'
import { memo } from 'react'
import type { NoteListItem } from '@/api/records'
import { getCurrentWorkspace, personalWorkspace } from '@/api/session'
import { sliceText } from '@/lib/sliceText'
import { Badge } from '@/ui/Badge'
import { IconText } from '@/ui/IconText'
import { Highlighted } from './highlight'
import { NoteIconBadge } from './icons/NoteIconBadge'
import { RelativeTimeText } from './RelativeTime'
import { preventScrollWhileDragging } from './useNoteReorder'

/**
 * `memo` compares these props one by one by identity. An unchanged card skips rendering only if
 * the list passes the same `note` object and the same `t` again.
 */
export interface NoteCardProps {
  note: NoteListItem
  /** Passed down from the list: calling `useTranslation` in every card takes as long as rendering it. */
  t: TFunction
  /**
   * The current note, as opposed to `selected`, which marks the selection in the listbox. If both
   * are set, the selected background wins.
   */
  active: boolean
  selected: boolean
  /** Has a share link that guests can open. */
  isShared: boolean
  /**
   * Gets the hover background permanently, unless the card is selected or active.
   */
  isContextTarget: boolean
  isDragged: boolean
  /** The side of this card on which the dragged note would be dropped. */
  dropSide?: 'before' | 'after'
  /** Can be dragged with the mouse. */
  draggable: boolean
  /** The order can be changed; on touch screens the card has a drag handle. */
  canReorder: boolean
  dragHint: string
  /**
   * An empty string means that no search is active.
   */
  searchQuery: string
  isTimeShown: boolean
  /**
   * Its presence decides the height: 86px if undefined, otherwise 100px. An empty string keeps the
   * taller card but shows no label, and the footer then moves itself to the bottom.
   */
  notebookLabel?: string
}

/**
 * Counts characters before whitespace is collapsed, so the visible preview can be shorter.
 */
const previewLength = 100
/** Rows hold at most this many characters of a note's text, so longer texts need `textLength`. */
const maxRowTextLength = 300

/** One note in the list. The list handles the events of all cards, and identifies them by `data-note-id`. */
export const NoteCard = memo(function NoteCard(props: NoteCardProps) {
  const { note, active, selected, isContextTarget, notebookLabel, isTimeShown } = props
  // The coloured strip on the left shows one state at a time: selected or active first, then
  // favourite, then pinned. A note that is both favourite and pinned gets the star colour, and the
  // icons in the header still show both.
  return (
    <div
      role="option"
      aria-selected={selected}
      aria-current={active || undefined}
      tabIndex={-1}
      data-note-id={note.id}
      draggable={props.draggable || undefined}
      className={clsx(
        // `contain-content` keeps unchanged cards from being repainted while the list scrolls.
        'ui-host contain-content relative mb-1 flex select-none flex-col rounded-card px-3 pt-2 [-webkit-touch-callout:none]',
        notebookLabel === undefined ? 'h-[86px] pb-[7px]' : 'h-[100px] pb-[5px]',
        'focus-visible:outline-offset-[-2px]',
        selected ? 'bg-accent/20' : active ? 'bg-active' : isContextTarget ? 'bg-hover' : 'hover:bg-hover',
        props.dropSide === 'before' && 'shadow-[inset_0_2px_var(--color-accent-primary)]',
        props.dropSide === 'after' && 'shadow-[inset_0_-2px_var(--color-accent-primary)]',
        props.isDragged && 'opacity-50',
      )}
    >
      <span
        aria-hidden
        className={clsx(
          'absolute inset-y-2.5 left-0 w-[3px] rounded-full',
          selected || active
            ? 'bg-accent'
            : note.isFavorite
              ? 'bg-star'
              : note.isPinned
                ? 'bg-accent/50'
                : 'with-tools:bg-line',
        )}
      />
      <CardHeader {...props} />
      <Preview note={note} searchQuery={props.searchQuery} t={props.t} />
      {notebookLabel && (
        <span title={notebookLabel} className="mt-auto flex items-center gap-1 text-quaternary text-xs">
          <BookText className="size-3 shrink-0 text-faint" />
          <span className="truncate">{notebookLabel}</span>
        </span>
      )}
      <footer className={clsx('flex h-[15px] items-center gap-2 text-quaternary text-xs', !notebookLabel && 'mt-auto')}>
        <span className="min-w-0 flex-1 truncate">
          {isTimeShown && <RelativeTimeText value={note.updatedAt} t={props.t} />}
        </span>
        <AuthorOrLength note={note} t={props.t} />
      </footer>
    </div>
  )
})

function CardHeader({ note, t, isShared, draggable, canReorder, dragHint, searchQuery }: NoteCardProps) {
  const title = note.title || t('common.untitledNote')
  const isMarkdown = note.contentFormat === 'markdown'
  // The handle is marked with `data-drag-handle` only if the order can be changed; otherwise it is
  // hidden on touch screens. Its `after` area extends beyond the small icon, which makes it easier
  // to hit. The `!!` before the flags keeps React from printing a 0, should a flag be a number.
  return (
    <div data-sorna-note-id={note.id} className="flex h-[19px] shrink-0 items-center gap-1.5">
      <span
        ref={preventScrollWhileDragging}
        title={dragHint}
        data-drag-handle={canReorder ? '' : undefined}
        className={clsx(
          'ui-tools absolute top-[11px] left-[2.5px] after:absolute after:-inset-x-1 after:-inset-y-2',
          draggable ? 'cursor-grab text-quaternary' : 'cursor-help text-faint',
          canReorder
            ? 'pointer-coarse:text-faint pointer-coarse:after:-inset-x-2.5 pointer-coarse:after:-inset-y-3.5'
            : 'pointer-coarse:hidden',
        )}
      >
        <GripVertical className="h-3 w-2.5" />
      </span>
      <NoteIconBadge noteId={note.id} label={t('notes.setIcon')} />
      <span className="note-card-title min-w-0 flex-1 truncate font-semibold text-base text-primary">
        {searchQuery ? (
          <Highlighted html={note.titleHtml} text={title} query={searchQuery} />
        ) : (
          <IconText text={title} />
        )}
      </span>
      {isShared && <Share2 aria-label={t('notes.shared')} className="size-[13px] text-faint" />}
      {!!note.isLocked && <Lock aria-label={t('noteList.lock')} className="size-[13px] text-faint" />}
      {!!note.isPinned && <Pin aria-label={t('noteList.pin')} className="size-[13px] text-faint" />}
      {!!note.isFavorite && <Star aria-label={t('noteList.favorite')} className="size-[13px] fill-star text-star" />}
      <Badge title={t(isMarkdown ? 'note.format.markdown' : 'note.format.richText')}>{isMarkdown ? 'MD' : 'RT'}</Badge>
    </div>
  )
}

function Preview({ note, searchQuery, t }: Pick<NoteCardProps, 'note' | 'searchQuery' | 't'>) {
  const { snippetHtml, matchedField } = note
  const fullText = note.contentText ?? ''
  // A search shows the whole text, since the match may lie beyond the first 100 characters.
  // Otherwise `textLength` is preferred, because the row may hold only part of the text. Exactly
  // 100 characters still fit without an ellipsis.
  const isTruncated = !searchQuery && (note.textLength ?? fullText.length) > previewLength
  const text = `${isTruncated ? sliceText(fullText, 0, previewLength) : fullText}${isTruncated ? '…' : ''}`
    .replace(/\s+/g, ' ')
    .trim()
  // With a snippet but no text, the paragraph is still needed for the highlighted match.
  if (!text && !snippetHtml) return null
  // The badge names the field that matched. A match in both title and content gets none.
  return (
    <p className="mt-0.5 line-clamp-2 shrink-0 break-words text-sm text-tertiary">
      {searchQuery && matchedField && matchedField !== 'title+content' && (
        <Badge className="mr-1">
          {t(matchedField === 'title' ? 'noteList.matchedTitle' : 'noteList.matchedContent')}
        </Badge>
      )}
      {searchQuery ? <Highlighted html={snippetHtml} text={text} query={searchQuery} /> : text}
    </p>
  )
}

function AuthorOrLength({ note, t }: Pick<NoteCardProps, 'note' | 't'>) {
  const { creatorName, contentText, textLength } = note
  // In the personal workspace the author is left out, and the length is shown instead.
  if (creatorName && getCurrentWorkspace() !== personalWorkspace) {
    return (
      <span title={t('common.createdBy', { name: creatorName })} className="flex max-w-[50%] items-center gap-1">
        <User className="size-3 shrink-0 text-faint" />
        <span className="truncate">{creatorName}</span>
      </span>
    )
  }
  // Without `textLength`, a text of exactly 300 characters may have been cut off, so its real
  // length is unknown and it becomes 0, which shows nothing. A text of 299 characters is complete
  // and shows 299.
  const length = textLength ?? (contentText?.length === maxRowTextLength ? 0 : contentText?.length)
  if (!length) return null
  // `invisible` keeps the space reserved, so the footer doesn't shift when the length appears. For
  // 1540 characters the number reads "1.5k", while `count` receives 1540 to choose the right
  // plural form.
  return (
    <span className="invisible with-tools:visible">
      {formatLength(length)} {t('common.chars', { count: length })}
    </span>
  )
}

/** For example "999" or "1.0k". */
const formatLength = (length: number): string => (length > 999 ? `${(length / 1000).toFixed(1)}k` : String(length))
