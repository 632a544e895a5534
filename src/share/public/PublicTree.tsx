/*
 * Renders the navigation of one published notebook from the object that `usePublicNotebook`
 * returns. Typing in the search field yields a normalised query, which filters the loaded notes at
 * once and, if the page has only shortened texts, also asks the server after a pause. Both kinds
 * of match are merged, grouped by folder and drawn in the column. Choosing a note goes back
 * through `selectNote`, so the selection lives in the hook and is shared by both layouts.
 */
import clsx from 'clsx'
import { FileText, UserPlus } from 'lucide-react'
import { useEffect, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { PublicTreeNote } from '@/api/routes/publication'
import { groupBy } from '@/lib/groupBy'
import { buildAppPathUrl } from '@/shell/paths'
import { Button } from '@/ui/Button'
import { IconText } from '@/ui/IconText'
import { SearchField } from '@/ui/SearchField'
import { WaitingLine } from '@/ui/Spinner'
import type { PublicNotebook } from './usePublicNotebook'
import './texts'

const searchDelay = 300
/**
 * One shared empty set keeps the same identity between renders. A new set each time would make the
 * `useMemo` for `notesByFolder` run again on every render without matches.
 */
const noIds: ReadonlySet<string> = new Set()

/** The notebook's folders and notes: a column on wide screens, a select field on phones. */
export function PublicTree({ notebook }: { notebook: PublicNotebook }) {
  const { t } = useTranslation()
  const { info, notebooks, notes, selectedId, selectNote, isJoining, join } = notebook
  const [search, setSearch] = useState('')
  // Blank input becomes '', which turns filtering off. '  Rome ' becomes 'rome', which is compared
  // with lower-cased note text.
  const query = search.trim().toLowerCase()
  const { serverMatches, isSearching } = useServerSearch(notebook, query)
  const notesByFolder = useMemo(() => {
    // A note is found if the server named it or if the loaded text contains the query. Title and
    // text are joined by a space, so 'plan rome' finds a note titled 'Trip plan' whose text starts
    // with 'Rome'.
    const isFound = ({ id, title, contentText }: PublicTreeNote) =>
      serverMatches.has(id) || `${title} ${contentText}`.toLowerCase().includes(query)
    return groupBy(query ? notes.filter(isFound) : notes, ({ notebookId }) => notebookId)
  }, [notes, query, serverMatches])

  // Without a query, empty folders are listed too. During a search a folder needs a matching note
  // of its own, so a parent can vanish while its subfolder stays, still indented by its own depth:
  // at depth 2 the folder name starts at 36 px and its notes at 40 px.
  const shownFolders = query ? notebooks.filter(({ id }) => notesByFolder.has(id)) : notebooks
  // Only picks the wording of the join button here. It is falsy until `info` has loaded.
  const mayEdit = info?.permission === 'write' && info.allowEdit
  const owner = info?.ownerDisplayName || info?.ownerUsername || ''
  // Both layouts are always rendered and CSS hides one of them. The select field gets the
  // unfiltered `notes`, as the search field exists only in the column.
  return (
    <>
      <aside className="flex w-[264px] shrink-0 flex-col border-line border-r bg-sidebar max-md:hidden">
        <a href={buildAppPathUrl('/public')} className="flex items-center gap-2.5 px-4 pt-4 pb-3 hover:bg-hover">
          <span className="text-xl">
            <IconText text={info?.icon || '📚'} />
          </span>
          <span className="min-w-0">
            <b className="block truncate font-semibold text-md">{info?.name}</b>
            <span className="block truncate text-sm text-tertiary">
              {t('publicNotebook.knowledgeBaseOf', { owner })}
            </span>
          </span>
        </a>
        <SearchField
          label={t('publicNotebook.search')}
          value={search}
          onChange={setSearch}
          className="mx-3 mb-2 shrink-0"
        />
        <nav aria-label={t('publicNotebook.notes')} className="min-h-0 flex-1 overflow-y-auto px-2 pb-3">
          {isSearching && <WaitingLine className="px-2 py-3">{t('publicNotebook.searching')}</WaitingLine>}
          {query && !isSearching && shownFolders.length === 0 && (
            <p className="px-2 py-3 text-tertiary">{t('publicNotebook.noMatch')}</p>
          )}
          {shownFolders.map(({ id, name, icon, depth }) => (
            <section key={id} aria-label={name}>
              <p
                style={{ paddingLeft: depth * 14 + 8 }}
                className="truncate pt-2 pr-2 pb-0.5 font-medium text-secondary"
              >
                <IconText text={`${icon || '📁'} ${name}`} />
              </p>
              {notesByFolder.get(id)?.map((note) => (
                <button
                  key={note.id}
                  type="button"
                  aria-current={note.id === selectedId ? 'page' : undefined}
                  onClick={() => selectNote(note.id)}
                  style={{ paddingLeft: depth * 14 + 12 }}
                  className={clsx(
                    'flex h-7 w-full items-center gap-2 rounded-button pr-2 text-left',
                    note.id === selectedId ? 'bg-active font-medium' : 'text-secondary hover:bg-hover',
                  )}
                >
                  <FileText className="size-3.5 shrink-0 text-faint" />
                  <span className="truncate">{note.title || t('publicNotebook.untitled')}</span>
                </button>
              ))}
            </section>
          ))}
        </nav>
        <div className="border-line border-t p-3">
          <Button variant="outline" icon={<UserPlus />} busy={isJoining} onClick={() => void join()} className="w-full">
            {t(mayEdit ? 'publicNotebook.joinToEdit' : 'publicNotebook.joinNotebook')}
          </Button>
        </div>
      </aside>
      <header className="shrink-0 border-line border-b px-[18px] pt-[calc(var(--safe-area-top,0px)+10px)] pb-2.5 md:hidden">
        <div className="mb-2 flex items-center gap-2">
          <a href={buildAppPathUrl('/public')} className="min-w-0 flex-1 truncate font-semibold text-md">
            <IconText text={`${info?.icon || '📚'} ${info?.name}`} />
          </a>
          <Button size="sm" variant="outline" busy={isJoining} onClick={() => void join()}>
            {t('publicNotebook.join')}
          </Button>
        </div>
        {notes.length > 0 && (
          <select
            aria-label={t('publicNotebook.notes')}
            value={selectedId}
            onChange={(event) => selectNote(event.target.value)}
            className="ui-field"
          >
            {notes.map(({ id, title }) => (
              <option key={id} value={id}>
                {title || t('publicNotebook.untitled')}
              </option>
            ))}
          </select>
        )}
      </header>
    </>
  )
}

/** Ids of notes that only the server's search finds: the page has just the beginning of long texts. */
function useServerSearch({ isShortened, findNotes }: PublicNotebook, query: string) {
  // The ids are stored with the query they answer, so that they can't be mistaken for matches of a
  // later query.
  const [result, setResult] = useState({ query: '', ids: noIds })
  // `findNotes` is a dependency, so it must keep its identity between renders. Otherwise each
  // render would restart the timer.
  useEffect(() => {
    // With complete texts the local filter already finds everything, so no request is made.
    if (!isShortened || !query) return
    let isCurrent = true
    // Each change of the query restarts the wait. Typing 'ro' and then 'rom' 100 ms later sends
    // one request, for 'rom'.
    const timer = setTimeout(async () => {
      const ids = new Set(await findNotes(query))
      if (isCurrent) setResult({ query, ids })
    }, searchDelay)
    return () => {
      // Clearing the timer can't stop a request that has already been sent. This flag makes its
      // late answer be ignored.
      isCurrent = false
      clearTimeout(timer)
    }
  }, [isShortened, findNotes, query])

  // Derived instead of stored, so old ids stop counting in the same render in which the query
  // changes. A failed search also ends the waiting, because `findNotes` then resolves to an empty
  // list.
  const hasResponse = result.query === query
  return {
    serverMatches: hasResponse ? result.ids : noIds,
    isSearching: !!isShortened && !!query && !hasResponse,
  }
}
