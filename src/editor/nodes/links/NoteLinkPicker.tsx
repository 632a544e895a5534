/*
 * Runs the popup that turns a typed query into a link target: first a note from the search, then
 * the whole note or one of its blocks. The parent passes the query in as a prop, and hooks turn it
 * and the chosen note into a single list of entries, on which keys and clicks act alike. The
 * result leaves through `onSelect`. Refs keep the chosen query, early Enter presses and whether
 * typing went on, because requests and later key events need them across renders.
 */
import {
  ArrowLeft,
  Code,
  FileText,
  Heading,
  List,
  type LucideIcon,
  Pilcrow,
  Plus,
  Quote,
  Search,
  SquareCheck,
} from 'lucide-react'
import {
  type CSSProperties,
  type ReactNode,
  useEffect,
  useEffectEvent,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { createPortal } from 'react-dom'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { Note } from '@/api/records'
import type { NoteBlockSummary } from '@/api/routes/blocks'
import { getTokenUserId } from '@/api/session'
import { EMPTY_RICH_TEXT_DOC } from '@/content/formats'
import { type NoteLinkTitleMode, splitNoteLinkQuery } from '@/content/noteLink'
import { clamp } from '@/lib/clamp'
import { messageOf, statusOf } from '@/lib/errors'
import { isComposing } from '@/lib/isComposing'
import { useLatest } from '@/lib/useLatest'
import { useLockedNotebookIds } from '@/notes/lockedNotebooks'
import { createNoteAtOnce } from '@/offline'
import { getPageHeight, getVisibleHeight } from '@/platform/visibleHeight'
import { toast } from '@/shell/feedback'
import { openNotes } from '@/shell/openNotes'
import { useAppValue } from '@/shell/store'
import { useLayer } from '@/ui/layers'
import { Spinner } from '@/ui/Spinner'
import { useActiveDescendant } from '@/ui/useActiveDescendant'
import '@/editor/texts'

interface NoteSearchHit {
  id: string
  title: string
  notebookId: string
  updatedAt: string
}

interface NoteLinkTitleOptions {
  titleMode: NoteLinkTitleMode
  /** Only with the mode `alias`. */
  alias?: string
  /** Set if the user continued typing after choosing: the link replaces only this query. */
  chosenQuery?: string
}

interface NoteLinkPickerProps {
  /** Viewport coordinates below the caret; `lineTop` is the top of its line. */
  position: { top: number; left: number; lineTop: number }
  query: string
  /** The note being edited. The search covers its space, and new notes are created in its folder. */
  source: Pick<Note, 'id' | 'notebookId'> & Partial<Pick<Note, 'userId' | 'workspaceId'>>
  onSelect(note: NoteSearchHit, block: NoteBlockSummary | null, options: NoteLinkTitleOptions): void
  onClose(): void
}

/**
 * One row of the list, whether a hit, the whole note, a block or the offer to create a note. A
 * click and Enter both run `choose`, and `key` also becomes part of the option's DOM id, so it
 * must be unique in the list.
 */
interface Entry {
  key: string
  icon: LucideIcon
  label: string
  detail?: string
  busy?: boolean
  choose(): void
}

/**
 * Milliseconds for which the search text must stay unchanged before a request is sent.
 */
const searchDelay = 180
const maxHits = 12
const maxBlocks = 1000

const blockIcons: Record<string, LucideIcon> = {
  heading: Heading,
  listItem: List,
  taskItem: SquareCheck,
  blockquote: Quote,
  codeBlock: Code,
}

/**
 * With this many pixels free below the line, the picker opens there without comparing the space
 * above.
 */
const maxHeight = 420

/** Lets the user choose a note or block after typing `[[`. The editor keeps the focus; keys are captured here. */
export function NoteLinkPicker({ position, query, source, onSelect, onClose }: NoteLinkPickerProps) {
  const { t } = useTranslation()
  const { searchText, alias } = splitNoteLinkQuery(query)
  const { results, isSearching, filterHits } = useNoteSearch(searchText, source.id)
  const canCreate = useCanCreateInFolder(source)
  const [note, setNote] = useState<NoteSearchHit | null>(null)
  const { blocks, isLoadingBlocks, reloadBlocks } = useNoteBlocks(note)
  const [aliasText, setAliasText] = useState(alias)
  const [activeIndex, setActiveIndex] = useState(0)
  const [isCreating, setCreating] = useState(false)
  const [anchoringBlockId, setAnchoringBlockId] = useState<string | null>(null)
  const panel = useRef<HTMLDivElement>(null)
  /** The query at the time of the choice. */
  const chosenQuery = useRef<string | null>(null)
  const hasContinuedTyping = useRef(false)

  // An alias typed in the editor fills the field. Text typed into the field itself stays until the
  // alias in the query changes.
  useEffect(() => setAliasText(alias), [alias])

  // A blank alias gives the mode `auto`, so the link follows the note's title. `aliasInput`
  // replaces the field's text where a caller has to correct it first.
  const select = (target: NoteSearchHit, block: NoteBlockSummary | null, aliasInput = aliasText) => {
    const trimmedAlias = aliasInput.trim()
    onSelect(target, block, {
      ...(trimmedAlias ? { titleMode: 'alias', alias: trimmedAlias } : { titleMode: 'auto' }),
      ...(hasContinuedTyping.current && { chosenQuery: chosenQuery.current ?? query }),
    })
  }

  // Requests end after later renders, so they call the newest `select`, which sees the current
  // alias and query and not those from when the request began.
  const latestSelect = useLatest(select)
  /** Gives the block an id to link to, if it has none. Unsaved changes of an open editor are sent first. */
  const selectBlock = async (target: NoteSearchHit, block: NoteBlockSummary) => {
    if (!block.isUnmarked) {
      select(target, block)
      return
    }
    // Only one block is given an id at a time; choosing another during the request does nothing.
    if (anchoringBlockId) return
    setAnchoringBlockId(block.blockId)
    try {
      const flushed = await openNotes.flushEdits(target.id)
      // Stops before the server is asked to mark a block in a text that it doesn't have yet. A
      // null result has nothing to check and passes.
      if (flushed && !flushed.isSaved) throw new Error(t('links.notMarked'))
      const requestedAt = Date.now()
      const anchored = await api.anchorBlock(target.id, block.blockId)
      // The link is inserted first: merging the new id into the same note could otherwise move its position.
      latestSelect.current(target, block)
      openNotes.mergeAddition(anchored, requestedAt)
    } catch (error) {
      // If the server no longer finds the target, the shown blocks are out of date, so they are
      // loaded again instead of showing an error.
      if (statusOf(error) === 404) reloadBlocks()
      else toast.error(messageOf(error, t('links.notMarked')))
    }
    setAnchoringBlockId(null)
  }

  // Moves between the two levels: a hit opens its blocks and records the query, while null returns
  // to the hits and forgets it. The active row starts at 0 again, since an index into the old list
  // means nothing in the new one.
  const chooseNote = (hit: NoteSearchHit | null) => {
    chosenQuery.current = hit && query
    setNote(hit)
    setActiveIndex(0)
  }

  const create = async () => {
    // Further presses of Enter during the request are ignored, as each would create another note.
    if (isCreating) return
    // Recorded as a choice, so that `onQueryChange` notices if the user types on before the note
    // exists.
    chosenQuery.current = query
    setCreating(true)
    try {
      const {
        id,
        title,
        updatedAt,
        notebookId: createdNotebookId,
      } = await createNoteAtOnce({
        notebookId: source.notebookId,
        title: searchText,
        contentFormat: 'tiptap-json',
        content: JSON.stringify(EMPTY_RICH_TEXT_DOC),
        contentText: '',
      })
      latestSelect.current({ id, title, notebookId: createdNotebookId, updatedAt }, null)
    } catch (error) {
      toast.error(messageOf(error, t('noteList.createFailed')))
    }
    setCreating(false)
  }

  // A new note is offered only after the search has finished without a match.
  const offersNewNote =
    canCreate &&
    !isSearching &&
    searchText &&
    !results.some(({ title }) => title.trim().toLowerCase() === searchText.toLowerCase())
  // The offer to create a note comes last, so row 0 is a hit whenever there is one. In a note, row
  // 0 is the whole note, so Enter links it without a step through the blocks.
  const entries: Entry[] = note
    ? [
        { key: 'note', icon: FileText, label: t('links.wholeNote'), choose: () => select(note, null) },
        ...blocks.map((block) => ({
          key: block.blockId,
          icon: blockIcons[block.blockType] ?? Pilcrow,
          label: block.plainText || t('embed.empty'),
          detail: block.isUnmarked ? block.blockType : `${block.blockType} · ${block.blockId}`,
          busy: anchoringBlockId === block.blockId,
          choose: () => void selectBlock(note, block),
        })),
      ]
    : [
        ...results.map((hit) => ({
          key: hit.id,
          icon: FileText,
          label: hit.title || t('links.untitled'),
          choose: () => chooseNote(hit),
        })),
        ...(offersNewNote
          ? [
              {
                key: 'create',
                icon: Plus,
                label: t('links.create', { title: searchText }),
                busy: isCreating,
                choose: () => void create(),
              },
            ]
          : []),
      ]

  /** Number of Enter presses during a search: one opens the active match, two link to it. They never create a note. */
  const earlyEnterPresses = useRef(0)
  // An effect event reads the current results and active row, although the effect below depends on
  // `isSearching` alone.
  const onSearchFinished = useEffectEvent(() => {
    const presses = earlyEnterPresses.current
    const hit = results[activeIndex]
    if (presses && hit && !note) presses > 1 ? select(hit, null) : chooseNote(hit)
  })

  // A layout effect runs before the next key event, which would otherwise be lost.
  useLayoutEffect(() => {
    // The effect runs when a search starts as well as when it ends, and only the end may use up
    // the counted presses.
    if (isSearching) return
    onSearchFinished()
    earlyEnterPresses.current = 0
  }, [isSearching])

  // Searches again by itself, because the hook ignores its answer once the picker is unmounted. It
  // asks for the chosen query, not the current one: after `pla` and then `pla f`, it searches for
  // `pla`. A failed search counts as no hits, and nothing is linked.
  const linkAfterSearch = async () => {
    const hits = await api.searchNotes(searchTextOf(chosenQuery.current), maxHits, source.id).catch(() => [])
    // The raw answer can still contain notes of locked notebooks or the edited note, which would
    // shift the active index, so it goes through the same filter as the list.
    const hit = filterHits(hits, searchTextOf(chosenQuery.current))[activeIndex]
    if (hit) latestSelect.current(hit, null)
  }

  /** If the user types on after choosing, the whole note is linked, and the new text isn't part of the query. */
  const onQueryChange = useEffectEvent((typed: string) => {
    const chosen = chosenQuery.current
    // Before a choice, typing only changes the search.
    if (chosen === null || typed === chosen) return
    // Going back into the chosen query, for example from `plan` to `pla`, undoes the choice and
    // shows the hits again.
    if (!typed.startsWith(chosen)) {
      earlyEnterPresses.current = 0
      chooseNote(null)
      return
    }
    // An alias after `|` is still part of the link.
    if (chosen.includes('|') || typed.startsWith('|', chosen.length)) return
    if (typed === `${chosen}]`) return // the first of two that end a link
    // Must be set before `select` runs, which reads it to decide whether to pass `chosenQuery`.
    hasContinuedTyping.current = true
    onClose()
    // `create` and `selectBlock` insert the link themselves when their request is done.
    if (isCreating || anchoringBlockId) return
    // A chosen note can be linked at once. If Enter was only counted during a search, the hit
    // isn't known yet and must be fetched first.
    if (note) select(note, null)
    else if (earlyEnterPresses.current) void linkAfterSearch()
  })
  useLayoutEffect(() => onQueryChange(query), [query])

  // Each handler returns whether it used the key; with false, the key goes on to the editor or the
  // alias field.
  const keys: Record<string, () => boolean> = {
    Backspace: () => {
      // Without a chosen note, or while there is an alias to shorten, the key has to delete text
      // as usual.
      if (!note || aliasText) return false
      chooseNote(null)
      return true
    },
    ']': () => {
      if (!note || !query.endsWith(']')) return false
      // This is the second bracket, which ends the link. The alias may have taken in the first
      // one, as in `ours]`, so it is cut off.
      select(note, null, aliasText.replace(/\]$/, ''))
      return true
    },
    ArrowDown: () => move(1),
    ArrowUp: () => move(-1),
    Enter: () => {
      if (!note && isSearching) {
        // The press is kept until the search ends. Storing the query as well makes text typed
        // after it count as text behind the link.
        earlyEnterPresses.current += 1
        chosenQuery.current = query
      } else entries[activeIndex]?.choose()
      return true
    },
  }

  // Wraps around at both ends: with 5 rows, one step up from row 0 gives (0 - 1 + 5) % 5 = 4. An
  // empty list counts as one row, since a remainder by 0 would make the index NaN.
  const move = (step: number): boolean => {
    const count = entries.length || 1
    setActiveIndex((activeIndex + step + count) % count)
    return true
  }

  // Dismissing the layer goes back one level at a time: from the blocks to the hits, and from
  // there out of the picker.
  useLayer(true, () => (note ? chooseNote(null) : onClose()))
  useCapturedKeys(keys)
  const listId = useId()
  const optionId = (entry: Entry) => `${listId}-${entry.key}`
  const activeEntry = entries[activeIndex]
  useActiveDescendant(listId, activeEntry && optionId(activeEntry))
  usePressOutside(panel, onClose)

  return createPortal(
    <div
      ref={panel}
      style={placePicker(position)}
      className="ui-panel fixed z-popover flex w-[min(360px,calc(100vw-16px))] flex-col overflow-hidden text-base"
    >
      <header className="flex h-9 flex-none items-center gap-2 border-line border-b px-3 text-secondary">
        {note ? (
          <button type="button" aria-label={t('common.back')} title={t('common.back')} onClick={() => chooseNote(null)}>
            <ArrowLeft className="size-4" />
          </button>
        ) : (
          <Search className="size-3.5 text-tertiary" />
        )}
        {note && <FileText className="size-3.5 text-tertiary" />}
        <span className="min-w-0 flex-1 truncate">
          {note ? note.title || t('links.untitled') : searchText || t('links.search')}
        </span>
        {!note && alias && <span className="text-tertiary text-xs">{t('links.alias', { alias })}</span>}
        {(note ? isLoadingBlocks : isSearching) && <Spinner />}
      </header>
      {note && (
        <label className="flex flex-col gap-1 border-line border-b px-3 py-2 text-tertiary text-xs">
          {t('links.aliasLabel')}
          <input
            value={aliasText}
            placeholder={t('links.aliasPlaceholder')}
            onChange={(event) => setAliasText(event.target.value)}
            className="ui-field h-7 w-full"
          />
        </label>
      )}
      <div id={listId} role="listbox" aria-label={t('links.search')} className="max-h-72 overflow-y-auto p-1">
        {entries.map((entry, index) => (
          <EntryRow key={entry.key} id={optionId(entry)} entry={entry} active={index === activeIndex} />
        ))}
        {entries.length === 0 && !isSearching && <Hint>{t('links.searchHint')}</Hint>}
      </div>
    </div>,
    document.body,
  )
}

