import { Fragment, type Schema, Slice } from '@tiptap/pm/model'
import { t } from '@/i18n'
import { copyTextToClipboard } from '@/platform/clipboard'
import { toast } from '@/shell/feedback'
import type { EditorSession } from '../editorSession'
import { paragraphsOf } from '../plainText'
import '../texts'

/** Right below the selection, as far as the window allows. */
export function placeAssistant(
  { top, left }: { top: number; left: number },
  lineHeight: number,
): { top: number; left: number } {
  return {
    top: Math.min(top + lineHeight, window.innerHeight - 500),
    left: Math.min(left, window.innerWidth - 420),
  }
}

export function openAiAssistant({ editor, anchors, aiAssistance }: EditorSession): void {
  if (!editor) return
  const { from, to, $from, $to } = editor.state.selection
  const anchor = anchors.take(from, to)
  if (!anchor) return
  anchors.release(aiAssistance.get()?.anchor ?? null)
  aiAssistance.set({
    anchor,
    isCode: !!$from.parent.type.spec.code && $from.sameParent($to),
    position: placeAssistant(editor.view.coordsAtPos(from), 28),
  })
}

export function closeAiAssistant({ anchors, aiAssistance, editor }: EditorSession): void {
  anchors.release(aiAssistance.get()?.anchor ?? null)
  aiAssistance.set(null)
  editor?.view.focus()
}

/** Puts an answer in the place of the words that it was asked about, or behind them. Without `content`, it is plain text. */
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
  const { anchor, isCode } = assistance
  if (place === 'behind') anchor.from = anchor.to
  const { schema } = session.editor
  function plain(): Slice {
    return isCode ? new Slice(Fragment.from(schema.text(withoutFence(text))), 0, 0) : plainSlice(schema, text)
  }
  if (!session.anchors.insert(anchor, content ?? plain())) tellPlaceLost(text)
}

/** Models put code between fences, also when it stands in a block of code already. */
const withoutFence = (text: string) => /^\s*```[^\n]*\n([\s\S]*?)\n?```\s*$/.exec(text)?.[1] ?? text

function plainSlice(schema: Schema, text: string): Slice {
  // An empty line separates paragraphs, and is none itself.
  return Slice.maxOpen(Fragment.from(paragraphsOf(schema, text.replace(/\n\s*\n/g, '\n'))))
}

/** Nothing that was written may get lost. */
export function tellPlaceLost(text: string): void {
  void copyTextToClipboard(text).then((isCopied) => {
    if (isCopied) toast.warning(t('aiPlace.copied'))
    else toast.error(t('aiPlace.lost'))
  })
}
