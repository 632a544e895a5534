import { closesFence, type Fence, findCodeRanges, openingFence } from '@/content/codeRanges'
import { collectHeadingAnchors } from '../preview/headingAnchors'

/** The definitions in a note by their labels: the Markdown of links, and the numbers of footnotes. */
interface NoteReferences {
  links: ReadonlyMap<string, string>
  footnotes: ReadonlyMap<string, number>
}

const noReferences: NoteReferences = { links: new Map(), footnotes: new Map() }

const linkDefinition =
  /^ {0,3}\[(?!\^)((?:\\.|[^\]\\]){1,999})\]:[ \t]*\n?[ \t]*(\S+)(?:[ \t]*\n?[ \t]*("[^"\n]*"|'[^'\n]*'|\([^)\n]*\)))?(?:[ \t]+\^blk_\S+)?[ \t]*$/gm

const footnoteDefinition = /^ {0,3}\[\^([^\]\s]+)\]:/gm
const footnoteReference = /\[\^([^\]\s]+)\](?!:)|(?<!^ {0,3})\[\^([^\]\s]+)\]/gm

export function collectReferences(text: string): NoteReferences {
  if (!text.includes(']:')) return noReferences
  const code = findCodeRanges(text)
  const isOutsideCode = ({ index }: RegExpExecArray) => !code.some(({ from, to }) => from <= index && index < to)
  const links = new Map<string, string>()
  for (const [, label = '', address = '', title = ''] of [...text.matchAll(linkDefinition)].filter(isOutsideCode)) {
    const key = labelKey(label)
    if (!links.has(key)) links.set(key, `[${label.replace(/\s+/g, ' ')}]: ${address} ${title}`.trim())
  }
  function findLabels(pattern: RegExp): string[] {
    return [...text.matchAll(pattern)].filter(isOutsideCode).map(([, label, other = '']) => labelKey(label ?? other))
  }
  const defined = new Set(findLabels(footnoteDefinition))
  const numbered = [...new Set([...findLabels(footnoteReference), ...defined])].filter((label) => defined.has(label))
  return { links, footnotes: new Map(numbered.map((label, index) => [label, index + 1])) }
}

const labelKey = (label: string) => label.trim().replace(/\s+/g, ' ').toLowerCase()

/** The definitions needed to render a block separately. Footnotes contain their number instead of their text. */
export function definitionsFor(markdown: string, { links, footnotes }: NoteReferences): string {
  if (links.size + footnotes.size === 0 || !markdown.includes('[') || endsInCode(markdown)) return ''
  const text = labelKey(markdown)
  return [
    ...[...links].filter(([label]) => text.includes(`[${label}]`)).map(([, definition]) => definition),
    ...[...footnotes]
      .filter(([label]) => text.includes(`[^${label}]`))
      .map(([label, number]) => `[^${label}]: ${number}`),
  ].join('\n\n')
}

/** Whether the text ends inside of an unclosed code fence. */
function endsInCode(markdown: string): boolean {
  let fence: Fence | null = null
  for (const line of markdown.split(/\r?\n/)) {
    if (!fence) fence = openingFence(line)
    else if (closesFence(line, fence)) fence = null
  }
  return fence !== null
}

/** The target position of a link within the note: a footnote definition or a heading. */
export function findAnchor(text: string, id: string): number | undefined {
  if (!id.startsWith('fn-')) return collectHeadingAnchors(text).find((anchor) => anchor.id === id)?.pos
  return [...text.matchAll(footnoteDefinition)].find(([, label = '']) => labelKey(label) === id.slice(3))?.index
}
