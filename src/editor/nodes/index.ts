/*
 * Adds editing behaviour to the plain schema nodes: views, plugins, commands and input rules.
 * `extend` returns a new extension, so the plain nodes imported from the schema stay free of all
 * this. An overriding method replaces the inherited one, which is why the code block calls
 * `this.parent` wherever it wants to keep what Tiptap provides.
 */
import { InputRule } from '@tiptap/core'
import { CodeBlock } from '@tiptap/extension-code-block'
import { blockEmbed as plainBlockEmbed } from '@/content/schema/blockEmbed'
import {
  footnoteDefinition as plainFootnoteDefinition,
  footnoteReference as plainFootnoteReference,
} from '@/content/schema/footnotes'
import { image as plainImage } from '@/content/schema/image'
import { mathBlock as plainMathBlock, mathInline as plainMathInline } from '@/content/schema/math'
import { tableRow as plainTableRow } from '@/content/schema/tables'
import { video as plainVideo } from '@/content/schema/video'
import { CodeBlockView } from './code/CodeBlockView'
import { createCodeBlockHighlightPlugin } from './code/highlightPlugin'
import { renderedDiagrams } from './code/renderedDiagrams'
import { replaceLeavesWithText } from './code/replaceLeavesWithText'
import { componentNodeView } from './componentNodeView'
import { FootnoteDefinitionView, FootnoteReferenceView } from './footnotes/FootnoteViews'
import { footnoteNumbers } from './footnotes/footnoteNumbers'
import { imageNodeView } from './images/ImageNodeView'
import { BlockEmbedView } from './links/BlockEmbedView'
import { MathBlockView, MathInlineView } from './math/MathNodeView'
import { createTableRowResizePlugin } from './rowResize'
import { VideoNodeView } from './video/VideoNodeView'
import './nodes.css'
import './code/codeThemes.css'
import './code/code.css'

export { callouts } from './callouts'
export { taskItem } from './taskItem'

export const mathInline = plainMathInline.extend({ addNodeView: () => componentNodeView(MathInlineView) })
export const mathBlock = plainMathBlock.extend({ addNodeView: () => componentNodeView(MathBlockView) })

/**
 * The numbering plugin comes with the reference node, so an editor without that node doesn't run
 * it.
 */
export const footnoteReference = plainFootnoteReference.extend({
  addNodeView: () => componentNodeView(FootnoteReferenceView),
  addProseMirrorPlugins: () => [footnoteNumbers()],
})

export const footnoteDefinition = plainFootnoteDefinition.extend({
  addNodeView: () => componentNodeView(FootnoteDefinitionView),
})

/**
 * Passed on directly, not wrapped by `componentNodeView` like the other views here.
 */
export const image = plainImage.extend({ addNodeView: imageNodeView })
export const video = plainVideo.extend({ addNodeView: () => componentNodeView(VideoNodeView) })
export const tableRow = plainTableRow.extend({ addProseMirrorPlugins: () => [createTableRowResizePlugin()] })

export const codeBlock = CodeBlock.extend({
  addNodeView: () => componentNodeView(CodeBlockView, { contentAs: 'code' }),
  addCommands() {
    // Keeps the inherited commands; only `toggleCodeBlock` is replaced.
    return {
      ...this.parent?.(),
      // Leaves are replaced first, in the same transaction as the toggle, so one undo covers both.
      // If the replacement returns false, the toggle isn't tried and the command reports failure.
      toggleCodeBlock:
        (attributes) =>
        ({ tr, commands }) =>
          replaceLeavesWithText(tr) && commands.toggleNode(this.name, 'paragraph', attributes),
    }
  },
  addInputRules() {
    // Wraps each inherited rule so that typing its pattern prepares the text as the command does.
    // `typed.state.tr` is the transaction that the handler also works on, and returning null
    // leaves the typed text as it is.
    return (this.parent?.() ?? []).map(
      ({ find, handler }) =>
        new InputRule({ find, handler: (typed) => (replaceLeavesWithText(typed.state.tr) ? handler(typed) : null) }),
    )
  },
  addProseMirrorPlugins() {
    return [...(this.parent?.() ?? []), createCodeBlockHighlightPlugin(), renderedDiagrams()]
  },
})

export const blockEmbed = plainBlockEmbed.extend({ addNodeView: () => componentNodeView(BlockEmbedView) })
