/*
 * Maps the HTML elements of a rendered note to React components. Block components write their
 * source position into `data-md-pos`, while links, code, quotes, spans and divs inspect their
 * address, class or node properties to choose between a plain element and a richer view, such as a
 * note link, diagram, callout or formula. A list item hands its position and id to its checkbox
 * through `TaskItemContext`, and `PreviewContext` supplies what happens when an anchor is followed
 * or a task is checked.
 */
import type { Element } from 'hast'
import { type ComponentProps, type ReactNode, use, useId } from 'react'
import type { Components } from 'react-markdown'
import { attachmentIdFromUrl } from '@/api/attachmentAccess'
import { isCalloutKind } from '@/content/callouts'
import { DeferredMermaidView } from '@/editor/nodes/code/DeferredMermaidView'
import { BlockEmbedCard } from '@/editor/nodes/links/BlockEmbedCard'
import { NoteLinkInline } from '@/editor/nodes/links/NoteLinkInline'
import { MathView } from '@/editor/nodes/math/MathView'
import { showFileDetails } from '@/files/fileDialogs'
import { CodeView } from './CodeView'
import { PreviewContext, TaskItemContext } from './context'
import { ScheduledDiagram } from './diagramScheduler'
import { EmbeddedFrame } from './EmbeddedFrame'
import { headings, useSourcePosition } from './headings'
import { PreviewImage, resolveMediaUrl, VideoFigure } from './media'
import { videoAltPrefix } from './prepareMarkdown'

/* Components of a preview. They keep their identity, so that frames and videos aren't reloaded when text changes. */

type Props<T extends keyof React.JSX.IntrinsicElements> = Omit<ComponentProps<T>, 'ref'> & {
  /**
   * The syntax tree node that react-markdown passes along. Components take it out of their props,
   * so that it doesn't end up as an attribute in the DOM.
   */
  node?: Element
}

const Frame = ({ src = '', title }: Props<'iframe'>) => <EmbeddedFrame src={src} title={title} />

export const previewElements: Components = {
  ...headings,
  p: withPosition('p'),
  ul: withPosition('ul'),
  ol: withPosition('ol'),
  hr: withPosition('hr'),
  details: withPosition('details'),
  li: ListItem,
  a: Link,
  img: Picture,
  span: Span,
  div: Div,
  code: Code,
  pre: Preformatted,
  blockquote: Quote,
  table: Table,
  input: Input,
  iframe: Frame,
  video: Video,
  audio: Audio,
}

/**
 * Must be called once per tag outside rendering, as in the table above: a call during rendering
 * would create a new component type, and React would mount the element again.
 */
function withPosition(Tag: 'p' | 'ul' | 'ol' | 'hr' | 'details') {
  return function PositionedElement({ node, ...rest }: Pick<Props<'div'>, 'node' | 'children' | 'className'>) {
    return <Tag {...rest} data-md-pos={useSourcePosition(node)} />
  }
}

/**
 * Distinguishes three kinds of address: `note:` links to other notes, `#` anchors within this
 * note, and everything else, which opens in a new tab. An empty address belongs to the last kind
 * and is left out, because an empty `href` would point to the current page.
 */
function Link({ node, href = '', children, ...rest }: Props<'a'>) {
  const { scrollToAnchor } = use(PreviewContext)
  if (/^note:/i.test(href)) {
    // An ordinary link keeps its own text.
    const titleMode = node?.properties.dataSornaTitleMode === 'auto' ? 'auto' : 'alias'
    return (
      <NoteLinkInline href={href} titleMode={titleMode}>
        {children}
      </NoteLinkInline>
    )
  }
  if (!href.startsWith('#')) {
    const fileId = attachmentIdFromUrl(href)
    return (
      <a
        {...rest}
        href={href || undefined}
        target="_blank"
        rel="noopener noreferrer"
        onClick={(event) => {
          // The browser follows the link as usual unless it belongs to an attachment and
          // `showFileDetails` reports that it has taken over.
          if (fileId && !event.defaultPrevented && showFileDetails(fileId)) event.preventDefault()
        }}
      >
        {children}
      </a>
    )
  }
  return (
    <a
      {...rest}
      href={href}
      onClick={(event) => {
        event.preventDefault()
        // Addresses may be percent-encoded while heading ids contain plain letters, so
        // `#caf%C3%A9` must become `café`. A malformed escape, as in `#100%`, can't be decoded and
        // is used as written.
        scrollToAnchor(decodeUri(href.slice(1)) ?? href.slice(1))
      }}
    >
      {children}
    </a>
  )
}

function Code({ node, className = '', children, ...rest }: Props<'code'>) {
  const text = textOf(children)
  const language = /language-([^\s]+)/.exec(className)?.[1]?.toLowerCase()
  // Inline and block code both arrive here. A block has a language class or, without one, a text
  // that ends with a line feed, which Markdown rendering adds to code blocks.
  if (!language && !text.endsWith('\n')) return <code {...rest}>{children}</code>
  const code = text.replace(/\n$/, '')
  return language === 'mermaid' ? (
    <ScheduledDiagram>
      <DeferredMermaidView source={code} />
    </ScheduledDiagram>
  ) : (
    <CodeView code={code} language={language ?? 'text'} />
  )
}

