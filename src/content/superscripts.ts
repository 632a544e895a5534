/*
 * Notes don't support superscripts and subscripts. Replaces them with Unicode characters, so that 10² doesn't become
 * 102, or with notation such as 10^0.5, 2^k and 2^(2³). Numbers of footnotes get brackets. Word processors use styles
 * instead of `sup` and `sub`, or nest further tags inside.
 */

const unicodeCharacters = {
  sup: ['0123456789+-=()n', '⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁼⁽⁾ⁿ'],
  sub: ['0123456789+-=()naehijklmoprstuvx', '₀₁₂₃₄₅₆₇₈₉₊₋₌₍₎ₙₐₑₕᵢⱼₖₗₘₒₚᵣₛₜᵤᵥₓ'],
} as const
const blockTags = /^(?:address|article|blockquote|br|d[dlt]|div|h[1-6]|hr|li|ol|p|pre|section|table|t[dhr]|ul)$/
const hiddenTags = /^(?:annotation|script|style|template|title)$/

/** Characters of exponents and indices. */
const mathText = /^(?=.*[\p{L}\p{N}∞])[\p{L}\p{N}.,+\-*/=()·×^ |!√∞%′″⌊⌋⌈⌉∪∩{}]+$/u
/** Ordinal and other endings, as in 2nd, nth, 1er, Mme and Cie. */
const wordEndings =
  /^(?:st|nd|rd|th|[eè]re?|i?[eè]me|i?ers?|mes?|mlles?|lles?|ie|nde?|os|as|to|ta|te|le|de|bis|ter|tm|sm|mc)$/i

type ScriptKind = 'sup' | 'sub'

interface ElementRange<T extends Element = Element> {
  element: T
  from: number
  to: number
}

interface Script extends ElementRange<HTMLElement> {
  kind: ScriptKind
  inner: Script[]
}

/** Changes and returns `body`. */
export function convertSuperscripts(body: HTMLElement): HTMLElement {
  const { text, scripts } = readPage(body)
  for (const script of scripts) {
    const replacement = formatSuperscript(script, text)
    const link = linkOf(script.element)
    if (replacement !== undefined && link) link.replaceChildren(replacement)
    else if (replacement !== undefined) script.element.replaceWith(replacement)
  }
  return body
}

interface PageText {
  /** Contains line breaks only at the start and end of blocks. */
  text: string
  scripts: Script[]
  elements: ElementRange[]
}

/** Returns the page's text, with the ranges of its superscripts and subscripts, and of the elements in `elements`. */
export function readPage(body: HTMLElement, elements: ReadonlySet<Element> = new Set()): PageText {
  const page: PageText = { text: '', scripts: [], elements: [] }

  function walk(node: Node, scripts: Script[]): void {
    if (node.nodeType === 3) page.text += node.nodeValue?.replace(/\s/g, ' ') ?? ''
    if (node.nodeType !== 1 || hiddenTags.test((node as Element).localName)) return
    const element = node as HTMLElement
    const from = page.text.length
    const isRequested = elements.has(element)
    const kind = isRequested ? undefined : scriptKindOf(element)
    const inner: Script[] = []
    const isBlock = blockTags.test(element.localName)
    if (isBlock) page.text += '\n'
    if (element.localName === 'img') page.text += element.getAttribute('alt') ?? ''
    for (const child of element.childNodes) walk(child, kind || isRequested ? inner : scripts)
    if (isBlock) page.text += '\n'
    const to = page.text.length
    if (isRequested) page.elements.push({ element, from, to })
    if (!kind) return
    const script = {
      element,
      kind,
      from,
      to,
      inner: inner.flatMap((part) => (hasSameText(part, element) ? part.inner : part)),
    }
    scripts.push(...(script.inner.length > 0 && !isNestedScript(script, page.text) ? script.inner : [script]))
  }

  walk(body, page.scripts)
  return page
}

const hasSameText = ({ element }: Script, outer: Element) => element.textContent?.trim() === outer.textContent?.trim()

/** Whether this is an exponent or index that contains others, not ordinary text. */
function isNestedScript({ from, to }: Script, page: string): boolean {
  return (
    /[\p{L}\p{N})\]]$/u.test(page.slice(Math.max(0, from - 2), from)) &&
    !/\p{L}{3}|\p{L} \p{L}/u.test(page.slice(from, to))
  )
}

function scriptKindOf(element: HTMLElement): ScriptKind | undefined {
  const kind = /^(?:sup|sub)/.exec(element.style?.verticalAlign || element.localName)?.[0]
  if (!kind || element.matches('[data-footnote-ref]')) return undefined
  return element.querySelector('img, p, div, [data-footnote-ref], [data-latex]') ? undefined : (kind as ScriptKind)
}

/** Returns the link if the superscript contains nothing else, as references to footnotes do. */
function linkOf(element: HTMLElement): HTMLElement | null {
  const link = element.querySelector('a') ?? element.closest('a')
  return link?.textContent?.trim() === element.textContent?.trim() ? link : null
}

