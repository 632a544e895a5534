/*
 * Renders one notebook as a row that can be selected, and its children as nested rows of the same
 * component. The selection belongs to the caller: a row reports its id and compares it with the
 * selected one. Only whether its children are shown is a row's own state.
 */
import clsx from 'clsx'
import { Check, ChevronRight } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { IconText } from '@/ui/IconText'
import { type NotebookNode, notebookIconOrDefault } from '../notebookPaths'

/** Levels opened initially. Opening hundreds of nested levels at once would block the page. */
const maxExpandedDepth = 12

interface NotebookPickerRowProps {
  notebook: NotebookNode
  /** 0 for top-level notebooks. */
  depth: number
  selectedId: string | null
  /** The notes are already in this notebook, so it can't be chosen. */
  currentNotebookId?: string
  onSelect(id: string): void
}

/**
 * `rest` goes unchanged to the nested rows, so all levels share one selection and one callback.
 * The arrow is a second button beside the row's button, not inside it, so that expanding doesn't
 * select. The indentation grows by 16 pixels per level: at depth 2 the arrow starts at 38 and the
 * row's content at 60.
 */
export function NotebookPickerRow({ notebook, depth, ...rest }: NotebookPickerRowProps) {
  const { t } = useTranslation()
  // The depth only decides the initial state: rows at depths 0 to 11 start open, those at 12 start
  // closed. Closing a row unmounts its children, so they return to this initial state when it is
  // opened again.
  const [isExpanded, setExpanded] = useState(depth < maxExpandedDepth)
  const { id, name, icon, children } = notebook
  const { selectedId, currentNotebookId, onSelect } = rest
  const isCurrent = id === currentNotebookId
  const isSelected = id === selectedId
  return (
    <li>
      <div className="relative">
        <button
          type="button"
          disabled={isCurrent}
          aria-pressed={isSelected}
          onClick={() => onSelect(id)}
          style={{ paddingLeft: depth * 16 + 28 }}
          className={clsx(
            'ui-row disabled:opacity-50 disabled:hover:bg-transparent',
            isSelected && 'bg-active text-primary',
          )}
        >
          <span aria-hidden className="w-4 shrink-0 text-center">
            <IconText text={notebookIconOrDefault(icon)} />
          </span>
          <span className="min-w-0 flex-1 truncate">{name}</span>
          {isCurrent && <span className="text-quaternary text-xs">{t('common.current')}</span>}
          {isSelected && <Check className="size-3.5 text-accent-strong" />}
        </button>
        {children.length > 0 && (
          <button
            type="button"
            disabled={isCurrent}
            aria-expanded={isExpanded}
            aria-label={name}
            onClick={() => setExpanded(!isExpanded)}
            style={{ left: depth * 16 + 6 }}
            className="absolute inset-y-0 grid w-5 place-items-center text-faint hover:text-primary disabled:opacity-50"
          >
            <ChevronRight className={clsx('size-3.5 transition-transform', isExpanded && 'rotate-90')} />
          </button>
        )}
      </div>
      {isExpanded && children.length > 0 && (
        <ul>
          {children.map((child) => (
            <NotebookPickerRow key={child.id} notebook={child} depth={depth + 1} {...rest} />
          ))}
        </ul>
      )}
    </li>
  )
}