/** Positions the picker below the line, or above it if there is more space, so that the typed text stays visible. */
function placePicker({ top, left, lineTop }: NoteLinkPickerProps['position']): CSSProperties {
  // The picker is at most 360 px wide, so 368 leaves 8 px free at the right edge.
  const side = { left: clamp(left, 8, window.innerWidth - 368) }
  const below = getVisibleHeight() - top - 8
  const above = lineTop - 16
  // With 200 px below and 300 above, it opens above; with 250 on both sides, below. Either way the
  // height is limited to the free space on that side.
  if (below >= maxHeight || below >= above) return { ...side, top, maxHeight: below }
  // Anchored by its lower edge, so a short list still ends 8 px above the line and grows upwards.
  return { ...side, bottom: getPageHeight() - lineTop + 8, maxHeight: above }
}

function Hint({ children }: { children: ReactNode }) {
  return <p className="px-2.5 py-3 text-sm text-tertiary">{children}</p>
}

function EntryRow({ id, entry, active }: { id: string; entry: Entry; active: boolean }) {
  const row = useRef<HTMLButtonElement>(null)
  useEffect(() => {
    // `nearest` leaves the list alone if the row is already in view. The optional call allows for
    // environments that don't implement `scrollIntoView`.
    if (active) row.current?.scrollIntoView?.({ block: 'nearest' })
  }, [active])

  const { icon: Icon, label, detail, busy, choose } = entry
  return (
    <button
      ref={row}
      type="button"
      role="option"
      id={id}
      aria-selected={active}
      // Keeps the focus and the caret in the editor.
      onMouseDown={(event) => event.preventDefault()}
      onClick={choose}
      className="flex w-full items-center gap-2.5 rounded-button px-2.5 py-1.5 text-left text-secondary hover:bg-hover aria-selected:bg-active aria-selected:text-primary"
    >
      {busy ? <Spinner /> : <Icon aria-hidden className="size-3.5 shrink-0 text-tertiary" />}
      <span className="min-w-0 flex-1">
        <span className="block truncate">{label}</span>
        {detail && <span className="block truncate text-2xs text-quaternary">{detail}</span>}
      </span>
    </button>
  )
}

