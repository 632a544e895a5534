/*
 * Shows the way from the space's root to the current folder as a row of buttons, with a back
 * button in front. It holds no position of its own: clicks go to goTo, and the parent passes a new
 * path in return.
 */
import { ChevronLeft, ChevronRight } from 'lucide-react'
import { useLayoutEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { IconButton } from '@/ui/IconButton'
import { IconText } from '@/ui/IconText'
import type { KnowledgeTreeNode } from '../model'
import { nodeTitle } from '../nodeTitle'
import './texts'

interface BreadcrumbProps {
  /** From the root to the current folder. */
  path: readonly KnowledgeTreeNode[]
  /**
   * null stands for the root of the space.
   */
  goTo(id: string | null): void
}

/**
 * Back goes to the second last folder of the path: from A / B to A, and from A alone to null, the
 * root. The root entry is put in front of the path, so the last index equals path.length and marks
 * the current page.
 */
export function Breadcrumb({ path, goTo }: BreadcrumbProps) {
  const { t } = useTranslation()
  const listRef = useRef<HTMLOListElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another path ends elsewhere
  useLayoutEffect(() => {
    // Scrolls a long path to its end, where the current folder is. As a layout effect it runs
    // before the browser paints, so the start of the path doesn't flash up.
    if (listRef.current) listRef.current.scrollLeft = listRef.current.scrollWidth
  }, [path])
  return (
    <nav
      aria-label={t('navigator.path')}
      data-mobile-knowledge-tree-breadcrumb
      className="flex shrink-0 items-center px-2 pb-0.5"
    >
      <IconButton label={t('navigator.back')} onClick={() => goTo(path.at(-2)?.id ?? null)}>
        <ChevronLeft className="size-4" />
      </IconButton>
      <ol
        ref={listRef}
        className="flex min-w-0 flex-1 items-center gap-1 overflow-x-auto whitespace-nowrap [scrollbar-width:none]"
      >
        {[null, ...path].map((node, index) => (
          <li key={node?.id ?? 'root'} className="flex shrink-0 items-center gap-1">
            {index > 0 && <ChevronRight className="size-3 text-faint" />}
            <button
              type="button"
              aria-current={index === path.length ? 'page' : undefined}
              onClick={() => goTo(node?.id ?? null)}
              className="max-w-40 truncate rounded-button px-1 py-1 text-tertiary hover:text-primary aria-[current=page]:font-semibold aria-[current=page]:text-primary"
            >
              {node ? <IconText text={nodeTitle(node)} /> : t('tree.currentSpace')}
            </button>
          </li>
        ))}
      </ol>
    </nav>
  )
}
