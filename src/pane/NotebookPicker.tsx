/*
 * Offers the notebooks a note can be moved to as a foldable tree, and draws the path of a
 * notebook. `NotebookChoices` builds the tree and the sets of expanded and disabled ids from the
 * store, and `NotebookChoice` renders it by calling itself for each level. Both exported
 * components draw on the user's own and the shared notebooks.
 */
import clsx from 'clsx'
import { ChevronDown, ChevronRight } from 'lucide-react'
import { type KeyboardEvent, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isWritableNote, type Note } from '@/api/records'
import { useLockedNotebookIds } from '@/notes/lockedNotebooks'
import { findNotebookPath, type NotebookNode, notebookIconOrDefault, spaceNotebookId } from '@/notes/notebookPaths'
import { useAppValue } from '@/shell/store'
import { IconText } from '@/ui/IconText'
import { buildSortedNotebookTree, getNotebookAncestors, notebooksOfWorkspace } from './notebookTree'

/** Maximum number of notebooks shown in a path; the innermost are kept. */
const maxShown = 12

interface NotebookChoicesProps {
  note: Pick<Note, 'notebookId' | 'workspaceId'>
  onSelect(notebookId: string): void
}

export function NotebookChoices({ note, onSelect }: NotebookChoicesProps) {
  const ownNotebooks = useAppValue(({ notebooks }) => notebooks)
  const sharedNotebooks = useAppValue(({ sharedNotebooks }) => sharedNotebooks)
  const lockedIds = useLockedNotebookIds()
  const { workspaceId, notebookId } = note
  // Memoized because the tree is built and sorted anew from all notebooks. The ids of the note are
  // dependencies, rather than the `note` object, so a new object with equal ids costs nothing.
  const [roots, expandedIds, disabledIds] = useMemo(() => {
    const byId = new Map(sharedNotebooks.map((notebook) => [notebook.id, notebook]))
    // The outermost notebook of a path within the shared ones. It is undefined for an empty path,
    // which then selects the user's own notebooks of the workspace.
    const rootOf = (id: string) => findNotebookPath(byId, id)[0]
    // Shared notes can only move within the shared folder.
    const sharedRoot = rootOf(notebookId)
    const notebooks = sharedRoot
      ? sharedNotebooks.filter(({ id }) => rootOf(id) === sharedRoot)
      : notebooksOfWorkspace(ownNotebooks, workspaceId)
    // Locked notebooks are taken out before the tree is built, so they are not offered at all.
    // Those without permission stay visible but disabled: shared ones are judged by `canCreate`,
    // own ones by `isWritableNote`.
    return [
      buildSortedNotebookTree(notebooks.filter(({ id }) => !lockedIds.has(id))),
      new Set(getNotebookAncestors(notebooks, notebookId).map(({ id }) => id)),
      new Set(
        [
          ...sharedNotebooks.filter(({ canCreate }) => !canCreate),
          ...ownNotebooks.filter((notebook) => !isWritableNote(notebook)),
        ].map(({ id }) => id),
      ),
    ]
  }, [ownNotebooks, sharedNotebooks, workspaceId, notebookId, lockedIds])
  return roots.map((root) => (
    <NotebookChoice
      key={root.id}
      notebook={root}
      depth={0}
      currentId={notebookId}
      expandedIds={expandedIds}
      disabledIds={disabledIds}
      onSelect={onSelect}
    />
  ))
}

/**
 * Moves the focus among the entries of the element that has this handler. Keys other than up and
 * down pass through untouched.
 */
export function moveFocusByArrowKey(event: KeyboardEvent<HTMLElement>): void {
  const step = event.key === 'ArrowDown' ? 1 : event.key === 'ArrowUp' ? -1 : 0
  if (!step) return
  // Otherwise the arrow key would scroll the list as well.
  event.preventDefault()
  // Collected on each key press, since folding adds and removes entries. They come in document
  // order, and disabled menu items are skipped.
  const entries = [...event.currentTarget.querySelectorAll<HTMLElement>('.ui-menu-item:enabled, [aria-pressed]')]
  // The focus stops at both ends. With three entries, up from index 0 stays at 0, and down from 2
  // finds no entry 3 and does nothing. If none has the focus, the index is -1 and either arrow
  // goes to the first entry.
  entries[Math.max(0, entries.indexOf(document.activeElement as HTMLElement) + step)]?.focus()
}

