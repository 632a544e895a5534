import { type ComponentProps, memo, type ReactNode, useEffect, useMemo, useState } from 'react'
import Markdown, { type Components, type Options } from 'react-markdown'
import rehypeRaw from 'rehype-raw'
import rehypeSanitize, { type Options as Schema } from 'rehype-sanitize'
import remarkGfm from 'remark-gfm'
import { resolveAttachmentUrl } from '@/api'
import { stripBlockMarkers } from '@/content/blockMarkers'
import { isAllowedLinkHref } from '@/content/linkRule'
import { sanitizeFormulaHtml } from '@/content/sanitize'
import { renderLatex } from '@/content/typesetter'
import { isMermaidLanguage } from '@/editor/nodes/code/codeLanguages'
import { MermaidView } from '@/editor/nodes/code/MermaidView'
import { type MarkdownSegment, splitMarkdownSegments } from '@/markdown/preview/segments'
import { mathError } from './finishing'
import {
  computeMarkdownFootnoteOrder,
  insertMarkdownMathPlaceholders,
  renderMarkdownFootnotes,
  renderMarkdownNoteLinks,
} from './markdownPasses'
import { decodeSource, isExternalHttpLink, pixels } from './renderContent'

const words = (text: string) => text.trim().split(/\s+/)

/** All that a guest may meet. Nothing of the renderer's own schema is merged in. */
export const SHARED_MARKDOWN_SCHEMA: Schema = {
  tagNames: words(`
    h1 h2 h3 h4 h5 h6 p br hr div span section article blockquote pre code ul ol li dl dt dd table thead tbody tfoot tr
    th td colgroup col a strong em b i u s sub sup mark small img video source audio picture details summary figure
    figcaption abbr kbd var samp del ins time address input
  `),
  attributes: {
    '*': words(`
      className id title dir lang style dataMermaidSource dataMathSource dataMathSourceMd dataMathDisplay dataFootnoteId
      dataFootnoteJump dataFootnoteBack dataRendered dataWidth
    `),
    a: ['href', 'name'],
    img: ['src', 'alt', 'width', 'height', 'loading', 'referrerPolicy'],
    video: ['src', 'controls', 'width', 'height', 'preload', 'poster'],
    source: ['src', 'type'],
    audio: ['src', 'controls', 'preload'],
    td: ['colSpan', 'rowSpan'],
    th: ['colSpan', 'rowSpan', 'scope'],
    blockquote: ['cite'],
    code: ['className'],
    time: ['dateTime'],
    ol: ['start'],
    input: ['checked', ['disabled', true], ['type', 'checkbox']],
  },
  required: { input: { disabled: true, type: 'checkbox' } },
  protocols: { href: ['http', 'https', 'mailto', 'tel', 'sms', 'note'], src: ['http', 'https'] },
  // Footnotes find each other by their ids.
  clobber: [],
}

/** About two screens of text. */
const pieceLength = { heading: 6_000, block: 8_000 }

function piecesOf(content: string): MarkdownSegment[] {
  const text = stripBlockMarkers(content)
  const order = computeMarkdownFootnoteOrder(text)
  const prepared = renderMarkdownNoteLinks(insertMarkdownMathPlaceholders(renderMarkdownFootnotes(text, order)))
  return splitMarkdownSegments(prepared, pieceLength)
}

/** A Markdown note for its guests, from the top on: nobody waits for the end of a long one. */
export function useSharedMarkdown(content: string): { text: ReactNode; isWhole: boolean } {
  const pieces = useMemo(() => piecesOf(content), [content])
  const [drawn, setDrawn] = useState({ pieces, count: 1 })
  const count = drawn.pieces === pieces ? drawn.count : 1
  const isWhole = count >= pieces.length
  useEffect(() => {
    if (isWhole) return
    const timer = setTimeout(() => setDrawn({ pieces, count: count + 1 }))
    return () => clearTimeout(timer)
  }, [pieces, count, isWhole])
  return { text: pieces.slice(0, count).map(({ id, markdown }) => <Piece key={id} text={markdown} />), isWhole }
}

