/*
 * Shows a published notebook to a visitor, from the first loading screen to reading its notes.
 * `PublicNotebookView` gets everything from `usePublicNotebook` and picks one screen by its
 * `state`: waiting, failure, secret form or reader. `NotebookReader` places the tree, the open
 * note with its comments, and an outline side by side. The outline is built from the rendered
 * text: `SharedText` reports its content, the headings are collected from it, and choosing one
 * scrolls back to that place.
 */
import { CloudOff, Lock } from 'lucide-react'
import {
  type CSSProperties,
  type MouseEvent,
  type ReactNode,
  type SubmitEvent,
  useCallback,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import { useTranslation } from 'react-i18next'
import { attachmentIdFromUrl } from '@/api/attachmentAccess'
import type { PublicNote } from '@/api/routes/publication'
import { formatDayAndTime } from '@/lib/formatDate'
import { showAtTop } from '@/markdown/preview/showAtTop'
import { toast } from '@/shell/feedback'
import { buildAppPathUrl } from '@/shell/paths'
import { Badge } from '@/ui/Badge'
import { Button } from '@/ui/Button'
import { EmptyState } from '@/ui/EmptyState'
import { IconText } from '@/ui/IconText'
import { Input } from '@/ui/Input'
import { Spinner, WaitingLine } from '@/ui/Spinner'
import {
  collectSharedHeadings,
  findInSharedText,
  Headings,
  type SharedHeading,
  useActiveHeading,
} from '../guest/Outline'
import { SharedText } from '../guest/SharedText'
import { LinkTitles } from '../guest/text/SharedMarkdown'
import { PublicComments } from './PublicComments'
import { PublicTree } from './PublicTree'
import { UnsendableComments } from './UnsendableComments'
import { type PublicNotebook, usePublicNotebook } from './usePublicNotebook'
import './texts'

/**
 * The cast is needed because `CSSProperties` does not know custom properties.
 */
const layoutStyle = { '--share-header-offset': '24px' } as CSSProperties
/**
 * One shared list, so `useActiveHeading` gets the same reference at each render while no note is
 * open.
 */
const noHeadings: readonly SharedHeading[] = []

export function PublicNotebookView({ token }: { token: string }) {
  const { t } = useTranslation()
  const notebook = usePublicNotebook(token)
  const { info, state } = notebook
  const publicSpaceLink = (
    <a href={buildAppPathUrl('/public')} data-variant="outline" className="ui-button">
      {t('publicNotebook.toSpace')}
    </a>
  )
  // Applies only while there is no note yet; loading with a note already open does not replace the
  // reader with this screen.
  if (state === 'loading' && !notebook.note) {
    return (
      <main role="status" className="flex h-dvh flex-col items-center justify-center gap-3 bg-bg text-tertiary">
        <Spinner className="size-5" />
        {t('publicNotebook.loading')}
      </main>
    )
  }
  // An object as state carries a failure text. Missing `info` is treated the same way with a
  // general text, so the screens below can count on `info` and a plain string state.
  if (typeof state === 'object' || !info) {
    return (
      <main className="grid h-dvh content-center justify-items-center bg-bg px-4">
        <EmptyState
          failed
          icon={<CloudOff />}
          title={<span className="text-primary text-xl">{t('publicNotebook.noAccess')}</span>}
          description={typeof state === 'object' ? state.failure : t('publicNotebook.gone')}
          action={publicSpaceLink}
        />
        <UnsendableComments token={token} />
      </main>
    )
  }
  if (state === 'secret') return <SecretForm notebook={notebook} publicSpaceLink={publicSpaceLink} />
  return <NotebookReader notebook={notebook} />
}

/**
 * Does not look at the outcome of the check: the parent shows another screen once `state` is no
 * longer 'secret'.
 */
function SecretForm({ notebook, publicSpaceLink }: { notebook: PublicNotebook; publicSpaceLink: ReactNode }) {
  const { t } = useTranslation()
  const { info, verifySecret } = notebook
  const [secret, setSecret] = useState('')
  const [isChecking, setChecking] = useState(false)
  // Modes other than 'code' get the password wording.
  const hint = t(info?.accessMode === 'code' ? 'publicNotebook.enterCode' : 'publicNotebook.enterPassword')
  const submit = async (event: SubmitEvent) => {
    event.preventDefault()
    // Stops blank input and a second submission while the first is being checked.
    if (!secret.trim() || isChecking) return
    setChecking(true)
    await verifySecret(secret)
    // The typed text is kept, so a mistaken secret can be corrected instead of entered anew.
    setChecking(false)
  }
  // An empty icon also falls back to the books, because of `||`. The label uses `??`, so only null
  // or undefined gives the general word. The input hides its characters in 'password' mode only; a
  // code stays readable.
  return (
    <main className="grid h-dvh content-center justify-items-center overflow-y-auto bg-bg px-6 pb-[8vh] text-base">
      <form onSubmit={submit} className="w-full max-w-80 text-center">
        <Lock className="mx-auto size-[22px] text-tertiary" />
        <h1 className="mt-3.5 mb-1 break-words font-semibold text-xl tracking-tight">
          <IconText text={`${info?.icon || '📚'} ${info?.name}`} />
        </h1>
        <p className="text-tertiary">
          {t('publicNotebook.enterSecret', { secret: info?.secretLabel ?? t('publicNotebook.credential') })}
        </p>
        <Input
          type={info?.accessMode === 'password' ? 'password' : 'text'}
          autoComplete="off"
          autoCapitalize="none"
          autoFocus
          aria-label={hint}
          placeholder={hint}
          value={secret}
          onChange={(event) => setSecret(event.target.value)}
          className="mt-[22px] h-9!"
        />
        <Button type="submit" size="lg" busy={isChecking} disabled={!secret.trim()} className="mt-2 mb-5 w-full">
          {t('publicNotebook.verify')}
        </Button>
        {publicSpaceLink}
      </form>
    </main>
  )
}

function NotebookReader({ notebook }: { notebook: PublicNotebook }) {
  const { t } = useTranslation()
  const { note, notes, isNoteLoading, selectNote } = notebook
  const scroller = useRef<HTMLElement>(null)
  const [headings, setHeadings] = useState(noHeadings)
  // `headings` still holds the last note's entries when no note is open, so the empty list is
  // passed instead.
  const [activeId, setActiveId] = useActiveHeading(note ? headings : noHeadings, scroller)
  const untitled = t('publicNotebook.untitledHeading')
  // Kept between renders so that a change of the active heading does not hand the `LinkTitles`
  // consumers a new map.
  const titlesById = useMemo(() => new Map(notes.map(({ id, title }) => [id, title])), [notes])

  // Keeps its identity unless the wording for untitled headings changes, so `SharedText` does not
  // get a new callback each time the headings are stored.
  const updateHeadings = useCallback(
    (content: HTMLElement) => {
      setHeadings(collectSharedHeadings(content, 'public-heading', untitled))
    },
    [untitled],
  )

  // biome-ignore lint/correctness/useExhaustiveDependencies: scrolls to the top when another note opens
  useLayoutEffect(() => {
    // A layout effect runs before the browser paints, so the new note is not seen at the old
    // scroll position first.
    scroller.current?.scrollTo(0, 0)
  }, [note?.id])

  const goTo = (id: string) => {
    // Marks the entry at once, without waiting for the smooth scrolling to arrive. If the heading
    // is no longer in the text, only the mark changes.
    setActiveId(id)
    const heading = findInSharedText(id)
    if (heading) showAtTop(heading, 'smooth')
  }

  /** Opens links to notes of this notebook in the page. Links to files only work if downloads are allowed. */
  const followLink = (event: MouseEvent) => {
    // The click may land on an element inside the link, such as bold text, so the nearest
    // enclosing link is looked up.
    const link = event.target instanceof Element ? event.target.closest('a[href]') : null
    // The attribute is read as written, not resolved against the page's address. Without a link it
    // is '', which has no note id.
    const address = link?.getAttribute('href') ?? ''
    // Takes the id up to the first other character: 'note:ab-12#part' gives 'ab-12'.
    const noteId = /^note:([\w-]+)/.exec(address)?.[1]
    if (noteId) {
      // Cancelled even if the note is not in the list, since the browser can't open a 'note:'
      // address. Such a click then does nothing.
      event.preventDefault()
      // The handler sits in the capture phase, so stopping here keeps the click from handlers
      // inside the text.
      event.stopPropagation()
      if (notes.some(({ id }) => id === noteId)) selectNote(noteId)
    } else if (!note?.allowDownload && attachmentIdFromUrl(address)) {
      // Reached only for attachments while downloads are off; other links are left alone here.
      event.preventDefault()
      event.stopPropagation()
      toast.info(t('publicNotebook.noDownload'))
    }
  }
  // The text and the comments are keyed by the note's id, so another note mounts them afresh
  // instead of inheriting their state. `SharedText` calls the format 'markdown' where the note
  // says 'md'. With no note open, the middle shows the waiting line during loading and the empty
  // state only if the notebook has no notes; otherwise it stays blank.
  return (
    <div style={layoutStyle} className="flex h-dvh bg-bg text-base max-md:flex-col">
      <PublicTree notebook={notebook} />
      <main ref={scroller} aria-busy={isNoteLoading} className="relative min-h-0 min-w-0 flex-1 overflow-y-auto">
        {note ? (
          <article className="mx-auto max-w-[720px] px-10 pt-9 pb-16 max-md:px-[18px] max-md:pt-5">
            <NoteInfo note={note} />
            <h1 className="mt-1.5 mb-2 break-words font-bold text-3xl text-pm-heading leading-[1.25] tracking-tight max-md:text-[25px]">
              {note.title || t('publicNotebook.untitled')}
            </h1>
            <div onClickCapture={followLink} className="public-notebook-content">
              <LinkTitles value={titlesById}>
                <SharedText
                  key={note.id}
                  note={{
                    content: note.content,
                    contentFormat: note.contentFormat === 'md' ? 'markdown' : note.contentFormat,
                  }}
                  onRendered={updateHeadings}
                />
              </LinkTitles>
            </div>
            <PublicComments key={`comments ${note.id}`} notebook={notebook} note={note} />
          </article>
        ) : isNoteLoading ? (
          <WaitingLine className="py-24">{t('publicNotebook.loadingNote')}</WaitingLine>
        ) : (
          notes.length === 0 && <EmptyState title={t('publicNotebook.noNotes')} className="py-24!" />
        )}
      </main>
      {note && (
        <nav
          aria-label={t('publicNotebook.outline')}
          className="flex w-[220px] shrink-0 flex-col pt-9 pr-4 max-xl:hidden"
        >
          <p className="pb-1.5 pl-3 font-semibold text-tertiary text-xs">{t('publicNotebook.outline')}</p>
          {headings.length === 0 ? (
            <p className="px-3 py-1 text-sm text-tertiary">{t('publicNotebook.noHeadings')}</p>
          ) : (
            <Headings
              headings={headings}
              activeId={activeId}
              onChoose={goTo}
              className="min-h-0 flex-1 overflow-y-auto pb-8"
            />
          )}
        </nav>
      )}
    </div>
  )
}

/**
 * The update text is left out when formatting yields no time. The remark about downloads appears
 * only when they are off.
 */
function NoteInfo({ note }: { note: PublicNote }) {
  const { t } = useTranslation()
  const time = formatDayAndTime(note.updatedAt)
  return (
    <p className="flex flex-wrap items-center gap-1.5 text-sm text-tertiary">
      <Badge tone="success">{t('publicNotebook.isPublished')}</Badge>
      {time && t('publicNotebook.updated', { time })} {!note.allowDownload && t('publicNotebook.noDownloads')}
    </p>
  )
}
