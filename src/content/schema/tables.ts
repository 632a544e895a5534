/*
 * Carries table details from HTML into node attributes and back, so that they survive a round
 * trip. Alignments and column data pass through normalizers that turn unknown input into bounded
 * plain values, or into null if nothing usable remains. Null is also the default of these
 * attributes and writes nothing to the HTML. The cell types drop the framework's alignment so that
 * the one declared in tableFidelity takes effect, which means that the extension and the node
 * types belong together in an extension list.
 */
import { Extension } from '@tiptap/core'
import { TableCell, TableHeader, TableRow } from '@tiptap/extension-table'

/* Table attributes that the framework lacks: row heights, alignments, and column data of imported tables. */

type TableAlign = 'left' | 'center' | 'right'

const alignsAttribute = 'data-sorna-table-aligns'
const colgroupAttribute = 'data-sorna-table-colgroup'
const cellAlignAttribute = 'data-sorna-cell-align'
/**
 * The outermost value has depth 0, so a plain value survives inside up to four nested arrays or
 * objects.
 */
const maxDepth = 4
const maxItems = 128
const maxTextLength = 256
const maxKeyLength = 64

/**
 * Names are looked up as lower-case strings, so the number 3 and the text "3" both give right.
 */
const alignNames: Record<string, TableAlign> = {
  1: 'left',
  left: 'left',
  start: 'left',
  2: 'center',
  center: 'center',
  centre: 'center',
  3: 'right',
  right: 'right',
  end: 'right',
}

/** Returns one entry per column; null for columns without alignment. */
export function normalizeTableAligns(value: unknown): (TableAlign | null)[] | null {
  // Text that isn't JSON is split at spaces, commas and bars: 'left,center | right' gives three
  // entries.
  const list = typeof value === 'string' ? (parseJson(value) ?? value.split(/[\s,|]+/).filter(Boolean)) : value
  if (!Array.isArray(list)) return null
  // Unknown entries become null instead of being removed, because an entry's index is its column.
  const aligns = list.slice(0, maxItems).map(normalizeTableAlign)
  return aligns.some(Boolean) ? aligns : null
}

function normalizeTableAlign(value: unknown): TableAlign | null {
  const name = String(value ?? '')
    .trim()
    .toLowerCase()
  // The own-property check keeps inherited names such as "constructor" from counting as
  // alignments.
  return Object.hasOwn(alignNames, name) ? (alignNames[name] as TableAlign) : null
}

type ColgroupValue = boolean | number | string | ColgroupValue[] | { [key: string]: ColgroupValue }

/** Copies column data of imported tables, limited in depth, number of items and text length. */
export function sanitizeColgroupValue(value: unknown, depth = 0): ColgroupValue | null {
  if (depth > maxDepth || value === null || value === undefined) return null
  if (typeof value === 'boolean') return value
  // JSON has no form for NaN and infinity.
  if (typeof value === 'number') return Number.isFinite(value) ? value : null
  if (typeof value === 'string') return value.trim().slice(0, maxTextLength) || null
  if (typeof value !== 'object') return null
  if (Array.isArray(value)) {
    const items = value.slice(0, maxItems).map((item) => sanitizeColgroupValue(item, depth + 1))
    // Comparing with null keeps false and 0. Later items move up, so ["", "b"] becomes ["b"].
    const kept = items.filter((item) => item !== null)
    return kept.length > 0 ? kept : null
  }
  // The item limit applies before entries are dropped. Keys that share their first 64 characters
  // end up as one, with the last value.
  const entries = Object.entries(value)
    .slice(0, maxItems)
    .filter(([key]) => key && !['__proto__', 'prototype', 'constructor'].includes(key))
    .map(([key, item]) => [key.slice(0, maxKeyLength), sanitizeColgroupValue(item, depth + 1)] as const)
    .filter((entry): entry is [string, ColgroupValue] => entry[1] !== null)
  return entries.length > 0 ? Object.fromEntries(entries) : null
}

function parseJson(text: string | null): unknown {
  if (!text?.trim()) return null
  try {
    return JSON.parse(text)
  } catch {
    return null
  }
}

export const tableFidelity = Extension.create({
  name: 'tableFidelity',

  addGlobalAttributes() {
    return [
      {
        types: ['table'],
        attributes: {
          tableAligns: {
            default: null,
            // The attribute must hold JSON; a plain list such as left,right gives null here.
            parseHTML: (element) => normalizeTableAligns(parseJson(element.getAttribute(alignsAttribute))),
            // Attributes from document JSON never pass through parseHTML, so they are normalized
            // on writing as well.
            renderHTML: ({ tableAligns }) => jsonAttribute(alignsAttribute, normalizeTableAligns(tableAligns)),
          },
          colgroup: {
            default: null,
            parseHTML: (element) => sanitizeColgroupValue(parseJson(element.getAttribute(colgroupAttribute))),
            renderHTML: ({ colgroup }) => jsonAttribute(colgroupAttribute, sanitizeColgroupValue(colgroup)),
          },
        },
      },
      {
        types: ['tableCell', 'tableHeader'],
        attributes: {
          align: {
            default: null,
            parseHTML: readCellAlign,
            renderHTML(attributes) {
              const align = normalizeTableAlign(attributes.align)
              // The data attribute is what readCellAlign looks at first; the style makes the
              // alignment visible.
              return align ? { [cellAlignAttribute]: align, style: `text-align: ${align}` } : {}
            },
          },
        },
      },
    ]
  },
})

function readCellAlign(element: Element): TableAlign | null {
  // The captured value may have spaces and capitals, as in " Center", which normalizeTableAlign
  // evens out.
  const style = /(?:^|;)\s*text-align\s*:([^;]*)/i.exec(element.getAttribute('style') ?? '')?.[1]
  return (
    normalizeTableAlign(element.getAttribute(cellAlignAttribute)) ??
    normalizeTableAlign(element.getAttribute('align')) ??
    normalizeTableAlign(style)
  )
}

function jsonAttribute(name: string, value: unknown): Record<string, string> {
  return value === null ? {} : { [name]: JSON.stringify(value) }
}

/** Only declares the height. The visible editor adds a plugin for resizing rows. */
export const tableRow = TableRow.extend({
  addAttributes() {
    return {
      ...this.parent?.(),
      height: {
        default: null,
        parseHTML(element) {
          // The property must follow the start or a semicolon, otherwise line-height or min-height
          // would match.
          const styled = /(?:^|;)\s*height\s*:\s*(\d+(?:\.\d+)?)/i.exec(element.getAttribute('style') ?? '')?.[1]
          // parseInt ignores a unit, so "40px" gives 40; a missing attribute gives NaN and then
          // null.
          const height = styled ? Math.round(Number(styled)) : Number.parseInt(element.getAttribute('height') ?? '', 10)
          return Number.isNaN(height) ? null : height
        },
        renderHTML: ({ height }) => (height == null ? {} : { style: `height: ${height}px` }),
      },
    }
  },
})

/** Without the framework's `align` attribute, which `tableFidelity` replaces. */
export const tableCell = TableCell.extend({
  addAttributes() {
    const { align: _, ...attributes } = this.parent?.() ?? {}
    return attributes
  },
})

/**
 * Drops the same attribute as tableCell, since tableFidelity declares its own for both cell types.
 */
export const tableHeader = TableHeader.extend({
  addAttributes() {
    const { align: _, ...attributes } = this.parent?.() ?? {}
    return attributes
  },
})