/** Drawn once, however often the page around it changes. */
const Piece = memo(function Piece({ text }: { text: string }) {
  return (
    <Markdown
      remarkPlugins={remarkPlugins}
      rehypePlugins={rehypePlugins}
      components={components}
      urlTransform={allowAddress}
    >
      {text}
    </Markdown>
  )
})

const remarkPlugins: Options['remarkPlugins'] = [remarkGfm]
const rehypePlugins: Options['rehypePlugins'] = [rehypeRaw, [rehypeSanitize, SHARED_MARKDOWN_SCHEMA]]

function allowAddress(url: string, key: string): string | undefined {
  if (key === 'href') return isAllowedLinkHref(url) ? url : undefined
  return !/^[a-z][a-z0-9+.-]*:/i.test(url) || /^https?:/i.test(url) ? url : undefined
}

type Props<Tag extends keyof React.JSX.IntrinsicElements> = ComponentProps<Tag> & { node?: unknown }

function Link({ node: _, href, ...rest }: Props<'a'>) {
  const address = typeof href === 'string' ? href : ''
  const beside = isExternalHttpLink(address) && { target: '_blank', rel: 'noopener noreferrer' }
  return <a {...rest} {...beside} href={address || undefined} />
}

function Code({ node: _, className, children, ...rest }: Props<'code'>) {
  const language = /(?:^|\s)language-([\w-]+)/.exec(className ?? '')?.[1]
  if (language && isMermaidLanguage(language)) return <MermaidView source={String(children).replace(/\n$/, '')} />
  return (
    <code {...rest} className={className}>
      {children}
    </code>
  )
}

/** A diagram is no preformatted text. */
function Preformatted({ node, ...rest }: Props<'pre'>) {
  const code = (node as { children?: { properties?: { className?: unknown } }[] } | undefined)?.children?.[0]
  const names = code?.properties?.className
  const language = Array.isArray(names) ? /^language-(.+)/.exec(String(names[0]))?.[1] : undefined
  return language && isMermaidLanguage(language) ? <div>{rest.children}</div> : <pre {...rest} />
}

export function SharedMarkdownImage({ node: _, src, alt, width, ...rest }: Props<'img'>) {
  const known = pixels(width ?? (rest as Record<string, unknown>)['data-width'])
  return (
    <img
      {...rest}
      src={resolveAttachmentUrl(typeof src === 'string' ? src : '') || undefined}
      alt={alt ?? ''}
      width={known}
      style={{
        display: 'inline-block',
        width: known,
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

/** The placeholders of formulas fill themselves; any other element stays as it is. */
function withFormulas(Tag: 'div' | 'span') {
  return function MaybeFormula({ node: _, ...rest }: Props<'div'>) {
    const source = (rest as Record<string, unknown>)['data-math-source-md']
    return typeof source === 'string' ? (
      <Formula tag={Tag} source={source} className={rest.className} />
    ) : (
      <Tag {...rest} />
    )
  }
}

function Formula({
  tag: Tag,
  source,
  className,
}: {
  tag: 'div' | 'span'
  source: string
  className?: string | undefined
}) {
  const [html, setHtml] = useState('')
  useEffect(() => {
    let isShown = true
    const latex = decodeSource(source)
    void renderLatex(latex, { displayMode: Tag === 'div' }).then(({ html, error }) => {
      if (isShown) setHtml(error ? mathError(latex, error) : sanitizeFormulaHtml(html))
    })
    return () => {
      isShown = false
    }
  }, [source, Tag])
  // biome-ignore lint/security/noDangerouslySetInnerHtml: sanitised above
  return <Tag className={className} data-rendered="1" dangerouslySetInnerHTML={{ __html: html }} />
}

const components: Components = {
  a: Link,
  code: Code,
  pre: Preformatted,
  img: SharedMarkdownImage,
  div: withFormulas('div'),
  span: withFormulas('span') as Components['span'],
}
