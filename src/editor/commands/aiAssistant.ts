import { Fragment, type Node, Slice } from '@tiptap/pm/model'
import { stripBlockMarkerTokens } from '@/content/blockMarkers'
import { tiptapJsonToMarkdown } from '@/content/contentFormat'
import { markdownToHtml } from '@/content/markdownToHtml'
import { parseInertHtml } from '@/content/richTextHtml'
import { sanitizeEditorHtml } from '@/content/sanitize'
import { t } from '@/i18n'
import { inlineText } from '@/i18n/inlineTexts'
import { sliceText } from '@/lib/sliceText'
import { copyTextToClipboard } from '@/platform/clipboard'
import { toast } from '@/shell/feedback'
import type { EditorSession } from '../editorSession'
import type { InsertAnchor } from '../insertAnchor'
import { looksLikeMarkdown } from '../paste/textKinds'
import { paragraphsOf, parseOpenSlice } from '../plainText'

/** How much of a note the assistant is shown when nothing is selected. */
export const UNSELECTED_LENGTH = 500

/** What the assistant was opened with. */
export interface AiAssistance {
  /** Follows the selected words through every change of the note. */
  anchor: InsertAnchor
  selectedText: string
  fullText: string
  hasSelection: boolean
  /** Code is text: its indentation counts, and marks in it mean nothing. */
  isCode: boolean
  position: { top: number; left: number }
}

/** Right below the selection, as far as the window allows. */
export function placeAssistant({ top, left }: { top: number; left: number }, lineHeight: number) {
  return {
    top: Math.min(top + lineHeight, window.innerHeight - 500),
    left: Math.min(left, window.innerWidth - 420),
  }
}

export function openAiAssistant(session: EditorSession): void {
  const { editor, anchors, aiAssistance } = session
  if (!editor) return
  const { doc, selection } = editor.state
  const { from, to, empty, $from } = selection
  const anchor = anchors.take(from, to)
  if (!anchor) return
  const isCode = $from.parent.type.spec.code === true && $from.sameParent(selection.$to)
  const plain = doc.textBetween(from, to, isCode ? '\n' : ' ')
  const selectedText = empty ? '' : isCode ? plain : markdownOf(doc.cut(from, to)) || plain
  const fullText = markdownOf(doc) || doc.textBetween(0, doc.content.size, '\n', ' ')
  anchors.release(aiAssistance.get()?.anchor ?? null)
  aiAssistance.set({
    anchor,
    selectedText: selectedText || sliceText(fullText, 0, UNSELECTED_LENGTH),
    fullText,
    hasSelection: selectedText !== '',
    isCode,
    position: placeAssistant(editor.view.coordsAtPos(from), 28),
  })
}

function markdownOf(doc: Node): string {
  try {
    return stripBlockMarkerTokens(tiptapJsonToMarkdown(doc.toJSON())).trim()
  } catch (error) {
    console.warn('[TiptapEditor] selection → markdown failed, fallback to textBetween:', error)
    return ''
  }
}

export function closeAiAssistant({ anchors, aiAssistance, editor }: EditorSession): void {
  anchors.release(aiAssistance.get()?.anchor ?? null)
  aiAssistance.set(null)
  editor?.view.focus()
}

/** Puts an answer in the place of the words that it was asked about, or behind them. */
export function insertAiResult(
  session: EditorSession,
  text: string,
  place: 'instead' | 'behind',
  content?: Slice,
): void {
  const assistance = session.aiAssistance.get()
  if (!assistance || !session.editor) {
    tellPlaceLost(text)
    return
  }
  const { anchor } = assistance
  if (place === 'behind') anchor.from = anchor.to
  const { schema } = session.editor
  const isMarkdown = !assistance.isCode && isMarkup(assistance.selectedText, text)
  let slice: Slice
  try {
    slice = assistance.isCode
      ? new Slice(Fragment.from(schema.text(withoutFence(text))), 0, 0)
      : isMarkdown
        ? parseOpenSlice(schema, parseInertHtml(sanitizeEditorHtml(markdownToHtml(text, 'document'))))
        : plainSlice(session, text)
  } catch (error) {
    console.error('AI Markdown conversion failed:', error)
    slice = plainSlice(session, text)
  }
  if (!session.anchors.insert(anchor, content ?? slice)) tellPlaceLost(text)
  else if (isMarkdown) session.notices.show('success', t('tiptap.markdownConvertSuccess'))
}

/** Marks in the selected words come back as marks, however few they are. */
const isMarkup = (asked: string, answer: string) =>
  looksLikeMarkdown(answer) || (/\*\*|`|\]\(|^\s*(?:[-*>#]|\d+\.)\s/m.test(asked) && /[*`\]#>-]|\d\./.test(answer))

/** Models put code between fences, also when it stands in a block of code already. */
export function withoutFence(text: string): string {
  return /^\s*```[^\n]*\n([\s\S]*?)\n?```\s*$/.exec(text)?.[1] ?? text
}

function plainSlice({ editor }: EditorSession, text: string): Slice {
  if (!editor) return Slice.empty
  // An empty line separates paragraphs, and is none itself.
  return Slice.maxOpen(Fragment.from(paragraphsOf(editor.schema, text.replace(/\n\s*\n/g, '\n'))))
}

/** Nothing that was written may get lost. */
export function tellPlaceLost(text: string): void {
  void copyTextToClipboard(text).then((isCopied) => {
    if (isCopied) toast.warning(inlineText(placeLost.copied))
    else toast.error(inlineText(placeLost.lost))
  })
}

const placeLost = {
  copied: ['原来的位置已不存在，AI 结果已复制', 'Its place in the note is gone, so the text was copied instead'],
  lost: ['原来的位置已不存在，无法插入', 'Its place in the note is gone, so nothing was inserted'],
} as const
