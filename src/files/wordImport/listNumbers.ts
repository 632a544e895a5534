/*
 * Takes Word's list numbers past the converter in bookmarks. `markListNumbers` adds them to the
 * XML before the conversion, based on the lists that `parseNumbering` reads, and
 * `restoreListNumbers` turns those with numbers into list attributes or text afterwards. Both have
 * to agree on the order of the parts in a bookmark's name. The helpers at the end read elements
 * and attributes from XML strings.
 */
import {
  createList,
  createListCounter,
  type DocxNumbering,
  type DocxNumberingDefinition,
  type ListSettings,
} from '../word/numbering'
import { createBookmark, indentPrefix, numberPrefix } from './bookmarks'

/* Passes list numbers through the converter. Parses XML with regular expressions, since workers have no DOM. */

const listTypes: Record<string, string> = { lowerletter: 'a', upperletter: 'A', lowerroman: 'i', upperroman: 'I' }

/** Marks list numbers and the indentation of each paragraph, which shows whether it belongs to a list item. */
export function markListNumbers(xml: string, numberingXml: string, stylesXml: string): string {
  const numbering = parseNumbering(numberingXml)
  // Without lists there is nothing to count, and indentation isn't marked either.
  if (numbering.size === 0) return xml
  const styles = new Map(
    findElements(stylesXml, 'style').map(({ start, content }) => [
      attribute(start, 'w:styleId') ?? '',
      { ...readListSettings(content), left: readIndentation(content), basedOn: readVal(content, 'basedOn') },
    ]),
  )
  // The counter keeps its state between calls, so paragraphs have to be passed to it once and in
  // document order, as `replace` does below.
  const countItem = createListCounter(numbering, styles)
  // Matches the start of a paragraph up to the end of its properties, which the lookahead leaves
  // in place. Paragraphs without properties directly after their start tag aren't matched and stay
  // unmarked.
  return xml.replace(/(<w:p(?:\s[^>]*)?>)(\s*<w:pPr>)([\s\S]*?)(?=<\/w:pPr>)/g, (match, start, open, settings) => {
    const styleId = readVal(settings, 'pStyle')
    const item = countItem(readListSettings(settings), styleId)
    const left = item?.left ?? styles.get(styleId ?? '')?.left
    // Other paragraphs are marked just with their indentation, if they have one.
    if (!item) return left ? `${start}${createBookmark(indentPrefix + left)}${open}${settings}` : match
    // Holds indentation, level, format and list, such as "720:0:decimal:3" after the prefix.
    // Bullets get this bookmark but no number.
    const indentBookmark = createBookmark(`${indentPrefix}${left ?? 0}:${item.ilvl}:${item.numFmt}:${item.numId}`)
    const numberBookmark = createBookmark(`${numberPrefix}${item.count}:${item.numFmt}:${item.marker}`)
    return start + indentBookmark + (item.numFmt === 'bullet' ? '' : numberBookmark) + open + settings
  })
}

/** Restores the numbers of interrupted lists and of headings, so that references such as "see step 3" stay correct. */
export function restoreListNumbers(body: HTMLElement): void {
  const counts = new Map<Element, { count: number; type: string | undefined }>()
  for (const anchor of body.querySelectorAll(`a[id^="${numberPrefix}"]`)) {
    const [count = '', format = '', ...markerParts] = anchor.id.slice(numberPrefix.length).split(':')
    // The marker itself may contain colons. "3:decimal:3:" is split into four parts, of which the
    // last two are joined to "3:" again.
    const marker = markerParts.join(':')
    const item = anchor.parentElement
    // List items are numbered by their list, so the count is just remembered. Elsewhere, such as
    // in headings, the marker is inserted as text.
    if (item?.nodeName === 'LI') counts.set(item, { count: Number(count), type: listTypes[format] })
    else if (marker) anchor.before(`${marker} `)
    anchor.remove()
  }
  for (const first of body.querySelectorAll('ol')) {
    let list = first
    let next = 1
    for (const item of [...first.children]) {
      // Items without a bookmark continue the count. With 1, 2 and 5, the third item differs from
      // the expected 3, so it starts a new list with `start` 5.
      const { count = next, type } = counts.get(item) ?? {}
      if (count !== next && item !== first.firstElementChild) {
        const rest = body.ownerDocument.createElement('ol')
        list.after(rest)
        list = rest
      }
      if (list !== first) list.append(item)
      // Start and type belong to the whole list, so they are taken from its first item. The first
      // item of the original list sets them without a split.
      if (item === list.firstElementChild) {
        if (count !== 1) list.start = count
        if (type) list.type = type
      }
      next = count + 1
    }
  }
}

