/*
 * Shows the tags of a note and lets the user add, remove and recolour them, with a combobox that
 * suggests existing tags. `useAvailableTags` supplies the tags to choose from, `useNoteTags` sends
 * the changes, and `NoteTagBar` keeps the state of the menu. The note's own tags are not stored
 * here: after a saved change `onTagsChange` hands the new list to the parent, which must pass it
 * back as `noteTags` for it to appear. Every saved change is followed by a reload of the available
 * tags.
 */
import clsx from 'clsx'
import { Plus, X } from 'lucide-react'
import { type KeyboardEvent, useCallback, useEffect, useId, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { NoteTag, Tag } from '@/api/records'
import { getAvailableTags } from '@/api/routes/tags'
import { isComposing } from '@/lib/isComposing'
import { trackLatestRequest } from '@/lib/trackLatestRequest'
import { useLatest } from '@/lib/useLatest'
import { toast } from '@/shell/feedback'
import { useAppActions, useAppValue } from '@/shell/store'
import { useFieldLayer } from '@/ui/layers'
import { useFocusAfterRemoval } from '@/ui/returnFocus'
import { useAreNotesOff } from '@/workspace/NotesOff'
import { refusalText, useMayWriteInSpace } from '@/workspace/workspaces'
import { NoteTagColorPicker } from './NoteTagColorPicker'
import './texts'

interface NoteTagBarProps {
  noteId: string
  noteTags: readonly NoteTag[]
  /** The note belongs to another space than the open one, and uses the tags of its own. */
  isInOtherSpace?: boolean
  /** false: the tags are shown read-only. */
  editable?: boolean
  /** Called with the note's new tags after each change that the server has saved. */
  onTagsChange?(tags: readonly NoteTag[]): void
}

const maxNameLength = 30
/**
 * In milliseconds. Clicking a suggestion takes the focus from the field first; without the delay
 * the menu would be gone before the click arrives.
 */
const hideDelay = 200

export function NoteTagBar({
  noteId,
  noteTags,
  isInOtherSpace = false,
  editable = true,
  onTagsChange,
}: NoteTagBarProps) {
  const { t } = useTranslation()
  const areNotesOff = useAreNotesOff()
  const tags = useAvailableTags(noteId, isInOtherSpace)
  const { text, setText, suggestions, addTag, removeTag, recolorTag } = useNoteTags(
    noteId,
    noteTags,
    tags,
    onTagsChange,
  )
  // A tag has one colour for all members of its space.
  const mayRecolor = useMayWriteInSpace() && !isInOtherSpace
  const { matchingTags, canCreate } = suggestions
  const [isOpen, setOpen] = useState(false)
  // Index of the highlighted row, or -1 for none. The row after the last match is the one that
  // creates a tag.
  const [highlight, setHighlight] = useState(-1)
  const hideTimer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const input = useRef<HTMLInputElement>(null)
  const listId = useId()
  const name = text.trim()
  // With three matches this is 3 if a tag can be created and 2 if not. With no matches and nothing
  // to create it is -1, which keeps the menu closed.
  const lastIndex = matchingTags.length - (canCreate ? 0 : 1)
  // With no matches the create row looks highlighted from the start, because Enter would create
  // the tag anyway.
  const isCreateHighlighted = highlight === matchingTags.length || matchingTags.length === 0

  // Stops a pending timer when the bar is unmounted.
  useEffect(() => () => clearTimeout(hideTimer.current), [])

  // New text means new suggestions, so an old index could point to another tag.
  const changeText = (next: string) => {
    setText(next)
    setHighlight(-1)
  }

  // Focusing the field again also stops the hide timer that the click on a suggestion started, so
  // the menu can serve the next tag.
  const add = (chosen: string) => {
    addTag(chosen)
    setHighlight(-1)
    input.current?.focus()
  }

  // The callback drops the typed text and leaves the field; the blur handler then hides the menu.
  const fieldLayer = useFieldLayer(true, () => {
    changeText('')
    input.current?.blur()
  })

  const handleKey = (event: KeyboardEvent) => {
    // While an input method is composing, Enter confirms the characters and must not add a tag.
    if (isComposing(event.nativeEvent)) return
    const lastTag = noteTags.at(-1)
    if (event.key === 'Enter') {
      event.preventDefault()
      // With no highlight, or with the create row highlighted, there is no match at this index and
      // the typed text is used.
      const chosen = matchingTags[highlight]?.name ?? text
      if (chosen.trim()) add(chosen)
    } else if (event.key === 'Backspace' && text === '' && lastTag) void removeTag(lastTag)
    else if (event.key === 'ArrowDown') {
      // Otherwise the arrow key would also move the caret in the field.
      event.preventDefault()
      // Without a name there are no suggestions to move through.
      if (name) setHighlight(Math.min(highlight + 1, lastIndex))
    } else if (event.key === 'ArrowUp') {
      event.preventDefault()
      // Moving up from the first row returns to -1, that is to the typed text.
      setHighlight(Math.max(highlight - 1, -1))
    }
  }
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the field inside handles the keys
    <fieldset
      disabled={!editable || areNotesOff}
      onClick={() => input.current?.focus({ preventScroll: true })}
      className={clsx(
        'tag-input-area flex min-h-6 min-w-0 flex-wrap items-center gap-1.5',
        editable && 'cursor-text disabled:cursor-not-allowed disabled:opacity-50',
      )}
    >
      {noteTags.map((tag) => (
        <span
          key={tag.id}
          style={{ backgroundColor: `${tag.color}15`, borderColor: `${tag.color}30` }}
          className="ui-host relative flex h-[22px] items-center gap-1.5 rounded-full border pr-2.5 pl-2 text-secondary text-sm"
        >
          {mayRecolor ? (
            <NoteTagColorPicker currentColor={tag.color} onColorChange={(color) => void recolorTag(tag, color)} />
          ) : (
            <i style={{ backgroundColor: tag.color }} className="size-2 flex-none rounded-full" />
          )}
          <span title={tag.name} className="max-w-[100px] truncate">
            {tag.name}
          </span>
          {editable && (
            <RemoveButton label={t('tags.remove', { name: tag.name })} onRemove={() => void removeTag(tag)} />
          )}
        </span>
      ))}
      {editable && (
        <span className="relative flex items-center gap-1 text-tertiary">
          <Plus
            className={clsx('size-3.5 transition-opacity', noteTags.length > 0 && !isOpen && !text && 'opacity-60')}
          />
          <input
            ref={input}
            value={text}
            placeholder={noteTags.length === 0 ? t('tags.addTagPlaceholder') : undefined}
            aria-label={t('tags.add')}
            role="combobox"
            aria-expanded={isOpen && lastIndex >= 0}
            aria-controls={listId}
            aria-activedescendant={highlight >= 0 ? `${listId}-${highlight}` : undefined}
            maxLength={maxNameLength}
            autoComplete="off"
            onChange={(event) => changeText(event.target.value)}
            onKeyDown={handleKey}
            onFocus={() => {
              fieldLayer.onFocus()
              // Coming back within the delay keeps the menu open.
              clearTimeout(hideTimer.current)
              setOpen(true)
            }}
            onBlur={() => {
              fieldLayer.onBlur()
              hideTimer.current = setTimeout(() => setOpen(false), hideDelay)
            }}
            className="h-[22px] w-24 bg-transparent text-primary text-sm outline-none placeholder:text-tertiary"
          />
          {isOpen && lastIndex >= 0 && (
            <div
              id={listId}
              role="listbox"
              aria-label={t('tags.add')}
              className="ui-panel ui-menu absolute top-full left-0 z-20 mt-1 max-h-64 w-56 animate-menu-in"
            >
              {matchingTags.map((tag, index) => (
                <button
                  key={tag.id}
                  id={`${listId}-${index}`}
                  type="button"
                  role="option"
                  tabIndex={-1}
                  aria-selected={highlight === index}
                  data-highlighted={highlight === index || undefined}
                  onClick={() => add(tag.name)}
                  className="ui-menu-item"
                >
                  <i style={{ backgroundColor: tag.color }} className="size-2 flex-none rounded-full" />
                  <span className="min-w-0 flex-1 truncate">{tag.name}</span>
                  {tag.noteCount !== undefined && <span className="ui-key">{tag.noteCount}</span>}
                </button>
              ))}
              {canCreate && (
                <button
                  id={`${listId}-${matchingTags.length}`}
                  type="button"
                  role="option"
                  tabIndex={-1}
                  aria-selected={isCreateHighlighted}
                  data-highlighted={isCreateHighlighted || undefined}
                  onClick={() => add(text)}
                  className="ui-menu-item"
                >
                  <Plus />
                  <span className="min-w-0 flex-1 truncate">{t('tags.createTag', { name })}</span>
                </button>
              )}
            </div>
          )}
        </span>
      )}
    </fieldset>
  )
}

