/*
 * Renders a note as React elements, whole or in segments, and connects its links and task
 * checkboxes to positions in the source. The source, with any extra definitions appended, is
 * prepared once per change and then split if it is dense or long. Each segment waits behind a
 * placeholder of estimated height until it comes near the viewport or the page is printed, and
 * then goes through the same Markdown pipeline as an unsplit note. Heading ids, scrolling and task
 * changes reach the rendered elements through a context.
 */
import clsx from 'clsx'
import {
  memo,
  type Ref,
  type RefObject,
  useCallback,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import { useTranslation } from 'react-i18next'
import Markdown, { type Options } from 'react-markdown'
import rehypeRaw from 'rehype-raw'
import rehypeSanitize from 'rehype-sanitize'
import { installFormulaCopyHandler } from '@/content/copyFormula'
import { isAllowedLinkHref } from '@/content/linkUrls'
import { useLatest } from '@/lib/useLatest'
import { useIsPrinting } from '@/ui/useIsPrinting'
import { useSelectAll } from '@/ui/useSelectAll'
import { PreviewContext, type PreviewContextValue, SegmentStartContext } from './context'
import { previewElements } from './elements'
import { collectHeadingAnchors } from './headingAnchors'
import { type PreparedMarkdown, prepareMarkdown } from './prepareMarkdown'
import { createRemarkPlugins } from './remarkPlugins'
import { rehypeRestoreMarkup } from './restoreMarkup'
import { previewSchema } from './sanitizeSchema'
import { scrollPreviewToPosition } from './scrollPreview'
import { isDense, type MarkdownSegment, minSegmentedLength, splitMarkdownSegments } from './segments'
import { splitWithDefinitions } from './splitWithDefinitions'
import { remarkStandaloneFootnotes } from './standaloneFootnotes'
import { findMarkdownTasks } from './tasks'
import '@/editor/editor.css'
import '@/editor/nodes/nodes.css'
import '@/editor/nodes/callouts.css'
import '@/editor/nodes/code/codeThemes.css'
import '@/editor/nodes/code/code.css'
import './preview.css'
import '@/editor/texts'

interface MarkdownPreviewProps {
  markdown: string | null | undefined
  className?: string
  /** Uses the full width instead of a centered column. */
  compact?: boolean
  containerRef?: Ref<HTMLDivElement>
  /** Ctrl+A selects this text unless another one contains the selection. */
  isMain?: boolean
  /** The element that scrolls the text. By default, the preview itself. */
  scroller?: RefObject<HTMLElement | null>
  /** `index` is the number of the task as counted by `findMarkdownTasks`. Without this, tasks can't be checked. */
  onTaskCheckboxChange?(index: number, checked: boolean): void
  /** For separately rendered blocks: definitions from the rest of the note, see `remarkStandaloneFootnotes`. */
  definitions?: string
  /** For separately rendered blocks: called for links within the note. */
  onAnchor?(id: string): void
}

interface RenderedMarkdownProps {
  text: string
  source: string
  prepared: PreparedMarkdown
}

/**
 * Segments are rendered from 1000 pixels above to 1000 pixels below the visible area, so that
 * scrolling rarely meets a placeholder.
 */
const renderMargin = '1000px 0px'
/** Estimated line height of text that isn't rendered yet. */
const lineHeight = 24

/** Renders Markdown. `data-md-pos` attributes contain positions in the source. */
export function MarkdownPreview({
  markdown,
  className,
  compact = false,
  isMain = false,
  containerRef,
  scroller,
  onTaskCheckboxChange,
  definitions = '',
  onAnchor,
}: MarkdownPreviewProps) {
  const { t } = useTranslation()
  const source = markdown ?? ''
  const container = useRef<HTMLDivElement | null>(null)
  useSelectAll(() => container.current, { isMain })
  useEffect(installFormulaCopyHandler, [])
  // One element serves two refs: the own one for scrolling and selecting, and that of the caller,
  // which may be a function or an object. A stable callback keeps React from detaching and
  // attaching both on every render.
  const setContainer = useCallback(
    (element: HTMLDivElement | null) => {
      container.current = element
      if (typeof containerRef === 'function') containerRef(element)
      else if (containerRef) containerRef.current = element
    },
    [containerRef],
  )

  const { prepared, segments, anchors } = useMemo(() => {
    // Definitions go after the source, so they don't shift the offsets of the note's own text.
    const prepared = prepareMarkdown(definitions ? `${source}\n\n${definitions}` : source)
    // Dense text without extra definitions is split whatever its length. Other text is split only
    // from the minimum length on, and null means that it is rendered as a whole.
    const isLong = source.length >= minSegmentedLength
    return {
      prepared,
      segments:
        !definitions && isDense(source)
          ? splitWithDefinitions(prepared)
          : isLong
            ? splitMarkdownSegments(prepared.text)
            : null,
      anchors: collectHeadingAnchors(source),
    }
  }, [source, definitions])

  // The task callback reads the source and handler from here when it is called. It can therefore
  // stay the same while they change, without renewing the context value for its consumers.
  const latest = useLatest({ source, onTaskCheckboxChange })
  const canCheckTasks = onTaskCheckboxChange !== undefined
  const context = useMemo<PreviewContextValue>(
    () => ({
      headingIds: new Map(anchors.map(({ pos, id }) => [pos, id])),
      scrollToAnchor: (id) => {
        if (onAnchor) {
          onAnchor(id)
          return
        }
        // Heading positions come from the source, so a heading is found even while its segment is
        // still a placeholder. Other ids are looked up in the document, which requires their
        // element to be rendered.
        const position = anchors.find((anchor) => anchor.id === id)?.pos
        if (!container.current) return
        if (position !== undefined) scrollPreviewToPosition(container.current, position)
        // Footnotes have ids too.
        else container.current.querySelector(`#${CSS.escape(id)}`)?.scrollIntoView({ block: 'center' })
      },
      onTaskChange: canCheckTasks
        ? (position, checked) => {
            // Checkboxes report a source position, but the caller expects a number. With tasks at
            // positions 0 and 12, position 12 becomes index 1. If no task starts there in the
            // current source, the change is dropped.
            const index = findMarkdownTasks(latest.current.source).findIndex(({ pos }) => pos === position)
            if (index !== -1) latest.current.onTaskCheckboxChange?.(index, checked)
          }
        : undefined,
    }),
    [anchors, canCheckTasks, onAnchor],
  )
  return (
    <div
      ref={setContainer}
      className={clsx('sorna-md-preview outline-none', !scroller && 'h-full overflow-y-auto', className)}
    >
      {source.trim() ? (
        <PreviewContext value={context}>
          <div
            className={clsx('note-text', compact ? 'px-6 py-4' : 'mx-auto max-w-[860px] px-6 py-5 max-md:px-[18px]')}
          >
            {segments ? (
              segments.map((segment) => (
                <Segment
                  key={segment.id}
                  segment={segment}
                  source={source}
                  prepared={prepared}
                  scroller={scroller ?? container}
                />
              ))
            ) : (
              <RenderedMarkdown text={prepared.text} source={source} prepared={prepared} />
            )}
          </div>
        </PreviewContext>
      ) : (
        <p className="flex h-full items-center justify-center text-tertiary">{t('markdown.preview.empty')}</p>
      )}
    </div>
  )
}

/**
 * `memo` avoids parsing the Markdown again when a segment only updates its height. This needs
 * `prepared` to remain the same object between renders.
 */
const RenderedMarkdown = memo(function RenderedMarkdown({ text, source, prepared }: RenderedMarkdownProps) {
  const { t } = useTranslation()
  // Parsing and sanitizing HTML is skipped unless something looks like a tag or an HTML comment:
  // "a < b" doesn't match, "<br>" does.
  const hasHtml = /<(?:\/?[a-z][^<>]*>|!--)/i.test(text)
  const remarkPlugins = createRemarkPlugins(source)
  // A text longer than its source is taken to have definitions at its end, and `ownLength` tells
  // the plugin how long the part before them is.
  if (text.length > source.length) remarkPlugins.push([remarkStandaloneFootnotes, { ownLength: source.length }])
  // The order matters: raw HTML must become nodes before the schema can filter them, and markup is
  // restored last, so its result doesn't pass through the schema.
  const rehypePlugins: Options['rehypePlugins'] = [
    ...(hasHtml ? [rehypeRaw, [rehypeSanitize, previewSchema] as [typeof rehypeSanitize, typeof previewSchema]] : []),
    [rehypeRestoreMarkup, prepared],
  ]
  return (
    <Markdown
      remarkPlugins={remarkPlugins}
      rehypePlugins={rehypePlugins}
      remarkRehypeOptions={{
        clobberPrefix: '',
        footnoteLabel: t('slash.footnote'),
        footnoteBackLabel: t('footnote.back'),
      }}
      components={previewElements}
      urlTransform={filterUrl}
    >
      {text}
    </Markdown>
  )
})

/** Checks addresses of links and media. Media may also be relative to the page. */
function filterUrl(url: string, key: string): string | undefined {
  if (key === 'href') return isAllowedLinkHref(url) ? url : undefined
  return !/^[a-z][a-z0-9+.-]*:/i.test(url) || /^(?:https?|blob|data):/i.test(url) ? url : undefined
}

interface SegmentProps {
  segment: MarkdownSegment & { text?: string }
  source: string
  prepared: PreparedMarkdown
  scroller: RefObject<HTMLElement | null>
}

/** Renders a segment of a long text when it is near the viewport. Its `text` includes definitions of other segments. */
function Segment({ segment, source, prepared, scroller }: SegmentProps) {
  const { id, start, end, markdown, text, isPlainText } = segment
  const element = useRef<HTMLElement>(null)
  // The first segment is rendered at once. Without IntersectionObserver, all of them are, since
  // nothing would reveal them later.
  const [isNear, setNear] = useState(start === 0 || typeof IntersectionObserver === 'undefined')
  const isPrinting = useIsPrinting()
  // First guess until the segment is measured: 480 pixels, or with its own `text` the number of
  // lines times 24, so 10 lines reserve 240.
  const [height, setHeight] = useState(text === undefined ? 480 : markdown.split('\n').length * lineHeight)

  useEffect(() => {
    if (!element.current || typeof IntersectionObserver === 'undefined') return
    // The scroller is read in the effect because its ref is still empty during the first render.
    const options = { root: scroller.current, rootMargin: renderMargin }
    // Several changes may arrive together, and the last entry is the newest. A segment that moves
    // far away becomes a placeholder again.
    const observer = new IntersectionObserver((entries) => setNear(entries.at(-1)?.isIntersecting ?? true), options)
    observer.observe(element.current)
    return () => observer.disconnect()
  }, [scroller])

  // biome-ignore lint/correctness/useExhaustiveDependencies: measures again after changes of the text
  useLayoutEffect(() => {
    // Only rendered content is measured. A result of 0, as for a hidden preview, keeps the
    // previous height so that the placeholder doesn't collapse.
    const measured = isNear ? Math.ceil(element.current?.getBoundingClientRect().height ?? 0) : 0
    if (measured > 0) setHeight(measured)
  }, [isNear, markdown])
  // The section stays mounted around content and placeholder, so the observer keeps its target.
  // Offsets in a slice count from 0, which is why the start is handed down: offset 20 in a segment
  // starting at 5000 is position 5020.
  return (
    <section
      ref={element}
      data-markdown-segment={id}
      data-md-pos={start}
      data-md-segment-start={start}
      data-md-segment-end={end}
      style={{ contentVisibility: 'auto', containIntrinsicSize: `auto ${height}px` }}
    >
      {isNear || isPrinting ? (
        <SegmentStartContext value={start}>
          {isPlainText ? (
            <p className="whitespace-pre-wrap break-words">{source.slice(start, end)}</p>
          ) : (
            <RenderedMarkdown text={text ?? markdown} source={source.slice(start, end)} prepared={prepared} />
          )}
        </SegmentStartContext>
      ) : (
        <div aria-hidden style={{ height }} />
      )}
    </section>
  )
}
