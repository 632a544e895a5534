/*
 * Takes over paste and drop in a CodeMirror editor when the data holds formatted HTML, and inserts
 * it as Markdown. Whether to claim the event is decided at once; the conversion follows
 * asynchronously, while an insert anchor keeps the place. For an event that isn't claimed, HTML
 * with superscripts or formulas waits in `pendingHtml` until the input filter uses it on the plain
 * text that the editor inserts.
 */
import type { Extension } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { attachmentIdFromUrl } from '@/api/attachmentAccess'
import type { Attachment } from '@/api/records'
import { findCodeRanges } from '@/content/codeRanges'
import { hasSuperscriptOrFormula, restoreMathInPlainText } from '@/content/copiedText'
import { renumberPassage } from '@/content/passageFootnotes'
import { copyUnplacedText } from '@/editor/commands/aiAssistant'
import { findCopiedFiles, transferCopiedFiles } from '@/editor/copiedFiles'
import { getOriginalPicture } from '@/editor/copiedPictures'
import { hasFormattedWords, hasStructure } from '@/editor/paste/htmlStructure'
import { listLocalPictures } from '@/editor/paste/pastedImages'
import { findSingleCell } from '@/editor/paste/singleCell'
import { looksLikeMarkdown } from '@/editor/paste/textKinds'
import { wordListItems } from '@/editor/paste/wordLists'
import { t } from '@/i18n'
import { normalizeLineEndings } from '@/lib/normalizeLineEndings'
import { wait } from '@/lib/wait'
import { toast } from '@/shell/feedback'
import { isInNewAddress } from '../source/linkInput'
import type { InsertAnchor, InsertAnchors } from './insertAnchors'
import '@/editor/texts'

const loadTimeout = 5000

type Upload = (file: File) => Promise<Attachment>

interface PasteContext {
  anchors: InsertAnchors
  /** Omitted for guests, who can't upload files. */
  upload?: Upload
}

/** Converts pasted or dropped rich text. The editor handles unformatted text and text pasted into code or addresses. */
export function copiedHtmlHandlers(anchors: InsertAnchors, upload?: Upload): Extension {
  /** The HTML of the plain text that the editor will insert next, if that lacks superscripts or formulas. */
  let pendingHtml = ''
  const handlers = EditorView.domEventHandlers({
    paste({ clipboardData }, view) {
      const { main, ranges } = view.state.selection
      // With several selections nothing is converted, and the editor distributes the plain text
      // itself.
      if (ranges.length === 1 && handleFormattedHtml(view, { anchors, upload }, clipboardData, main)) return true
      pendingHtml = getHtmlWithMath(view, clipboardData, main.from)
      return false
    },
    drop(event, view) {
      const position = view.posAtCoords({ x: event.clientX, y: event.clientY })
      if (position === null) return false
      const anchor = { from: position, to: position }
      if (!handleFormattedHtml(view, { anchors, upload }, event.dataTransfer, anchor)) {
        pendingHtml = getHtmlWithMath(view, event.dataTransfer, position)
        return false
      }
      event.preventDefault()
      view.focus()
      // The anchor already exists at this point, because `insertConvertedHtml` runs up to its
      // first `await` before it returns.
      view.dispatch({ selection: { anchor: position } })
      return true
    },
  })
  const mathFilter = EditorView.clipboardInputFilter.of((text) => {
    const html = pendingHtml
    // Cleared on first use, so that the HTML can't affect a later insertion.
    pendingHtml = ''
    return html ? restoreMathInPlainText(text, html) : text
  })
  return [handlers, mathFilter]
}

function getHtmlWithMath(view: EditorView, data: DataTransfer | null, position: number): string {
  const html = data?.getData('text/html') ?? ''
  return hasSuperscriptOrFormula(html) && !isInCode(view, position) ? html : ''
}

function handleFormattedHtml(
  view: EditorView,
  context: PasteContext,
  data: DataTransfer | null,
  anchor: InsertAnchor,
): boolean {
  const html = data?.getData('text/html') ?? ''
  if (!data || view.state.readOnly || isInNewAddress(view.state)) return false
  if (!isFormattedHtml(html, data.getData('text/plain')) || isInCode(view, anchor.from)) return false
  // Not awaited, since the event must be claimed now. Both texts are read beforehand, because the
  // browser only gives access to the data during the event.
  void insertConvertedHtml(view, context, anchor, html, normalizeLineEndings(data.getData('text/plain')))
  return true
}

/** Whether copied HTML has relevant formatting. A single table cell and Markdown source count as plain text. */
function isFormattedHtml(html: string, text: string): boolean {
  if (!html) return false
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  // In HTML from a ProseMirror editor, `p` and `br` alone are no formatting, so `<p>four</p>`
  // counts as plain, but a paragraph with a style doesn't.
  if (/\bdata-pm-slice=/.test(html)) return body.querySelector(':not(p, br), p[style]') !== null
  const isFormatted = hasStructure(body, html, text) || hasFormattedWords(body)
  return isFormatted && !findSingleCell(body) && !(looksLikeMarkdown(text) && hasNoBlocks(body))
}

