/*
 * Draws a dialog with a text field above one list of rows, commands first and then notes. The text
 * goes through `useResults`, which yields both kinds, and `rows` turns them into functions in the
 * order in which they are drawn. One index therefore serves the arrow keys, the mouse and Enter.
 * The focus stays in the field while the active row is only marked. Running a command gives the
 * focus back to where it was, while opening a note closes the palette without that.
 */
import clsx from 'clsx'
import { CornerDownLeft, FileText, Search } from 'lucide-react'
import { Dialog as Radix } from 'radix-ui'
import {
  type KeyboardEvent,
  memo,
  type ReactNode,
  useEffect,
  useEffectEvent,
  useId,
  useMemo,
  useRef,
  useState,
} from 'react'
import { useTranslation } from 'react-i18next'
import type { SearchHit } from '@/api/records'
import { clamp } from '@/lib/clamp'
import { isComposing } from '@/lib/isComposing'
import { useOpenNote } from '@/notes/commands/openNote'
import { Highlighted } from '@/notes/highlight'
import { useLockedNotebookIds } from '@/notes/lockedNotebooks'
import { isOutsideFolders } from '@/notes/notebookPaths'
import { setNoteSearchQuery } from '@/notes/noteSearchQuery'
import { useSearch } from '@/notes/useSearch'
import { useApp, useAppActions } from '@/shell/store'
import { KeyCap } from '@/ui/KeyCap'
import { useLayer } from '@/ui/layers'
import { captureFocus, returnFocusSoon } from '@/ui/returnFocus'
import { Spinner } from '@/ui/Spinner'
import { type AvailableCommand, findPaletteCommands } from './paletteCommands'
import './texts'

/**
 * Shared by command and note rows. `index` counts through both groups: with 2 commands, the first
 * note has index 2.
 */
interface RowProps {
  id: string
  index: number
  isActive: boolean
}

