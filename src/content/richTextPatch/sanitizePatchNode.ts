import { isRecord } from '@/lib/isRecord'
import type { RichTextMark, RichTextNode } from '../formats'

/* Allowlist for rich-text patches. Invalid nodes are rejected, not repaired; the client saves the full note then. */

type Rule = (value: unknown) => boolean
type Rules = Readonly<Record<string, Rule>>

const maxSize = 256_000
const maxInlineNodes = 10_000
const maxMarks = 16
const maxText = 1_000_000
const maxCells = 10_000

/** Minimum and maximum for each unit. */
export const fontSizeRanges: Record<string, [number, number]> = {
  px: [8, 96],
  em: [0.5, 6],
  rem: [0.5, 6],
  '%': [50, 600],
}

export function isBlockId(value: unknown): value is string {
  return typeof value === 'string' && /^blk_[A-Za-z0-9_-]{6,}$/.test(value)
}

// ---- rules for single values ----

function optional(rule: Rule): Rule {
  return (value) => value === undefined || value === null || rule(value)
}

function oneOf(...values: unknown[]): Rule {
  return (value) => values.includes(value)
}

function formula(max: number): Rule {
  return (value) => typeof value === 'string' && value.length <= max && !value.includes('\0')
}

const lineHeight: Rule = (value) => matching(/^\d(?:\.\d{1,2})?$/)(value) && Number(value) >= 1 && Number(value) <= 3

function matching(pattern: RegExp): Rule {
  return (value) => typeof value === 'string' && pattern.test(value)
}

