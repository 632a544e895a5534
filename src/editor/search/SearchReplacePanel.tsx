/*
 * Shows the find and replace panel and controls the search in the editor state. Query, options and
 * replacement text are kept here, while the matches and the active index are read from the editor
 * and changed by dispatching to it. Opening sets the start position; an effect then sends the
 * query and activates the first match from there, and Enter, F3 or the buttons move on. Whether a
 * match has been shown yet decides if Enter moves or stays, if replacing changes text, and if
 * closing moves the caret.
 */
import clsx from 'clsx'
import { CaseSensitive, ChevronDown, ChevronRight, ChevronUp, Regex, WholeWord, X } from 'lucide-react'
import { type KeyboardEvent, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isComposing } from '@/lib/isComposing'
import { getShortcutKey } from '@/lib/shortcutKey'
import { toast } from '@/shell/feedback'
import { Button } from '@/ui/Button'
import { IconButton } from '@/ui/IconButton'
import { Input } from '@/ui/Input'
import { useFieldLayer, useLayer } from '@/ui/layers'
import { useRichTextEditor } from '../editorContext'
import { useEditorSelector } from '../ui/useEditorSelector'
import { activateFrom, dispatchSearch, replaceAllMatches, replaceMatch } from './replaceMatches'
import { scrollMatchIntoView } from './scrollMatchIntoView'
import { buildSearchExpression, wrapMatchIndex } from './searchMatches'
import { readSearch } from './searchReplace'
import '../texts'

interface SearchReplacePanelProps {
  open: boolean
  /** Counts search requests. Each one focuses the field and copies the selected text into it. */
  requestCount?: number
  onClose(): void
  editable?: boolean
}

/**
 * Each name is a key of `options` and also part of a translation key, where `useRegex` alone
 * differs.
 */
const optionButtons = [
  ['caseSensitive', CaseSensitive],
  ['wholeWord', WholeWord],
  ['useRegex', Regex],
] as const