/** Searches notes and commands. With ">" or "》" at the start, only commands. */
export function CommandPalette({ onClose }: { onClose(): void }) {
  const { t } = useTranslation()
  // Captured as initial state, thus in the first render, before `autoFocus` moves the focus into
  // the field. Captured any later, it would be the field itself.
  const [previousFocus] = useState(captureFocus)
  const close = () => {
    onClose()
    returnFocusSoon(previousFocus)
  }
  const id = useId()
  const [input, setInput] = useState('')
  const query = input.trim()
  // Tested on the trimmed text, so spaces before the sign don't matter. Each sign has to be a
  // single UTF-16 unit, because `useResults` cuts it off with `slice(1)`.
  const isForCommands = /^[>＞》]/.test(query)
  const { hits, hitsQuery, isLoading, error, commands } = useResults(query, isForCommands)

  // A note that is opened takes the focus itself.
  const actions = useActions({ close, closeForNote: onClose }, query)
  // Has to keep the order in which the groups are drawn below, since a row's index is looked up
  // here. With 2 commands and 3 notes, the notes are 2 to 4.
  const rows = [...commands.map((command) => () => actions.run(command)), ...hits.map((hit) => () => actions.open(hit))]
  // In a search for notes, the first note is selected, although commands are listed above it.
  const defaultIndex = isForCommands ? 0 : commands.length
  // New results reset the selection.
  const [selection, setSelection] = useState({ index: 0, query: '', hits })
  // A selection counts only for the query and the very `hits` array it was made with. Deriving
  // this while rendering, rather than resetting it in an effect, leaves no render in which an old
  // index points into new results. Example: row 3 is selected for "plan"; once the text is
  // "plans", the index falls back to `commands.length`.
  const activeIndex = selection.query === query && selection.hits === hits ? selection.index : defaultIndex

  const list = useRef<HTMLDivElement>(null)
  // For the arrow keys. Selecting changes only the look of a row, so the row is already in the
  // document and can be scrolled to before the next render.
  const select = (index: number) => {
    setSelection({ index, query, hits })
    list.current?.querySelector(`[data-row="${index}"]`)?.scrollIntoView({ block: 'nearest' })
  }

  // The results may still belong to the previous query: Enter waits for the new ones.
  const [isEnterWaiting, setEnterWaiting] = useState(false)
  // As an effect event, this sees the rows and the index of the latest render without being a
  // dependency of the effect below. The flag is cleared first, so one Enter runs at most one row.
  // If the search found nothing, there is no function at the index and nothing happens.
  const runActiveRow = useEffectEvent(() => {
    setEnterWaiting(false)
    rows[activeIndex]?.()
  })

  // Continues an Enter that came too early. Example: "plan" and Enter are typed at once; the flag
  // is set while the search is loading, and when `isLoading` turns false the effect opens the note
  // that is selected by then.
  useEffect(() => {
    if (isEnterWaiting && !isLoading) runActiveRow()
  }, [isEnterWaiting, isLoading])

  const handleKeyDown = (event: KeyboardEvent) => {
    // During composition, Enter and the arrows belong to the input method, which uses them to pick
    // a candidate.
    if (isComposing(event.nativeEvent)) return
    // 1 or -1 for the two arrows, undefined for other keys. Those reach the `return` below without
    // `preventDefault`, so the field handles them as usual. The selection stops at both ends of
    // the list instead of wrapping round.
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    if (event.key === 'Enter') {
      // Commands are found from the text at once, so they can run while notes are still loading.
      // Only an index from `commands.length` on has to wait.
      if (isLoading && activeIndex >= commands.length) setEnterWaiting(true)
      else rows[activeIndex]?.()
    } else if (step && rows.length > 0) select(clamp(activeIndex + step, 0, rows.length - 1))
    else return
    // Otherwise the arrow keys would also move the caret to the start or end of the text.
    event.preventDefault()
  }

  useLayer(true, close)
  // The id is built in the same way as the field's `aria-activedescendant`, which has to name the
  // active row exactly.
  const rowProps = (index: number) => ({
    id: `${id}-${index}`,
    index,
    isActive: index === activeIndex,
  })
  return (
    <Radix.Root open onOpenChange={close}>
      <Radix.Portal>
        <Radix.Overlay className="fixed inset-0 z-palette flex animate-fade-in items-start justify-center bg-backdrop px-3 pt-[15vh] pb-3 backdrop-blur-[2px]">
          <Radix.Content
            aria-modal="true"
            aria-describedby={undefined}
            data-swipe-blocker="command-palette"
            onCloseAutoFocus={(event) => event.preventDefault()}
            className="ui-panel flex max-h-full w-full max-w-[640px] animate-rise-in flex-col overflow-hidden rounded-xl!"
          >
            <Radix.Title className="sr-only">{t('palette.title')}</Radix.Title>
            <div className="flex h-[52px] shrink-0 items-center gap-3 border-line border-b px-[18px]">
              <Search className="size-4.5 shrink-0 text-tertiary" />
              <input
                type="text"
                // biome-ignore lint/a11y/noAutofocus: the dialog's own focus comes too late for the first letters
                autoFocus
                role="combobox"
                aria-expanded={rows.length > 0}
                aria-controls={`${id}-list`}
                aria-activedescendant={rows[activeIndex] && `${id}-${activeIndex}`}
                aria-label={t('palette.placeholder')}
                value={input}
                placeholder={t('palette.placeholder')}
                autoComplete="off"
                spellCheck={false}
                onChange={(event) => {
                  // A waiting Enter was meant for the earlier text, so typing on cancels it.
                  setEnterWaiting(false)
                  setInput(event.target.value)
                }}
                onKeyDown={handleKeyDown}
                className="h-full min-w-0 flex-1 bg-transparent text-[16px] text-primary outline-none placeholder:text-faint"
              />
              {isLoading && <Spinner />}
              <KeyCap className="max-md:hidden">Esc</KeyCap>
            </div>
            {/* biome-ignore lint/a11y/useKeyWithClickEvents: the focus stays in the input, which handles the keys */}
            <div
              ref={list}
              id={`${id}-list`}
              role="listbox"
              aria-label={t('palette.title')}
              tabIndex={-1}
              onMouseMove={({ target }) => {
                // -1 means that the pointer is over a heading, a message or the padding; the
                // selection then stays as it is.
                const index = getRowIndex(target)
                // The comparison saves a state change for each movement within the same row.
                // Unlike `select`, this doesn't scroll, as the row is already under the pointer.
                if (index !== -1 && index !== activeIndex) setSelection({ index, query, hits })
              }}
              onClick={({ target }) => rows[getRowIndex(target)]?.()}
              className="max-h-[56vh] min-h-0 overflow-y-auto overscroll-contain p-1.5 outline-none"
            >
              {commands.length > 0 && (
                <Group label={t('palette.commands')}>
                  {commands.map((command, index) => (
                    <CommandRow key={command.id} command={command} {...rowProps(index)} />
                  ))}
                </Group>
              )}
              {hits.length > 0 && (
                <Group label={t('palette.notes')}>
                  {hits.map((hit, index) => (
                    <HitRow key={hit.id} hit={hit} query={hitsQuery} {...rowProps(commands.length + index)} />
                  ))}
                </Group>
              )}
              <Message isAlert={error !== ''}>
                {error || (query === '' && t('palette.hint'))}
                {isForCommands && commands.length === 0 && t('palette.noCommand')}
                {query !== '' &&
                  !isForCommands &&
                  !isLoading &&
                  !error &&
                  rows.length === 0 &&
                  t('palette.nothing', { query: input })}
              </Message>
            </div>
          </Radix.Content>
        </Radix.Overlay>
      </Radix.Portal>
    </Radix.Root>
  )
}

