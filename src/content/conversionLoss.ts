/*
 * Reduces both texts to the same summary of visible text, link targets, lettered lists and layout,
 * then reports what the second summary lacks; additions are ignored. There is a reader for each
 * format, and all of them add to a mutable `Contents` object that is passed down. The Markdown
 * reader hands embedded HTML to the HTML reader. Readers put spaces around blocks but not around
 * inline formatting, since word counts depend on where words end.
 */
import type { BlockLayout, ConversionLoss, StoredContent } from './conversionJobs'
import { detectFormat, type RichTextNode } from './formats'
import { escapeForeignTags } from './htmlTags'
import { isLetteredListType } from './listLetters'
import { cleanUrl, parseNoteMarkdown } from './markdownParser'
import { findNoteLinkMarkup, isAutoTitleRel } from './noteLink'
import { parseInertHtml } from './richTextHtml'
import { videoLinkLabel } from './schema/video'

/*
 * Compares a text before and after its conversion. The parsers here share no code with the converters, so that they
 * also reveal faults of these.
 */

/** `@[video](…)` with a playable URL is a video. With any other URL, it is a link with readable text. */
const playableVideoLink = /^\[video\]\((?:\/api\/attachments\/|\S+\.(?:mp4|webm|og[gv]|m4v|mov)\b)/i
/**
 * Combining marks belong to the word, otherwise an accent or vowel sign stored as a separate
 * character would split it.
 */
const wordPattern = /[\p{L}\p{N}\p{M}]+/gu
/**
 * Limits the second comparison, which searches both whole texts for each word. Rarer words after
 * the first 200 aren't reported.
 */
const maxChecked = 200
const inlineTags = /^(?:A|ABBR|B|CODE|DEL|EM|I|INS|KBD|MARK|S|SAMP|SMALL|SPAN|STRONG|SUB|SUP|U|VAR)$/
const textlessTags = /^(?:SCRIPT|STYLE|TEMPLATE|TITLE)$/

export function findConversionLoss(before: StoredContent, after: StoredContent): ConversionLoss {
  const [source, result] = [readContents(before), readContents(after)]
  const layout = [...source.layout].filter((name) => !result.layout.has(name))
  // A link also counts as kept if its address can be read in the resulting text. The optional keys
  // are left out when nothing was lost, so callers can test for their presence.
  return {
    words: findLostWords(source.text, result.text),
    links: [...source.links].filter((link) => !result.links.has(link) && !result.text.includes(link)),
    ...(result.letteredLists < source.letteredLists && { isRenumbered: true }),
    ...(layout.length > 0 && { layout }),
  }
}

/** Words that occur less often than before. The second comparison ignores spaces, since formatting may split a word. */
function findLostWords(before: string, after: string): string[] {
  const counts = countWords(before)
  const remainingCounts = countWords(after)
  const rarerWords = [...counts.keys()].filter((word) => (remainingCounts.get(word) ?? 0) < (counts.get(word) ?? 0))
  if (rarerWords.length === 0) return []
  const [lettersBefore, lettersAfter] = [before, after].map((text) => (text.match(wordPattern) ?? []).join('')) as [
    string,
    string,
  ]
  // If `bold` became `bo ld`, its count drops from 1 to 0, but the joined letters contain `bold`
  // once on both sides, so it isn't lost. If `one tea, two tea` became `one tea, two`, `tea` drops
  // from 2 to 1 in both comparisons and is reported.
  return rarerWords
    .slice(0, maxChecked)
    .filter((word) => countOccurrences(lettersAfter, word) < countOccurrences(lettersBefore, word))
}

function countWords(text: string): Map<string, number> {
  const counts = new Map<string, number>()
  for (const [word] of text.matchAll(wordPattern)) counts.set(word, (counts.get(word) ?? 0) + 1)
  return counts
}

function countOccurrences(text: string, word: string): number {
  let count = 0
  // Continues after the whole match, so matches don't overlap. An empty word would never advance;
  // `wordPattern` yields none.
  for (let at = text.indexOf(word); at !== -1; at = text.indexOf(word, at + word.length)) count += 1
  return count
}

interface Contents {
  text: string
  links: Set<string>
  letteredLists: number
  layout: Set<BlockLayout>
}

function readContents({ content, contentFormat }: StoredContent): Contents {
  const contents: Contents = { text: '', links: new Set(), letteredLists: 0, layout: new Set() }
  // Only an explicit `markdown` is taken from the caller; for other values the content decides.
  // Malformed JSON throws to the caller.
  const format = contentFormat === 'markdown' ? 'md' : detectFormat(content)
  if (format === 'md') readMarkdown(content, contents)
  else if (format === 'tiptap-json') readRichText(JSON.parse(content), contents)
  else if (format === 'html') readHtml(parseInertHtml(content), contents)
  // Makes compatible characters equal: `10<sup>2</sup>` reads as `102`, and so does `10²`.
  // `addLink` does the same, so that links can be looked up in this text.
  contents.text = contents.text.normalize('NFKC')
  return contents
}

const joinText = (...values: unknown[]) => ` ${values.filter((value) => typeof value === 'string').join(' ')} `

function readRichText({ type, text, marks, attrs, content }: RichTextNode, contents: Contents): void {
  for (const mark of marks ?? []) addLink(contents, mark.attrs?.href)
  if (text !== undefined) {
    // The text of such a link is its target's title, which isn't part of this note.
    const isTitle = marks?.some(({ attrs }) => /^note:/.test(`${attrs?.href}`) && isAutoTitleRel(attrs?.rel))
    contents.text += isTitle ? ' ' : text
    return
  }
  // `readMarkdown` blanks the label and title of playable videos, so they must be left out here
  // too. Otherwise, a title such as `clip` would seem lost.
  if (type !== 'video') {
    contents.text += joinText(attrs?.latex, attrs?.content, attrs?.identifier, attrs?.alt, attrs?.title)
  }
  if (Number(attrs?.indent) > 0) contents.layout.add('indent')
  if (attrs?.lineHeight) contents.layout.add('lineHeight')
  if (type === 'orderedList' && isLetteredListType(attrs?.type)) contents.letteredLists += 1
  addLink(contents, attrs?.href)
  addLink(contents, attrs?.src)
  addLink(contents, attrs?.originalUrl)
  for (const node of content ?? []) readRichText(node, contents)
  // Separates the text of neighbouring blocks. Text nodes return earlier without a space, so a
  // word that is partly bold stays whole.
  contents.text += ' '
}

function addLink({ links }: Contents, url: unknown): void {
  const linkTarget = typeof url === 'string' ? url.replace(/^(?:https?:\/\/|mailto:)/i, '') : ''
  if (linkTarget) links.add(linkTarget.normalize('NFKC'))
}

function readHtml(parent: Node, contents: Contents): void {
  for (const node of parent.childNodes) {
    if (node.nodeType === 3) contents.text += node.nodeValue
    if (node.nodeType !== 1 || textlessTags.test(node.nodeName)) continue
    const element = node as Element
    for (const name of ['href', 'src', 'data-src', 'data-original-url']) addLink(contents, element.getAttribute(name))
    if (node.nodeName === 'OL' && isLetteredListType(element.getAttribute('type'))) contents.letteredLists += 1
    const separator = inlineTags.test(node.nodeName) ? '' : ' '
    contents.text += separator
    if (node.nodeName === 'IMG') contents.text += joinText(element.getAttribute('alt'), element.getAttribute('title'))
    readHtml(node, contents)
    contents.text += separator
  }
}

function readMarkdown(markdown: string, contents: Contents): void {
  let text = ''
  let position = 0
  for (const { from, to, href, alias } of findNoteLinkMarkup(markdown)) {
    addLink(contents, href)
    // The alias is plain text, not Markdown.
    text += `${markdown.slice(position, from)} ${alias.replace(/[!-/:-@[-`{-~]/g, '\\$&')} `
    position = to
  }
  // Note links are already replaced by their escaped aliases. Positions from here on refer to
  // `source`, not to `markdown`, so `position` restarts at 0.
  const { tree, source, definitionOf, usedDefinitions } = parseNoteMarkdown(text + markdown.slice(position))
  position = 0
  tree.iterate({
    enter({ name, from, to, node }) {
      const markup = source.slice(from, to)
      let visibleText: string | undefined
      if (name === 'HTMLTag' || name === 'HTMLBlock' || name === 'Entity') {
        // The copy shares the sets of links and layout, so additions to them reach `contents`. The
        // list count is a plain number and has to be copied back, and the text starts empty
        // because it replaces this markup.
        const html: Contents = { ...contents, text: '' }
        readHtml(parseInertHtml(escapeForeignTags(markup)), html)
        contents.letteredLists = html.letteredLists
        visibleText = html.text
      } else if (name === 'LinkReference' && usedDefinitions.has(from)) {
        addLink(contents, cleanUrl(source.slice(node.getChild('URL')?.from, node.getChild('URL')?.to)))
        visibleText = ' '
      } else if (name === 'Link' && markup.startsWith(`[${videoLinkLabel}]`)) {
        // The link below every video, for readers that can't play it.
        visibleText = ' '
      } else if (name === 'Link' && source[from - 1] === '@' && playableVideoLink.test(markup)) {
        addLink(contents, cleanUrl(source.slice(node.getChild('URL')?.from, node.getChild('URL')?.to)))
        visibleText = ' '
      } else if (name === 'URL') {
        addLink(contents, cleanUrl(markup))
        const mark = node.prevSibling
        const isTarget = mark?.name === 'LinkMark' && source[mark.from] === '('
        if (isTarget) visibleText = ' '
      } else if (name === 'LinkLabel') {
        // Without a definition, `[x][1]` isn't a link, and its label is displayed as typed.
        if (node.parent && definitionOf(node.parent)) visibleText = ''
      } else if (name === 'LinkTitle' && node.parent?.name === 'Link') visibleText = ''
      else if (name === 'LinkMark' && node.parent?.name === 'Image') visibleText = ' '
      else if (/^(?:ListMark|TaskMarker|CodeInfo|BlockMarker)$/.test(name)) visibleText = ' '
      else if (/(?:Mark|Delimiter)$/.test(name) && !node.firstChild) visibleText = name === 'TableDelimiter' ? ' ' : ''
      // Nothing is decided for this node, so its children are visited. Its own text is copied
      // later, by the next replacement or by the last slice.
      if (visibleText === undefined) return true
      contents.text += source.slice(position, from) + visibleText
      position = to
      // Skips the children, which the replacement already covers. Visiting them could move
      // `position` backwards and copy text twice.
      return false
    },
  })
  contents.text += source.slice(position)
}
