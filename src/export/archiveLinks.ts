import type { ContentFormat } from '@/api/records'
import { escapeHtmlText } from '@/content/escapeHtml'
import { escapeWords, onOneLine } from '@/content/fileLinks'
import type { Stretch } from '@/content/markdownTargets'
import { findNoteLinkMarkup, followsTitle, noteLinkLabel, parseNoteLink } from '@/content/noteLink'
import { listLinkTargets } from '@/content/outgoingLinks'
import { createPauses } from '@/lib/pauses'
import { encodePath } from './archiveNames'
import { eachOutsideCode, replaceInSteps } from './inSteps'

/*
 * Links between the notes of one archive name their files, as pictures do: any program can follow them. A link that
 * follows its note's title reads as the title does now. Where a writer's own words are just these, a `./` before the path
 * says so, and the import knows both again. The block that a link leads to is named as others do: `#^blk_…`.
 */

/** A note of the archive. */
export interface LinkedFile {
  file: string
  title: string
}

interface WrittenAddress extends Stretch {
  href: string
  /** Of a tag, what stands behind the address, and its words. */
  rest?: string
  words?: string
}

const target = 'note:[\\da-f-]{36}(?:#blk:[\\w-]+)?'
const inBrackets = new RegExp(`(?:\\]\\(<?|^ {0,3}\\[[^\\]\\n]+\\]:[ \\t]*<?)(${target})(?=[>)\\s]|$)`, 'gim')
const inTag = new RegExp(`<a\\b[^<>]{0,500}?\\shref=["'](${target})(["'][^<>]{0,500}>)([^<]*)`, 'gi')
/** Footnotes with odd names keep their text in an attribute. */
const inFootnoteTag = /<(?:div|sup)\b[^<>]*\sdata-footnote-[^<>]*$/
const maxTag = 2000

/** The text of the note at `path`, where `find` knows the notes that lie in the same archive. */
export async function linkToFiles(
  markdown: string,
  path: string,
  find: (noteId: string) => LinkedFile | undefined,
): Promise<string> {
  if (!/note:/i.test(markdown)) return markdown

  function addressOf(href: string, hasOwnWords = false): string | null {
    const link = parseNoteLink(href)
    const note = link && find(link.noteId)
    if (!note) return null
    const block = link.blockId ? `#^${link.blockId}` : ''
    return (hasOwnWords ? './' : '') + encodePath(pathFrom(path, note.file)) + block
  }

  const titleOf = (href: string) => onOneLine(find(parseNoteLink(href)?.noteId ?? '')?.title ?? '') || '—'

  const bracketed = await replaceInSteps(
    markdown,
    eachOutsideCode(markdown, addressesIn(markdown, inBrackets)),
    (one) => addressOf(one.href),
  )
  const tagged = await replaceInSteps(bracketed, eachOutsideCode(bracketed, addressesIn(bracketed, inTag)), (one) => {
    const { href, rest = '', words = '' } = one
    const address = addressOf(href)
    const isTitle = words === noteLinkLabel && followsTitle(/\srel=["']([^"']*)/i.exec(rest)?.[1])
    return address && address + rest + (isTitle ? escapeHtmlText(titleOf(href)) : words)
  })
  return replaceInSteps(tagged, findNoteLinkMarkup(tagged), ({ href, alias, isEmbed, from }) => {
    const [title, words] = [titleOf(href), onOneLine(alias)]
    const address = isEmbed ? null : addressOf(href, words === title)
    if (!address || inFootnoteTag.test(tagged.slice(Math.max(0, from - maxTag), from))) return null
    return `[${escapeWords(words || title)}](${address})`
  })
}

/** The blocks that these notes lead to, by the notes that hold them: without their ids, the links would miss them. */
export async function findLinkedBlocks(
  notes: readonly { content: string; contentFormat?: ContentFormat }[],
): Promise<Map<string, Set<string>>> {
  const blocks = new Map<string, Set<string>>()
  const pause = createPauses()
  for (const { content, contentFormat } of notes) {
    for (const { noteId, blockId } of content ? listLinkTargets(content, contentFormat) : []) {
      if (blockId) blocks.set(noteId, (blocks.get(noteId) ?? new Set()).add(blockId))
    }
    await pause()
  }
  return blocks
}

function* addressesIn(markdown: string, pattern: RegExp): Generator<WrittenAddress> {
  for (const { 0: whole, 1: href = '', 2: rest, 3: words, index } of markdown.matchAll(pattern)) {
    const from = index + whole.indexOf(href)
    yield { href, rest, words, from, to: rest === undefined ? from + href.length : index + whole.length }
  }
}

function pathFrom(from: string, to: string): string {
  const [here, there] = [from.split('/').slice(0, -1), to.split('/')]
  let shared = 0
  while (shared < here.length && shared < there.length - 1 && here[shared] === there[shared]) shared += 1
  return [...here.slice(shared).map(() => '..'), ...there.slice(shared)].join('/')
}