/** Search results without notes of locked folders. */
function useResults(query: string, isForCommands: boolean) {
  const { state } = useApp()
  // A hook can't be skipped, so for commands the search gets an empty query in place of the typed
  // text.
  const found = useSearch(isForCommands ? '' : query)
  const locked = useLockedNotebookIds()
  // The memo is needed for more than speed: `filter` makes a new array each time, and the palette
  // compares `hits` by identity. Without it, each render would discard the selection, and the
  // arrow keys would seem to do nothing.
  const hits = useMemo(() => found.hits.filter(({ notebookId }) => !locked.has(notebookId)), [found.hits, locked])
  // `hits` has to follow the spread, or the unfiltered ones would win. For "> focus" the commands
  // are searched with " focus", which `findPaletteCommands` trims.
  return { ...found, hits, commands: findPaletteCommands(state, isForCommands ? query.slice(1) : query) }
}

/**
 * What happens when a row is chosen. It takes two ways to close: `close` also returns the focus,
 * `closeForNote` leaves it to the note.
 */
function useActions({ close, closeForNote }: Record<'close' | 'closeForNote', () => void>, query: string) {
  const app = useAppActions()
  const { state } = useApp()
  const openNote = useOpenNote()
  return {
    run: (command: AvailableCommand) => {
      close()
      // The command gets the state of the render in which its row was chosen, not one read after
      // closing.
      command.run(app, state)
    },
    open: (hit: SearchHit) => {
      const { id, title, notebookId, contentFormat } = hit
      closeForNote()
      // Folder, tags, search text and view are set before the note is opened, so that it doesn't
      // open beside a selection left over from before. A note outside the folders selects none.
      app.setSelectedNotebook(isOutsideFolders(hit) ? null : notebookId)
      app.clearSelectedTags()
      // The palette's query is kept for this one note, by its id, while the app's own search text
      // is emptied in the next step.
      setNoteSearchQuery(id, query)
      app.setSearchQuery('')
      app.setViewMode('all')
      app.setMobileSidebar(false)
      // The hit already holds these fields, so they are passed along with the id.
      openNote(id, { summary: { title, notebookId, contentFormat } })
    },
  }
}

