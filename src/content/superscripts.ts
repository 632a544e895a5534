/*
 * Notes have no raised or lowered text. 10² must not read 102, so its digits have their own characters; where there are none,
 * signs say it: 10^0.5, 2^k, 2^(2³). A footnote's number behind a year stands in brackets. Word processors write a style in
 * place of the tags, or more tags within them.
 */

const own = {
  sup: ['0123456789+-=()n', '⁰¹²³⁴⁵⁶⁷⁸⁹⁺⁻⁼⁽⁾ⁿ'],
  sub: ['0123456789+-=()naehijklmoprstuvx', '₀₁₂₃₄₅₆₇₈₉₊₋₌₍₎ₙₐₑₕᵢⱼₖₗₘₒₚᵣₛₜᵤᵥₓ'],
} as const
const blocks = /^(?:address|article|blockquote|br|d[dlt]|div|h[1-6]|hr|li|ol|p|pre|section|table|t[dhr]|ul)$/
const silent = /^(?:annotation|script|style|template|title)$/

/** What a power or an index may be made of. */
const isCalculated = /^(?=.*[\p{L}\p{N}∞])[\p{L}\p{N}.,+\-*/=()·×^ |!√∞%′″⌊⌋⌈⌉∪∩{}]+$/u
/** As in 2nd, nth, 1er, Mme and Cie. */
const endings =
  /^(?:st|nd|rd|th|[eè]re?|i?[eè]me|i?ers?|mes?|mlles?|lles?|ie|nde?|os|as|to|ta|te|le|de|bis|ter|tm|sm|mc)$/i

type Side = 'sup' | 'sub'

/** Something of a page, and its place in the page's text. */
interface Place<T extends Element = Element> {
  element: T
  from: number
  to: number
}

interface Raised extends Place<HTMLElement> {
  side: Side
  /** What is raised or lowered once more. */
  inner: Raised[]
}

/** Changes the body, and gives it back. */
export function convertSuperscripts(body: HTMLElement): HTMLElement {
  const { text, raised } = readPage(body)
  for (const one of raised) {
    const written = formatSuperscript(one, text)
    const link = linkOf(one.element)
    if (written !== undefined && link) link.replaceChildren(written)
    else if (written !== undefined) one.element.replaceWith(written)
  }
  return body
}

interface PageText {
  /** Line feeds stand where blocks begin and end, and nowhere else. */
  text: string
  raised: Raised[]
  asked: Place[]
}

/** The text of a page. `asked`: elements whose places somebody else wants to know. */
export function readPage(body: HTMLElement, asked: ReadonlySet<Element> = new Set()): PageText {
  const page: PageText = { text: '', raised: [], asked: [] }

  function walk(node: Node, raised: Raised[]): void {
    if (node.nodeType === 3) page.text += node.nodeValue?.replace(/\s/g, ' ') ?? ''
    if (node.nodeType !== 1 || silent.test((node as Element).localName)) return
    const element = node as HTMLElement
    const from = page.text.length
    const isAsked = asked.has(element)
    const side = isAsked ? undefined : sideOf(element)
    const inner: Raised[] = []
    const isBlock = blocks.test(element.localName)
    if (isBlock) page.text += '\n'
    if (element.localName === 'img') page.text += element.getAttribute('alt') ?? ''
    for (const child of element.childNodes) walk(child, side || isAsked ? inner : raised)
    if (isBlock) page.text += '\n'
    const to = page.text.length
    if (isAsked) page.asked.push({ element, from, to })
    if (!side) return
    const one = { element, side, from, to, inner: inner.flatMap((part) => (isAll(part, element) ? part.inner : part)) }
    raised.push(...(one.inner.length > 0 && !isTerm(one, page.text) ? one.inner : [one]))
  }

  walk(body, page.raised)
  return page
}

const isAll = ({ element }: Raised, outer: Element) => element.textContent?.trim() === outer.textContent?.trim()

/** Rather than words, which may hold something raised, too. */
function isTerm({ from, to }: Raised, page: string): boolean {
  return (
    /[\p{L}\p{N})\]]$/u.test(page.slice(Math.max(0, from - 2), from)) &&
    !/\p{L}{3}|\p{L} \p{L}/u.test(page.slice(from, to))
  )
}

function sideOf(element: HTMLElement): Side | undefined {
  const side = /^(?:sup|sub)/.exec(element.style?.verticalAlign || element.localName)?.[0]
  if (!side || element.matches('[data-footnote-ref]')) return undefined
  return element.querySelector('img, p, div, [data-footnote-ref], [data-latex]') ? undefined : (side as Side)
}

/** The link that a raised text is, and nothing else: a footnote's mark. */
function linkOf(element: HTMLElement): HTMLElement | null {
  const link = element.querySelector('a') ?? element.closest('a')
  return link?.textContent?.trim() === element.textContent?.trim() ? link : null
}

