/*
 * Renders the search page and handles the ways out of it. The query lives in the app store,
 * `useSearch` turns it into hits, and these are narrowed in two steps: hits in locked notebooks
 * are dropped, then field and order are applied. The text field's arrow keys move an active index
 * over the resulting list, and the cards report hover and focus to the same index. Closing,
 * switching to the tree and opening a hit all clear the stored query, so the last two read it
 * beforehand.
 */
import { FileSearch, Search, X } from 'lucide-react'
import { type KeyboardEvent, useCallback, useEffect, useEffectEvent, useId, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { SearchHit } from '@/api/records'
import type { TextKey } from '@/i18n'
import { clamp } from '@/lib/clamp'
import { announce } from '@/lib/events'
import { isComposing } from '@/lib/isComposing'
import { PageHeader } from '@/shell/PageHeader'
import { useAppActions, useAppSnapshot, useAppValue } from '@/shell/store'
import { EmptyState } from '@/ui/EmptyState'
import { ErrorLine } from '@/ui/Field'
import { IconButton } from '@/ui/IconButton'
import { useLayer } from '@/ui/layers'
import { captureFocus, returnFocus } from '@/ui/returnFocus'
import { SearchScopeSwitch } from '@/ui/SearchScopeSwitch'
import { SegmentedChoice } from '@/ui/SegmentedChoice'
import { Spinner } from '@/ui/Spinner'
import { useIsPhone } from '@/ui/useIsPhone'
import { showFolderInList, useOpenNote } from './commands/openNote'
import { useLockedNotebookIds } from './lockedNotebooks'
import { isOutsideFolders, labelNotebooks } from './notebookPaths'
import { setNoteSearchQuery } from './noteSearchQuery'
import { SearchResultCard } from './SearchResultCard'
import { arrangeHits, type SearchField, type SearchOrder } from './searchResults'
import { useSearch } from './useSearch'
import './texts'

/**
 * Holds text keys rather than texts, because the labels are looked up on render in the current
 * language.
 */
const fieldOptions: readonly [SearchField, TextKey][] = [
  ['all', 'search.scopeAll'],
  ['title', 'search.scopeTitle'],
  ['content', 'search.scopeContent'],
]

const orderOptions: readonly [SearchOrder, TextKey][] = [
  ['relevance', 'search.sortRelevance'],
  ['recent', 'search.sortRecent'],
]

/** Full-text search. In the view mode "search" it takes the place of list and editor. */
export function SearchCenter() {
  const { t } = useTranslation()
  const { setSearchQuery } = useAppActions()
  const query = useAppValue(({ searchQuery }) => searchQuery)
  const { hits, hitsQuery, isLoading, error } = useSearch(query)
  const [field, setField] = useState<SearchField>('all')
  const [order, setOrder] = useState<SearchOrder>('relevance')
  const [active, setActive] = useState(0)
  const { leave: leaveView, switchToTree, openHit } = useSearchExits()
  // The initializer runs once, during the first render, and so before the effect below moves the
  // focus into the search field.
  const [previousFocus] = useState(captureFocus)
  const leave = () => {
    leaveView()
    // The focus returns after the previous view has been rendered.
    setTimeout(() => returnFocus(previousFocus))
  }

  const locked = useLockedNotebookIds()
  // Kept apart from the filter by field, because the result count also needs the number of hits
  // before that filter.
  const unlockedHits = useMemo(() => hits.filter(({ notebookId }) => !locked.has(notebookId)), [hits, locked])
  const visibleHits = useMemo(() => arrangeHits(unlockedHits, field, order), [unlockedHits, field, order])
  // The list can shrink before the effect below resets `active`. With `active` at 7 and 3 hits
  // left, this render uses index 2. In an empty list the index finds no hit, which the code below
  // allows for.
  const activeIndex = clamp(active, 0, visibleHits.length - 1)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the first hit is active whenever the hits change
  useEffect(() => setActive(0), [hits, field, order])

  const notebooks = useAppValue(({ notebooks }) => notebooks)
  // Labels are built once per change of the notebooks, not for each card. A notebook without an
  // icon gets the default one.
  const labels = useMemo(() => labelNotebooks(notebooks, ({ icon, name }) => `${icon || '📒'} ${name}`), [notebooks])

  const input = useRef<HTMLInputElement>(null)
  const list = useRef<HTMLDivElement>(null)
  const listId = useId()
  useEffect(() => {
    const timer = setTimeout(() => input.current?.focus())
    return () => clearTimeout(timer)
  }, [])

  useLayer(true, leave, 'page')

  // The hits shown may belong to the previous query: Enter then waits for the hits of the current one.
  const [isEnterWaiting, setEnterWaiting] = useState(false)
  // Reads the hits of the latest render without making them a dependency of the effect below. The
  // flag is cleared first, so one Enter opens at most one note, and none if the search found
  // nothing.
  const openFirst = useEffectEvent(() => {
    setEnterWaiting(false)
    if (visibleHits[0]) openHit(visibleHits[0])
  })

  // Runs when loading ends after an Enter. Changes of the hits alone don't trigger it.
  useEffect(() => {
    if (isEnterWaiting && !isLoading) openFirst()
  }, [isEnterWaiting, isLoading])

  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method is composing, Enter and the arrow keys choose among its suggestions
    // and must not reach the list.
    if (isComposing(event.nativeEvent)) return
    // This check comes before the lookup of the active hit, because the list may still be empty
    // while loading. The waiting Enter later opens the first hit, whichever card is active now.
    if (event.key === 'Enter' && isLoading) {
      event.preventDefault()
      setEnterWaiting(true)
      return
    }
    // Gives 1, -1 or, for other keys, `undefined`. Those keys end in the last `else` and keep
    // their default action, so typing still works.
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    const hit = visibleHits[activeIndex]
    // Without a hit, the keys keep their default action in the text field.
    if (!hit) return
    if (event.key === 'Enter') openHit(hit)
    else if (step) {
      // The selection stops at both ends instead of wrapping: with 3 hits, ArrowDown on index 2
      // stays at 2.
      const next = clamp(activeIndex + step, 0, visibleHits.length - 1)
      setActive(next)
      // The card for `next` is already in the document, since all visible hits are rendered, so
      // there is no need to wait for the new state. 'nearest' doesn't scroll if the card is in
      // view.
      list.current?.querySelector(`[data-result="${next}"]`)?.scrollIntoView({ block: 'nearest' })
    } else return
    event.preventDefault()
  }

  // With a field filter, the number of unlocked hits is added if it differs: 4 title hits out of 9
  // end in " / 9", while 9 out of 9 show a single number.
  const count =
    field === 'all'
      ? t('search.results', { count: unlockedHits.length })
      : `${t('search.filteredResults', { count: visibleHits.length })}${visibleHits.length === unlockedHits.length ? '' : ` / ${unlockedHits.length}`}`
  // A query of spaces counts as none here, so the start text is shown instead of hits. The clear
  // button still appears for it, as it compares the untrimmed text.
  const hasQuery = query.trim() !== ''
  return (
    <section
      aria-label={t('search.title')}
      data-swipe-blocker="search-center"
      className="group/search flex min-h-0 flex-1 flex-col bg-bg"
    >
      <PageHeader
        isColumn
        title={t('search.title')}
        // These keys don't work in the sidebar's field.
        detail={
          <span className="invisible text-xs group-focus-within/search:visible max-md:hidden">{t('search.keys')}</span>
        }
        className="md:pt-(--safe-area-top,0px)"
      >
        <IconButton label={t('search.close')} onClick={leave}>
          <X />
        </IconButton>
      </PageHeader>
      <div className="mx-auto w-full max-w-[1040px] shrink-0 px-5 max-md:px-3">
        <div className="flex h-11 items-center gap-2 rounded-card border border-line-strong bg-input pr-2 pl-2 focus-within:border-accent focus-within:outline focus-within:outline-accent">
          {/* On phones, the compact switch leaves room for the text. */}
          {[true, false].map((compact) => (
            <div key={String(compact)} className={compact ? 'md:hidden' : 'max-md:hidden'}>
              <SearchScopeSwitch
                compact={compact}
                scope="content"
                onChange={(scope) => scope === 'tree' && switchToTree()}
              />
            </div>
          ))}
          <span aria-hidden className="h-5 w-px bg-line max-md:hidden" />
          <Search className="size-4 shrink-0 text-faint max-md:hidden" />
          <input
            ref={input}
            type="text"
            role="combobox"
            aria-expanded={visibleHits.length > 0}
            aria-controls={listId}
            aria-activedescendant={visibleHits[activeIndex] && `${listId}-${activeIndex}`}
            value={query}
            autoComplete="off"
            spellCheck={false}
            placeholder={t('search.placeholder')}
            aria-label={t('search.placeholder')}
            onChange={(event) => {
              // The waiting Enter was meant for the former text and must not open a hit of the new
              // one.
              setEnterWaiting(false)
              setSearchQuery(event.target.value)
            }}
            onKeyDown={onKeyDown}
            className="h-full min-w-0 flex-1 bg-transparent text-md text-primary outline-none"
          />
          {isLoading ? (
            <Spinner />
          ) : (
            query !== '' && (
              <IconButton
                label={t('common.clear')}
                title=""
                onClick={() => {
                  setSearchQuery('')
                  // The clear button disappears along with the text, and the focus would be lost
                  // with it.
                  input.current?.focus()
                }}
              >
                <X />
              </IconButton>
            )
          )}
        </div>
        <div className="flex flex-wrap items-center gap-x-3 gap-y-1.5 py-2.5">
          <span role="status" className="min-w-0 flex-1 whitespace-nowrap text-sm text-tertiary max-md:basis-full">
            {count}
          </span>
          <SegmentedChoice
            look="raised"
            small
            value={field}
            options={fieldOptions.map(([value, label]) => ({ value, label: t(label) }))}
            onChange={setField}
          />
          <SegmentedChoice
            look="raised"
            small
            value={order}
            options={orderOptions.map(([value, label]) => ({ value, label: t(label) }))}
            onChange={setOrder}
          />
        </div>
        <ErrorLine text={error} className="mb-3" />
      </div>
      <div ref={list} className="min-h-0 flex-1 overflow-y-auto overscroll-contain">
        <div className="mx-auto w-full max-w-[1040px] px-5 pb-6 max-md:px-2">
          {!hasQuery ? (
            <EmptyState
              icon={<Search />}
              title={t('search.emptyTitle')}
              description={t('search.emptyText')}
              className="py-20"
            />
          ) : (
            visibleHits.length === 0 &&
            !isLoading &&
            !error && (
              <EmptyState
                icon={<FileSearch />}
                title={t('search.noResultTitle')}
                description={t('search.noResultText')}
                className="py-20"
              />
            )
          )}
          <div id={listId} role="listbox" aria-label={t('search.title')}>
            {hasQuery &&
              visibleHits.map((hit, index) => (
                <SearchResultCard
                  key={hit.id}
                  id={`${listId}-${index}`}
                  hit={hit}
                  index={index}
                  active={index === activeIndex}
                  pathLabel={
                    labels.get(hit.notebookId) ??
                    hit.notebookName ??
                    t(isOutsideFolders(hit) ? 'tree.move.root' : 'search.unknownNotebook')
                  }
                  query={hitsQuery}
                  onActivate={setActive}
                  onOpen={openHit}
                />
              ))}
          </div>
        </div>
      </div>
    </section>
  )
}

