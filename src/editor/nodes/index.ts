import {
  footnoteDefinition as plainFootnoteDefinition,
  footnoteReference as plainFootnoteReference,
} from '@/content/schema/footnotes'
import { mathBlock as plainMathBlock, mathInline as plainMathInline } from '@/content/schema/math'
import { componentNodeView } from './componentNodeView'
import { FootnoteDefinitionView, FootnoteReferenceView } from './footnotes/FootnoteViews'
import { footnoteNumbers } from './footnotes/footnoteNumbers'
import { MathBlockView, MathInlineView } from './math/MathNodeView'
import './nodes.css'

/** The schema's nodes as the visible editor draws them. */

export const mathInline = plainMathInline.extend({ addNodeView: () => componentNodeView(MathInlineView) })
export const mathBlock = plainMathBlock.extend({ addNodeView: () => componentNodeView(MathBlockView) })

export const footnoteReference = plainFootnoteReference.extend({
  addNodeView: () => componentNodeView(FootnoteReferenceView),
  addProseMirrorPlugins: () => [footnoteNumbers()],
})
export const footnoteDefinition = plainFootnoteDefinition.extend({
  addNodeView: () => componentNodeView(FootnoteDefinitionView),
})