interface NotebookChoiceProps {
  notebook: NotebookNode
  /** 0 for roots. */
  depth: number
  currentId: string | null | undefined
  /** The current notebook and its ancestors, which are expanded initially. */
  expandedIds: ReadonlySet<string>
  /** Notebooks that the user can't move notes into. */
  disabledIds: ReadonlySet<string>
  onSelect(notebookId: string): void
}

/**
 * Draws one row and, if expanded, its children one level deeper. At depth 2 the name is indented
 * by 2 * 14 + 8 + 20 = 56 pixels and the arrow by 34. The arrow is a separate button beside the
 * row, so a disabled notebook can still be unfolded to reach its children.
 */
function NotebookChoice({ notebook, depth, ...rest }: NotebookChoiceProps) {
  const { currentId, expandedIds, disabledIds, onSelect } = rest
  const { t } = useTranslation()
  // Roots start open, deeper notebooks only on the way to the current one. This is read once per
  // mount, so later changes of `expandedIds` don't undo the user's folding. Folding a parent
  // unmounts its children, which start afresh when it is opened again.
  const [isExpanded, setExpanded] = useState(() => depth === 0 || expandedIds.has(notebook.id))
  // The current notebook is disabled too, as the note is already there.
  const isCurrent = notebook.id === currentId
  const hasChildren = notebook.children.length > 0
  return (
    <>
      <div className="relative flex items-center">
        <button
          type="button"
          disabled={isCurrent || disabledIds.has(notebook.id)}
          aria-current={isCurrent || undefined}
          onClick={() => onSelect(notebook.id)}
          style={{ paddingLeft: depth * 14 + 8 + 20 }}
          className="ui-menu-item gap-1.5"
        >
          <span aria-hidden className="w-[18px] shrink-0 text-center text-md leading-none">
            <IconText text={notebookIconOrDefault(notebook.icon)} />
          </span>
          <span className="min-w-0 flex-1 truncate">{notebook.name}</span>
          {isCurrent && <span className="shrink-0 text-xs">{t('common.current')}</span>}
        </button>
        {hasChildren && (
          <button
            type="button"
            aria-expanded={isExpanded}
            aria-label={notebook.name}
            onClick={() => setExpanded(!isExpanded)}
            style={{ left: depth * 14 + 6 }}
            className="absolute grid h-full w-5 place-items-center rounded-button text-faint hover:text-primary"
          >
            {isExpanded ? <ChevronDown className="size-3.5" /> : <ChevronRight className="size-3.5" />}
          </button>
        )}
      </div>
      {isExpanded &&
        notebook.children.map((child) => (
          <NotebookChoice key={child.id} notebook={child} depth={depth + 1} {...rest} />
        ))}
    </>
  )
}

interface NotebookPathProps {
  notebookId: string | null | undefined
  /** Leaves out the parent notebooks. */
  isShort?: boolean
  className?: string
}

export function NotebookPath({ notebookId, isShort = false, className }: NotebookPathProps) {
  const { t } = useTranslation()
  const ownNotebooks = useAppValue(({ notebooks }) => notebooks)
  const sharedNotebooks = useAppValue(({ sharedNotebooks }) => sharedNotebooks)
  // The id may belong to either list, so both are searched. Negative slices keep the inner end: of
  // 15 notebooks the outer three are dropped, and the short form leaves just the last. An empty
  // path falls back to a root label or the default icon.
  const path = getNotebookAncestors([...ownNotebooks, ...sharedNotebooks], notebookId).slice(isShort ? -1 : -maxShown)
  return (
    <span className={clsx('flex min-w-0 items-center gap-1', className)}>
      {path.length === 0 && (
        <span className="truncate">
          {notebookId === spaceNotebookId() ? t('tree.move.root') : notebookIconOrDefault('')}
        </span>
      )}
      {path.map(({ id, name, icon }, index) => {
        // The outer names have a shrink factor of 9 against the default of 1, so in a narrow space
        // they are cut off well before the innermost one.
        const isLast = index === path.length - 1
        return (
          <span key={id} className={clsx('flex min-w-0 items-center gap-1', !isLast && 'shrink-[9]')}>
            {index > 0 && <ChevronRight className="size-3.5 text-faint" />}
            <span aria-hidden className="shrink-0">
              <IconText text={notebookIconOrDefault(icon)} />
            </span>
            <span className={clsx('truncate', isLast && 'text-secondary')}>{name}</span>
          </span>
        )
      })}
    </span>
  )
}
