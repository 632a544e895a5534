/*
 * Turns the Markdown of a shared note into React elements for guests. `useSharedMarkdown` splits
 * the prepared note into pieces and renders one more after each timeout; every piece goes through
 * the Markdown parser, the HTML schema and `rehypeRestoreMarkup`, and the entries in `components`
 * then draw the elements. Code and formulas first show a provisional form and replace it in an
 * effect once their libraries have answered. Titles of linked notes come from the `LinkTitles`
 * context, which has to be provided above the rendered text.
 */
import type { Element as HastElement } from 'hast'
import {
  type ComponentProps,
  createContext,
  memo,
  type ReactNode,
  use,
  useCallback,
  useEffect,
  useMemo,
  useState,
} from 'react'
import { flushSync } from 'react-dom'
import { useTranslation } from 'react-i18next'
import Markdown, { type Components } from 'react-markdown'
import rehypeRaw from 'rehype-raw'
import rehypeSanitize, { type Options as Schema } from 'rehype-sanitize'
import { resolveAttachmentUrl } from '@/api'
import { isCalloutKind } from '@/content/callouts'
import { isMermaidLanguage } from '@/content/diagrams'
import { isAllowedLinkHref } from '@/content/linkUrls'
import { parseNoteLink } from '@/content/noteLink'
import { sanitizeFormulaHtml } from '@/content/sanitize'
import { videoFrameAllow, videoFrameSandbox } from '@/content/schema/video'
import { renderLatexOnPage } from '@/content/typesetter'
import { MermaidView } from '@/editor/nodes/code/MermaidView'
import { t } from '@/i18n'
import { toWords } from '@/lib/splitAtSpaces'
import { PreviewContext, type PreviewContextValue, SegmentStartContext } from '@/markdown/preview/context'
import { ScheduledDiagram } from '@/markdown/preview/diagramScheduler'
import { collectHeadingAnchors } from '@/markdown/preview/headingAnchors'
import { headings } from '@/markdown/preview/headings'
import { type PreparedMarkdown, prepareMarkdown, videoAltPrefix } from '@/markdown/preview/prepareMarkdown'
import { RotatedImage } from '@/markdown/preview/RotatedImage'
import { createRemarkPlugins } from '@/markdown/preview/remarkPlugins'
import { rehypeRestoreMarkup } from '@/markdown/preview/restoreMarkup'
import { splitWithDefinitions } from '@/markdown/preview/splitWithDefinitions'
import { remarkStandaloneFootnotes } from '@/markdown/preview/standaloneFootnotes'
import { sharedFootnotes } from './footnotes'
import { mathError, unloadedFormula } from './placeholders'
import {
  encodeSource,
  isExternalHttpLink,
  pixels,
  prepareHighlighting,
  sharedCodeBox,
  waitingFormula,
} from './renderContent'
import { getPlayerUrl } from './videos'
import '@/editor/texts'

interface Piece {
  /**
   * Serves as the React key, so it must be unique within the note.
   */
  id: string
  /**
   * Offset of the piece in the whole note. It is handed down through `SegmentStartContext`,
   * because positions within a piece start again at zero.
   */
  start: number
  /** The Markdown to render: the source, followed by the link and footnote definitions that it uses. */
  text: string
  /**
   * The piece's own part of the original note, without the added definitions.
   */
  source: string
  /** Rendered as plain text. */
  isText: boolean
  /**
   * The same object for all pieces of a note. `rehypeRestoreMarkup` needs it to put back what the
   * preparation took out.
   */
  prepared: PreparedMarkdown
}

/** Titles of the notes that the guest may read, by id. Links to other notes have a neutral label. */
export const LinkTitles = createContext<ReadonlyMap<string, string>>(new Map())

/** Everything that HTML in shared notes may contain. Replaces the default schema of `rehype-sanitize`. */
const schema: Schema = {
  tagNames: toWords(`
    h1 h2 h3 h4 h5 h6 p br hr div span section article blockquote pre code ul ol li dl dt dd table thead tbody tfoot tr
    th td colgroup col a strong em b i u s sub sup mark small img video source audio picture details summary figure
    figcaption abbr kbd var samp del ins time address input iframe
  `),
  attributes: {
    '*': toWords(`
      className id title dir lang style dataMermaidSource dataMathSource dataMathSourceMd dataMathDisplay dataFootnoteId
      dataFootnoteJump dataFootnoteBack dataRendered dataWidth dataCalloutType dataCalloutTitle dataColor
    `),
    a: ['href', 'name'],
    img: toWords('src alt width height loading referrerPolicy dataImageRotation dataImageFlipX'),
    video: ['src', 'controls', 'width', 'height', 'preload', 'poster'],
    source: ['src', 'type'],
    iframe: ['src', 'title'],
    audio: ['src', 'controls', 'preload'],
    td: ['colSpan', 'rowSpan', 'align'],
    th: ['colSpan', 'rowSpan', 'scope', 'align'],
    blockquote: ['cite'],
    code: ['className'],
    time: ['dateTime'],
    ol: ['start', 'type'],
    input: ['checked', ['disabled', true], ['type', 'checkbox']],
  },
  required: { input: { disabled: true, type: 'checkbox' } },
  protocols: { href: ['http', 'https', 'mailto', 'tel', 'sms', 'note'], src: ['http', 'https', 'data'] },
  // Keeps ids without a prefix, since footnotes are linked by them.
  clobber: [],
}

