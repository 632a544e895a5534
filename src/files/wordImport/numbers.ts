/*
 * Carries list numbers and indentation across the conversion to HTML in two steps. Before it,
 * `markNumbers` resolves numbering and style definitions and writes the results as bookmarks in
 * front of each paragraph's properties. After it, `keepNumbers` finds the number bookmarks as
 * anchors in the HTML, uses them to split and renumber ordered lists or to write labels as text,
 * and removes them. Both steps must agree on the colon-separated fields of the bookmark names.
 */
import {
  createListCounter,
  type DocxNumbering,
  type DocxNumberingDefinition,
  type ListPlace,
  listOf,
} from '../word/numbering'
import { bookmark, numberMark, placeMark } from './marks'

/* Passes list numbers through the converter. Parses XML with regular expressions, since workers have no DOM. */

const listTypes: Record<string, string> = { lowerletter: 'a', upperletter: 'A', lowerroman: 'i', upperroman: 'I' }

/** Marks list numbers and the indentation of each paragraph, which shows whether it belongs to a list item. */
export function markNumbers(document: string, numberingXml: string, stylesXml: string): string {
  const numbering = readLists(numberingXml)
  if (numbering.size === 0) return document
  const styles = new Map(
    elements(stylesXml, 'style').map(({ start, content }) => [
      attribute(start, 'w:styleId') ?? '',
      { ...placeIn(content), left: leftIn(content), basedOn: valIn(content, 'basedOn') },
    ]),
  )
  const count = createListCounter(numbering, styles)
  // The lookahead leaves the closing tag in place, so the callback returns only what it matched.
  // Matches run in document order, which the counter needs.
  return document.replace(/(<w:p(?:\s[^>]*)?>)(\s*<w:pPr>)([\s\S]*?)(?=<\/w:pPr>)/g, (whole, start, open, settings) => {
    const styleId = valIn(settings, 'pStyle')
    const item = count(placeIn(settings), styleId)
    // The indentation of the list level wins over that of the paragraph's style.
    const left = item?.left ?? styles.get(styleId ?? '')?.left
    if (!item) return left ? `${start}${bookmark(placeMark + left)}${open}${settings}` : whole
    const place = bookmark(`${placeMark}${left ?? 0}:${item.ilvl}:${item.numFmt}:${item.numId}`)
    const number = bookmark(`${numberMark}${item.count}:${item.numFmt}:${item.marker}`)
    return start + place + (item.numFmt === 'bullet' ? '' : number) + open + settings
  })
}

/** Restores the numbers of interrupted lists and of headings, so that references such as "see step 3" stay correct. */
export function keepNumbers(body: HTMLElement): void {
  const counts = new Map<Element, { count: number; type: string | undefined }>()
  // This node list is static, so removing marks doesn't disturb the loop.
  for (const mark of body.querySelectorAll(`a[id^="${numberMark}"]`)) {
    // A label may contain colons itself, so the remaining fields are joined again below.
    const [count = '', format = '', ...marker] = mark.id.slice(numberMark.length).split(':')
    const item = mark.parentElement
    if (item?.nodeName === 'LI') counts.set(item, { count: Number(count), type: listTypes[format] })
    else if (marker.length > 0) mark.before(`${marker.join(':')} `)
    mark.remove()
  }
  for (const first of body.querySelectorAll('ol')) {
    let list = first
    let next = 1
    // Iterates over a copy, since moving items changes `children`.
    for (const item of [...first.children]) {
      const { count = next, type } = counts.get(item) ?? {}
      // A jump in the count starts a new list: items counted 1, 2, 5, 6 become one list with 1 and
      // 2, and a second with `start` 5. Items without a mark take the next number and never split.
      if (count !== next && item !== first.firstElementChild) {
        const rest = body.ownerDocument.createElement('ol')
        list.after(rest)
        list = rest
      }
      if (list !== first) list.append(item)
      // The first item of each resulting list decides its start and type.
      if (item === list.firstElementChild) {
        if (count !== 1) list.start = count
        if (type) list.type = type
      }
      next = count + 1
    }
  }
}

function placeIn(xml: string): ListPlace {
  const settings = /<w:numPr>([\s\S]*?)<\/w:numPr>/.exec(xml)?.[1] ?? ''
  return { numId: numberOf(valIn(settings, 'numId')), ilvl: numberOf(valIn(settings, 'ilvl')) }
}

function leftIn(xml: string): number | undefined {
  const tag = /<w:ind\b[^>]*>/.exec(xml)?.[0] ?? ''
  return numberOf(attribute(tag, 'w:left') ?? attribute(tag, 'w:start'))
}

/**
 * Reads the abstract definitions first, since each `num` refers to one by id. A `num` without a
 * known definition is left out.
 */
function readLists(xml: string): DocxNumbering {
  const definitions = new Map<number, DocxNumberingDefinition>()
  for (const { start, content } of elements(xml, 'abstractNum')) {
    const levels = elements(content, 'lvl').map(({ start, content }) => {
      // Lower case, to match the keys of `listTypes`.
      const numFmt = valIn(content, 'numFmt')?.toLowerCase() ?? 'decimal'
      return {
        ilvl: numberOf(attribute(start, 'w:ilvl')) ?? 0,
        start: numberOf(valIn(content, 'start')) ?? 1,
        numFmt,
        lvlText: valIn(content, 'lvlText') ?? '',
        styleId: valIn(content, 'pStyle'),
        left: leftIn(content),
      }
    })
    const id = numberOf(attribute(start, 'w:abstractNumId')) ?? -1
    definitions.set(id, { id, levels, linkedStyle: valIn(content, 'numStyleLink') })
  }
  const numbering: DocxNumbering = new Map()
  for (const { start, content } of elements(xml, 'num')) {
    const definition = definitions.get(numberOf(valIn(content, 'abstractNumId')) ?? -1)
    const starts = elements(content, 'lvlOverride').flatMap(({ start, content }): [number, number][] => {
      const first = numberOf(valIn(content, 'startOverride'))
      // Overrides that don't change the start are dropped.
      return first === undefined ? [] : [[numberOf(attribute(start, 'w:ilvl')) ?? 0, first]]
    })
    const id = numberOf(attribute(start, 'w:numId'))
    if (definition && id !== undefined) numbering.set(id, listOf(definition, new Map(starts)))
  }
  return numbering
}

/**
 * The added space lets an attribute at the very beginning match too.
 */
export function attribute(tag: string, name: string): string | undefined {
  return new RegExp(`\\s${name}=(["'])([\\s\\S]*?)\\1`).exec(` ${tag}`)?.[2]
}

/** Returns the `w:val` attribute of the first element with this name. */
export function valIn(xml: string, name: string): string | undefined {
  const tag = new RegExp(`<w:${name}\\b[^>]*>`).exec(xml)?.[0]
  return tag && attribute(tag, 'w:val')
}

/**
 * Keeps a missing value undefined, so that callers can apply their own default with `??`.
 */
export const numberOf = (text: string | undefined) => (text === undefined ? undefined : Number.parseInt(text, 10))

/**
 * The word boundary keeps `num` from matching `numFmt` or `numId`. Content ends at the first
 * closing tag of that name.
 */
function elements(xml: string, name: string): { start: string; content: string }[] {
  return [...xml.matchAll(new RegExp(`<w:${name}\\b([^>]*)>([\\s\\S]*?)</w:${name}>`, 'g'))].map(
    ([, start = '', content = '']) => ({ start, content }),
  )
}