/** Find and replace in the note. The last query is kept for the next opening. */
export function SearchReplacePanel({ open, requestCount = 0, onClose, editable = true }: SearchReplacePanelProps) {
  const { t } = useTranslation()
  const { editor } = useRichTextEditor()
  const [query, setQuery] = useState('')
  const [replacement, setReplacement] = useState('')
  const [options, setOptions] = useState({ caseSensitive: false, wholeWord: false, useRegex: false })
  const [isReplacing, setReplacing] = useState(false)
  const count = useEditorSelector(({ state }) => readSearch(state).matches.length)
  const activeIndex = useEditorSelector(({ state }) => readSearch(state).activeIndex)
  const isEditorFocused = useEditorSelector(({ isFocused }) => isFocused)
  const field = useRef<HTMLInputElement>(null)
  const scrollFrame = useRef(0)
  // Set by typing, by the end of a composition and by each scroll to a match; reset when a request
  // comes from outside the field. While it is false, closing leaves the caret where it is.
  const hasShownMatch = useRef(false)
  /** An IME composition is active: searching for its unfinished text would scroll to wrong matches. */
  const isQueryComposing = useRef(false)
  /** Start of the search: the caret, later the last match. */
  const searchStart = useRef(0)

  // Puts the caret at the end of the active match. Reads the current editor state, because the
  // `activeIndex` of the last render may be out of date.
  const moveCaretToMatch = () => {
    const { matches, activeIndex } = readSearch(editor.state)
    const match = hasShownMatch.current && matches[activeIndex]
    if (match) editor.commands.setTextSelection(match.to)
  }

  const close = () => {
    // With the focus in the text, the user has chosen the caret position, so it must not jump to a
    // match.
    if (!isEditorFocused) moveCaretToMatch()
    onClose()
    // ProseMirror's `focus()` doesn't focus the element of a view that isn't editable, so a
    // read-only note is focused directly.
    if (editable) editor.view.focus()
    else editor.view.dom.focus({ preventScroll: true })
  }

  const layerProps = useFieldLayer(open, close)
  // Lets Escape close the search while the caret is in the text, outside the element that gets
  // `layerProps`.
  useLayer(open && isEditorFocused, close)

  // biome-ignore lint/correctness/useExhaustiveDependencies: `requestCount` stands for the request itself
  useLayoutEffect(() => {
    if (!open) return
    // A request from within the field keeps the query and the start position, and just selects the
    // field's text again.
    if (document.activeElement !== field.current) {
      hasShownMatch.current = false
      const { selection, doc } = editor.state
      // The start of the selection, not its end, so that the selected text itself becomes the
      // active match.
      searchStart.current = selection.from
      const selected = doc.textBetween(selection.from, selection.to, ' ')
      // Blank selections and those of 100 characters or more leave the previous query in place.
      if (selected.trim() && selected.length < 100) setQuery(selected)
    }
    // Waits a frame, so that a query set above is already in the field when its text is selected.
    const frame = requestAnimationFrame(() => field.current?.select())
    return () => cancelAnimationFrame(frame)
  }, [editor, open, requestCount])

  const scrollToActiveMatch = () => {
    hasShownMatch.current = true
    // Of several calls within one frame, the last one scrolls.
    cancelAnimationFrame(scrollFrame.current)
    scrollFrame.current = requestAnimationFrame(() => {
      if (editor.isDestroyed) return
      // Read again here, because the matches may have changed since the frame was requested.
      const { matches, activeIndex } = readSearch(editor.state)
      const active = matches[activeIndex]
      // Null means that there is no scroll container or that the position isn't rendered; the
      // highlighted element is scrolled to instead. A result of 0 is a valid position, hence the
      // comparison with null.
      if (!active || scrollMatchIntoView(editor.view, active) !== null) return
      editor.view.dom.querySelector('.search-match-active')?.scrollIntoView({ block: 'center', inline: 'nearest' })
    })
  }

  // Sends the query first, because `activateFrom` looks through the matches of the updated state.
  // With matches at 5, 11 and 23 and a start at 10, the one at 11 becomes active. The start stays
  // the same while the user types, so a longer query is searched from the same place.
  const runSearch = useEffectEvent(() => {
    dispatchSearch(editor, { query, ...options })
    activateFrom(editor, searchStart.current)
    if (hasShownMatch.current && !isQueryComposing.current) scrollToActiveMatch()
  })

  // biome-ignore lint/correctness/useExhaustiveDependencies: searches again when the query or options change
  useEffect(() => {
    if (open) runSearch()
  }, [editor, open, query, options])

  // Separate from the effect above, so that its cleanup clears the matches on closing or
  // unmounting, but not before each new query.
  useEffect(() => {
    if (!open) return
    return () => {
      if (!editor.isDestroyed) dispatchSearch(editor, { query: '' })
    }
  }, [editor, open])

  // Has to come after the hooks, which React needs in the same order in every render.
  if (!open) return null

  /** false if the search was just opened with the previous query and no match was shown yet. */
  const isActiveMatchShown = () => {
    const { matches, activeIndex } = readSearch(editor.state)
    const { empty, from } = editor.state.selection
    // A match that is already selected counts as shown, so Enter goes on to the next one.
    return hasShownMatch.current || (!empty && matches[activeIndex]?.from === from)
  }

  const goToMatch = (direction: 1 | -1) => {
    // For example, after opening with the previous query at 1/3, the first Enter stays at index 0
    // and scrolls there, and the second goes to index 1. Going backwards moves at once.
    const next = direction > 0 && !isActiveMatchShown() ? activeIndex : wrapMatchIndex(activeIndex, count, direction)
    const match = readSearch(editor.state).matches[next]
    if (!match || !dispatchSearch(editor, { activeIndex: next })) return
    // If the query changes later, the search continues from this match instead of the caret.
    searchStart.current = match.from
    scrollToActiveMatch()
  }

  const replace = () => {
    // The first press just shows the match, so that no text changes before the user has seen it.
    if (!isActiveMatchShown()) {
      scrollToActiveMatch()
      return
    }
    moveCaretToMatch()
    replaceMatch(editor, replacement)
    scrollToActiveMatch()
    restoreFocus()
  }

  const replaceAll = () => {
    // Has to come first, because the replaced matches may be gone afterwards. The editor then
    // moves the caret along with the changed text.
    moveCaretToMatch()
    const replaced = replaceAllMatches(editor, replacement)
    if (replaced) toast.success(t('searchReplace.replacedCount', { count: replaced }))
    restoreFocus()
  }

  /** Focuses the field when no match is left: the pressed button becomes disabled and loses the focus. */
  const restoreFocus = () => {
    // An input that has the focus keeps it, so the user can go on typing there.
    const isInField = document.activeElement instanceof HTMLInputElement
    if (!isInField && readSearch(editor.state).matches.length === 0) field.current?.focus()
  }

  const onEnter = (handler: (event: KeyboardEvent) => void) => (event: KeyboardEvent) => {
    // Ignores Enter that ends an IME composition.
    if (event.key !== 'Enter' || isComposing(event.nativeEvent)) return
    event.preventDefault()
    handler(event)
  }

  // Handles F3 and Ctrl+G or Cmd+G in the whole panel, including its buttons; Shift goes
  // backwards. The browser's own search would react to these keys otherwise.
  const onKey = (event: KeyboardEvent) => {
    const isNext = event.key === 'F3' || ((event.ctrlKey || event.metaKey) && getShortcutKey(event) === 'g')
    if (!isNext) return
    event.preventDefault()
    goToMatch(event.shiftKey ? -1 : 1)
  }

  // An empty query is not an error and shows 0/0. `wholeWord` is left out, so that the entered
  // expression alone is judged.
  const isInvalid = options.useRegex && query !== '' && !buildSearchExpression({ query, ...options, wholeWord: false })
  const counter = isInvalid ? '!' : count ? `${activeIndex + 1}/${count}` : '0/0'
  return (
    <search
      {...layerProps}
      aria-label={t('searchReplace.findPlaceholder')}
      onMouseDown={(event) => event.stopPropagation()}
      onKeyDown={onKey}
      className="ui-panel absolute top-2 right-3 flex w-[340px] max-w-[calc(100vw-1.5rem)] animate-drop-in flex-col gap-1.5 p-1.5 max-md:static max-md:mx-3 max-md:my-1.5 max-md:w-auto"
    >
      <div className="flex items-center gap-0.5">
        <Input
          ref={field}
          value={query}
          aria-invalid={isInvalid}
          aria-label={t('searchReplace.findPlaceholder')}
          placeholder={t('searchReplace.findPlaceholder')}
          onChange={(event) => {
            // Set before the render, because the effect that follows it scrolls to the match only
            // if this is true.
            hasShownMatch.current = true
            setQuery(event.target.value)
          }}
          onCompositionStart={() => {
            isQueryComposing.current = true
          }}
          onCompositionEnd={() => {
            // The searches during the composition didn't scroll, so this is made up for here.
            isQueryComposing.current = false
            scrollToActiveMatch()
          }}
          onKeyDown={onEnter((event) => goToMatch(event.shiftKey ? -1 : 1))}
          className="h-8 min-w-0 flex-1"
        />
        <output
          className={clsx(
            'min-w-12 px-1 text-center text-sm tabular-nums',
            isInvalid ? 'text-danger' : 'text-tertiary',
          )}
        >
          {counter}
        </output>
        <IconButton label={t('searchReplace.prev')} disabled={!count} onClick={() => goToMatch(-1)}>
          <ChevronUp />
        </IconButton>
        <IconButton label={t('searchReplace.next')} disabled={!count} onClick={() => goToMatch(1)}>
          <ChevronDown />
        </IconButton>
        <IconButton label={t('searchReplace.close')} onClick={close}>
          <X />
        </IconButton>
      </div>
      <div className="flex items-center gap-0.5">
        {optionButtons.map(([name, Icon]) => (
          <IconButton
            key={name}
            label={t(`searchReplace.${name === 'useRegex' ? 'regex' : name}`)}
            pressed={options[name]}
            onClick={() => setOptions({ ...options, [name]: !options[name] })}
          >
            <Icon />
          </IconButton>
        ))}
        {editable && (
          <Button
            size="sm"
            variant="ghost"
            aria-expanded={isReplacing}
            onClick={() => setReplacing(!isReplacing)}
            className="ml-auto px-2!"
          >
            <ChevronRight className={clsx('size-3', isReplacing && 'rotate-90')} />
            {t(isReplacing ? 'searchReplace.hideReplace' : 'searchReplace.showReplace')}
          </Button>
        )}
      </div>
      {editable && isReplacing && (
        <div className="flex items-center gap-1">
          <Input
            autoFocus
            value={replacement}
            aria-label={t('searchReplace.replacePlaceholder')}
            placeholder={t('searchReplace.replacePlaceholder')}
            onChange={(event) => setReplacement(event.target.value)}
            onKeyDown={onEnter((event) => (event.ctrlKey || event.metaKey ? replaceAll() : replace()))}
            className="h-8 min-w-0 flex-1"
          />
          <Button size="sm" variant="outline" disabled={!count} onClick={replace}>
            {t('searchReplace.replace')}
          </Button>
          <Button size="sm" variant="outline" disabled={!count} onClick={replaceAll}>
            {t('searchReplace.replaceAll')}
          </Button>
        </div>
      )}
    </search>
  )
}