/**
 * The heading names the group through a generated id, so two groups in one list can't be mixed up.
 */
function Group({ label, children }: { label: string; children: ReactNode }) {
  const id = useId()
  return (
    // biome-ignore lint/a11y/useSemanticElements: a group of options
    <div role="group" aria-labelledby={id}>
      <div id={id} className="ui-caption px-3 pt-2 pb-1.5">
        {label}
      </div>
      {children}
    </div>
  )
}

/**
 * The paragraph is there even without text: conditions that yield false render nothing, and
 * `empty:hidden` then takes away its padding.
 */
function Message({ isAlert, children }: { isAlert: boolean; children: ReactNode }) {
  return (
    <p
      role={isAlert ? 'alert' : undefined}
      className={clsx('px-3 py-2.5 break-words empty:hidden', isAlert ? 'text-danger' : 'text-tertiary')}
    >
      {children}
    </p>
  )
}

/** Events are handled by the list: handlers on each row would render hundreds of them again for each key press. */
const getRowIndex = (target: EventTarget) =>
  Number((target as Element).closest<HTMLElement>('[data-row]')?.dataset.row ?? -1)

/**
 * `memo` would gain nothing here: `findPaletteCommands` makes new command objects at each call, so
 * the props would differ in each render.
 */
function CommandRow({ command, ...row }: RowProps & { command: AvailableCommand }) {
  const { icon: Icon, label, description, shortcut } = command
  return (
    <Row {...row} icon={<Icon />} end={shortcut && <KeyCap className="max-md:hidden">{shortcut}</KeyCap>}>
      <span className="block truncate py-[7px]">
        <b className="font-medium text-primary">{label}</b>
        <span className="ml-2.5 text-sm text-tertiary">{description}</span>
      </span>
    </Row>
  )
}

/**
 * The hit objects stay the same while the selection moves, and the other props are plain values.
 * An arrow key therefore renders only the row it leaves and the row it reaches.
 */
const HitRow = memo(function HitRow({ hit, query, ...row }: RowProps & { hit: SearchHit; query: string }) {
  const { t } = useTranslation()
  const { title, titleHtml, snippet, snippetHtml } = hit
  return (
    <Row {...row} icon={<FileText />}>
      <span className="block py-1.5">
        <Highlighted
          html={titleHtml}
          text={title || t('common.untitledNote')}
          query={query}
          className="block truncate font-medium text-primary"
        />
        {(snippetHtml || snippet) && (
          <Highlighted
            html={snippetHtml}
            text={snippet}
            query={query}
            className="block truncate text-sm text-tertiary"
          />
        )}
      </span>
    </Row>
  )
})

/**
 * Has no click handler of its own; the click bubbles up to the list. `data-row` is what
 * `getRowIndex` reads and `select` searches for, so it has to equal the index in `rows`.
 */
function Row({
  id,
  index,
  isActive,
  icon,
  end,
  children,
}: RowProps & { icon: ReactNode; end?: ReactNode; children: ReactNode }) {
  return (
    <button
      type="button"
      role="option"
      id={id}
      data-row={index}
      aria-selected={isActive}
      // The focus stays in the field, whose arrow keys select a row.
      tabIndex={-1}
      className={clsx(
        // Only visible rows are laid out and painted.
        '[contain-intrinsic-height:auto_50px] [content-visibility:auto]',
        'flex w-full items-center gap-3 rounded-button px-3 text-left [&>svg]:size-4 [&>svg]:shrink-0 [&>svg]:text-tertiary',
        isActive && 'bg-active',
      )}
    >
      {icon}
      <span className="min-w-0 flex-1">{children}</span>
      {end}
      <CornerDownLeft className={clsx('size-3.5! text-faint!', !isActive && 'invisible')} />
    </button>
  )
}