interface AvailableTags {
  tags: readonly Tag[]
  /**
   * Settles without an error even if reading fails, so a saved change isn't reported as failed
   * because of the reload.
   */
  refresh(): Promise<void>
}

/** The tags available to the note: those of the open space, or those of the note's own space, loaded once. */
function useAvailableTags(noteId: string, isInOtherSpace: boolean): AvailableTags {
  const spaceTags = useAppValue(({ tags }) => tags)
  const { setTags } = useAppActions()
  const [otherSpaceTags, setOtherSpaceTags] = useState<readonly Tag[]>([])
  // `trackLatestRequest` is passed as the initializer: React calls it once and keeps the function
  // that it returns.
  const [startRequest] = useState(trackLatestRequest)

  /** Reloads the list of all tags. The note's own tags are saved already, so a failure here isn't reported. */
  const refresh = useCallback(async () => {
    // Taken before the request starts, so that an answer overtaken by a newer request can be
    // recognized below.
    const isLatest = startRequest()
    try {
      if (!isInOtherSpace) setTags(await api.getTags())
      else {
        const tags = await getAvailableTags(noteId)
        if (isLatest()) setOtherSpaceTags(tags)
      }
    } catch (error) {
      console.warn('[editor] tags could not be read again:', error)
    }
  }, [startRequest, noteId, isInOtherSpace, setTags])

  useEffect(() => {
    // The tags of the open space are already in the store; only those of another space have to be
    // fetched here.
    if (isInOtherSpace) void refresh()
    // Counts as a newer request, so an answer still on its way for the previous note is ignored.
    // The cleanup also runs when `noteId` changes, since `refresh` depends on it.
    return () => void startRequest()
  }, [isInOtherSpace, refresh, startRequest])

  return { tags: isInOtherSpace ? otherSpaceTags : spaceTags, refresh }
}