/** Renders a Markdown note piece by piece from the top, so that long notes appear at once. Prints the whole note. */
export function useSharedMarkdown(content: string): { text: ReactNode; isComplete: boolean; renderRest(): void } {
  // Must stay memoized: the same array marks the same note in the state below, and unchanged piece
  // objects let `RenderedPiece` skip its work.
  const pieces = useMemo(() => splitIntoPieces(content), [content])
  const context = useMemo<PreviewContextValue>(
    () => ({
      headingIds: new Map(collectHeadingAnchors(content).map(({ pos, id }) => [pos, id])),
      scrollToAnchor: () => {}, // see `contentClicks.ts`
    }),
    [content],
  )
  // The count is stored with the pieces it belongs to. When the content changes, the arrays differ
  // and the count reads as 1 in that same render, without an effect to reset it. If 7 pieces of
  // the old note were shown, the new one still starts with its first.
  const [rendered, setRendered] = useState({ pieces, count: 1 })
  const count = rendered.pieces === pieces ? rendered.count : 1
  const isComplete = count >= pieces.length
  // `flushSync` puts the remaining pieces into the DOM before the function returns. With an
  // ordinary update, the browser could print before they are there.
  const renderRest = useCallback(() => flushSync(() => setRendered({ pieces, count: pieces.length })), [pieces])
  useEffect(() => {
    if (isComplete) return
    // Each timeout adds one piece and the changed count starts the effect again, so a note of
    // three pieces goes from 1 to 2 to 3 and then stops. The browser can paint and handle input in
    // between.
    const timer = setTimeout(() => setRendered({ pieces, count: count + 1 }))
    window.addEventListener('beforeprint', renderRest)
    // Also runs before each next step, so at most one timer and one print listener exist at a
    // time.
    return () => {
      clearTimeout(timer)
      window.removeEventListener('beforeprint', renderRest)
    }
  }, [pieces, count, isComplete, renderRest])

  const renderedPieces = pieces.slice(0, count).map((piece) => (
    <SegmentStartContext key={piece.id} value={piece.start}>
      <RenderedPiece piece={piece} />
    </SegmentStartContext>
  ))
  return { text: <PreviewContext value={context}>{renderedPieces}</PreviewContext>, isComplete, renderRest }
}

function splitIntoPieces(content: string): Piece[] {
  const prepared = prepareMarkdown(content)
  // The offsets come from the prepared text but cut the original `content`, so both must agree on
  // positions. Otherwise `source` would hold the wrong part of the note.
  return splitWithDefinitions(prepared).map(({ id, start, end, text, isPlainText = false }) => {
    return { id, start, text, source: content.slice(start, end), isText: isPlainText, prepared }
  })
}

/** Memoized, since adding a piece renders the whole list again. */
const RenderedPiece = memo(function RenderedPiece({ piece }: { piece: Piece }) {
  const { text, source, isText, prepared } = piece
  if (isText) return <p className="whitespace-pre-wrap break-words">{source}</p>
  // `text` may go on after the piece's own source with definitions from elsewhere in the note.
  // `ownLength` tells the footnote plugin where the own part ends.
  const options = { ownLength: source.length, look: sharedFootnotes }
  // The order of the rehype plugins matters. `rehypeRaw` first turns HTML in the note into
  // elements, so that the schema can filter them. Restoring comes last, because the schema doesn't
  // list the `data-sorna-` attributes of the placeholders and would remove them.
  return (
    <Markdown
      remarkPlugins={[...createRemarkPlugins(source), [remarkStandaloneFootnotes, options]]}
      rehypePlugins={[rehypeRaw, [rehypeSanitize, schema], [rehypeRestoreMarkup, prepared]]}
      components={components}
      urlTransform={sanitizeUrl}
    >
      {text}
    </Markdown>
  )
})