const hasNoBlocks = (body: HTMLElement) =>
  !body.querySelector(`h1,h2,h3,h4,h5,h6,ul,ol,blockquote,img,table,${wordListItems}`)

/** Whether a position is in code. Checks the text itself, because large notes have no syntax tree. */
function isInCode({ state: { doc } }: EditorView, position: number): boolean {
  const line = doc.lineAt(position)
  // True when only a fence and its indentation or quote marks stand between the start of the line
  // and the position.
  const isBehindFence = /^[ \t>]*(?:`{3,}|~{3,})[ \t]*$/.test(doc.sliceString(line.from, position))
  return findCodeRanges(doc.toString()).some(({ from, to, kind }) => {
    if (from >= position || position > to) return false
    // Behind the last backtick of a span, text is outside the code again.
    if (kind === 'span') return position < to
    // The end of a block still counts as code unless the position is behind its closing fence. In
    // "```\n```" position 7 is outside: the block starts at 0, before the last line at 4, and ends
    // with that line. Behind an opening fence, `from` equals `line.from`, so the position is
    // inside.
    return !(isBehindFence && from < line.from && to === line.to)
  })
}

/** Inserts converted HTML. Text typed while the converter is loading stays after it. */
async function insertConvertedHtml(
  view: EditorView,
  { anchors, upload }: PasteContext,
  { from, to }: InsertAnchor,
  html: string,
  plain: string,
): Promise<void> {
  // `from` and `to` refer to this state. Text typed during the loading changes the view's
  // document, but not this one, so both slices below stay correct.
  const { doc } = view.state
  const anchor = anchors.create({ from, to })
  let text = plain
  try {
    // If the wait ends first, there is no converter, and the error leads to the plain text.
    const converter = await Promise.race([import('./copiedHtml'), wait(loadTimeout)])
    if (!converter) throw new Error('The converter takes too long to load.')
    const [before, after] = [doc.sliceString(0, from), doc.sliceString(to)]
    // An upload that throws also ends in the `catch` below, so the plain text is inserted instead.
    const ownHtml = upload ? await uploadCopiedFiles(html, upload) : html
    text = renumberPassage(converter.copiedHtmlToMarkdown(ownHtml, before, after), () => `${before}\n${after}`)
    const names = listLocalPictures(html).join(', ')
    if (names) toast.error(t('tiptap.localPicturesMissing', { names }))
    // If local pictures were named, the user has already been told why nothing is left, so an
    // empty result is accepted.
    if (!text.trim() && !names) throw new Error('Nothing is left of the pasted part.')
  } catch (error) {
    // `text` may already hold an empty conversion, so it has to be set back.
    text = plain
    console.error('[markdown] pasted part not converted:', error)
    toast.error(t('markdown.pastedPlain'))
  }
  // If the anchor can't take the text, it is handed to `copyUnplacedText` instead of being
  // dropped.
  if (!anchors.insert(view, anchor, () => text)) copyUnplacedText(text)
  anchors.release(anchor)
}

/** Uploads the files in copied HTML again, because this note may have other readers than their original. */
async function uploadCopiedFiles(html: string, upload: Upload): Promise<string> {
  const files = findCopiedFiles(html)
  if (files.length === 0) return html
  const { transferred, missing } = await transferCopiedFiles(files, upload)
  if (missing > 0) toast.error(t('tiptap.copiedFilesMissing', { count: missing }))
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  for (const picture of body.querySelectorAll('img')) {
    const id = attachmentIdFromUrl(getOriginalPicture(picture)?.getAttribute('src') ?? '')
    const file = id ? transferred.get(id) : undefined
    if (!file?.isRendered) continue
    // A new element leaves the other attributes of the copied picture behind; only address,
    // alternative text and a known width are carried over.
    const copy = body.ownerDocument.createElement('img')
    copy.src = file.url
    copy.alt = picture.alt
    if (file.width) copy.width = file.width
    picture.replaceWith(copy)
  }
  let ownHtml = body.innerHTML
  for (const [id, { newAttachment, url }] of transferred) {
    // Works on the whole HTML, so ids outside of pictures, as in links, change too. For a `data:`
    // id the entire address is replaced.
    if (newAttachment) ownHtml = ownHtml.replaceAll(id, id.startsWith('data:') ? url : newAttachment.id)
    // In the page, the address contains an expiring signature.
    ownHtml = ownHtml.replace(new RegExp(`https?://[^"'\\s]*${url}\\?[^"'\\s]*`, 'g'), url)
  }
  return ownHtml
}
