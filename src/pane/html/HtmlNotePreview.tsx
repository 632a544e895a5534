/*
 * Shows a saved web page without letting the user edit it, and reports its headings to the
 * surrounding editor pane. The content decides the way: a full document goes into a sandboxed
 * frame, a fragment into a shadow root below the title and tags. Both ways first prepare the HTML
 * as a string, then build the outline from the rendered elements. The pane gets a callback that
 * scrolls to a heading by its index in that outline.
 */
import { type Ref, useEffect, useImperativeHandle, useLayoutEffect, useMemo, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { resolveAttachmentUrl } from '@/api'
import { isWritableNote } from '@/api/records'
import editorStyles from '@/editor/editor.css?inline'
import { NoteTagBar } from '@/editor/NoteTagBar'
import type { EditorHandle, NoteEditorInputs } from '@/editor/saveContract'
import { decodeUri } from '@/lib/decodeUri'
import { isInCurrentSpace } from '@/notes/notebookPaths'
import { useSelectAll } from '@/ui/useSelectAll'
import clipStyles from './clip.css?inline'
import {
  isFullHtmlDocument,
  prepareHtmlFrameDocument,
  rewriteHtmlImageSources,
  sanitizeHtmlNoteFragment,
} from './htmlNote'
import { buildHtmlOutline, scrollToHtmlHeading } from './htmlOutline'
import '@/editor/editor.css'
import '@/ui/texts'

type HtmlPreviewInputs = Pick<NoteEditorInputs, 'note' | 'onTagsChange' | 'onHeadingsChange' | 'onEditorReady'> & {
  ref?: Ref<EditorHandle>
}

/** Read-only view of a clipped or cloned web page. */
export function HtmlNotePreview({ ref, ...inputs }: HtmlPreviewInputs) {
  const { note } = inputs
  useImperativeHandle(
    ref,
    () => ({
      // Nothing can be edited here, so there is never anything to save or discard.
      flushSave: async () => {},
      discardPending: () => {},
      // Tags are cut out without a replacement, so `<p>a</p><p>b</p>` gives 'ab'.
      getSnapshot: () => ({ content: note.content, contentText: note.content.replace(/<[^>]*>/g, '') }),
      isReady: () => true,
    }),
    [note],
  )
  return isFullHtmlDocument(note.content) ? <FullPage {...inputs} /> : <Clip {...inputs} />
}

/** Shows a full page unchanged, in a sandboxed frame without scripts. */
function FullPage({ note, onHeadingsChange, onEditorReady }: HtmlPreviewInputs) {
  const frame = useRef<HTMLIFrameElement>(null)
  // Preparing comes last, so it also covers what the image step wrote. That step must return the
  // whole document here, including doctype and head.
  const html = useMemo(
    () => prepareHtmlFrameDocument(rewriteHtmlImageSources(note.content, resolveAttachmentUrl, true)),
    [note.content],
  )

  // Parses a separate copy, so the headings are known before the frame has loaded. The ids added
  // to this copy don't reach the frame; `onLoad` builds the outline again from the real document.
  useEffect(() => {
    onHeadingsChange?.(buildHtmlOutline(new DOMParser().parseFromString(html, 'text/html').body))
  }, [html, onHeadingsChange])

  // Looked up on each call, since loading replaces the frame's document. It is readable from here
  // only because the sandbox has `allow-same-origin`.
  const body = () => frame.current?.contentDocument?.body
  useSelectAll(() => frame.current, {
    isMain: true,
    select() {
      const page = body()
      // The selection belongs to the frame's own document, so the focus moves there too, for
      // instance for a following copy.
      frame.current?.contentWindow?.focus()
      if (page) page.ownerDocument.getSelection()?.selectAllChildren(page)
    },
  })
  useEffect(() => {
    onEditorReady?.((index) => {
      // The list is ignored here. The call marks the headings of the current document before
      // scrolling; the index fits because both functions skip the same empty headings.
      buildHtmlOutline(frame.current?.contentDocument?.body)
      scrollToHtmlHeading(frame.current?.contentDocument?.body, index)
    })
  }, [onEditorReady])
  return (
    <iframe
      ref={frame}
      title="HTML Preview"
      sandbox="allow-same-origin allow-popups allow-popups-to-escape-sandbox"
      srcDoc={html}
      onLoad={() => onHeadingsChange?.(buildHtmlOutline(body()))}
      className="min-h-0 w-full flex-1 bg-white"
    />
  )
}

/**
 * Renders the title and tags with React, but fills the clip's container by hand, because React
 * doesn't manage what is inside the shadow root.
 */
function Clip({ note, onTagsChange, onHeadingsChange, onEditorReady }: HtmlPreviewInputs) {
  const { t } = useTranslation()
  const host = useRef<HTMLDivElement>(null)
  const content = useRef<HTMLElement | null>(null)
  // Sanitizes first, then resolves image addresses in what is left. With `false` the result is
  // only the inner HTML of the body.
  const html = useMemo(
    () => rewriteHtmlImageSources(sanitizeHtmlNoteFragment(note.content), resolveAttachmentUrl, false),
    [note.content],
  )

  useSelectAll(() => host.current, {
    isMain: true,
    select: () => content.current && getSelection()?.selectAllChildren(content.current),
  })

  // The shadow root keeps the clip's styles from affecting the application.
  useLayoutEffect(() => {
    if (!host.current) return
    // An element can have only one shadow root, and attaching a second one throws. When `html`
    // changes, the existing root is filled again.
    const root = host.current.shadowRoot ?? host.current.attachShadow({ mode: 'open' })
    // Stylesheets of the application don't reach into a shadow root, so the editor styles are
    // inserted as text. The clip's styles follow them and win where both are equally specific.
    root.innerHTML = `<style>${editorStyles}${clipStyles}</style><div class="html-preview-content note-text"></div>`
    const container = root.querySelector<HTMLElement>('.html-preview-content')
    if (!container) return
    container.innerHTML = html
    // Set in a layout effect, which runs before the normal effects, so the outline below is built
    // from the new container.
    content.current = container
    const onClick = (event: MouseEvent) => openLink(event, root)
    container.addEventListener('click', onClick)
    return () => container.removeEventListener('click', onClick)
  }, [html])

  // biome-ignore lint/correctness/useExhaustiveDependencies: the outline depends on the rendered HTML
  useEffect(() => onHeadingsChange?.(buildHtmlOutline(content.current)), [html, onHeadingsChange])
  // Reads `content.current` only when called, so the callback stays valid after the clip is
  // rendered again.
  useEffect(() => {
    onEditorReady?.((index) => {
      buildHtmlOutline(content.current)
      scrollToHtmlHeading(content.current, index)
    })
  }, [onEditorReady])
  return (
    <div className="note-sheet">
      <article className="note-column">
        <h1 className="font-bold text-3xl text-pm-heading tracking-tight max-md:text-2xl">
          {note.title || t('tiptap.titlePlaceholder')}
        </h1>
        {onTagsChange && (
          <div className="mt-2 mb-4">
            <NoteTagBar
              noteId={note.id}
              noteTags={note.tags ?? []}
              isInOtherSpace={!isInCurrentSpace(note)}
              editable={isWritableNote(note)}
              onTagsChange={onTagsChange}
            />
          </div>
        )}
        {/* Two wrappers: a clip's styles can change the shadow host, but not its parent. */}
        <div className="[contain:layout_paint]">
          <div ref={host} className="[contain:layout_paint]" />
        </div>
      </article>
    </div>
  )
}

/**
 * Handles clicks for the whole clip with one listener. It sits inside the shadow root, where
 * `event.target` is still the real element; outside it would be the host.
 */
function openLink(event: MouseEvent, root: ShadowRoot): void {
  const link = event.target instanceof Element ? event.target.closest('a') : null
  if (!link) return
  // Comes before the check of `href`, so no link in a clip can navigate the application's own
  // window.
  event.preventDefault()
  const href = link.getAttribute('href')
  if (!href) return
  // The browser doesn't search shadow roots for the target of a fragment, so `#end` is looked up
  // in this root.
  if (href.startsWith('#')) root.getElementById(decodeUri(href.slice(1)))?.scrollIntoView()
  else window.open(href, '_blank', 'noopener,noreferrer')
}
