/*
 * Most lists of node types are derived from this one. A new type also needs
 * - a schema in `schema/`, and an entry in both extension lists (`headlessExtensions.ts`, `src/editor/extensions.ts`)
 * - a view in `src/editor/nodes/`, and its Markdown in `specialBlocks` of `htmlToMarkdown.ts`
 * - its HTML in `htmlTags.ts`, `src/markdown/preview/sanitizeSchema.ts`, `src/share/guest/text/SharedMarkdown.tsx`
 * - its attributes in `richTextPatch/sanitizePatchNode.ts`, otherwise each change sends the whole note
 * - its rules in `src/notes/journals/excerpt.ts` and `src/editor/keyboard/keyboardRules.ts`
 * - for text: styles in `src/editor/editor.css`, and in `printPage.ts`, `image/styles.ts`, `pageSlices.ts` of
 * `src/export/`
 * - a sample in `readers.test.tsx`, which reports missing parts, as do `everyKind.test.ts` and `roundTrip.test.ts`
 */

type Attributes = Readonly<Record<string, unknown>>

export interface NodeKind {
  /** Its content: inline content, other blocks, or none. */
  holds: 'text' | 'blocks' | 'nothing'
  isInline?: true
  /** Has a block id: links can point to it, and its changes are saved separately. */
  hasId?: true
  /** Plain text of a node without content, for search, note cards, word counts and the clipboard. */
  text?(attrs: Attributes): unknown
  /** All attributes that the editor serializes, in its order, with their defaults. */
  attributes?: Attributes
}

const textBlock = { textAlign: null, indent: 0, lineHeight: null, blockId: null }
const cell = { lineHeight: null, align: null, colspan: 1, rowspan: 1, colwidth: null }

const kinds = {
  paragraph: { holds: 'text', hasId: true, attributes: textBlock },
  heading: { holds: 'text', hasId: true, attributes: { ...textBlock, level: 1 } },
  codeBlock: { holds: 'text', hasId: true, attributes: { indent: 0, blockId: null, language: null } },
  blockquote: { holds: 'blocks', hasId: true, attributes: { indent: 0, lineHeight: null, blockId: null } },
  bulletList: { holds: 'blocks', attributes: { indent: 0 } },
  orderedList: { holds: 'blocks', attributes: { indent: 0, start: 1, type: null } },
  taskList: { holds: 'blocks', attributes: { indent: 0 } },
  listItem: { holds: 'blocks', hasId: true, attributes: { lineHeight: null, blockId: null } },
  taskItem: { holds: 'blocks', hasId: true, attributes: { lineHeight: null, blockId: null, checked: false } },
  table: { holds: 'blocks', hasId: true, attributes: { blockId: null, tableAligns: null, colgroup: null } },
  tableRow: { holds: 'blocks', attributes: { height: null } },
  tableHeader: { holds: 'blocks', attributes: cell },
  tableCell: { holds: 'blocks', attributes: cell },
  horizontalRule: { holds: 'nothing' },
  hardBreak: { holds: 'nothing', isInline: true, text: () => '\n' },
  image: {
    holds: 'nothing',
    isInline: true,
    attributes: { src: null, alt: null, title: null, width: null, height: null, rotation: 0, flipX: false },
  },
  mathInline: { holds: 'nothing', isInline: true, text: ({ latex }) => latex, attributes: { latex: '' } },
  mathBlock: { holds: 'nothing', hasId: true, text: ({ latex }) => latex, attributes: { blockId: null, latex: '' } },
  footnoteReference: { holds: 'nothing', isInline: true, attributes: { identifier: '' } },
  footnoteDefinition: {
    holds: 'nothing',
    text: ({ content }) => content,
    attributes: { identifier: '', content: '' },
  },
  video: {
    holds: 'nothing',
    hasId: true,
    attributes: {
      blockId: null,
      src: '',
      platform: 'unknown',
      kind: 'iframe',
      originalUrl: '',
      attachmentId: '',
      filename: '',
      mimeType: '',
      size: 0,
    },
  },
  blockEmbed: { holds: 'nothing', hasId: true, attributes: { blockId: null, href: '' } },
} satisfies Record<string, NodeKind>

export type NodeKindName = keyof typeof kinds

/** Node types without content: a page has to render them itself. */
export type EmptyKindName = {
  [Name in NodeKindName]: (typeof kinds)[Name]['holds'] extends 'nothing' ? Name : never
}[NodeKindName]

export const nodeKinds: Record<NodeKindName, NodeKind> = kinds

/** Returns undefined for node types of later versions. */
export function nodeKindOf(type: string): NodeKind | undefined {
  return Object.hasOwn(kinds, type) ? kinds[type as NodeKindName] : undefined
}

export function namesOfKinds(matches: (kind: NodeKind) => boolean): NodeKindName[] {
  return (Object.keys(kinds) as NodeKindName[]).filter((name) => matches(kinds[name]))
}

/** Plain text of a node without content, such as a formula. */
export function leafText(type: string, attrs: Attributes | undefined): string {
  return String(nodeKindOf(type)?.text?.(attrs ?? {}) ?? '')
}
