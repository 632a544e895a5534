/*
 * Shows the notes of the current view and turns clicks, presses, drags and keys on them into
 * actions. Fields from the app state plus a local day and sort make up `view`, which `useNoteRows`
 * turns into `rows`. Selection, reordering, the context menu and the dialogs all work from those
 * same rows. Row events are handled on the list as a whole, with `noteIdOf` finding the note
 * behind the event target. Creating notes is kept apart in `useNoteCreation`, which creates at
 * once or asks for a notebook first.
 */
import clsx from 'clsx'
import { Plus } from 'lucide-react'
import { type MouseEvent, useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { clearBootstrapCache } from '@/api/mobileBootstrap'
import { isWritableNote, type Notebook, type NoteListItem, rightsOn } from '@/api/records'
import { useUserPreferences } from '@/auth/UserPreferencesProvider'
import { useObservableValue } from '@/lib/observableValue'
import { isServerOffline } from '@/lib/serverOffline'
import { toast } from '@/shell/feedback'
import { useAppActions, useAppSnapshot, useAppValue, useContextMenu } from '@/shell/store'
import { ContextMenu, ignoreOpeningTouch } from '@/ui/ContextMenu'
import { lazyComponent, lazyDialog } from '@/ui/lazyComponent'
import { captureFocus, returnFocusSoon } from '@/ui/returnFocus'
import { useLongPress } from '@/ui/useLongPress'
import { NotesOff, useAreNotesOff } from '@/workspace/NotesOff'
import { useMayWriteInSpace } from '@/workspace/workspaces'
import { useBulkAi } from './ai/useBulkAi'
import { runNoteCommand, useNoteContext } from './commands'
import type { NoteCreateKind } from './commands/createNote'
import { useOpenNote } from './commands/openNote'
import { confirmTrash, useDeleteKey } from './deleteKey'
import { NewNoteMenu } from './dialogs/NewNoteMenu'
import { FileDropZone } from './FileDropZone'
import type { NoteListView } from './listQuery'
import { listNotebooksForNew, useMayCreateNotes } from './lockedNotebooks'
import { NoteListHeader } from './NoteListHeader'
import { NoteListPlaceholder } from './NoteListPlaceholder'
import { createNoteListActions, type MoveNotesRequest } from './noteActions'
import { labelNotebooks, spaceNotebookId } from './notebookPaths'
import { noteListProps } from './noteListFocus'
import { buildNoteContextMenuItems, isMovable } from './noteMenu'
import { loadNoteListSort, saveNoteListSort } from './noteSort'
import { PullToRefresh } from './PullToRefresh'
import { canReorderManually } from './reorder'
import { SelectionBar } from './SelectionBar'
import { TagFilter } from './TagFilter'
import { useCreateNoteInNotebook } from './useCreateNoteInNotebook'
import { isCoarsePointer, noteIdOf, useNoteReorder } from './useNoteReorder'
import { reloadTags, useDayCounts, useNoteRows } from './useNoteRows'
import { useNoteSelection } from './useNoteSelection'
import { useSharedNoteIds } from './useSharedNoteIds'
import { VirtualNoteList } from './VirtualNoteList'

export const NoteCalendar = lazyComponent(async () => (await import('./NoteCalendar')).NoteCalendar, {
  isOptional: true,
})
/**
 * Both notebook dialogs come from one module, so loading the second finds it in the module cache.
 */
export const MoveNotesDialog = lazyDialog(async () => (await import('./dialogs/NotebookDialog')).MoveNotesDialog)
const NotebookPickerDialog = lazyDialog(async () => (await import('./dialogs/NotebookDialog')).NotebookPickerDialog)
export const RenameNoteDialog = lazyDialog(async () => (await import('./RenameNoteDialog')).RenameNoteDialog)

/**
 * The check has its own component so that the hooks of `NoteListContent` don't run while notes are
 * off. Turning notes off unmounts the content and drops its local state, such as the chosen day.
 */
export function NoteList() {
  return useAreNotesOff() ? <NotesOff /> : <NoteListContent />
}

function NoteListContent() {
  const { t } = useTranslation()
  const app = useAppActions()
  const getState = useAppSnapshot()
  const { prefs } = useUserPreferences()
  // These fields are spread into `view` unchanged, so a field added here also becomes part of what
  // is handed to the row hooks.
  const state = useAppValue(({ viewMode, selectedNotebookId, selectedTagIds, searchQuery, notebooks }) => ({
    viewMode,
    selectedNotebookId,
    selectedTagIds,
    searchQuery,
    notebooks,
  }))
  const { viewMode, notebooks, searchQuery } = state
  // A note that is still loading goes before the open one, so the highlight moves as soon as
  // loading starts.
  const activeNoteId = useAppValue(
    ({ noteLoadingState, activeNote }) => noteLoadingState.pendingNoteId ?? activeNote?.id ?? null,
  )
  // Looks at the notes in the store, not at `rows`. Notes in the store while `rows` is empty is
  // what the placeholder reports as hidden.
  const hasNotes = useAppValue(({ notes }) => notes.length > 0)
  const isInTrash = viewMode === 'trash'

  // The loader is passed, not called, so React runs it on mount only. That is why `onSort` below
  // both saves the new order and sets it.
  const [sort, setSort] = useState(loadNoteListSort)
  const { day, setDay, isCalendarOpen, toggleCalendar } = useDayFilter(viewMode)
  const view: NoteListView = { ...state, day, sort }
  const { rows, query, isLoading, reload, ...loadResult } = useNoteRows(view)
  // The trash isn't stored on this device.
  const isTrashUnavailable = useObservableValue(isServerOffline) && isInTrash && rows.length === 0
  // Being offline counts as a failure only for a trash without rows. With 5 rows already there,
  // they stay on screen and `isTrashUnavailable` is false.
  const hasFailed = loadResult.hasFailed || isTrashUnavailable
  // The calendar can be open in the state and still not be drawn, because the trash and the search
  // results have none.
  const isCalendarShown = isCalendarOpen && !isInTrash && viewMode !== 'search'
  const dayCounts = useDayCounts(view, isCalendarShown)
  const selection = useNoteSelection(rows, getSelectionResetKey(view))
  const actions = useMemo(() => createNoteListActions(app, getState, reload), [app, getState, reload])

  const [moveRequest, setMoveRequest] = useState<MoveNotesRequest | null>(null)
  // `null` until the first rename. Closing clears just the id and keeps the title, so the dialog
  // stays mounted with its last title instead of vanishing at once.
  const [renaming, setRenaming] = useState<{ id: string | null; title: string } | null>(null)
  const { requestCreate, picker } = useNoteCreation()
  const mayCreate = useMayCreateNotes()
  const mayWriteInSpace = useMayWriteInSpace()

  const scroller = useRef<HTMLDivElement>(null)
  // A single note without the right to move turns off manual order for the whole list, since a
  // drag may pass any row.
  const canReorder = canReorderManually(sort, viewMode) && rows.every((note) => rightsOn(note).mayMove)
  const reorder = useNoteReorder({ rows, canReorder, reload })
  const { menu, menuRef, openMenuAt, closeMenu } = useContextMenu()
  const context = useNoteContext()
  const openNote = useOpenNote()
  // Shared by the long press and the `contextmenu` event. Picking the note up for a drag is tried
  // first, and the menu opens only if `pickUp` declines. A press outside a note does neither.
  const pickUpOrOpenMenu = (x: number, y: number, target: EventTarget) => {
    const noteId = noteIdOf(target)
    if (noteId && !reorder.handlers.pickUp()) openMenuAt(x, y, noteId, 'note')
  }
  const longPress = useLongPress(pickUpOrOpenMenu)

  // Looked up again on each render. When the note leaves `rows`, the target becomes undefined and
  // the menu closes, because its `open` depends on it.
  const target = menu.isOpen ? rows.find(({ id }) => id === menu.targetId) : undefined
  // Follows the order of the rows, not of the clicks, and drops ids that are no longer listed.
  // With rows a, b, c and the ids c and a, it gives a, c.
  const selected = useMemo(() => rows.filter(({ id }) => selection.ids.has(id)), [rows, selection.ids])
  // The menu acts on the whole selection only when it was opened on one of at least two selected
  // notes. With A and B selected, a menu on C is about C alone.
  const isBulk = target !== undefined && selected.length > 1 && selected.includes(target)
  const sharedIds = useSharedNoteIds(rows)
  const rootLabel = t('tree.move.root')
  const endRenaming = useCallback(() => setRenaming((before) => before && { ...before, id: null }), [])
  // `set` returns the map itself, so the memo holds the labels of all notebooks plus one for the
  // id of the space's root. Other views pass no labels.
  const notebookLabels = useMemo(
    () => (viewMode === 'all' ? labelNotebooks(notebooks).set(spaceNotebookId(), rootLabel) : undefined),
    [viewMode, notebooks, rootLabel],
  )

  // One note with the right is enough to offer moving and trashing. `getMovableOrWarn` sorts out
  // the rest when the action runs.
  const mayMoveSelected = !isInTrash && selected.some((note) => rightsOn(note).mayMove)

  // Leaves out notes that fail `isMovable` and warns only if none remain: of 3 selected notes with
  // 1 immovable, 2 go on without a message. Callers must stop on an empty result.
  const getMovableOrWarn = (listed: readonly NoteListItem[] = selected): NoteListItem[] => {
    const notes = listed.filter(isMovable)
    if (notes.length === 0) toast.warning(t('editor.lockedBanner'))
    return notes
  }

  // Trashes without asking, unlike `confirmAndTrash`, which serves the delete key.
  const trashSelected = () => {
    const notes = getMovableOrWarn()
    if (notes.length === 0) return
    selection.clear()
    void actions.trash(notes)
  }

  // Immovable notes are dropped before the question, so that it covers exactly the notes that will
  // go. The selection is cleared after the answer, so it survives when the user cancels.
  const confirmAndTrash = async (listed: readonly NoteListItem[]) => {
    const notes = getMovableOrWarn(listed)
    if (notes.length === 0 || !(await confirmTrash(notes))) return
    selection.clear()
    void actions.trash(notes)
  }
  useDeleteKey(document, (target) => {
    const focusedId = noteIdOf(target)
    // The selection wins over the focused row: with two notes selected and the focus on a third,
    // the two are meant. `checkVisibility` keeps a list that isn't displayed from acting on the
    // key.
    const meant = selected.length > 0 ? selected : rows.filter(({ id }) => id === focusedId)
    if (meant.length === 0 || !scroller.current?.checkVisibility()) return false
    const { activeNote, noteLoadingState } = getState()
    // While another note is loading, the active one is about to be replaced and doesn't count as
    // open.
    const isOpen = activeNote?.id === focusedId && !noteLoadingState.pendingNoteId
    // The pane moves the open note to the trash itself, and opens the next tab.
    if (isOpen && selected.length === 0) return false
    // In the trash nothing is moved, yet the handler still returns true.
    if (!isInTrash) void confirmAndTrash(meant)
    return true
  })

  // `first` is the note on which the menu was opened. The selection bar has no such note and wraps
  // the call, so that no click argument ends up here.
  const moveSelected = (first?: NoteListItem) => {
    const notes = getMovableOrWarn()
    if (notes.length > 0) setMoveRequest(actions.getMoveRequest(notes, first))
  }

  // Passed as a function, so the writable notes are filtered when they are asked for, not on each
  // render.
  const bulkAi = useBulkAi(() => selected.filter(isWritableNote))
  // `target` belongs to this render and stays usable after `closeMenu`. Commands known to
  // `runNoteCommand` get the target alone, even with several notes selected. Of the ids handled
  // here, only `move` and `trash` look at `isBulk`.
  const runMenuItem = (id: string) => {
    closeMenu()
    if (!target) return
    if (runNoteCommand(id, context, [target])) return
    if (id === 'rename') setRenaming({ id: target.id, title: target.title })
    else if (id === 'move') isBulk ? moveSelected(target) : setMoveRequest(actions.getMoveRequest([target]))
    else if (id === 'trash') isBulk ? trashSelected() : void actions.trash([target])
    else if (id === 'restore') void actions.restore(target)
    else if (id === 'delete_permanent') void actions.deletePermanently(target)
  }
  return (
    <div className="relative flex min-h-0 flex-1 flex-col bg-surface">
      <NoteListHeader
        sort={sort}
        onSort={(next) => {
          saveNoteListSort(next)
          setSort(next)
        }}
        isCalendarOpen={isCalendarOpen}
        hasDay={day !== null}
        onToggleCalendar={toggleCalendar}
        onCreate={mayCreate ? requestCreate : undefined}
        onEmptyTrash={mayWriteInSpace ? actions.emptyTrash : undefined}
      />
      {isCalendarShown && (
        <NoteCalendar selectedDate={day} onSelect={setDay} onClear={() => setDay(null)} dateCounts={dayCounts} />
      )}
      <TagFilter />
      {/* The selection bar takes the place of the count, so that the notes stay under the pointer. */}
      <div className={clsx('h-6 shrink-0', isCalendarShown && 'mt-2')}>
        {selection.ids.size > 0 ? (
          <SelectionBar
            count={selection.ids.size}
            tools={!isInTrash && selected.some(isWritableNote) && bulkAi.buttons}
            onMove={mayMoveSelected ? () => moveSelected() : undefined}
            onTrash={mayMoveSelected ? trashSelected : undefined}
            onClear={selection.clear}
          />
        ) : (
          <p className="px-4 text-tertiary text-xs max-md:text-center">
            {rows.length > 0 || !(isLoading || hasFailed) ? t('common.noteCount', { count: rows.length }) : '\u00a0'}
          </p>
        )}
      </div>
      <FileDropZone disabled={isInTrash || !mayCreate}>
        <PullToRefresh
          scroller={scroller}
          onRefresh={async () => {
            // The cache is cleared first, so that the following steps start without it. They run
            // one after another, and a rejection skips the rest; `PullToRefresh` catches it.
            clearBootstrapCache()
            await reload()
            await app.refreshNotebooks()
            await reloadTags(app)
          }}
        >
          <VirtualNoteList
            {...noteListProps}
            {...(rows.length > 0 && {
              role: 'listbox',
              'aria-multiselectable': true,
              'aria-label': t('common.noteCount', { count: rows.length }),
            })}
            onClick={(event: MouseEvent) => {
              // The selection sees the click first. The note opens only if `click` reports that it
              // didn't use the event.
              const noteId = noteIdOf(event.target)
              if (noteId && !selection.click(noteId, event)) openNote(noteId)
            }}
            onContextMenu={(event: MouseEvent) => {
              // Touch browsers can fire this event for a long press too. Cancelling our own long
              // press keeps one press from being handled twice. The browser's menu is suppressed
              // on notes only.
              longPress.onTouchCancel()
              if (noteIdOf(event.target)) event.preventDefault()
              pickUpOrOpenMenu(event.clientX, event.clientY, event.target)
            }}
            onDragStart={reorder.handlers.onDragStart}
            onDragOver={reorder.handlers.onDragOver}
            onDragEnd={reorder.handlers.onDragEnd}
            onDrop={reorder.handlers.onDrop}
            onTouchStart={(event) => {
              // Reordering and the long press follow the same finger independently, so both need
              // every start, move, end and cancel. One that misses the end would keep a stale
              // touch.
              reorder.handlers.startTouch(event)
              longPress.onTouchStart(event)
            }}
            onTouchMove={(event) => {
              reorder.handlers.moveTouch(event)
              longPress.onTouchMove(event)
            }}
            onTouchEnd={() => {
              reorder.handlers.endTouch()
              longPress.onTouchEnd()
            }}
            onTouchCancel={() => {
              reorder.handlers.cancelTouch()
              longPress.onTouchCancel()
            }}
            notes={rows}
            query={query}
            scroller={scroller}
            activeNoteId={activeNoteId}
            contextNoteId={menu.isOpen ? menu.targetId : null}
            draggedNoteId={reorder.draggedNoteId}
            dropTarget={reorder.target}
            selectedIds={selection.ids}
            sharedIds={sharedIds}
            notebookLabels={notebookLabels}
            unknownNotebook={t('search.unknownNotebook')}
            draggable={canReorder && !isCoarsePointer()}
            canReorder={canReorder}
            dragHint={t(canReorder ? 'notes.reorder.drag' : 'notes.reorder.switch')}
            searchQuery={searchQuery}
            isTimeShown={prefs.showNoteListUpdatedTime}
          >
            {rows.length === 0 && (
              <NoteListPlaceholder
                loading={isLoading}
                hasFailed={hasFailed}
                isHidden={hasNotes}
                isInTrash={isInTrash}
                isUnfiltered={(viewMode === 'all' || viewMode === 'notebook') && !day}
                isTagCombination={viewMode === 'tag' && state.selectedTagIds.length > 1}
                onRetry={reload}
                onCreate={mayCreate ? () => requestCreate('normal') : undefined}
              />
            )}
          </VirtualNoteList>
        </PullToRefresh>
      </FileDropZone>
      {!isInTrash && mayCreate && <RoundCreateButton onCreate={requestCreate} />}

      <ContextMenu
        open={target !== undefined}
        x={menu.x}
        y={menu.y}
        menuRef={menuRef}
        items={useMemo(
          () => (target ? buildNoteContextMenuItems(target, isInTrash, isBulk ? selected : undefined) : []),
          [target, isInTrash, isBulk, selected],
        )}
        header={target?.title || t('noteList.note')}
        onAction={runMenuItem}
      />
      {renaming && <RenameNoteDialog noteId={renaming.id} initialTitle={renaming.title} onClose={endRenaming} />}
      <MoveNotesDialog
        open={moveRequest !== null}
        noteTitle={moveRequest?.noteTitle ?? ''}
        count={moveRequest?.noteIds.length}
        currentNotebookId={moveRequest?.notebookId ?? ''}
        notebooks={moveRequest?.notebooks ?? []}
        sourceWorkspaceId={moveRequest?.sourceWorkspaceId}
        onClose={() => setMoveRequest(null)}
        onMove={(notebookId) => {
          setMoveRequest(null)
          selection.clear()
          if (moveRequest) void actions.move(moveRequest, notebookId)
        }}
      />
      {picker}
      {bulkAi.dialog}
    </div>
  )
}

/** Identifies the notes that a selection belongs to. Changing the sort order keeps the selection. */
function getSelectionResetKey({
  viewMode,
  selectedNotebookId,
  searchQuery,
  selectedTagIds,
  day,
}: NoteListView): string {
  // The order of the tags counts: `["a","b"]` and `["b","a"]` give different keys and so reset the
  // selection. `sort` is left out on purpose, and a new filter of the view belongs in this array.
  return JSON.stringify([viewMode, selectedNotebookId, searchQuery, selectedTagIds, day])
}

/** State of the calendar's day filter, which is reset when the view changes. */
function useDayFilter(viewMode: string) {
  // The state carries the view mode it was made for. If that differs from the current mode,
  // `closed` is used in the same render, without an effect and without a frame showing the old
  // day. Only the mode is compared, so going from one notebook to another keeps the day.
  const closed = { viewMode, day: null as string | null, isOpen: false }
  const [state, setState] = useState(closed)
  const current = state.viewMode === viewMode ? state : closed
  return {
    day: current.day,
    // Both setters build on `current`, so the first change after a mode switch starts from the
    // closed state and stores the new mode. They spread the value of this render, so of two calls
    // in one event only the last would count.
    setDay: (day: string | null) => setState({ ...current, day }),
    isCalendarOpen: current.isOpen,
    toggleCalendar: () => setState({ ...current, isOpen: !current.isOpen }),
  }
}

/**
 * A creation that waits for the user to pick a notebook, with the choices as they were when it was
 * requested.
 */
interface PendingNote {
  kind: NoteCreateKind
  notebooks: Notebook[]
  /** Gets the focus back when the user cancels. */
  origin: HTMLElement | null
}

/**
 * Returns the function that starts a creation together with the dialog it may need. The caller has
 * to render `picker`, or requests with several possible notebooks would seem to do nothing.
 */
function useNoteCreation() {
  const { t } = useTranslation()
  const context = useNoteContext()
  const createNoteInNotebook = useCreateNoteInNotebook()
  const [pending, setPending] = useState<PendingNote | null>(null)

  const requestCreate = (kind: NoteCreateKind) => {
    const state = context.getState()
    // The selected notebook is looked up among those that accept new notes, so one outside that
    // list doesn't count. Next comes a sole candidate. With none at all, the note is created
    // without a notebook id; with two or more and none selected, the picker opens.
    const notebooks = listNotebooksForNew(state)
    const selected = notebooks.find(({ id }) => id === state.selectedNotebookId)
    const notebook = selected ?? (notebooks.length === 1 ? notebooks[0] : undefined)
    // Has to be tested first, because with a single notebook the next branch would create a note
    // while the trash is shown.
    if (state.viewMode === 'trash') toast.info(t('noteList.cannotCreateInTrash'))
    else if (notebook || notebooks.length === 0) void createNoteInNotebook(notebook?.id, kind)
    else setPending({ kind, notebooks, origin: captureFocus() })
  }

  const picker = (
    <NotebookPickerDialog
      open={pending !== null}
      notebooks={pending?.notebooks ?? []}
      onClose={() => {
        // `pending` is still the value of this render after the state is cleared, so the origin
        // can be read from it. `onPick` relies on the same for the kind, but leaves the focus
        // alone.
        setPending(null)
        if (pending) returnFocusSoon(pending.origin)
      }}
      onPick={(notebookId) => {
        setPending(null)
        void createNoteInNotebook(notebookId, pending?.kind)
      }}
    />
  )
  return { requestCreate, picker }
}

/** Round button on phones: a tap creates a rich-text note, a long press offers all kinds. Leaves room for toasts. */
function RoundCreateButton({ onCreate }: { onCreate(kind: NoteCreateKind): void }) {
  const { t } = useTranslation()
  const [isOpen, setOpen] = useState(false)
  const longPress = useLongPress(() => setOpen(true))
  // The touch that opened the menu may still be going on and must not act on the menu under the
  // finger. The returned value is the effect's cleanup, which React runs when the menu closes.
  useEffect(() => (isOpen ? ignoreOpeningTouch() : undefined), [isOpen])
  return (
    <NewNoteMenu
      open={isOpen}
      onOpenChange={setOpen}
      onPick={onCreate}
      trigger={
        <button
          type="button"
          {...longPress}
          aria-label={t('common.newNote')}
          // Without `preventDefault`, the menu would open on every press.
          onPointerDown={(event) => event.preventDefault()}
          onClick={(event) => {
            event.preventDefault()
            onCreate('normal')
          }}
          onContextMenu={(event) => {
            event.preventDefault()
            // A long press can arrive here as well as through `useLongPress`. Cancelling the
            // latter leaves a single opening.
            longPress.onTouchCancel()
            setOpen(true)
          }}
          className="absolute right-4 bottom-[calc(var(--safe-area-bottom,0px)+64px)] z-10 grid size-13 select-none place-items-center rounded-full bg-accent-strong text-inverse shadow-floating [-webkit-touch-callout:none] active:brightness-95 md:hidden"
        >
          <Plus className="size-6" />
        </button>
      }
    />
  )
}
