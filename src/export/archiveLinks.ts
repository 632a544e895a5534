import type { ContentFormat } from '@/api/records'
import { escapeHtmlText } from '@/content/escapeHtml'
import { escapeLinkText, linkTitleText } from '@/content/linkText'
import type { MarkdownRange } from '@/content/markdownTargets'
import { findNoteLinkMarkup, isAutoTitleRel, noteLinkLabel, parseNoteLink } from '@/content/noteLink'
import { listLinkTargets } from '@/content/outgoingLinks'
import { createYieldToMain } from '@/lib/yieldToMain'
import { encodePath } from './archiveNames'
import { eachOutsideCode, replaceInSteps } from './longTexts'

/*
 * Replaces links between the notes of an archive by relative file paths, which any program can follow. Links without a
 * label get the current title of their note. Links to a block end with `#^blk_…`.
 */

export interface LinkedFile {
  file: string
  title: string
}

/**
 * The original syntax of a link, which the import restores. `p`: a plain Markdown or HTML link. For `[[…]]`, `t` shows
 * its note's title, `w` has a label, `b` has a label after an escaped `\|` in a table.
 */
type LinkForm = 't' | 'w' | 'b' | 'p'

interface FoundLink extends MarkdownRange {
  form: LinkForm
  href: string
  /** Returns the link with the file's path. */
  createLink(url: string): string
}

const noteUrl = 'note:[\\da-f-]{36}(?:#blk:[\\w-]+)?'
const linkPattern = new RegExp(`(?:\\]\\(<?|^ {0,3}\\[[^\\]\\n]+\\]:[ \\t]*<?)(${noteUrl})(?=[>)\\s]|$)`, 'gim')
const anchorTagPattern = new RegExp(`<a\\b[^<>]{0,500}?\\shref=["'](${noteUrl})(["'][^<>]{0,500}>)([^<]*)`, 'gi')
/** Some footnotes store their text in an attribute, where links must stay unchanged. */
const footnoteTagPattern = /<(?:div|sup)\b[^<>]*\sdata-footnote-[^<>]*$/
const maxTagLength = 2000

/** `find` returns the notes of the same archive; other links stay. `forms`: see `ArchivedNote.links`. */
export async function replaceNoteLinks(
  markdown: string,
  path: string,
  find: (noteId: string) => LinkedFile | undefined,
): Promise<{ text: string; forms: string }> {
  if (!/note:/i.test(markdown)) return { text: markdown, forms: '' }
  const titleOf = (href: string) => linkTitleText(find(parseNoteLink(href)?.noteId ?? '')?.title)
  const pause = createYieldToMain()
  const found: FoundLink[] = []
  for (const links of [findBracketLinks(markdown), findAnchors(markdown, titleOf), findWikiLinks(markdown, titleOf)]) {
    for (const link of links) {
      found.push(link)
      await pause()
    }
  }
  let forms = ''
  let end = 0
  const text = await replaceInSteps(
    markdown,
    found.sort((a, b) => a.from - b.from),
    ({ from, to, form, href, createLink }) => {
      const link = parseNoteLink(href)
      const note = link && find(link.noteId)
      if (!note || from < end) return null
      end = to
      forms += form
      return createLink(encodePath(getRelativePath(path, note.file)) + (link.blockId ? `#^${link.blockId}` : ''))
    },
  )
  return { text, forms }
}

/** Ids of all linked blocks, by note id. Only these blocks are exported with their ids. */
export async function findLinkedBlocks(
  notes: readonly { content: string; contentFormat?: ContentFormat }[],
): Promise<Map<string, Set<string>>> {
  const blocks = new Map<string, Set<string>>()
  const pause = createYieldToMain()
  for (const { content, contentFormat } of notes) {
    for (const { noteId, blockId } of content ? listLinkTargets(content, contentFormat) : []) {
      if (blockId) blocks.set(noteId, (blocks.get(noteId) ?? new Set()).add(blockId))
    }
    await pause()
  }
  return blocks
}

function* findBracketLinks(markdown: string): Generator<FoundLink> {
  for (const { href, from } of eachOutsideCode(markdown, findMatches(markdown, linkPattern))) {
    yield { form: 'p', href, from, to: from + href.length, createLink: (url) => url }
  }
}

function* findAnchors(markdown: string, titleOf: (href: string) => string): Generator<FoundLink> {
  for (const { href, from, to, groups } of eachOutsideCode(markdown, findMatches(markdown, anchorTagPattern))) {
    const [rest = '', label = ''] = groups
    const isTitle = label === noteLinkLabel && isAutoTitleRel(/\srel=["']([^"']*)/i.exec(rest)?.[1])
    const linkText = isTitle ? escapeHtmlText(titleOf(href)) : label
    yield { form: 'p', href, from, to, createLink: (url) => url + rest + linkText }
  }
}

function* findWikiLinks(markdown: string, titleOf: (href: string) => string): Generator<FoundLink> {
  for (const { href, alias, isEmbed, from, to } of findNoteLinkMarkup(markdown)) {
    if (isEmbed || footnoteTagPattern.test(markdown.slice(Math.max(0, from - maxTagLength), from))) continue
    const label = alias.trim()
    const createLink = (url: string) => `[${escapeLinkText(label || titleOf(href))}](${url})`
    const hasBackslash = markdown.startsWith('\\|', from + '[['.length + href.length)
    yield { form: !label ? 't' : hasBackslash ? 'b' : 'w', href, from, to, createLink }
  }
}

/** The matches of `pattern`. Each range starts at the URL, which is the first group. */
function* findMatches(markdown: string, pattern: RegExp) {
  for (const { 0: matchedText, 1: href = '', index, ...match } of markdown.matchAll(pattern)) {
    const from = index + matchedText.indexOf(href)
    yield { href, from, to: index + matchedText.length, groups: [match[2], match[3]] }
  }
}

function getRelativePath(from: string, to: string): string {
  const [source, target] = [from.split('/').slice(0, -1), to.split('/')]
  let shared = 0
  while (shared < source.length && shared < target.length - 1 && source[shared] === target[shared]) shared += 1
  return [...source.slice(shared).map(() => '..'), ...target.slice(shared)].join('/')
}