/**
 * `Code` draws the whole block, so the `pre` is replaced by a `div` that only carries the
 * position.
 */
function Preformatted({ node, children }: Props<'pre'>) {
  return <div data-md-pos={useSourcePosition(node)}>{children}</div>
}

function Quote({ node, children, ...rest }: Props<'blockquote'>) {
  const position = useSourcePosition(node)
  const { dataCalloutType, dataCalloutTitle } = node?.properties ?? {}
  // The kind was put on the node by `convertToCallout`. Quotes without a known kind remain
  // ordinary quotes.
  if (!isCalloutKind(dataCalloutType)) {
    return (
      <blockquote {...rest} data-md-pos={position}>
        {children}
      </blockquote>
    )
  }
  return (
    <aside data-callout-type={dataCalloutType} data-md-pos={position} className="callout">
      <header>{String(dataCalloutTitle)}</header>
      {children}
    </aside>
  )
}

function Table({ node, ...rest }: Props<'table'>) {
  return (
    <div data-md-pos={useSourcePosition(node)} className="table-box">
      <table {...rest} />
    </div>
  )
}

function ListItem({ node, ...rest }: Props<'li'>) {
  const position = useSourcePosition(node)
  const id = useId()
  // A nested list item provides its own value, so a checkbox refers to the closest item around it.
  // Only items with a task class get the generated id, to which `aria-labelledby` of the checkbox
  // points.
  return (
    <TaskItemContext value={{ position, id }}>
      <li id={rest.className?.includes('task') ? id : undefined} {...rest} data-md-pos={position} />
    </TaskItemContext>
  )
}

/**
 * The state of a checkbox comes from the text of the note: a click only reports the new value, and
 * the box changes when the note is rendered with it. Without a handler or a position there is
 * nothing to report to, so the box is disabled.
 */
function Input({ node, type, checked, ...rest }: Props<'input'>) {
  const { position, id } = use(TaskItemContext) ?? {}
  const { onTaskChange } = use(PreviewContext)
  if (type !== 'checkbox') return <input {...rest} type={type} readOnly />
  const canChange = onTaskChange !== undefined && position !== undefined
  return (
    <input
      type="checkbox"
      aria-labelledby={id}
      checked={!!checked}
      disabled={!canChange}
      // Keeps the focus in the text, so that typing and Ctrl+Z continue to work.
      onMouseDown={(event) => event.preventDefault()}
      onChange={(event) => position !== undefined && onTaskChange?.(position, event.target.checked)}
    />
  )
}

function Video({ node, src, ...rest }: Props<'video'>) {
  return (
    <video {...rest} src={src && resolveMediaUrl(src)} controls preload="metadata">
      {rest.children}
      <track kind="captions" />
    </video>
  )
}

function Audio({ node, src, ...rest }: Props<'audio'>) {
  return (
    <audio {...rest} src={src && resolveMediaUrl(src)} controls preload="metadata">
      {rest.children}
      <track kind="captions" />
    </audio>
  )
}

/**
 * Nested React elements, null and booleans count as empty, so this suits children that are plain
 * text, like those of code.
 */
function textOf(node: ReactNode): string {
  return Array.isArray(node)
    ? node.map(textOf).join('')
    : typeof node === 'string' || typeof node === 'number'
      ? String(node)
      : ''
}

/**
 * Returns null both for a missing property and for malformed escapes, so that `Span` and `Div`
 * fall back to the plain element in either case.
 */
function decodeUri(text: unknown): string | null {
  try {
    return typeof text === 'string' ? decodeURIComponent(text) : null
  } catch {
    return null
  }
}

/**
 * Videos are written as images whose alt text starts with `videoAltPrefix`; the rest of that text
 * is the name. A width that isn't a number, such as `50%`, or is 0 counts as not given.
 */
function Picture({ node: _, src, alt = '', title, width, ...rest }: Props<'img'>) {
  if (typeof src !== 'string' || !src) return null
  if (alt.startsWith(videoAltPrefix)) return <VideoFigure src={src} name={alt.slice(videoAltPrefix.length)} />
  return <PreviewImage src={src} alt={alt} title={title} attributes={rest} width={Number(width) || undefined} />
}

function Span({ node, ...rest }: Props<'span'>) {
  const latex = decodeUri(node?.properties.dataSornaMathSource)
  return latex === null ? <span {...rest} /> : <MathView source={latex} />
}

/**
 * An embedded block takes precedence over a formula. Formulas in a `div` are drawn in display
 * mode, those in a `span` within the line.
 */
function Div({ node, ...rest }: Props<'div'>) {
  const embed = node?.properties.dataSornaBlockEmbed
  if (typeof embed === 'string' && embed.startsWith('note:')) {
    return (
      <div className="my-3">
        <BlockEmbedCard href={embed} />
      </div>
    )
  }
  const latex = decodeUri(node?.properties.dataSornaMathSource)
  return latex === null ? <div {...rest} /> : <MathView source={latex} display />
}