function useNoteTags(
  noteId: string,
  noteTags: readonly NoteTag[],
  { tags, refresh }: AvailableTags,
  onTagsChange: NoteTagBarProps['onTagsChange'],
) {
  const { t } = useTranslation()
  const [text, setText] = useState('')
  /** Requests may overlap: each builds on the latest tags, and a late response doesn't change another note. */
  const latest = useLatest({ noteId, noteTags, onTagsChange, tags })
  // The end of a chain of promises. It lives in a ref, so that renders neither restart nor repeat
  // it.
  const addQueue = useRef(Promise.resolve())

  const updateNoteTags = (next: (tags: readonly NoteTag[]) => NoteTag[]) => {
    // `noteId` is the note for which the request was sent. If the bar shows another one by now,
    // the server has saved the change, but the list on screen must stay.
    if (latest.current.noteId !== noteId) return
    const changed = next(latest.current.noteTags)
    // Stored at once, before the parent renders, so that a second response arriving in between
    // builds on this one.
    latest.current.noteTags = changed
    latest.current.onTagsChange?.(changed)
  }

  // Reports failures itself and does not pass them on. The queue of `addTag` relies on this: a
  // rejected promise would keep all later additions from running.
  const runRequest = async (action: 'add' | 'remove' | 'color', work: () => Promise<void>) => {
    try {
      await work()
    } catch (error) {
      const logMessages = {
        add: 'Failed to add tag:',
        remove: 'Failed to remove tag:',
        color: 'Failed to update tag color:',
      }
      console.error(logMessages[action], error)
      toast.error(refusalText(error, t(`tags.${action}Failed`)))
    }
  }

  /** Clears the field at once; the requests are sent one after the other. */
  const addTag = (typed: string) => {
    const name = typed.trim()
    if (!name) return
    // The field's `maxLength` limits typing, but the name of a clicked suggestion comes through
    // here too.
    if (name.length > maxNameLength) {
      toast.error(t('tags.nameTooLong', { count: maxNameLength }))
      return
    }
    setText('')
    // A name that the note already has clears the field without a request or a message.
    if (noteTags.some(isNamed(name))) return
    addQueue.current = addQueue.current.then(() =>
      runRequest('add', async () => {
        // Looked up when its turn comes, not when it was typed, so a tag that an earlier addition
        // created can be found instead of created twice.
        const existing = latest.current.tags.find(isNamed(name))
        const tag: Tag = existing ?? (await api.createTag({ name, noteId }))
        await api.addTagToNote(noteId, tag.id)
        // Filtering first avoids a duplicate if the tag has arrived on the note meanwhile; it then
        // moves to the end.
        updateNoteTags((noteTags) => [...noteTags.filter(({ id }) => id !== tag.id), tag])
        await refresh()
      }),
    )
  }

  // Not queued, so it may overlap with other requests. The tag disappears after the server has
  // confirmed, not at the click.
  const removeTag = (tag: NoteTag) =>
    runRequest('remove', async () => {
      await api.removeTagFromNote(noteId, tag.id)
      updateNoteTags((noteTags) => noteTags.filter(({ id }) => id !== tag.id))
      await refresh()
    })

  const recolorTag = (tag: NoteTag, color: string) =>
    runRequest('color', async () => {
      await api.updateTag(tag.id, { color }, 'one value')
      // Changes the colour in the note's own list; the reload that follows brings it into the
      // suggestions.
      updateNoteTags((noteTags) => noteTags.map((other) => (other.id === tag.id ? { ...other, color } : other)))
      await refresh()
    })

  const name = text.trim()
  const query = name.toLowerCase()
  // Matches any part of a name, ignoring case: "pro" finds "Project" and "Improve". Tags that the
  // note has are left out, and an empty field suggests nothing.
  const matchingTags = name
    ? tags.filter((tag) => tag.name.toLowerCase().includes(query) && !noteTags.some(({ id }) => id === tag.id))
    : []
  // Needs a name that no tag has, ignoring case: with "Project" present, "project" can't be
  // created but "pro" can. The note's own tags are checked as well, since they may be absent from
  // `tags` while that list is still loading.
  const canCreate = name !== '' && ![...tags, ...noteTags].some(isNamed(name))
  return { text, setText, suggestions: { matchingTags, canCreate }, addTag, removeTag, recolorTag }
}

/**
 * Takes the name first and returns the test, so that it fits into `some` and `find`.
 */
const isNamed = (name: string) => (tag: NoteTag) => tag.name.toLowerCase() === name.toLowerCase()

/**
 * A component of its own because a hook can't be called inside the loop over the tags; this way
 * each button has its own call.
 */
function RemoveButton({ label, onRemove }: { label: string; onRemove(): void }) {
  useFocusAfterRemoval()
  return (
    <button
      type="button"
      aria-label={label}
      onClick={(event) => {
        // Otherwise the click would reach the fieldset, which puts the focus into the text field.
        event.stopPropagation()
        onRemove()
      }}
      className="ui-tools ui-reach grid size-4 place-items-center rounded-full text-tertiary pointer-fine:absolute pointer-fine:right-2 pointer-coarse:-mr-1.5 pointer-fine:bg-elevated-solid pointer-coarse:after:-inset-2.5 hover:bg-hover hover:text-primary"
    >
      <X className="size-3" />
    </button>
  )
}
