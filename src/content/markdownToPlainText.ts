import { withoutPictureData } from '@/lib/pictureData'
import { sliceText } from '@/lib/sliceText'
import { stripBlockMarkers } from './blockMarkers'
import { findCodeRanges } from './codeRanges'
import { findNoteLinkMarkup, noteLinkLabel } from './noteLink'
import { noteTags } from './noteTags'

/*
 * Each of these patterns gives up at the next mark of its own kind, so that none runs over the whole text from each. Long
 * stretches go by a single class: a choice for each character would run out of stack within a picture's data.
 */

export const label = String.raw`\[([^[\]]*(?:\[[^[\]]*\][^[\]]*)*)\]`
export const target = String.raw`\([^()\n]*(?:\([^()\n]*\)[^()\n]*)*\)`
/** Tags that end a word: cells, lines and blocks. */
const between = '(?:</?(?:p|div|h[1-6]|ul|ol|li|table|thead|tbody|tr|t[dh]|blockquote|pre|br|hr)\\b[^<>]*>)+'

/** As long as a novel. What follows is taken as it is written: it has all its words, too, and nobody waits for more. */
const maxMarkup = 500_000

/** In this order, over the whole text. */
const replacements: readonly [RegExp, string | ((...match: string[]) => string)][] = [
  [/^[ \t]*@\[video\]\(\s*\S+?(?:\s+"([^"\n]*)")?\s*\)/gm, '$1'],
  [new RegExp(`!${label}${target}`, 'g'), '$1'],
  [new RegExp(`${label}${target}`, 'g'), '$1'],
  [/<([a-z][a-z0-9+.-]*:[^\s<>]*|[^\s<>@]+@[^\s<>]+)>/gi, '$1'],
  [new RegExp(`^${between}`, 'gim'), ''],
  [new RegExp(between, 'gi'), ' '],
  [/<\/?([a-z][a-z0-9]*)(?=[\s/>])[^<>]*>/gi, (tag, name) => (noteTags.has(name?.toLowerCase() ?? '') ? '' : tag)],
  [/^[ \t]*([-*_])(?:[ \t]*\1){2,}[ \t]*$/gm, ''],
  [/^[ \t]*(?:\|[ \t]*)?:?-+:?[ \t]*(?:\|[ \t]*:?-+:?[ \t]*)+\|?[ \t]*$/gm, ''],
  [/^[ \t]{0,3}#{1,6}[ \t]+/gm, ''],
  [/^(?:[ \t]{0,3}>[ \t]?)+/gm, ''],
  [/^[ \t]*[-*+][ \t]+(?:\[[ xX]\][ \t]+)?/gm, ''],
  [/^[ \t]*\d+\.[ \t]+/gm, ''],
  [new RegExp(marked('\\*\\*', '*'), 'g'), '$1'],
  [new RegExp(marked('\\*', '*'), 'g'), '$1'],
  [new RegExp(`(?<!\\w)${marked('__', '_')}(?!\\w)`, 'g'), '$1'],
  [new RegExp(`(?<!\\w)${marked('_', '_')}(?!\\w)`, 'g'), '$1'],
  [new RegExp(marked('~~', '~'), 'g'), '$1'],
  [new RegExp(marked('==', '='), 'g'), '$1'],
  [/^\[\^[A-Za-z0-9_-]+\]:[ \t]?/gm, ''],
  [/\[\^[A-Za-z0-9_-]+\]/g, ''],
  [/(?<![ \t])[ \t]*\^blk_[A-Za-z0-9_-]{6,}[ \t]*$/gm, ''],
]

/**
 * The bare text of a Markdown body: for previews, counts and search. Fenced code is left out.
 * `linkLabel` stands for note links without a text of their own.
 */
export function markdownToPlainText(markdown: string, linkLabel = noteLinkLabel): string {
  if (markdown.length <= maxMarkup) return withoutMarkup(markdown, linkLabel)
  const text = withoutPictureData(markdown)
  if (text.length <= maxMarkup) return withoutMarkup(text, linkLabel)
  const beginning = sliceText(text, 0, text.lastIndexOf('\n', maxMarkup) + 1 || maxMarkup)
  return `${withoutMarkup(beginning, linkLabel)}\n${text.slice(beginning.length)}`.trim()
}

function withoutMarkup(markdown: string, linkLabel: string): string {
  // Text that is no markup any more waits behind NUL characters until all patterns have run: equal ones in one place, since
  // a long text may be full of them.
  const kept: string[] = []
  const places = new Map<string, string>()
  function keep(text: string): string {
    const known = places.get(text) ?? `\0${kept.push(text) - 1}\0`
    places.set(text, known)
    return known
  }
  let text = stripBlockMarkers(markdown.replaceAll('\r\n', '\n').replaceAll('\0', ''))
  text = replaceRanges(text, findNoteLinkMarkup(text), (link) => keep(link.alias || linkLabel))
  text = replaceRanges(text, findCodeRanges(text), (code, source) => {
    return code.kind === 'block' ? '' : keep(source.replace(/^(`+)([\s\S]*)\1$/, '$2'))
  })
  text = text.replace(/\\([!-/:-@[-`{-~])/g, (_, character: string) => keep(character))
  text = withoutComments(text)
  for (const [pattern, replacement] of replacements) text = text.replace(pattern, replacement as string)
  return text
    .replace(/\0(\d+)\0/g, (_, index: string) => kept[Number(index)] ?? '')
    .replace(/(?<![ \t])[ \t]+$/gm, '')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}

/** Text between two marks that touch it, within one paragraph. */
function marked(mark: string, inner: string): string {
  return `${mark}(?=[^\\s${inner}])([^${inner}\\n]*(?:\\n(?![ \\t]*\\n)[^${inner}\\n]*)*[^\\s${inner}])${mark}`
}

function withoutComments(text: string): string {
  let result = ''
  let position = 0
  for (let start = text.indexOf('<!--'); start !== -1; start = text.indexOf('<!--', position)) {
    const end = text.indexOf('-->', start)
    if (end === -1) break
    result += text.slice(position, start)
    position = end + 3
  }
  return result + text.slice(position)
}

function replaceRanges<T extends { from: number; to: number }>(
  text: string,
  ranges: readonly T[],
  replace: (range: T, source: string) => string,
): string {
  let result = ''
  let position = 0
  for (const range of ranges) {
    result += text.slice(position, range.from) + replace(range, text.slice(range.from, range.to))
    position = range.to
  }
  return result + text.slice(position)
}
