import type { RichTextDocument, RichTextMark, RichTextNode } from '../formats'
import { nodeKinds } from '../nodeKinds'

/*
 * Canonical JSON of rich-text nodes: every attribute with its default, keys in a fixed order. Drafts and the send queue
 * compare strings, so a patch must produce exactly what the editor serializes.
 */

type Attributes = Record<string, unknown>

/** All attributes that the editor serializes, in its order, with their defaults. */
export const editorAttributes: Record<string, Attributes> = {
  ...Object.fromEntries(
    Object.entries(nodeKinds).flatMap(([name, { attributes }]) => (attributes ? [[name, attributes]] : [])),
  ),
  link: { href: null, target: '_blank', rel: 'noopener noreferrer nofollow', class: null, title: null },
  textStyle: { color: null, fontSize: null },
  highlight: { color: null },
}

const keyOrder = ['type', 'attrs', 'content', 'marks', 'text']

const attributeNames = Object.fromEntries(
  Object.entries(editorAttributes).map(([type, attributes]) => [type, Object.keys(attributes)]),
)

/** Attributes that the editor serializes, but patches can't contain. */
const unsentAttributes: Record<string, string> = {
  heading: 'indent',
  listItem: 'lineHeight',
  taskItem: 'lineHeight',
  tableHeader: 'lineHeight',
  tableCell: 'lineHeight',
  link: 'title',
}

/** Returns the same object if it is canonical already. */
export function toCanonicalForm<T extends RichTextNode | RichTextDocument>(node: T): T {
  const attrs = withAllAttributes(node.type, node.attrs)
  const content = mapUnlessSame(node.content, toCanonicalForm)
  const marks = mapUnlessSame(node.marks, toCanonicalMark)
  const isSame = attrs === node.attrs && content === node.content && marks === node.marks
  if (isSame && isInOrder(node)) return node
  const { type, attrs: _, content: __, marks: ___, text, ...rest } = node
  return {
    type,
    ...(attrs && { attrs }),
    ...(content && { content }),
    ...(marks && { marks }),
    ...(text !== undefined && { text }),
    ...rest,
  } as T
}

function isInOrder(node: RichTextNode): boolean {
  let last = -1
  for (const name in node) {
    const position = keyOrder.indexOf(name)
    if (position !== -1 && position < last) return false
    last = position !== -1 ? position : keyOrder.length
  }
  return true
}

/** Returns undefined for empty lists, and the same list if nothing changes. */
function mapUnlessSame<T>(entries: T[] | undefined, change: (entry: T) => T): T[] | undefined {
  if (!entries?.length) return undefined
  let changed: T[] | undefined
  for (let at = 0; at < entries.length; at += 1) {
    const entry = entries[at] as T
    const next = change(entry)
    if (next === entry) continue
    changed ??= [...entries]
    changed[at] = next
  }
  return changed ?? entries
}

function toCanonicalMark(mark: RichTextMark): RichTextMark {
  const attrs = withAllAttributes(mark.type, mark.attrs)
  if (attrs === mark.attrs) return mark
  return attrs ? { type: mark.type, attrs } : { type: mark.type }
}

function withAllAttributes(type: string, attrs: Attributes | null | undefined): Attributes | undefined {
  const defaults = Object.hasOwn(editorAttributes, type) ? editorAttributes[type] : undefined
  const ownNames = attrs && Object.keys(attrs)
  if (!defaults) return ownNames?.length ? (attrs as Attributes) : undefined
  const names = attributeNames[type] as string[]
  if (attrs && ownNames?.length === names.length && names.every((name, index) => name === ownNames[index])) return attrs
  const complete: Attributes = {}
  for (const name of names) complete[name] = attrs?.[name] === undefined ? defaults[name] : attrs[name]
  for (const name of ownNames ?? []) if (!(name in defaults)) complete[name] = attrs?.[name]
  return complete
}

/** Removes attributes that patches can't contain, if they have their default value. */
export function toPatchForm(node: RichTextNode): RichTextNode {
  const { content, marks } = node
  return {
    ...withoutUnsent(node),
    ...(content && { content: content.map(toPatchForm) }),
    ...(marks && { marks: marks.map(withoutUnsent) }),
  }
}

function withoutUnsent<T extends RichTextNode | RichTextMark>(nodeOrMark: T): T {
  const { type, attrs } = nodeOrMark
  const name = Object.hasOwn(unsentAttributes, type) ? (unsentAttributes[type] as string) : null
  if (name === null || !attrs || attrs[name] !== editorAttributes[type]?.[name]) return nodeOrMark
  const { [name]: _, ...sent } = attrs
  return { ...nodeOrMark, attrs: sent }
}
