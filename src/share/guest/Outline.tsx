/*
 * Builds an outline from the headings of a rendered text and marks the one being read. Collecting
 * comes first, because it gives the elements the ids by which the lookup and the scroll tracking
 * find them; a text that is rendered anew has to be collected again. The sidebar and the sheet
 * share one list and report a choice by its id, which leaves the scrolling to their caller.
 */
import clsx from 'clsx'
import { ListTree, X } from 'lucide-react'
import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { IconButton } from '@/ui/IconButton'
import '../texts'
import './texts'

/**
 * The id is also set on the heading element and is unique among the headings collected together;
 * level runs from 1 to 6.
 */
export interface SharedHeading {
  id: string
  level: number
  text: string
}

export const SHARE_HEADER_OFFSET = 72
const readingOffset = 24

/** Collects the headings of a rendered text. Sets missing ids, so that the outline can scroll to each. */
export function collectSharedHeadings(content: Element, prefix = 'shared-heading', untitled = ''): SharedHeading[] {
  // Knows only the headings already passed, so of two equal ids the first stays and the second is
  // replaced.
  const usedIds = new Set<string>()
  return [...content.querySelectorAll('h1, h2, h3, h4, h5, h6')].map((heading, index) => {
    const level = Number(heading.tagName.slice(1))
    let id = heading.id.trim()
    if (!id || usedIds.has(id)) {
      // The third heading, at index 2, becomes "shared-heading-2" if it has no id, or
      // "shared-heading-3" if an earlier heading holds that one.
      let number = index
      while (usedIds.has(`${prefix}-${number}`)) number += 1
      id = `${prefix}-${number}`
    }
    usedIds.add(id)
    heading.id = id
    // A heading without text, such as one with only an image, shows the given replacement, or "H2"
    // for level 2 if that is empty too.
    return { id, level, text: heading.textContent?.trim() || untitled || `H${level}` }
  })
}

/** Finds an element by its id within the shared text, ignoring the same id elsewhere in the page. */
export function findInSharedText(id: string): Element | null {
  // This gives the first match in the page, which may lie outside of the shared text; only then is
  // the text itself searched.
  const first = document.getElementById(id)
  if (first?.closest('.shared-note-content')) return first
  // The quoted attribute form also takes ids that begin with a digit or contain dots, which a
  // selector with # would need escaped.
  return first && document.querySelector(`.shared-note-content [id=${JSON.stringify(id)}]`)
}

/** Id of the last heading above the reading position. */
export function useActiveHeading(headings: readonly SharedHeading[], scroller: RefObject<HTMLElement | null>) {
  const [activeId, setActiveId] = useState<string | null>(null)
  useEffect(() => {
    const box = scroller.current
    if (!box || headings.length === 0) {
      setActiveId(null)
      return
    }
    const updateActiveHeading = () => {
      const threshold = box.getBoundingClientRect().top + SHARE_HEADER_OFFSET + readingOffset
      // Above the first heading, the first one counts as active, so the outline has a mark from
      // the start.
      let lastPassed = headings[0]
      for (const heading of headings) {
        const top = findInSharedText(heading.id)?.getBoundingClientRect().top
        // Headings are in document order, so the first one below the line ends the search. With
        // the box at 0 and headings at 10, 80 and 300, the line is at 96 and the second is active.
        // A heading whose element is gone ends it as well.
        if (top === undefined || top > threshold) break
        lastPassed = heading
      }
      setActiveId(lastPassed?.id ?? null)
    }
    let frame = 0
    const scheduleUpdate = () => {
      cancelAnimationFrame(frame)
      frame = requestAnimationFrame(updateActiveHeading)
    }
    // Runs once directly, since no scroll event comes before the reader moves.
    updateActiveHeading()
    box.addEventListener('scroll', scheduleUpdate, { passive: true })
    window.addEventListener('resize', scheduleUpdate)
    return () => {
      cancelAnimationFrame(frame)
      box.removeEventListener('scroll', scheduleUpdate)
      window.removeEventListener('resize', scheduleUpdate)
    }
  }, [headings, scroller])

  // With the setter, a caller can mark a heading itself; the mark holds until the next scroll or
  // resize works it out again.
  return [activeId, setActiveId] as const
}

interface OutlineProps {
  headings: readonly SharedHeading[]
  activeId: string | null
  onChoose(id: string): void
}