/** undefined: it reads well as it is, as in 2nd. */
export function formatSuperscript(raised: Raised, page: string): string | undefined {
  const { element, side, from, to, inner } = raised
  const text = page.slice(from, to).trim().replace(/[−–]/g, '-')
  const before = page.slice(Math.max(0, from - 2), from)
  const isBehindText = /[\p{L}\p{N})\]}|!′]$/u.test(before)
  /** Such as x, but for the n of nos. */
  const isBehindVariable = /(?:^|[^\p{L}])[a-mo-z]$/u.test(before)
  if (linkOf(element)) return /^(?:\d{1,4}|[a-z*†‡])$/i.test(text) ? `[${text}]` : undefined
  if (inner.length > 0) return termFor(raised, page)
  if (/^[\d+\-=()n]+$/.test(text)) return withOwnSigns(text, side)
  const isPrice = /[$€£¥]\s?\d+$/.test(page.slice(Math.max(0, from - 9), from))
  if (!isBehindText || isPrice || !isCalculated.test(text)) return undefined
  const isBehindWord = /\p{L}{2}$/u.test(before)
  if (
    /\p{L}{2}/u.test(text) &&
    (side === 'sub' || isBehindWord || (isEnding(text) && !(isBehindVariable && text !== 'th')))
  )
    return undefined
  const touches = /[\p{L}\p{N}]/u.test(page.charAt(to))
  if (/^\p{L}$/u.test(text)) {
    if (side === 'sub') return isBehindWord ? undefined : withOwnSigns(text, side)
    const after = page.slice(to, to + 3)
    if (text === 'o' && /^\s?[CF]\b/.test(after)) return '°'
    if ((touches && isBehindWord) || isEndingLetter(text, before.at(-1) ?? '', after)) return undefined
    return touches ? `^(${text})` : `^${text}`
  }
  if (side === 'sup' && isBehindWord && /^\d+(?:[,-] ?\d+)+$/.test(text)) return withOwnSigns(text, side)
  // PM2.5 and CO2e are written like that.
  if (side === 'sub' && !/[+\-*/=]/.test(text) && !(touches && /\d[.,]\d/.test(text))) return undefined
  const isPlain = /^(?:[\d.]+|.)$/u.test(text) && !touches
  const sign = side === 'sup' ? '^' : '_'
  return isPlain || /^\(.*\)$/.test(text) ? sign + text : `${sign}(${text})`
}

/** As in 2e, 1a, nº, Dr and McAdam, unless a formula goes on behind it. */
function isEndingLetter(letter: string, before: string, after: string): boolean {
  if (/^\s?[=+*/×·<>≤≥]/.test(after)) return false
  if (before === 'n') return /[eo]/.test(letter)
  if (/^\p{Lu}\p{Ll}{2}/u.test(after)) return true
  return /[\dA-Z]/.test(before) && /[aeor]/.test(letter)
}

/** Of a word or a number, or words of their own, rather than factors such as in e^(kt). */
const isEnding = (text: string) => endings.test(text) || /\p{L}{4}|\p{L}{2}.* |^\p{Lu}{2,}$/u.test(text)

/** Within a formula, and so never an ending: the power of a power, or the index of one. */
function termFor({ side, from, to, inner }: Raised, page: string): string {
  let text = ''
  let position = from
  for (const one of inner) {
    text += page.slice(position, one.from) + termFor(one, page)
    position = one.to
  }
  text = (text + page.slice(position, to)).trim().replace(/[−–]/g, '-')
  if ([...text].every((sign) => own[side][0].includes(sign))) return withOwnSigns(text, side)
  const sign = side === 'sup' ? '^' : '_'
  return /^.$/u.test(text) ? sign + text : `${sign}(${text})`
}

/** The same for what Markdown has as tags. */
export function formatSuperscriptTag(text: string, side: string): string {
  if (/^[\d+\-−–=()n]+$/.test(text)) return withOwnSigns(text.replace(/[−–]/g, '-'), side === 'sub' ? 'sub' : 'sup')
  // The power of a power.
  if (/[⁰¹²³⁴-⁹₀-₉]/.test(text)) return `${side === 'sub' ? '_' : '^'}(${text})`
  if (side !== 'sup') return text
  if (/^[-\d.,/]+$|^[½-¾]$/.test(text)) return `^${text}`
  return /[\d√|!½-¾]/.test(text) && isCalculated.test(text) && !isEnding(text) ? `^(${text})` : text
}

function withOwnSigns(text: string, side: Side): string {
  const [plain, signs] = own[side]
  return [...text].map((sign) => signs.charAt(plain.indexOf(sign)) || sign).join('')
}