/**
 * Links follow the rules for link addresses. Other URLs pass if they have no scheme, such as
 * `files/a.png`, or if they start with `http:`, `https:` or `data:image/`. So `data:text/plain,a`
 * gives undefined, which drops the attribute.
 */
function sanitizeUrl(url: string, key: string): string | undefined {
  if (key === 'href') return isAllowedLinkHref(url) ? url : undefined
  return !/^[a-z][a-z0-9+.-]*:/i.test(url) || /^(?:https?:|data:image\/)/i.test(url) ? url : undefined
}

type Props<T extends keyof React.JSX.IntrinsicElements> = ComponentProps<T> & { node?: unknown }

/** Code blocks look as in rich text. Mermaid code becomes a diagram. */
function Preformatted({ node, ...rest }: Props<'pre'>) {
  const [code, secondChild] = (node as HastElement | undefined)?.children ?? []
  // Without a `code` element, or with an empty one, `text` is undefined and the block stays an
  // ordinary `<pre>`.
  const [text] = code?.type === 'element' && code.tagName === 'code' ? code.children : []
  // `<pre>` in HTML may contain other elements.
  if (text?.type !== 'text' || secondChild || (code as HastElement).children.length > 1) return <pre {...rest} />
  // The parser ends the text of a code block with a line break that isn't part of the code. Just
  // one is removed, so blank lines at the end of the code remain.
  const source = text.value.replace(/\n$/, '')
  const classes = (code as HastElement).properties.className
  // The class `language-TS` gives `ts`. Without such a class the language is undefined, and the
  // box below falls back to `text`.
  const language = /(?:^|\s)language-(\S+)/.exec(Array.isArray(classes) ? classes.join(' ') : '')?.[1]?.toLowerCase()
  if (language && isMermaidLanguage(language)) {
    return (
      <ScheduledDiagram>
        <MermaidView source={source} />
      </ScheduledDiagram>
    )
  }
  return <CodeBox code={source} language={language ?? 'text'} />
}

/** Highlighted once the grammars are loaded. */
function CodeBox({ code, language }: { code: string; language: string }) {
  // The initial value is computed once, on mount. When the props change later, the effect brings
  // in the new code.
  const [html, setHtml] = useState(() => sharedCodeBox(code, language))
  useEffect(() => {
    // Loading can't be cancelled, so a result that arrives after a change of the code or after
    // unmounting is ignored.
    let isCurrent = true
    void prepareHighlighting().then(() => isCurrent && setHtml(sharedCodeBox(code, language)))
    return () => {
      isCurrent = false
    }
  }, [code, language])
  // biome-ignore lint/security/noDangerouslySetInnerHtml: made here, from escaped text
  return <div dangerouslySetInnerHTML={{ __html: html }} />
}

function Picture(props: Props<'img'>) {
  // A video arrives here as an image whose alternative text starts with `videoAltPrefix`. The rest
  // of that text becomes the caption.
  const { src, alt = '' } = props
  if (!alt.startsWith(videoAltPrefix)) return <SharedMarkdownImage {...props} />
  return (
    <figure data-src={resolveAttachmentUrl(typeof src === 'string' ? src : '')} className="shared-video">
      <Video src={typeof src === 'string' ? src : ''} />
      <figcaption>{alt.slice(videoAltPrefix.length)}</figcaption>
    </figure>
  )
}

function SharedMarkdownImage({ node: _, src, alt, width, ...rest }: Props<'img'>) {
  // A `width` attribute takes precedence over `data-width`, which is used if there is none.
  const pixelWidth = pixels(width ?? (rest as Record<string, unknown>)['data-width'])
  return (
    <RotatedImage
      {...rest}
      attributes={rest}
      src={resolveAttachmentUrl(typeof src === 'string' ? src : '') || undefined}
      alt={alt ?? ''}
      width={pixelWidth}
      style={{
        display: 'inline-block',
        width: pixelWidth,
        maxWidth: '100%',
        height: 'auto',
        cursor: 'zoom-in',
        verticalAlign: 'middle',
        borderRadius: 8,
        margin: 4,
      }}
    />
  )
}

function Video({ node: _, src, children, ...rest }: Props<'video'>) {
  // The fixed attributes come after `rest`, so a note can't turn off the controls or choose
  // another `preload`.
  return (
    <video {...rest} src={resolveAttachmentUrl(src) || undefined} controls playsInline preload="metadata">
      {children}
      <track kind="captions" />
    </video>
  )
}

