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
import { sanitizeSharedHtml } from '@/content/sanitize'
import { frameSidewaysPictures } from '@/content/turnedPictures'
import { PictureViewer, type ZoomRules } from '@/ui/PictureViewer'
import { useSelectAll } from '@/ui/useSelectAll'
import { handleSharedContentClick, markSharedLinks, type OpenPictures, sizeSharedImages } from './contentClicks'
import { drawSharedDiagrams, mountSharedPlayers, typesetSharedMath } from './text/finishing'
import { prepareRendering, renderSharedPieces } from './text/renderContent'
import { LinkTitles, useSharedMarkdown } from './text/SharedMarkdown'
import '@/editor/editor.css'
import '@/editor/nodes/nodes.css'
import '@/editor/nodes/callouts.css'
import '@/editor/nodes/code/codeThemes.css'
import '@/editor/nodes/code/code.css'
import './sharedText.css'

interface SharedTextProps {
  copy: Pick<SharedNoteContent, 'content' | 'contentFormat'>
  /**
   * Called once the text is in the page; formulas and diagrams may follow later. Called twice for long texts: after the
   * first screens, and after the rest.
   */
  onDrawn(content: HTMLElement): void
}

const zoom: ZoomRules = {
  smallest: 0.25,
  largest: 4,
  wheel: (scale, direction) => scale * (direction > 0 ? 1.1 : 0.9),
  wheelNeedsCtrl: true,
}

/** Lets the browser paint the beginning of a long text before the rest is added, in milliseconds. */
const restDelay = 50

export function SharedText({ copy, onDrawn }: SharedTextProps) {
  const { content, contentFormat } = copy
  const [shown, setShown] = useState<OpenPictures | null>(null)
  const isMarkdown = contentFormat === 'markdown' || detectFormat(content) === 'md'
  const showPicture = (event: MouseEvent) => {
    const pictures = handleSharedContentClick(event.nativeEvent)
    if (pictures) setShown(pictures)
  }

  const shared = {
    className: clsx('note-text shared-note-content', isMarkdown && 'shared-note-markdown'),
    onClick: showPicture,
  }
  return (
    <>
      {isMarkdown ? (
        <SharedMarkdown {...shared} content={content} onDrawn={onDrawn} />
      ) : (
        <SharedHtml {...shared} content={content} onDrawn={onDrawn} />
      )}
      {shown && <PictureViewer {...shown} zoom={zoom} isGallery onClose={() => setShown(null)} />}
    </>
  )
}

interface TextProps {
  content: string
  className: string
  onClick(event: MouseEvent): void
  onDrawn: SharedTextProps['onDrawn']
}

function SharedMarkdown({ content, onDrawn, ...rest }: TextProps) {
  const element = useRef<HTMLDivElement>(null)
  useSelectAll(element, true)
  const { text, isWhole } = useSharedMarkdown(content)
  return (
    <>
      <div {...rest} ref={element}>
        {text}
      </div>
      <Finished key={String(isWhole)} content={content} element={element} onDrawn={onDrawn} />
    </>
  )
}

/** Rich text. Its HTML is set outside of React, since rendering again would remove the formulas. */
function SharedHtml({ content, onDrawn, ...others }: TextProps) {
  const element = useRef<HTMLDivElement>(null)
  useSelectAll(element, true)
  /** `rest`: HTML that is added after the first paint. */
  const [drawn, setDrawn] = useState<{ content: string; rest: string } | null>(null)
  const titles = use(LinkTitles)
  const renderPieces = useEffectEvent(() => renderSharedPieces(content, titles))
  useEffect(() => {
    let isCurrent = true
    void prepareRendering(content).then(() => {
      if (!isCurrent) return
      const [beginning, rest] = renderPieces()
      element.current?.replaceChildren(sanitizeSharedHtml(beginning))
      setDrawn({ content, rest })
    })
    return () => {
      isCurrent = false
    }
  }, [content])

  useEffect(() => {
    if (!drawn?.rest) return
    const timer = setTimeout(() => {
      element.current?.append(sanitizeSharedHtml(drawn.rest))
      setDrawn({ ...drawn, rest: '' })
    }, restDelay)
    return () => clearTimeout(timer)
  }, [drawn])
  return (
    <>
      <div {...others} ref={element} />
      {drawn && (
        <Finished key={String(drawn.rest === '')} content={drawn.content} element={element} onDrawn={onDrawn} />
      )}
    </>
  )
}

interface FinishedProps {
  content: string
  element: RefObject<HTMLDivElement | null>
  onDrawn: SharedTextProps['onDrawn']
}

/** Adds links, players, formulas and diagrams to the text. Rendered after it, so that its effects run later. */
function Finished({ content, element, onDrawn }: FinishedProps) {
  const notes = use(LinkTitles)
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each text
  useLayoutEffect(() => {
    if (!element.current) return
    markSharedLinks(element.current, notes)
    onDrawn(element.current)
  }, [content, element, onDrawn])

  // biome-ignore lint/correctness/useExhaustiveDependencies: once for every text
  useEffect(() => {
    const container = element.current
    if (!container) return
    mountSharedPlayers(container)
    const frame = requestAnimationFrame(() => {
      sizeSharedImages(container)
      frameSidewaysPictures(container)
    })
    const cancels = [typesetSharedMath(container), drawSharedDiagrams(container)]
    return () => {
      cancelAnimationFrame(frame)
      for (const cancel of cancels) cancel()
    }
  }, [content, element])
  return null
}