/** The outline beside the text, on wide screens. */
export function SharedNoteOutline(props: OutlineProps) {
  const { t } = useTranslation()
  const [isExpanded, setExpanded] = useState(true)
  if (!isExpanded) {
    return (
      <Button
        size="sm"
        variant="outline"
        icon={<ListTree />}
        aria-label={t('guestOutline.expandOutline')}
        onClick={() => setExpanded(true)}
        className="fixed! bottom-5 left-5 z-10 max-lg:hidden!"
      >
        {t('share.outline.title')}
      </Button>
    )
  }
  return (
    <nav
      aria-label={t('share.outline.title')}
      className="sticky top-14 flex h-[calc(100dvh-56px)] w-[212px] shrink-0 flex-col pt-[34px] max-lg:hidden"
    >
      <header className="flex items-center justify-between pb-1.5 pl-6 font-semibold text-tertiary text-xs">
        {t('share.outline.title')}
        <button
          type="button"
          aria-label={t('guestOutline.collapseOutline')}
          onClick={() => setExpanded(false)}
          className="rounded-button px-1.5 py-0.5 font-normal text-quaternary hover:bg-hover hover:text-primary"
        >
          {t('guestOutline.collapse')}
        </button>
      </header>
      <Headings {...props} className="min-h-0 flex-1 overflow-y-auto pb-8 pl-3" />
    </nav>
  )
}

/**
 * Takes onChoose out of the other props, because the list gets a wrapped one that closes the sheet
 * first.
 */
export function OutlineSheet({ onClose, onChoose, ...props }: OutlineProps & { onClose(): void }) {
  const { t } = useTranslation()
  return (
    <Dialog open isTitleHidden title={t('share.outline.title')} onOpenChange={onClose}>
      <header className="flex items-center justify-between py-2 pr-2 pl-5 font-semibold text-lg">
        <span aria-hidden>{t('share.outline.title')}</span>
        <IconButton size="lg" title="" label={t('share.outline.close')} onClick={onClose}>
          <X />
        </IconButton>
      </header>
      <Headings
        {...props}
        onChoose={(id) => {
          onClose()
          // After the dialog has returned the focus, which may scroll.
          setTimeout(() => onChoose(id), 50)
        }}
        className="min-h-0 flex-1 overflow-y-auto pb-4 pl-2"
      />
    </Dialog>
  )
}

/** Keeps the active heading in view. */
export function Headings({ headings, activeId, onChoose, className }: OutlineProps & { className: string }) {
  const list = useRef<HTMLDivElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: follows the reader
  useLayoutEffect(() => {
    const box = list.current
    const item = box?.querySelector<HTMLElement>('[aria-current]')
    if (!box || !item) return
    // The list is positioned, which makes it the offset parent, so these values compare directly
    // with its scrollTop.
    const [from, to] = [item.offsetTop, item.offsetTop + item.offsetHeight]
    // Moves only as far as needed. In a box 200 high and scrolled to 100, an item from 310 to 340
    // ends below 300, so scrollTop becomes 340 - 200 = 140.
    if (from < box.scrollTop) box.scrollTop = from
    else if (to > box.scrollTop + box.clientHeight) box.scrollTop = to - box.clientHeight
  }, [activeId])
  return (
    <div ref={list} className={clsx('relative', className)}>
      {headings.map(({ id, level, text }) => {
        // Inactive items must lack aria-current entirely: React would write false as an attribute,
        // and the search for the active item would find the first one. Each level indents by 12
        // pixels, so level 3 has a padding of 36 and its mark at 24.
        const isActive = id === activeId
        return (
          <button
            key={id}
            type="button"
            title={text}
            aria-current={isActive || undefined}
            onClick={() => onChoose(id)}
            style={{ paddingLeft: (level - 1) * 12 + 12 }}
            className={clsx(
              'relative block w-full truncate py-1 pr-2 text-left text-[12.5px] leading-[19px] hover:text-primary max-lg:py-2.5 max-lg:text-lg',
              level === 1 && 'font-semibold',
              isActive ? 'font-medium text-primary' : 'text-tertiary',
            )}
          >
            {isActive && (
              <i
                aria-hidden
                style={{ left: (level - 1) * 12 }}
                className="absolute inset-y-1.5 w-0.5 rounded-full bg-accent"
              />
            )}
            {text}
          </button>
        )
      })}
    </div>
  )
}