/** Only frames with players of known video sites are shown. All others become links. */
function Player({ src = '', title }: Props<'iframe'>) {
  const { t } = useTranslation()
  // A falsy result means that no known player matches. An external address then becomes a link,
  // labelled with the title or the address itself, and anything else renders nothing.
  const address = getPlayerUrl(src)
  if (!address) return isExternalHttpLink(src) ? <Link href={src}>{title || src}</Link> : null
  return (
    <div className="shared-video">
      <iframe
        src={address}
        title={title || t('video.label')}
        loading="lazy"
        allow={videoFrameAllow}
        allowFullScreen
        referrerPolicy="strict-origin-when-cross-origin"
        sandbox={videoFrameSandbox}
      />
    </div>
  )
}

function Link({ node: _, href, children, ...rest }: Props<'a'>) {
  const address = typeof href === 'string' ? href : ''
  // For other addresses this is `false`, and spreading `false` adds no attributes, so those links
  // open without a new tab.
  const newTabProps = isExternalHttpLink(address) && { target: '_blank', rel: 'noopener noreferrer' }
  const hasAutoTitle = (rest as Record<string, unknown>)['data-sorna-title-mode'] === 'auto'
  return (
    <a {...rest} {...newTabProps} href={address || undefined}>
      {hasAutoTitle ? <LinkTitle href={address}>{children}</LinkTitle> : children}
    </a>
  )
}

function LinkTitle({ href, children }: { href: string; children: ReactNode }) {
  // The link's own label stays if the note isn't in the map or its title is empty.
  return use(LinkTitles).get(parseNoteLink(href)?.noteId ?? '') || children
}

function Quote({ node: _, children, ...rest }: Props<'blockquote'>) {
  // Both callout attributes are taken out of `others`, so a quote of an unknown kind renders
  // without them.
  const { 'data-callout-type': type, 'data-callout-title': title, ...others } = rest as Record<string, unknown>
  if (!isCalloutKind(type)) return <blockquote {...others}>{children}</blockquote>
  return (
    <aside data-callout-type={type} className="callout">
      <header>{String(title)}</header>
      {children}
    </aside>
  )
}

/** Also renders the placeholders of formulas and embedded blocks that `rehypeRestoreMarkup` leaves. */
function createMarkupComponent(Tag: 'div' | 'span') {
  // The tag is fixed when the component is created. It also decides the look of formulas: `div`
  // shows them as a block, `span` within the line.
  return function MarkupOrElement({ node: _, ...rest }: Props<'div'>) {
    const { 'data-sorna-math-source': latex, 'data-sorna-block-embed': embed } = rest as Record<string, unknown>
    if (typeof latex === 'string') return <Formula tag={Tag} latex={decodeURIComponent(latex)} />
    if (typeof embed !== 'string') return <Tag {...rest} />
    return (
      <p>
        <a href={embed}>
          <LinkTitle href={embed}>{t('links.defaultLabel')}</LinkTitle>
        </a>
      </p>
    )
  }
}

function Formula({ tag: Tag, latex }: { tag: 'div' | 'span'; latex: string }) {
  const isBlock = Tag === 'div'
  const [html, setHtml] = useState(() => waitingFormula(latex, isBlock))
  useEffect(() => {
    let isCurrent = true
    // The typesetter may call this while the promise is still open. The result then replaces the
    // source shown in the meantime.
    const showSource = () => isCurrent && setHtml(unloadedFormula(latex))
    void renderLatexOnPage(latex, { displayMode: isBlock }, showSource).then(({ html, error }) => {
      if (isCurrent) setHtml(error ? mathError(latex, error) : sanitizeFormulaHtml(html))
    })
    return () => {
      isCurrent = false
    }
  }, [latex, isBlock])
  // The encoded source stays on the element, so the LaTeX can still be read from the DOM after
  // typesetting.
  return (
    <Tag
      className={isBlock ? 'shared-math-block' : 'shared-math-inline'}
      data-math-source-md={encodeSource(latex)}
      data-math-display={isBlock ? '1' : '0'}
      data-rendered="1"
      // biome-ignore lint/security/noDangerouslySetInnerHtml: sanitised above
      dangerouslySetInnerHTML={{ __html: html }}
    />
  )
}

/**
 * Built once for the module. Calling `createMarkupComponent` during rendering would give React new
 * component types each time, and it would remount the formulas and lose their state. Entries after
 * `...headings` win over entries of the same name in it.
 */
const components: Components = {
  ...headings,
  a: Link,
  blockquote: Quote,
  pre: Preformatted,
  img: Picture,
  video: Video,
  iframe: Player,
  div: createMarkupComponent('div'),
  span: createMarkupComponent('span') as Components['span'],
}