function readListSettings(xml: string): ListSettings {
  const settings = /<w:numPr>([\s\S]*?)<\/w:numPr>/.exec(xml)?.[1] ?? ''
  return { numId: parseInteger(readVal(settings, 'numId')), ilvl: parseInteger(readVal(settings, 'ilvl')) }
}

function readIndentation(xml: string): number | undefined {
  const tag = /<w:ind\b[^>]*>/.exec(xml)?.[0] ?? ''
  // Both spellings of the left edge occur, depending on the program and the variant of the format.
  return parseInteger(attribute(tag, 'w:left') ?? attribute(tag, 'w:start'))
}

function parseNumbering(xml: string): DocxNumbering {
  const definitions = new Map<number, DocxNumberingDefinition>()
  for (const { start, content } of findElements(xml, 'abstractNum')) {
    const levels = findElements(content, 'lvl').map(({ start, content }) => {
      // Lower case, to match the keys of `listTypes`: "lowerLetter" is found as "lowerletter".
      const numFmt = readVal(content, 'numFmt')?.toLowerCase() ?? 'decimal'
      return {
        ilvl: parseInteger(attribute(start, 'w:ilvl')) ?? 0,
        start: parseInteger(readVal(content, 'start')) ?? 1,
        numFmt,
        lvlText: readVal(content, 'lvlText') ?? '',
        styleId: readVal(content, 'pStyle'),
        left: readIndentation(content),
      }
    })
    const id = parseInteger(attribute(start, 'w:abstractNumId')) ?? -1
    definitions.set(id, { id, levels, linkedStyle: readVal(content, 'numStyleLink') })
  }
  const numbering: DocxNumbering = new Map()
  for (const { start, content } of findElements(xml, 'num')) {
    // A list refers to a shared definition, so the definitions have to be read first. Lists whose
    // definition isn't found are left out.
    const definition = definitions.get(parseInteger(readVal(content, 'abstractNumId')) ?? -1)
    // Pairs of level and start value, by which a list can differ from its definition. Overrides
    // without a start value are skipped.
    const startOverrides = findElements(content, 'lvlOverride').flatMap(({ start, content }): [number, number][] => {
      const startOverride = parseInteger(readVal(content, 'startOverride'))
      return startOverride === undefined ? [] : [[parseInteger(attribute(start, 'w:ilvl')) ?? 0, startOverride]]
    })
    const id = parseInteger(attribute(start, 'w:numId'))
    if (definition && id !== undefined) numbering.set(id, createList(definition, new Map(startOverrides)))
  }
  return numbering
}

export function attribute(tag: string, name: string): string | undefined {
  // The added space lets the pattern match the first attribute too, as callers may pass attributes
  // without the tag name. The value ends at the same kind of quote that opened it.
  return new RegExp(`\\s${name}=(["'])([\\s\\S]*?)\\1`).exec(` ${tag}`)?.[2]
}

/**
 * Returns the value of the first element with this name, or `undefined` if the element or its
 * value is missing.
 */
export function readVal(xml: string, name: string): string | undefined {
  const tag = new RegExp(`<w:${name}\\b[^>]*>`).exec(xml)?.[0]
  return tag && attribute(tag, 'w:val')
}

export const parseInteger = (text: string | undefined) => (text === undefined ? undefined : Number.parseInt(text, 10))

function findElements(xml: string, name: string): { start: string; content: string }[] {
  // The word boundary keeps `num` from matching `numFmt`. The content ends at the first closing
  // tag, so this suits just elements that don't contain others of the same name.
  return [...xml.matchAll(new RegExp(`<w:${name}\\b([^>]*)>([\\s\\S]*?)</w:${name}>`, 'g'))].map(
    ([, start = '', content = '']) => ({ start, content }),
  )
}
