/*
 * Renders the scroll area of a tree, which fills the height left in a flex column. The caller's
 * ref goes to the scroll area and, for the desktop variant, also to the overlay scrollbar, so both
 * work on one element.
 */
import clsx from 'clsx'
import { type ComponentProps, type RefObject, useId } from 'react'
import { useTranslation } from 'react-i18next'
import { OverlayScrollbar } from '@/ui/OverlayScrollbar'
import { ScrollArea } from '@/ui/ScrollArea'
import type { TreeVariant } from './useTreeNodes'

interface TreeScrollerProps extends ComponentProps<'div'> {
  variant: TreeVariant
  ref: RefObject<HTMLDivElement | null>
}

/** The scroll container of a tree. On the desktop, its scrollbar overlays the rows. */
export function TreeScroller({ variant, ref, children, ...rest }: TreeScrollerProps) {
  const { t } = useTranslation()
  const id = useId()
  const isDesktop = variant === 'desktop'
  // The caller's props are spread first, so an `id` or `className` among them is replaced by the
  // one set here.
  return (
    <div className="sorna-knowledge-tree-custom-scroll-parent relative isolate flex min-h-0 flex-1 flex-col">
      <ScrollArea
        {...rest}
        ref={ref}
        id={id}
        data-swipe-blocker="knowledge-tree-scroll"
        className={clsx(
          'flex-1 px-2 pb-2 [-webkit-touch-callout:none]',
          isDesktop && 'sorna-knowledge-tree-custom-scroll-host md:pr-2.5',
        )}
      >
        <div>{children}</div>
      </ScrollArea>
      {isDesktop && <OverlayScrollbar scroller={ref} scrollerId={id} label={t('tree.scrollbar')} />}
    </div>
  )
}