/** The ways to leave the search: back to the list, to the tree, or into a note. */
function useSearchExits() {
  const actions = useAppActions()
  const getState = useAppSnapshot()
  const openNote = useOpenNote()
  const isPhone = useIsPhone()

  // Returns to the selected notebook's list, or to all notes if no notebook is selected. The
  // notebook is read on the call, so the callback doesn't change with the selection.
  const leave = useCallback(() => {
    actions.setSearchQuery('')
    actions.setViewMode(getState().selectedNotebookId ? 'notebook' : 'all')
  }, [actions, getState])

  const switchToTree = useCallback(() => {
    // Must be read before `leave()`, which empties the query that is passed on to the tree.
    const { searchQuery: query, sidebarCollapsed } = getState()
    leave()
    if (isPhone) actions.setMobileSidebar(true)
    else if (sidebarCollapsed) actions.toggleSidebar()
    // The timer lets the changes of view and sidebar go first, so the event isn't sent while the
    // tree may still be hidden.
    setTimeout(() => {
      announce('sorna:focus-knowledge-tree', { query })
    })
  }, [actions, getState, leave, isPhone])

  const openHit = useCallback(
    (hit: SearchHit) => {
      const { id, title, notebookId, contentFormat } = hit
      // Hands the query over to the opened note. This has to come before the next line, which
      // empties it in the store.
      setNoteSearchQuery(id, getState().searchQuery)
      actions.setSearchQuery('')
      showFolderInList(actions, hit)
      actions.setMobileSidebar(false)
      // The hit already contains these fields, so they are passed along with the id.
      openNote(id, { summary: { title, notebookId, contentFormat } })
    },
    [actions, getState, openNote],
  )

  return { leave, switchToTree, openHit }
}
