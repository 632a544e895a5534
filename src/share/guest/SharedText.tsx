/*
 * Renders the content of a shared note as Markdown or rich text and adds what plain markup lacks.
 * `SharedText` picks the renderer and owns the picture viewer, which opens when a click handler on
 * the text returns pictures. Both renderers put their text into an element and then mount
 * `ContentEffects`, which prepares links, reports the element through `onRendered`, and adds
 * players, image sizes, formulas and diagrams. That order matters, because these steps work on the
 * finished DOM and not on React elements.
 */
import clsx from 'clsx'
import {
  type MouseEvent,
  type RefObject,
  use,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import type { SharedNoteContent } from '@/api/routes/sharing'
import { detectFormat } from '@/content/formats'
import { sanitizeGuestHtml } from '@/content/sanitize'
import { frameSidewaysPictures } from '@/content/sidewaysPictures'
import { PictureViewer, type ZoomRules } from '@/ui/PictureViewer'
import { selectText, useSelectAll } from '@/ui/useSelectAll'
import { handleSharedContentClick, type OpenPictures, prepareSharedLinks, sizeSharedImages } from './contentClicks'
import { drawSharedDiagrams, mountSharedPlayers, typesetSharedMath } from './text/placeholders'
import { prepareRendering, renderSharedContentHtml } from './text/renderContent'
import { LinkTitles, useSharedMarkdown } from './text/SharedMarkdown'
import '@/editor/editor.css'
import '@/editor/nodes/nodes.css'
import '@/editor/nodes/callouts.css'
import '@/editor/nodes/code/codeThemes.css'
import '@/editor/nodes/code/code.css'
import './sharedText.css'

interface SharedTextProps {
  note: Pick<SharedNoteContent, 'content' | 'contentFormat'>
  /**
   * Called once the text is in the page; formulas and diagrams may follow later. Called twice for long Markdown: after
   * the first screens, and after the rest.
   */
  onRendered(content: HTMLElement): void
}

const zoomRules: ZoomRules = {
  minScale: 0.25,
  maxScale: 4,
  // Each step multiplies the scale, so zooming feels equally fast at any size. One step in and one
  // out don't cancel exactly: 1 becomes 1.1 and then 0.99.
  wheel: (scale, direction) => scale * (direction > 0 ? 1.1 : 0.9),
  wheelNeedsCtrl: true,
}

export function SharedText({ note, onRendered }: SharedTextProps) {
  const { content, contentFormat } = note
  const [gallery, setGallery] = useState<OpenPictures | null>(null)
  // Content that looks like Markdown is treated as such even if its stored format says otherwise.
  // Detection runs only when the format isn't 'markdown'.
  const isMarkdown = contentFormat === 'markdown' || detectFormat(content) === 'md'
  const showPicture = (event: MouseEvent) => {
    // The handler works on DOM events, hence `nativeEvent`. It returns null for anything but a
    // usable picture, and then the viewer stays as it is.
    const pictures = handleSharedContentClick(event.nativeEvent)
    if (pictures) setGallery(pictures)
  }

  const sharedProps = {
    className: clsx('note-text shared-note-content', isMarkdown && 'shared-note-markdown'),
    onClick: showPicture,
  }
  return (
    <>
      {isMarkdown ? (
        <SharedMarkdown {...sharedProps} content={content} onRendered={onRendered} />
      ) : (
        <SharedHtml {...sharedProps} content={content} onRendered={onRendered} />
      )}
      {gallery && <PictureViewer {...gallery} zoom={zoomRules} isGallery onClose={() => setGallery(null)} />}
    </>
  )
}

interface TextProps {
  content: string
  className: string
  onClick(event: MouseEvent): void
  onRendered: SharedTextProps['onRendered']
}

/**
 * React renders this text, possibly in two stages. `content` is the same in both, so
 * `ContentEffects` is keyed by `isComplete`: the change of key mounts it again, and its effects
 * reach the part that was added.
 */
function SharedMarkdown({ content, onRendered, ...rest }: TextProps) {
  const element = useRef<HTMLDivElement>(null)
  const { text, isComplete, renderRest } = useSharedMarkdown(content)
  useSelectAll(() => element.current, {
    isMain: true,
    // The rest must be in the page before the selection is made, or only the beginning of a long
    // text would be selected.
    select() {
      renderRest()
      if (element.current) selectText(element.current)
    },
  })
  return (
    <>
      <div {...rest} ref={element}>
        {text}
      </div>
      <ContentEffects key={String(isComplete)} content={content} element={element} onRendered={onRendered} />
    </>
  )
}

/** Rich text. Its HTML is set outside of React, since rendering again would remove the formulas. */
function SharedHtml({ content, onRendered, ...rest }: TextProps) {
  const element = useRef<HTMLDivElement>(null)
  useSelectAll(() => element.current, { isMain: true })
  // The content whose HTML is in the page, or null before the first. `ContentEffects` gets this
  // instead of `content`, so that its effects wait until the new HTML has been inserted.
  const [renderedContent, setRenderedContent] = useState<string | null>(null)
  const titles = use(LinkTitles)
  // Reads the latest titles without making them a dependency. Otherwise a renamed note would
  // replace the HTML and with it the finished formulas and diagrams.
  const renderHtml = useEffectEvent(() => renderSharedContentHtml(content, titles))
  useEffect(() => {
    // Preparation is asynchronous. If the content changes or the component unmounts meanwhile, the
    // cleanup clears this flag and the late result is dropped instead of overwriting newer text.
    let isCurrent = true
    void prepareRendering(content).then(() => {
      if (!isCurrent) return
      // The HTML passes through the sanitizer before it enters the page. `replaceChildren` removes
      // the previous text in the same step.
      element.current?.replaceChildren(sanitizeGuestHtml(renderHtml()))
      setRenderedContent(content)
    })
    return () => {
      isCurrent = false
    }
  }, [content])
  return (
    <>
      <div {...rest} ref={element} />
      {renderedContent !== null && (
        <ContentEffects content={renderedContent} element={element} onRendered={onRendered} />
      )}
    </>
  )
}

interface ContentEffectsProps {
  content: string
  element: RefObject<HTMLDivElement | null>
  onRendered: SharedTextProps['onRendered']
}

/** Adds links, players, formulas and diagrams to the text. Rendered after it, so that its effects run later. */
function ContentEffects({ content, element, onRendered }: ContentEffectsProps) {
  const linkTitles = use(LinkTitles)
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each text
  useLayoutEffect(() => {
    // A layout effect runs before the browser paints, so links to other notes are never visible as
    // working links first. `onRendered` comes last and sees the prepared links.
    if (!element.current) return
    prepareSharedLinks(element.current, linkTitles)
    onRendered(element.current)
  }, [content, element, onRendered])

  // biome-ignore lint/correctness/useExhaustiveDependencies: once for every text
  useEffect(() => {
    // Kept in a constant so that all steps work on the same element, even those that run in a
    // later frame.
    const container = element.current
    if (!container) return
    mountSharedPlayers(container)
    const frame = requestAnimationFrame(() => {
      sizeSharedImages(container)
      frameSidewaysPictures(container)
    })
    // Both may still be working when the text changes, so each returns a function that stops it.
    // The cleanup calls them and also cancels a frame that hasn't run yet.
    const cancels = [typesetSharedMath(container), drawSharedDiagrams(container)]
    return () => {
      cancelAnimationFrame(frame)
      for (const cancel of cancels) cancel()
    }
  }, [content, element])
  return null
}