/** Whether the user may create notes in the same folder: a note may be shared without it. */
function useCanCreateInFolder({ userId, workspaceId, notebookId }: NoteLinkPickerProps['source']): boolean {
  // A note in a workspace, or one without a `userId`, doesn't count as foreign. For a foreign one,
  // the folder itself must be shared with the right to create notes.
  const isForeign = !workspaceId && !!userId && userId !== getTokenUserId()
  return useAppValue(
    ({ sharedNotebooks }) => !isForeign || sharedNotebooks.some(({ id, canCreate }) => canCreate && id === notebookId),
  )
}

/**
 * Searches after a pause in typing and keeps the previous results until the new ones arrive, so
 * the list doesn't go empty in between. It starts as searching, so an Enter before the first
 * answer is counted and not lost.
 */
function useNoteSearch(searchText: string, noteId: string) {
  const [state, setState] = useState<{ results: NoteSearchHit[]; isSearching: boolean }>({
    results: [],
    isSearching: true,
  })
  useEffect(() => {
    // The cleanup clears this, so a late answer to an older text can't replace the results of a
    // newer one.
    let isCurrent = true
    setState((before) => ({ ...before, isSearching: true }))
    const timer = setTimeout(() => {
      api.searchNotes(searchText, maxHits, noteId).then(
        (results) => isCurrent && setState({ results, isSearching: false }),
        () => isCurrent && setState({ results: [], isSearching: false }),
      )
    }, searchDelay)
    return () => {
      isCurrent = false
      clearTimeout(timer)
    }
  }, [searchText, noteId])

  const locked = useLockedNotebookIds()
  /** The edited note always contains the query in its text, so only its title is searched. */
  const filterHits = (hits: readonly NoteSearchHit[], text: string) =>
    hits.filter(({ id, title, notebookId }) => !locked.has(notebookId) && (id !== noteId || hasAllWords(title, text)))
  // Filtering happens on render and not when storing, so a change in the locked notebooks applies
  // to hits that are already loaded.
  return { ...state, results: filterHits(state.results, searchText), filterHits }
}

