/*
 * Each kind of thing that rich text is made of, by its name in the schema, and what the rest of the system asks of it.
 * Most lists of kinds follow from this one. Guests and Word files have a table by `NodeKindName`, in which none may lack.
 *
 * A new kind also has a schema in `schema/`, a view in `src/editor/nodes/`, a place in both lists of extensions
 * (`headlessExtensions.ts`, `src/editor/extensions.ts`), and its Markdown among the `specialBlocks` of `htmlToMarkdown.ts`.
 * `everyKind.test.ts`, `roundTrip.test.ts` and `readers.test.tsx` name much of what it still lacks. A kind with text gets its
 * looks in `src/editor/editor.css`, `src/export/page.ts`, `src/export/image/styles.ts` and `src/export/cuts.ts`, and what its
 * HTML is made of is allowed in `noteTags.ts`, `src/markdown/preview/sanitizeSchema.ts` and
 * `src/share/guest/text/SharedMarkdown.tsx`; its rules also stand in `richTextPatch/sanitizePatchNode.ts` (or the whole note
 * is sent with each change), `src/notes/journals/excerpt.ts` and `src/editor/keyboard/keyboardRules.ts`. `readers.test.tsx`
 * asks for such a kind only once it has a line there.
 */

type Attributes = Readonly<Record<string, unknown>>

export interface NodeKind {
  /** What stands in it: a line of text, other blocks, or nothing. */
  holds: 'text' | 'blocks' | 'nothing'
  /** Stands within a line. */
  isInline?: true
  /** Links can point to it, and it is saved by itself. */
  hasId?: true
  /** The words of a kind that holds nothing: for search, note cards, counts and the clipboard. */
  words?(attrs: Attributes): unknown
  /** All attributes that the editor writes, in its order, each with its default. */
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
  hardBreak: { holds: 'nothing', isInline: true, words: () => '\n' },
  image: {
    holds: 'nothing',
    isInline: true,
    attributes: { src: null, alt: null, title: null, width: null, height: null, rotation: 0, flipX: false },
  },
  mathInline: { holds: 'nothing', isInline: true, words: ({ latex }) => latex, attributes: { latex: '' } },
  mathBlock: { holds: 'nothing', hasId: true, words: ({ latex }) => latex, attributes: { blockId: null, latex: '' } },
  footnoteReference: { holds: 'nothing', isInline: true, attributes: { identifier: '' } },
  footnoteDefinition: {
    holds: 'nothing',
    words: ({ content }) => content,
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

/** Those that show nothing unless somebody draws them. */
export type EmptyKindName = {
  [Name in NodeKindName]: (typeof kinds)[Name]['holds'] extends 'nothing' ? Name : never
}[NodeKindName]

export const nodeKinds: Record<NodeKindName, NodeKind> = kinds

/** undefined: a kind of a later version. */
export function nodeKindOf(type: string): NodeKind | undefined {
  return Object.hasOwn(kinds, type) ? kinds[type as NodeKindName] : undefined
}

export function namesOfKinds(isMeant: (kind: NodeKind) => boolean): NodeKindName[] {
  return (Object.keys(kinds) as NodeKindName[]).filter((name) => isMeant(kinds[name]))
}

/** What can be read of a thing that holds no text itself. */
export function leafText(type: string, attrs: Attributes | undefined): string {
  return String(nodeKindOf(type)?.words?.(attrs ?? {}) ?? '')
}
