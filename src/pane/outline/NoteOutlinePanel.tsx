/*
 * Shows the headings of a note as a clickable outline beside the text. The panel holds no state:
 * width and headings come from the caller, and dragging, resetting, closing and selecting are
 * passed back through callbacks. `OutlineEntries` draws the list itself and is exported because
 * the phone sheet shows the same entries with a wider indent.
 */
import clsx from 'clsx'
import { ListTree, X } from 'lucide-react'
import type { PointerEvent } from 'react'
import { useTranslation } from 'react-i18next'
import type { DocumentHeading } from '@/editor/saveContract'
import { IconButton } from '@/ui/IconButton'
import { ScrollArea } from '@/ui/ScrollArea'
import '../texts'

interface NoteOutlinePanelProps {
  headings: readonly DocumentHeading[]
  /** In pixels. */
  width: number
  /**
   * Gets the `pos` of the chosen heading, unchanged.
   */
  onSelect(pos: number): void
  onClose(): void
  /**
   * Called on pointer down at the left edge. The caller follows the pointer from there and passes
   * the new `width`.
   */
  onResizeStart(event: PointerEvent): void
  /**
   * Called on a double click on the same edge.
   */
  onResetWidth(): void
}

/**
 * Hidden below the `md` breakpoint. `max-w-full` keeps a wide setting from exceeding the
 * container.
 */
export function NoteOutlinePanel({
  headings,
  width,
  onSelect,
  onClose,
  onResizeStart,
  onResetWidth,
}: NoteOutlinePanelProps) {
  const { t } = useTranslation()
  return (
    <aside
      aria-label={t('editor.outline')}
      style={{ width }}
      className={clsx(
        'relative flex max-w-full shrink-0 flex-col border-line border-l bg-surface max-md:hidden',
        // In a narrow pane, the outline covers the text.
        '@max-[560px]:absolute @max-[560px]:inset-y-0 @max-[560px]:right-0 @max-[560px]:z-20 @max-[560px]:shadow-floating',
      )}
    >
      {/* biome-ignore lint/a11y/noStaticElementInteractions: resizing is optional and needs no keyboard access */}
      <div
        title={t('pane.resizeOutline')}
        onPointerDown={onResizeStart}
        onDoubleClick={onResetWidth}
        className="absolute inset-y-0 -left-[3px] z-10 w-[5px] cursor-col-resize transition-colors hover:bg-accent/40"
      />
      <header className="flex h-9 shrink-0 items-center gap-1.5 pr-1.5 pl-3">
        <ListTree className="size-3.5 text-tertiary" />
        <h2 className="ui-caption flex-1">{t('editor.outline')}</h2>
        <IconButton label={t('common.close')} onClick={onClose}>
          <X />
        </IconButton>
      </header>
      <ScrollArea className="flex-1 px-1.5 pb-4">
        <OutlineEntries headings={headings} indent={12} onSelect={onSelect} />
      </ScrollArea>
    </aside>
  )
}

interface OutlineEntriesProps {
  headings: readonly DocumentHeading[]
  /** Pixels per level, also before the first one. */
  indent: number
  onSelect(pos: number): void
}

export function OutlineEntries({ headings, indent, onSelect }: OutlineEntriesProps) {
  const { t } = useTranslation()
  // A note without headings gets a hint instead of an empty panel.
  if (headings.length === 0) {
    return (
      <div className="px-3 py-6 text-center text-tertiary">
        <p>{t('editor.noHeadings')}</p>
        <p className="mt-1 text-quaternary text-sm">{t('editor.noHeadingsHint')}</p>
      </div>
    )
  }
  // The indent grows by one step per level, starting with one step: with `indent` 12, level 1 is
  // padded by 12 pixels and level 3 by 36. A heading without text stays selectable under a
  // substitute title.
  return headings.map(({ id, level, text, pos }) => (
    <button
      key={id}
      type="button"
      title={text || t('editor.untitled')}
      onClick={() => onSelect(pos)}
      style={{ paddingLeft: (level - 1) * indent + indent }}
      className={clsx('ui-row gap-2', level === 1 && 'font-medium text-primary', level > 2 && 'text-tertiary')}
    >
      <span
        aria-hidden
        className={clsx(
          'size-[5px] shrink-0 rounded-full',
          level === 1 ? 'bg-accent' : level === 2 ? 'bg-accent/50' : 'bg-line-strong',
        )}
      />
      <span className="truncate">{text || t('editor.untitled')}</span>
    </button>
  ))
}
