import { escapeHtmlText } from './escapeHtml'

/** HTML tags that notes can contain. In Markdown, other text in angle brackets is displayed as text. */
export const htmlTags: ReadonlySet<string> = new Set(
  `
  p br h1 h2 h3 h4 h5 h6 blockquote pre code ul ol li hr div span section article details summary figure figcaption
  time address dl dt dd
  a strong em b i u s sub sup mark small abbr del ins kbd var samp
  img video source audio picture
  table thead tbody tfoot tr th td colgroup col
  `
    .trim()
    .split(/\s+/),
)

const attributes = `[^"'<>]*(?:(?:"[^"]*"|'[^']*')[^"'<>]*)*`
const markupPattern = new RegExp(`<iframe\\s[^<>]*></iframe>|<(?:/?([a-z][a-z0-9]*)(?=[\\s/>])${attributes}>)?`, 'gi')

export function escapeForeignTags(html: string): string {
  return html.replace(markupPattern, (markup: string, name = '') =>
    htmlTags.has(name.toLowerCase()) || isPlayer(markup) ? markup : escapeHtmlText(markup),
  )
}

/** A video player, the only `iframe` that notes can contain. An unclosed one would hide the rest of the text. */
const isPlayer = (markup: string) => /^<iframe\s.*\ssrc=|^<iframe\ssrc=/is.test(markup) && markup.endsWith('</iframe>')
