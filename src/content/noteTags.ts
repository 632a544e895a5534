import { escapeHtmlText } from './escapeHtml'

/** The tags that notes may hold. In Markdown whatever else stands between angle brackets is text. */
export const noteTags: ReadonlySet<string> = new Set(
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

export function foreignTagsAsText(html: string): string {
  return html.replace(markupPattern, (markup: string, name = '') =>
    noteTags.has(name.toLowerCase()) || isPlayer(markup) ? markup : escapeHtmlText(markup),
  )
}

/** A video's frame, the one foreign tag that notes hold. An open one would swallow all that follows. */
const isPlayer = (markup: string) => /^<iframe\s.*\ssrc=|^<iframe\ssrc=/is.test(markup) && markup.endsWith('</iframe>')
