/*
 * Shows the stored plain text of a note in a read-only textarea, below a banner with its size and
 * the reasons for this mode. The pane gets the same kind of handle as from an editor, but nothing
 * behind it writes. Search matches and requested positions take the same path: they are selected
 * in the textarea, which is then scrolled by a measured height. Conversion to Markdown is only
 * requested here, through an app event.
 */
import { type Ref, useEffect, useImperativeHandle, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { formatDocumentSize } from '@/content/runtime'
import type { EditorHandle, NoteEditorInputs } from '@/editor/saveContract'
import { announce } from '@/lib/events'
import { formatNumber } from '@/lib/formatDate'
import { getNoteRuntimeDecision, getOriginalContentFormat } from '@/notes/largeNotePolicy'
import { isTouchDevice } from '@/platform/isTouchDevice'
import { Badge } from '@/ui/Badge'
import { Button } from '@/ui/Button'
import { useSelectAll } from '@/ui/useSelectAll'
import { LargeNoteBanner } from './LargeNoteBanner'
import { runtimeReasonLabel } from './reasonLabels'
import './texts'
import '@/editor/texts'

type ViewerInputs = Pick<NoteEditorInputs, 'note' | 'onHeadingsChange' | 'onEditorReady'> & {
  ref?: Ref<EditorHandle>
  searchQuery?: string
}

/** Shows the plain text of a rich-text note that is too large for any editor. The note isn't changed. */
export function LargeRichTextSafeViewer({ ref, note, onHeadingsChange, onEditorReady, searchQuery }: ViewerInputs) {
  const { t } = useTranslation()

  const textArea = useRef<HTMLTextAreaElement>(null)
  const decision = getNoteRuntimeDecision(note)
  const profile = decision?.profile
  // The notice that replaces an empty text is treated like text afterwards: it is also searched,
  // and counted in the footer.
  const plainText = note.contentText || t('markdown.largeDocument.noPlainText')

  useSelectAll(() => textArea.current, {
    isMain: true,
    // The textarea needs focus for its selection to be the one that is copied. `preventScroll`
    // keeps the surroundings from jumping.
    select() {
      textArea.current?.focus({ preventScroll: true })
      textArea.current?.select()
    },
  })

  useImperativeHandle(
    ref,
    () => ({
      // Nothing is ever pending in a read-only view, so there is nothing to save or discard, and
      // the snapshot is the note as it was passed in. `false` tells the caller that no text was
      // appended.
      flushSave: () => {},
      discardPending: () => {},
      getSnapshot: () => ({ content: note.content, contentText: note.contentText }),
      isReady: () => textArea.current !== null,
      appendMarkdown: () => false,
    }),
    [note],
  )
  // biome-ignore lint/correctness/useExhaustiveDependencies: clears the outline of the previous note
  useEffect(() => onHeadingsChange?.([]), [note.id, onHeadingsChange])
  // Both ends are the same position, so this moves the caret without selecting text. Positions
  // count from the start of the plain text.
  useEffect(() => {
    onEditorReady?.((position) => textArea.current && selectAndScrollTo(textArea.current, position, position))
  }, [onEditorReady])

  // A blank query is an empty string after trimming and ends the search early. Without a match,
  // selection and scroll position stay as they are.
  useEffect(() => {
    const found = searchQuery?.trim() && textArea.current && findMatch(plainText, searchQuery.trim())
    if (found && textArea.current) selectAndScrollTo(textArea.current, ...found)
  }, [searchQuery, plainText])
  // Without a runtime decision, the size comes from the length of `content`, and the badges for
  // characters, nodes and reasons are left out. Notes in the trash get no offer to convert them.
  return (
    <div className="flex h-full flex-col overflow-hidden bg-bg">
      <LargeNoteBanner
        tone="warning"
        title={t('markdown.largeDocument.richTextSafeMode')}
        size={formatDocumentSize(profile?.bytes ?? note.content.length)}
      >
        <p>{t('markdown.largeDocument.richTextSafeModeDesc')}</p>
        <p className="mt-1.5 flex flex-wrap gap-1.5">
          {profile && (
            <>
              <Badge>{formatNumber(profile.characters) + t('largeNoteViewer.characters')}</Badge>
              <Badge>
                {t('largeNoteViewer.about') + formatNumber(profile.approximateNodes) + t('largeNoteViewer.nodes')}
              </Badge>
            </>
          )}
          {decision?.reasons.map((reason) => (
            <Badge key={reason}>{runtimeReasonLabel(reason)}</Badge>
          ))}
        </p>
        {!note.isTrashed && (
          <p className="mt-2 flex flex-wrap items-center gap-3">
            {t('markdown.largeNoteWayOut')}
            <Button size="sm" variant="outline" onClick={() => requestMarkdownConversion(note.id)}>
              {t('markdown.largeNoteConvert')}
            </Button>
          </p>
        )}
      </LargeNoteBanner>
      <div className="flex-none px-6 pt-5 pb-2 max-md:px-[18px] max-md:pt-3">
        <h1 className="wrap-anywhere font-bold text-3xl text-pm-heading tracking-tight max-md:text-2xl">
          {note.title}
        </h1>
        <p className="mt-2 flex flex-wrap items-center gap-1.5">
          <Badge>{getOriginalContentFormat(note) ?? 'tiptap-json'}</Badge>
          <Badge tone="success">{t('markdown.largeDocument.originalProtected')}</Badge>
          {note.tags?.map((tag) => (
            <Badge key={tag.id} tone="accent">
              {tag.name}
            </Badge>
          ))}
        </p>
      </div>
      <textarea
        ref={textArea}
        readOnly
        spellCheck={false}
        value={plainText}
        aria-label={t('markdown.largeDocument.plainTextViewer')}
        className="min-h-0 w-full flex-1 resize-none border-t bg-transparent px-6 py-3 font-mono text-md text-pm-text leading-[23px] outline-none max-md:px-[18px]"
      />
      <div className="flex flex-none flex-wrap items-center gap-x-1.5 border-t px-4 py-1 text-quaternary text-xs tabular-nums">
        <span>{formatNumber(plainText.length) + t('tiptap.chars', { count: plainText.length })}</span>
        <span>·</span>
        <span>{t('markdown.largeDocument.richFeaturesDisabled')}</span>
        <span className="ml-auto">{t('markdown.largeDocument.copyAvailable')}</span>
      </div>
    </div>
  )
}

/**
 * Only announces the wish; the conversion is up to whatever listens for this event.
 */
function requestMarkdownConversion(noteId: string): void {
  announce('sorna:request-note-format-conversion', { noteId, targetFormat: 'markdown' })
}

/**
 * Returns the first match regardless of case, with an exclusive end. It searches the original
 * text, because lowercasing can change lengths: `İ` becomes two units and would shift all later
 * positions. In `one\nİstanbul (Two)`, the query `(two)` gives `[13, 18]`.
 */
function findMatch(text: string, query: string): [from: number, to: number] | null {
  // `(two)` becomes `\(two\)`, so the parentheses are searched for literally. The `u` flag rejects
  // needless escapes such as `\-`, so only characters with a meaning in patterns belong in this
  // set.
  const pattern = query.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')
  const found = new RegExp(pattern, 'iu').exec(text)
  return found && [found.index, found.index + found[0].length]
}

function selectAndScrollTo(textArea: HTMLTextAreaElement, from: number, to: number): void {
  textArea.setSelectionRange(from, to)
  // On touch devices, a mere caret doesn't take the focus, but a match does, since its selection
  // may not show without it.
  if (!isTouchDevice() || from !== to) textArea.focus({ preventScroll: true })
  // Puts the position near the middle: 2300 pixels down in an area 600 high scrolls to 2000. Near
  // the start the result is negative, which the browser treats as 0.
  textArea.scrollTop = measureTextHeight(textArea, textArea.value.slice(0, from)) - textArea.clientHeight / 2
}

/**
 * Finds how far down a position is by laying out the text before it in a hidden copy of the same
 * width, where lines wrap alike. With a height of 0, `scrollHeight` reflects the text and not the
 * box.
 */
function measureTextHeight(textArea: HTMLTextAreaElement, text: string): number {
  const copy = textArea.cloneNode() as HTMLTextAreaElement
  copy.value = text
  Object.assign(copy.style, {
    position: 'absolute',
    visibility: 'hidden',
    width: `${textArea.offsetWidth}px`,
    height: '0',
  })
  // The copy needs to be in the document to have a layout, and beside the original it inherits the
  // same styles. It is removed in the same task, before anything is painted.
  textArea.after(copy)
  const height = copy.scrollHeight
  copy.remove()
  return height
}