/**
 * Drops the alias: `Plan|Our plan` gives `Plan`. No choice is treated as an empty query.
 */
const searchTextOf = (query: string | null) => splitNoteLinkQuery(query ?? '').searchText

/**
 * The words may be incomplete and in another order: `plan gard` matches `Garden plan`. An empty
 * text splits into one empty word, which any title includes, so it matches too.
 */
function hasAllWords(title: string, text: string): boolean {
  const lowerCaseTitle = title.toLowerCase()
  return text
    .toLowerCase()
    .split(/\s+/)
    .every((word) => lowerCaseTitle.includes(word))
}

/**
 * Loads the blocks when a note is chosen and empties the list as loading begins. A failure also
 * gives an empty list, and the row for the whole note remains usable.
 */
function useNoteBlocks(note: NoteSearchHit | null) {
  const [state, setState] = useState<{ blocks: NoteBlockSummary[]; isLoadingBlocks: boolean }>({
    blocks: [],
    isLoadingBlocks: false,
  })
  const [reloadCount, setReloadCount] = useState(0)
  // biome-ignore lint/correctness/useExhaustiveDependencies: reloads the blocks on request
  useEffect(() => {
    if (!note) return
    let isCurrent = true
    setState({ blocks: [], isLoadingBlocks: true })
    // Unsaved changes of an open note are sent first.
    const flushed = openNotes.flushEdits(note.id).catch(() => null)
    // A failed flush was turned into null above, so the blocks are still loaded, as the server
    // knows them.
    flushed
      .then(() => api.getNoteBlocks(note.id, maxBlocks))
      .then(
        ({ blocks }) => isCurrent && setState({ blocks: blocks ?? [], isLoadingBlocks: false }),
        () => isCurrent && setState({ blocks: [], isLoadingBlocks: false }),
      )
    return () => {
      isCurrent = false
    }
  }, [note, reloadCount])

  // The count is a dependency of the effect, so raising it loads the blocks of the same note
  // again.
  return { ...state, reloadBlocks: () => setReloadCount((before) => before + 1) }
}

/** Handles keys before the editor does. Keys of an IME composition are ignored. */
function useCapturedKeys(keys: Record<string, () => boolean>): void {
  const onKey = useEffectEvent((event: KeyboardEvent) => {
    // A key without a handler, or one whose handler returns false, is left untouched for the
    // editor.
    if (isComposing(event) || !keys[event.key]?.()) return
    event.preventDefault()
    event.stopPropagation()
  })

  useEffect(() => {
    // The capture phase begins at the window, so this runs before listeners on the editor's
    // elements, and `stopPropagation` then keeps the key from them.
    window.addEventListener('keydown', onKey, true)
    return () => window.removeEventListener('keydown', onKey, true)
  }, [])
}

/**
 * Listens in the capture phase, so a press counts even if an element further down stops the event.
 * The panel is in a portal, so containment is checked on the DOM element itself.
 */
function usePressOutside(panel: { current: HTMLElement | null }, onClose: () => void): void {
  const onPress = useEffectEvent(({ target }: MouseEvent) => {
    if (!(target instanceof Node) || !panel.current?.contains(target)) onClose()
  })

  useEffect(() => {
    document.addEventListener('mousedown', onPress, true)
    return () => document.removeEventListener('mousedown', onPress, true)
  }, [])
}
