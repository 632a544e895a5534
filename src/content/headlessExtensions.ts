/*
 * Builds the list of Tiptap extensions for notes and the schemas derived from it. All variants
 * start from the same list and differ in two things: whether images are blocks or inline, and
 * whether the layout extension is added. Each variant is made on first use and then kept, so
 * importing the module builds nothing.
 */
import { type Extensions, getSchema } from '@tiptap/core'
import { CodeBlock } from '@tiptap/extension-code-block'
import { TaskList } from '@tiptap/extension-list'
import { Table } from '@tiptap/extension-table'
import { TextAlign } from '@tiptap/extension-text-align'
import { StarterKit } from '@tiptap/starter-kit'
import { blockEmbed } from './schema/blockEmbed'
import { blockId } from './schema/blockId'
import { blockLayout } from './schema/blockLayout'
import { code } from './schema/code'
import { footnoteDefinition, footnoteReference } from './schema/footnotes'
import { image } from './schema/image'
import { link } from './schema/link'
import { mathBlock, mathInline } from './schema/math'
import { tableCell, tableHeader, tableRow } from './schema/tables'
import { taskItem } from './schema/taskItem'
import { highlight, textStyleExtras } from './schema/textStyle'
import { video } from './schema/video'

/** Schema for conversions without a visible editor. Images are blocks. */
export const getTiptapExtensions = once(() => buildExtensions(image))
/**
 * Built from the cached list above, so both describe the same nodes. Callers should share this
 * object, because ProseMirror compares node types by identity: nodes made with one schema don't
 * fit into a document of another, even if the definitions are equal.
 */
export const getHeadlessSchema = once(() => getSchema(getTiptapExtensions()))
/** With inline images, as in the visible editor. */
export const getInlineImageSchema = once(() => getSchema(buildExtensions(image.configure({ inline: true }))))
/** With inline images, indents and line heights, for imported office documents. */
export const getLayoutSchema = once(() =>
  getSchema([...buildExtensions(image.configure({ inline: true })), blockLayout]),
)
/** With block images, indents and line heights, for pages that display notes. */
export const getReadingSchema = once(() => getSchema([...buildExtensions(image), blockLayout]))

/**
 * Delays `make` until the first call and keeps its result. If `make` throws, nothing is stored,
 * and the next call tries again.
 */
function once<T>(make: () => T): () => T {
  let value: T | undefined
  return () => {
    value ??= make()
    return value
  }
}

/**
 * The starter kit's own code mark, code block and link are switched off because the list adds
 * separate ones, and an extension name should occur only once. A node or mark added here reaches
 * every variant.
 */
function buildExtensions(imageExtension: typeof image): Extensions {
  return [
    StarterKit.configure({
      code: false,
      codeBlock: false,
      heading: { levels: [1, 2, 3, 4, 5, 6] },
      link: false,
      listKeymap: false,
      trailingNode: false,
    }),
    code,
    link.configure({ openOnClick: false, protocols: ['http', 'https', 'mailto', 'note'] }),
    imageExtension,
    CodeBlock,
    highlight,
    TaskList,
    taskItem,
    Table.configure({ resizable: false }),
    tableRow,
    tableHeader,
    tableCell,
    TextAlign.configure({ types: ['heading', 'paragraph'] }),
    blockId,
    mathInline,
    mathBlock,
    footnoteReference,
    footnoteDefinition,
    ...textStyleExtras,
    video,
    blockEmbed,
  ]
}