const alignment = optional(oneOf('left', 'center', 'right'))
const color = optional(matching(/^#[0-9a-f]{3,8}$/i))

const fontSize: Rule = (value) => {
  const [, size, unit = ''] = (typeof value === 'string' && /^(\d+(?:\.\d+)?)(px|r?em|%)$/.exec(value)) || []
  const [min, max] = fontSizeRanges[unit] ?? [1, 0]
  return (value as string).length <= 12 && Number(size) >= min && Number(size) <= max
}

const linkUrl: Rule = (value) =>
  singleLine(2048)(value) && /^(?:(?:https?|mailto|tel|sms|note):|#|\.{0,2}\/)/i.test((value as string).trim())

function singleLine(max: number): Rule {
  return (value) => typeof value === 'string' && value.length <= max && !hasControls(value)
}

function hasControls(text: string, isLineBreakAllowed = false): boolean {
  for (let at = 0; at < text.length; at += 1) {
    const code = text.charCodeAt(at)
    if ((code < 32 || code === 127) && !(isLineBreakAllowed && (code === 10 || code === 13))) return true
  }
  return false
}

const imageUrl: Rule = (value) => {
  if (typeof value !== 'string' || value.length > 240_000 || hasControls(value, true)) return false
  const pattern = /^(?:https?:|\.{0,2}\/|data:image\/(?:png|jpe?g|gif|webp);base64,[a-z\d+/=\r\n]+$)/i
  return pattern.test(value.trim())
}

const imageSize: Rule = (value) =>
  matching(/^\d+$/)(value) ? integer(1, 10_000)(Number(value)) : integer(1, 10_000)(value)

function integer(from: number, to: number): Rule {
  return (value) => Number.isInteger(value) && (value as number) >= from && (value as number) <= to
}

const videoUrl: Rule = (value) =>
  singleLine(8192)(value) && /^(?:(?:https?:)?\/\/|\/api\/attachments\/|\.{1,2}\/)/i.test((value as string).trim())

// ---- attributes ----

const textBlocks: Record<string, Rules> = {
  paragraph: {
    blockId: isBlockId,
    textAlign: optional(oneOf('left', 'center', 'right', 'justify')),
    lineHeight: optional(lineHeight),
    indent: optional(integer(0, 8)),
  },
  heading: {
    blockId: isBlockId,
    level: integer(1, 6),
    textAlign: optional(oneOf('left', 'center', 'right', 'justify')),
    lineHeight: optional(lineHeight),
  },
  codeBlock: {
    blockId: isBlockId,
    language: optional(matching(/^[\w+.#-]{0,64}$/)),
    indent: optional(integer(0, 8)),
  },
}

const otherBlocks: Record<string, Rules> = {
  video: {
    blockId: isBlockId,
    src: videoUrl,
    originalUrl: videoUrl,
    kind: oneOf('file', 'iframe'),
    platform: matching(/^[\w-]{1,32}$/),
    attachmentId: matching(/^(?:[\w-]{6,128})?$/),
    filename: optional(singleLine(512)),
    mimeType: (value) => typeof value === 'string' && value.length <= 128,
    size: integer(0, 2_147_483_648),
  },
  blockEmbed: {
    blockId: isBlockId,
    href: matching(/^note:[\da-f-]{36}(?:#blk:blk_[\w-]{6,})?$/i),
  },
  mathBlock: { blockId: isBlockId, latex: formula(65_536) },
}

const pictureRules: Rules = {
  src: imageUrl,
  alt: optional(singleLine(512)),
  title: optional(singleLine(512)),
  width: optional(imageSize),
  height: optional(imageSize),
  rotation: (value) => value === undefined || oneOf(0, 90, 180, 270)(Number(value)),
  flipX: (value) => value === undefined || typeof value === 'boolean',
}

const marks: Record<string, Rules> = {
  bold: {},
  italic: {},
  underline: {},
  strike: {},
  code: {},
  link: {
    href: linkUrl,
    target: optional(oneOf('_blank', '_self', '_parent', '_top')),
    rel: optional(matching(/^[\w\s-]{0,256}$/)),
    class: optional(matching(/^[\w\s-]{0,128}$/)),
  },
  highlight: { color },
  textStyle: { color, fontSize: optional(fontSize) },
}

const tableRules: Rules = {
  blockId: isBlockId,
  tableAligns: optional((value) => Array.isArray(value) && value.length <= 128 && value.every(alignment)),
  colgroup: (value) => value === undefined || isPlainValue(value, 0),
}

const cellRules: Rules = {
  colspan: integer(1, 200),
  rowspan: integer(1, 500),
  colwidth: optional((value) => Array.isArray(value) && value.every(integer(1, 10_000))),
  align: alignment,
}

function isPlainValue(value: unknown, depth: number): boolean {
  if (depth > 4) return false
  if (Array.isArray(value)) return value.length <= 128 && value.every((entry) => isPlainValue(entry, depth + 1))
  if (isRecord(value)) {
    const entries = Object.entries(value)
    return entries.length <= 128 && entries.every(([key, entry]) => isSafeKey(key) && isPlainValue(entry, depth + 1))
  }
  if (typeof value === 'string') return value.length <= 256
  return value === null || typeof value === 'boolean' || Number.isFinite(value)
}

function isSafeKey(key: string): boolean {
  return key.length >= 1 && key.length <= 64 && !['__proto__', 'prototype', 'constructor'].includes(key)
}

type Attributes = Record<string, unknown>

function matchesRules(attrs: unknown, rules: Rules): attrs is Attributes {
  return (
    isRecord(attrs) &&
    hasOnly(attrs, ...Object.keys(rules)) &&
    Object.entries(rules).every(([name, rule]) => rule(attrs[name]))
  )
}

const hasOnly = (record: Attributes, ...keys: string[]) => Object.keys(record).every((key) => keys.includes(key))

function rulesOf(table: Readonly<Record<string, Rules>>, type: unknown): Readonly<Record<string, Rule>> | undefined {
  return typeof type === 'string' && Object.hasOwn(table, type) ? table[type] : undefined
}

// ---- nodes ----

/** Returns a sanitized copy, or null if a patch must not contain the block. */
export function sanitizePatchNode(node: unknown, blockId: string): RichTextNode | null {
  if (!isRecord(node) || !isRecord(node.attrs) || node.attrs.blockId !== blockId) return null
  const clean = node.type === 'table' ? cleanTable(node) : (cleanTextBlock(node) ?? cleanOtherBlock(node))
  return clean && isSmall(JSON.stringify(clean)) ? clean : null
}

function isSmall(json: string): boolean {
  return json.length * 3 <= maxSize || (json.length <= maxSize && new TextEncoder().encode(json).length <= maxSize)
}

function cleanTextBlock(node: Attributes): RichTextNode | null {
  const rules = rulesOf(textBlocks, node.type)
  if (!rules || !hasOnly(node, 'type', 'attrs', 'content') || !matchesRules(node.attrs, rules)) return null
  const content = cleanAll(node.content ?? [], maxInlineNodes, node.type === 'codeBlock' ? cleanCode : cleanInline)
  if (!content) return null
  return { type: node.type as string, attrs: { ...node.attrs }, ...(content.length > 0 && { content }) }
}

/** Returns null if one of the nodes is invalid. */
function cleanAll<T>(nodes: unknown, max: number, clean: (node: Attributes) => T | null): T[] | null {
  if (!Array.isArray(nodes) || nodes.length > max) return null
  const cleanNodes: T[] = []
  for (const node of nodes) {
    const cleaned = isRecord(node) ? clean(node) : null
    if (!cleaned) return null
    cleanNodes.push(cleaned)
  }
  return cleanNodes
}

function cleanCode(node: Attributes): RichTextNode | null {
  const text = cleanText(node)
  return text?.marks ? null : text
}

function cleanInline(node: Attributes): RichTextNode | null {
  const { type, attrs } = node
  if (type === 'text') return cleanText(node)
  if (type === 'hardBreak') {
    return hasOnly(node, 'type', 'text', 'marks') && (node.text ?? node.marks ?? null) === null ? { type } : null
  }
  if (!hasOnly(node, 'type', 'attrs')) return null
  if (type === 'mathInline') {
    return matchesRules(attrs, { latex: formula(16_384) }) ? { type, attrs: { latex: attrs.latex } } : null
  }
  return type === 'image' && matchesRules(attrs, pictureRules) ? { type, attrs: cleanPicture(attrs) } : null
}

function cleanPicture(attrs: Attributes): Attributes {
  const picture: Attributes = {}
  for (const name of Object.keys(pictureRules)) if (attrs[name] !== undefined) picture[name] = attrs[name]
  picture.src = String(attrs.src).trim()
  if (attrs.rotation !== undefined) picture.rotation = Number(attrs.rotation)
  return picture
}

function cleanText(node: Attributes): RichTextNode | null {
  const { type, text } = node
  if (type !== 'text' || !hasOnly(node, 'type', 'text', 'marks')) return null
  if (typeof text !== 'string' || text.length > maxText) return null
  const marks = cleanAll(node.marks ?? [], maxMarks, cleanMark)
  return marks && { type, text, ...(marks.length > 0 && { marks }) }
}

function cleanMark(mark: Attributes): RichTextMark | null {
  const rules = rulesOf(marks, mark.type)
  const attrs = mark.attrs ?? {}
  if (!rules || !hasOnly(mark, 'type', 'attrs') || !matchesRules(attrs, rules)) return null
  const type = mark.type as string
  return Object.keys(attrs).length > 0 ? { type, attrs: { ...attrs } } : { type }
}

function cleanOtherBlock(node: Attributes): RichTextNode | null {
  const rules = rulesOf(otherBlocks, node.type)
  const { attrs } = node
  if (!rules || !hasOnly(node, 'type', 'attrs') || !matchesRules(attrs, rules)) return null
  const isVideoFile = node.type === 'video' && attrs.kind === 'file'
  if (isVideoFile && !/^video\/[a-z\d.+-]+$/i.test(attrs.mimeType as string)) return null
  return { type: node.type as string, attrs: { ...attrs } }
}

// ---- tables ----

function cleanTable(node: Attributes): RichTextNode | null {
  const { attrs } = node
  if (!hasOnly(node, 'type', 'attrs', 'content') || !matchesRules(attrs, tableRules)) return null
  const ids = new Set([attrs.blockId])
  let cells = 0
  const content = cleanAll(node.content, 500, (row) => {
    cells += Array.isArray(row.content) ? row.content.length : 0
    return cells <= maxCells ? cleanRow(row, ids) : null
  })
  return content?.length ? { type: 'table', attrs: structuredClone(attrs), content } : null
}

function cleanRow(row: Attributes, ids: Set<unknown>): RichTextNode | null {
  const attrs = row.attrs ?? {}
  if (row.type !== 'tableRow' || !hasOnly(row, 'type', 'attrs', 'content')) return null
  if (!matchesRules(attrs, { height: optional(integer(1, 5000)) })) return null
  const content = cleanAll(row.content, 200, (cell) => cleanCell(cell, ids))
  return content?.length ? { type: 'tableRow', attrs: { ...attrs }, content } : null
}

function cleanCell(cell: Attributes, ids: Set<unknown>): RichTextNode | null {
  const { type, attrs } = cell
  if ((type !== 'tableCell' && type !== 'tableHeader') || !hasOnly(cell, 'type', 'attrs', 'content')) return null
  if (!matchesRules(attrs, cellRules)) return null
  if (Array.isArray(attrs.colwidth) && attrs.colwidth.length !== attrs.colspan) return null
  const content = cleanAll(cell.content, 100, (child) => {
    const id = isRecord(child.attrs) ? child.attrs.blockId : null
    if (child.type !== 'paragraph' || !isBlockId(id) || ids.has(id)) return null
    ids.add(id)
    return cleanTextBlock(child)
  })
  return content?.length ? { type, attrs: structuredClone(attrs), content } : null
}
