/*
 * Shows one shared note to a guest, from loading and the password prompt to reading, commenting
 * and editing. `useSharedNote` supplies the note and its access state, and `useGuestEditing`
 * builds on it to supply the editing session, whose presence switches the page from rendered text
 * to an editor. Rendered text reports its element back, from which the outline's headings are
 * collected. Texts that the guest wrote but that didn't reach the note are gathered once and shown
 * on every screen except the loading one.
 */
import clsx from 'clsx'
import { CloudOff, FileLock2 } from 'lucide-react'
import { type CSSProperties, type RefObject, useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { showAtTop } from '@/markdown/preview/showAtTop'
import { EmptyState } from '@/ui/EmptyState'
import { Spinner } from '@/ui/Spinner'
import { useIsPhone } from '@/ui/useIsPhone'
import { editorOf } from './guestEditors'
import {
  collectSharedHeadings,
  findInSharedText,
  OutlineSheet,
  SHARE_HEADER_OFFSET,
  type SharedHeading,
  SharedNoteOutline,
  useActiveHeading,
} from './Outline'
import { PasswordScreen } from './PasswordScreen'
import { SharedComments } from './SharedComments'
import { SharedNoteHeader } from './SharedNoteHeader'
import { SharedText } from './SharedText'
import { LinkTitles } from './text/SharedMarkdown'
import { UnsavedGuestTexts } from './UnsavedGuestTexts'
import { useUnsendableComment } from './useGuestComment'
import { type AskForName, canGuestEdit, useGuestEditing } from './useGuestEditing'
import { useSharedNote } from './useSharedNote'
import { useViewer } from './useViewer'
import './texts'

/**
 * Hands the offset to the style sheets, so that they and the outline code use the same number. The
 * cast is needed because `CSSProperties` doesn't know custom properties.
 */
const layoutStyle = { '--share-header-offset': `${SHARE_HEADER_OFFSET}px` } as CSSProperties

/**
 * A single shared array, so that `useActiveHeading` gets the same reference in each render without
 * headings. A literal `[]` would be a new value every time.
 */
const noHeadings: readonly SharedHeading[] = []

/**
 * All hooks run before the first early return, as React requires the same hooks in every render.
 * The returns below are ordered: first load, error, password, nothing to show, then the note
 * itself.
 */
export function SharedNoteView({ shareToken, askName }: { shareToken: string; askName: AskForName }) {
  const { t } = useTranslation()
  const shared = useSharedNote(shareToken)
  const { info, note, isLoading, loadError, needsPassword } = shared
  const viewer = useViewer()
  const editing = useGuestEditing(shareToken, shared, viewer, askName)
  const { session } = editing
  // Without a note the permission is undefined, which differs from 'view', so this is true while
  // loading. The next line therefore also checks `isLoading`, and treats comments as impossible
  // only after an error or for a note that is view-only.
  const canComment = !loadError && note?.permission !== 'view'
  const unsendable = useUnsendableComment(shareToken, !isLoading && !canComment)
  // Puts a comment that can no longer be sent next to the set-aside note texts. It is later told
  // apart by object identity, so it must be added as is and not copied.
  const unsavedDrafts = [...editing.aside, ...(unsendable.draft ? [unsendable.draft] : [])]
  const scroller = useRef<HTMLDivElement>(null)
  const title = useRef<HTMLHeadingElement>(null)
  const comments = useRef<HTMLElement>(null)
  const [collectedHeadings, setCollectedHeadings] = useState(noHeadings)
  // The editor replaces the rendered text during a session, so the collected headings would point
  // to elements that are gone. Hiding them here also removes the outline, its sheet and the header
  // button.
  const headings = session ? noHeadings : collectedHeadings
  const [activeId, setActiveId] = useActiveHeading(headings, scroller)
  const [isOutlineOpen, setOutlineOpen] = useState(false)
  const [areCommentsOpen, setCommentsOpen] = useState(false)
  // The heading exists only in reading mode, so there is nothing to observe during a session.
  const isTitlePassed = useTitlePassed(scroller, title, note !== null && !session)
  const isPhone = useIsPhone()
  /** Links show the titles of readable notes. A guest can only read this one. */
  const { noteId = '', title: noteTitle = '' } = note ?? {}
  // Memoized by id and title, so that consumers of `LinkTitles` don't render again when something
  // else in the note changes.
  const linkTitles = useMemo(() => new Map([[noteId, noteTitle]]), [noteId, noteTitle])

  // Must keep its identity: `ContentEffects` lists it as a dependency, and a new function in each
  // render would run that effect again.
  const onTextRendered = useCallback((content: HTMLElement) => {
    const next = collectSharedHeadings(content)
    // Long Markdown reports twice, and a reload may yield the same headings. Returning the old
    // array when nothing differs lets React skip the update.
    setCollectedHeadings((before) => (JSON.stringify(before) === JSON.stringify(next) ? before : next))
  }, [])

  // On phones the comments are stacked below the text, where opening them would go unnoticed, so
  // they are scrolled into view. On wider screens they appear beside the text.
  useEffect(() => {
    if (areCommentsOpen && isPhone) comments.current?.scrollIntoView({ behavior: 'smooth', block: 'start' })
  }, [areCommentsOpen, isPhone])

  // Marks the heading at once instead of waiting for the scrolling. If the heading is no longer in
  // the text, only the mark changes.
  const goTo = (id: string) => {
    setActiveId(id)
    const heading = findInSharedText(id)
    if (heading) showAtTop(heading, 'smooth')
  }

  // One element reused by the error screen, the password screen, the editor and the article, or
  // `false` if there are no drafts. The unsendable comment can't be continued in an editor and is
  // removed by its own hook, and all other drafts go to `editing`.
  const unsavedTexts = unsavedDrafts.length > 0 && (
    <UnsavedGuestTexts
      drafts={unsavedDrafts}
      savedTitle={note?.title}
      isContinuable={(draft) => draft !== unsendable.draft && editing.isContinuable(draft)}
      onContinue={(draft) => void editing.startGuestEditing(draft)}
      onDrop={(draft) => (draft === unsendable.draft ? unsendable.remove() : editing.dropDraft(draft))}
    />
  )

  // Applies to the first load only. When a note is already there, loading again leaves it on the
  // screen.
  if (isLoading && !note) {
    return (
      <main role="status" className="flex h-dvh flex-col items-center justify-center gap-3 bg-bg text-tertiary">
        <Spinner className="size-5" />
        {t('guestPage.loading')}
      </main>
    )
  }
  // Comes before the note, so an error hides a note that was already loaded. The icon differs
  // between these cases: a locked file if there was a note, a cloud if nothing arrived.
  if (loadError) {
    return (
      <main className="grid h-dvh content-center justify-items-center bg-bg">
        <EmptyState
          failed
          icon={note ? <FileLock2 /> : <CloudOff />}
          title={<span className="text-primary text-xl">{t('guestPage.noAccess')}</span>}
          description={loadError}
          action={
            <a href="/" data-variant="outline" className="ui-button">
              {t('guestPage.home')}
            </a>
          }
        />
        {unsavedTexts}
      </main>
    )
  }
  // The prompt needs `info`, which can be known before the note is.
  if (needsPassword && info) {
    return (
      <PasswordScreen info={info} submit={shared.submitSharePassword}>
        {unsavedTexts}
      </PasswordScreen>
    )
  }
  if (!note || !info) return null

  // Follows the format of the session's copy of the note. The editor below is keyed by
  // `session.key`, so a new session mounts a fresh editor, and the key sent along with each save
  // tells which session it belongs to.
  const Editor = editorOf(session?.note.contentFormat)
  return (
    <div
      ref={scroller}
      style={layoutStyle}
      className={clsx('h-dvh bg-bg text-base', session ? 'flex flex-col' : 'overflow-y-auto overflow-x-hidden')}
    >
      <SharedNoteHeader
        ownerName={info.ownerName}
        shared={shared}
        editing={editing}
        viewerName={viewer?.name ?? ''}
        isTitleShown={session !== null || isTitlePassed}
        canComment={canComment}
        canEdit={canGuestEdit(note)}
        areCommentsOpen={areCommentsOpen}
        onToggleComments={() => setCommentsOpen(!areCommentsOpen)}
        onOpenOutline={headings.length > 0 ? () => setOutlineOpen(true) : undefined}
        onRename={() => void askName('edit', editing.nickname)}
      />
      <div className={clsx('flex max-md:flex-col', session && 'min-h-0 flex-1 max-md:overflow-y-auto')}>
        {headings.length > 0 && <SharedNoteOutline headings={headings} activeId={activeId} onChoose={goTo} />}
        {session ? (
          <div className="flex min-w-0 flex-1 flex-col max-md:h-full max-md:flex-none">
            {unsavedTexts && <div className="px-4 pt-3">{unsavedTexts}</div>}
            <div className="shared-note-editor min-h-0 flex-1">
              <Editor
                key={session.key}
                ref={editing.editor}
                note={session.note}
                editable={!note.isLocked}
                isGuest
                onUpdate={(update) => editing.saveGuestEdit(session.key, update)}
                onTitleTyping={() => void editing.editor.current?.flushSave()}
              />
            </div>
          </div>
        ) : (
          <main className="min-w-0 flex-1 px-10 pt-9 max-md:px-[18px] max-md:pt-[22px]">
            <article className="mx-auto max-w-[720px]">
              {unsavedTexts}
              <h1
                ref={title}
                className="mb-2 break-words font-bold text-3xl text-pm-heading leading-[1.25] tracking-tight max-md:text-[25px]"
              >
                {note.title || t('guestPage.untitled')}
              </h1>
              <LinkTitles value={linkTitles}>
                <SharedText note={note} onRendered={onTextRendered} />
              </LinkTitles>
              <p className={clsx('mt-11 mb-6 text-center text-quaternary text-sm', areCommentsOpen && 'max-md:hidden')}>
                {t('guestPage.via')}
              </p>
            </article>
          </main>
        )}
        {canComment && areCommentsOpen && (
          <SharedComments ref={comments} shareToken={shareToken} shared={shared} nickname={editing.nickname} />
        )}
      </div>
      {isOutlineOpen && headings.length > 0 && (
        <OutlineSheet headings={headings} activeId={activeId} onChoose={goTo} onClose={() => setOutlineOpen(false)} />
      )}
    </div>
  )
}

/** Whether the title was scrolled out of view, so that the header shows it. */
function useTitlePassed(
  scroller: RefObject<HTMLElement | null>,
  title: RefObject<HTMLElement | null>,
  isShown: boolean,
): boolean {
  // Keeps its last value when the title is no longer shown. The caller doesn't rely on it then,
  // since a session shows the title anyway, and a new observer reports the current position as
  // soon as it starts.
  const [isPassed, setPassed] = useState(false)
  useEffect(() => {
    // Without a title element or browser support the title simply counts as not passed.
    if (!isShown || !title.current || typeof IntersectionObserver === 'undefined') return
    // The bar covers the top 56px of the scroller, 55px of header and 1px of border. The negative
    // margin cuts that strip off, so a title hidden behind the bar counts as out of view.
    const options = { root: scroller.current, rootMargin: '-56px 0px 0px' }
    // Compares with `false` so that a missing entry doesn't count as passed.
    const observer = new IntersectionObserver(([entry]) => setPassed(entry?.isIntersecting === false), options)
    observer.observe(title.current)
    return () => observer.disconnect()
  }, [scroller, title, isShown])

  return isPassed
}