/** Returns undefined if the text is readable without a change, as in 2nd. */
export function formatSuperscript(script: Script, page: string): string | undefined {
  const { element, kind, from, to, inner } = script
  const text = page.slice(from, to).trim().replace(/[−–]/g, '-')
  const before = page.slice(Math.max(0, from - 2), from)
  const followsText = /[\p{L}\p{N})\]}|!′]$/u.test(before)
  /** A single letter such as x. Not n, since n<sup>os</sup> is a word. */
  const followsVariable = /(?:^|[^\p{L}])[a-mo-z]$/u.test(before)
  if (linkOf(element)) return /^(?:\d{1,4}|[a-z*†‡])$/i.test(text) ? `[${text}]` : undefined
  if (inner.length > 0) return formatNestedScripts(script, page)
  if (/^[\d+\-=()n]+$/.test(text)) return toUnicode(text, kind)
  const isPrice = /[$€£¥]\s?\d+$/.test(page.slice(Math.max(0, from - 9), from))
  if (!followsText || isPrice || !mathText.test(text)) return undefined
  const followsWord = /\p{L}{2}$/u.test(before)
  if (
    /\p{L}{2}/u.test(text) &&
    (kind === 'sub' || followsWord || (isEnding(text) && !(followsVariable && text !== 'th')))
  )
    return undefined
  const isFollowedByText = /[\p{L}\p{N}]/u.test(page.charAt(to))
  if (/^\p{L}$/u.test(text)) {
    if (kind === 'sub') return followsWord ? undefined : toUnicode(text, kind)
    const after = page.slice(to, to + 3)
    if (text === 'o' && /^\s?[CF]\b/.test(after)) return '°'
    if ((isFollowedByText && followsWord) || isEndingLetter(text, before.at(-1) ?? '', after)) return undefined
    return isFollowedByText ? `^(${text})` : `^${text}`
  }
  if (kind === 'sup' && followsWord && /^\d+(?:[,-] ?\d+)+$/.test(text)) return toUnicode(text, kind)
  // Chemical and physical names such as PM2.5 and CO2e stay unchanged.
  if (kind === 'sub' && !/[+\-*/=]/.test(text) && !(isFollowedByText && /\d[.,]\d/.test(text))) return undefined
  const isPlain = /^(?:[\d.]+|.)$/u.test(text) && !isFollowedByText
  const symbol = kind === 'sup' ? '^' : '_'
  return isPlain || /^\(.*\)$/.test(text) ? symbol + text : `${symbol}(${text})`
}

/** Letters as in 2e, 1a, nº, Dr and McAdam, unless a formula continues after them. */
function isEndingLetter(letter: string, before: string, after: string): boolean {
  if (/^\s?[=+*/×·<>≤≥]/.test(after)) return false
  if (before === 'n') return /[eo]/.test(letter)
  if (/^\p{Lu}\p{Ll}{2}/u.test(after)) return true
  return /[\dA-Z]/.test(before) && /[aeor]/.test(letter)
}

/** Whether the text is an ending or a phrase, not a product as in e^(kt). */
const isEnding = (text: string) => wordEndings.test(text) || /\p{L}{4}|\p{L}{2}.* |^\p{Lu}{2,}$/u.test(text)

/** Formats a superscript that contains others, such as the exponent of an exponent. */
function formatNestedScripts({ kind, from, to, inner }: Script, page: string): string {
  let text = ''
  let position = from
  for (const script of inner) {
    text += page.slice(position, script.from) + formatNestedScripts(script, page)
    position = script.to
  }
  text = (text + page.slice(position, to)).trim().replace(/[−–]/g, '-')
  if ([...text].every((symbol) => unicodeCharacters[kind][0].includes(symbol))) return toUnicode(text, kind)
  const symbol = kind === 'sup' ? '^' : '_'
  return /^.$/u.test(text) ? symbol + text : `${symbol}(${text})`
}

/** Like `formatSuperscript`, for `sup` and `sub` tags in Markdown. */
export function formatSuperscriptTag(text: string, kind: string): string {
  if (/^[\d+\-−–=()n]+$/.test(text)) return toUnicode(text.replace(/[−–]/g, '-'), kind === 'sub' ? 'sub' : 'sup')
  // An exponent of an exponent.
  if (/[⁰¹²³⁴-⁹₀-₉]/.test(text)) return `${kind === 'sub' ? '_' : '^'}(${text})`
  if (kind !== 'sup') return text
  if (/^[-\d.,/]+$|^[½-¾]$/.test(text)) return `^${text}`
  return /[\d√|!½-¾]/.test(text) && mathText.test(text) && !isEnding(text) ? `^(${text})` : text
}

function toUnicode(text: string, kind: ScriptKind): string {
  const [plain, replacements] = unicodeCharacters[kind]
  return [...text].map((symbol) => replacements.charAt(plain.indexOf(symbol)) || symbol).join('')
}
