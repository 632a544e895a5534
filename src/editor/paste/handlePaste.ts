/*
 * Turns the content of a paste or a text drop into one insertion in the editor. `paste` tries the
 * formats in a fixed order and stops at the first that fits: files, plain text inside code, a link
 * for selected text, the editor's own slices, note links, RTF with pictures, and then HTML or
 * plain text. Most content ends in `insertSlice`, which changes the current selection at once.
 * Work that waits for a dialog, an upload or a click holds an anchor from the session instead,
 * inserts there with `insertAt`, and must release the anchor on every way out.
 */
import { GapCursor } from '@tiptap/pm/gapcursor'
import type { Slice } from '@tiptap/pm/model'
import { type Selection, TextSelection, type Transaction } from '@tiptap/pm/state'
import { handlePaste as pasteIntoTable } from '@tiptap/pm/tables'
import { dropPoint } from '@tiptap/pm/transform'
import type { EditorView } from '@tiptap/pm/view'
import { normalizeFormulaDelimiters } from '@/content/bracketFormulas'
import { hasSuperscriptOrFormula, restoreMathInPlainText } from '@/content/copiedText'
import { markdownToHtml } from '@/content/markdownToHtml'
import { noteLinkRel } from '@/content/noteLink'
import { parseInertHtml } from '@/content/richTextHtml'
import { sanitizeEditorHtml } from '@/content/sanitize'
import { t } from '@/i18n'
import { normalizeLineEndings } from '@/lib/normalizeLineEndings'
import { getPastedFiles } from '@/lib/pastedFiles'
import { showChoiceDialog } from '@/shell/feedback'
import { insertAt } from '../commands/insertMedia'
import { adaptFootnotes } from '../copiedFootnotes'
import { restoreCutIds } from '../cutLines'
import { closedNoteLinkPicker, type EditorSession } from '../editorSession'
import type { InsertAnchor } from '../insertAnchor'
import { findAutoTitleLinks } from '../linkTitles/findAutoTitleLinks'
import { insertFiles } from '../media/insertFiles'
import { type FinishPaste, insertPlainText, parseOpenSlice } from '../plainText'
import { renumberPassage } from '../renumberFootnotes'
import { analyzePasteColorRisk, type ColorRiskSummary, fontColorToSpan, stripTextColors } from './colors'
import { hasStructure } from './htmlStructure'
import { type NormalizedPaste, normalizePastedHtmlForBlocks } from './normalizeHtml'
import { copyPastedFiles } from './pastedFiles'
import { listLocalPictures } from './pastedImages'
import { addTypedMarks, linkSelectedText } from './pastedMarks'
import { extractRtfImagesAsync } from './rtf/rtfImageWorkerClient'
import { countRtfPictures } from './rtf/rtfPictures'
import { joinTextAndPictures, storePictures } from './rtf/storePictures'
import { looksLikeCode, looksLikeMarkdown } from './textKinds'
import { anchorsToWikiLinks, insertLinkTitles, wikiLinksToAnchors } from './wikiLinks'
import '../texts'

const noticeDuration = 6000

/** Handles all pastes into the editor. The first matching format is used; other handlers don't run. */
export function handlePaste(session: EditorSession, view: EditorView, event: ClipboardEvent, slice: Slice): true {
  // The browser's own paste is stopped even if there is no clipboard data, because the caller is
  // always told that the event was handled.
  event.preventDefault()
  if (event.clipboardData) pasteData(session, view, event.clipboardData, slice)
  return true
}

/** Pastes dropped text at the pointer. Returns false if there is none. ProseMirror itself moves text in the editor. */
export function handleTextDrop(session: EditorSession, view: EditorView, event: DragEvent, slice: Slice): boolean {
  const data = event.dataTransfer
  const pointer = view.posAtCoords({ left: event.clientX, top: event.clientY })
  // Returning false before any change leaves the drop to other handlers.
  if (!pointer || !(data?.getData('text/plain') || data?.getData('text/html'))) return false
  const { doc, tr } = view.state
  // Tables and other blocks aren't inserted in the middle of a paragraph.
  const position = doc.resolve(dropPoint(doc, pointer.pos, slice) ?? pointer.pos)
  // Between blocks there is no text position, so a gap cursor marks the place. `pasteData` then
  // inserts at the selection, as for a normal paste.
  const isInText = position.parent.inlineContent
  view.dispatch(tr.setSelection(isInText ? new TextSelection(position) : new GapCursor(position)))
  view.focus()
  pasteData(session, view, data, slice, true)
  return true
}

/** `isMoved`: the other program has deleted the text already, so it is inserted without a question. */
function pasteData(session: EditorSession, view: EditorView, data: DataTransfer, slice: Slice, isMoved = false): void {
  const text = data.getData('text/plain')
  // This catches only errors thrown before `paste` returns. Tasks started there with `void` run on
  // and must handle their own failures.
  try {
    paste(session, view, slice, data, text, isMoved)
  } catch (error) {
    console.error('Paste handling error:', error)
    // The plain text is still inserted, so a failed conversion doesn't lose what the user copied.
    insertPlainText(view, text)
  }
}

function paste(
  session: EditorSession,
  view: EditorView,
  slice: Slice,
  data: DataTransfer,
  text: string,
  isMoved: boolean,
): void {
  const rawHtml = data.getData('text/html')
  logClipboard(text, rawHtml, data.getData('text/rtf'), Array.from(data.files))
  const files = getPastedFiles(data)
  // Files come first, so text that is on the clipboard with them isn't pasted.
  if (files.length > 0) {
    void insertFiles(session, files, 'paste')
    return
  }
  const { selection, schema } = view.state
  // Code takes only the plain text. Without any, the paste ends here and nothing is inserted.
  if (selection.$from.parent.type.spec.code) {
    if (text) view.dispatch(view.state.tr.insertText(normalizeLineEndings(text)).scrollIntoView())
    return
  }
  if (linkSelectedText(view, text)) return
  // Copied from one of our editors: ProseMirror has already parsed the original slice.
  if (slice.size > 0 && /\bdata-pm-slice=/.test(rawHtml)) {
    const { passage, footnotes } = adaptFootnotes(slice, rawHtml, view.state.doc)
    // The callback works on the transaction that inserts the passage, so footnotes are added at
    // the end of the document in the same step. It doesn't run if the passage went into table
    // cells.
    insertSlice(view, passage, (transaction, replaced) => {
      restoreCutIds(session.getNote().id, transaction, replaced)
      if (footnotes.length > 0) transaction.insert(transaction.doc.content.size, footnotes)
    })
    void copyPastedFiles(session, rawHtml)
    return
  }
  const linkedText = wikiLinksToAnchors(text, t('editorTabs.noTitle'))
  if (linkedText) {
    // A link that replaces itself keeps its title: a different text would count as the user's own.
    const replaced = findAutoTitleLinks(view.state.doc, selection.from, selection.to)
    // The titles of the links about to be replaced are collected by address and written into the
    // new links before these are parsed.
    setAutoTitles(linkedText, new Map(replaced.map(({ href, text }) => [href, text])))
    insertSlice(view, parseOpenSlice(schema, linkedText, { preserveWhitespace: 'full' }), (transaction) => {
      // Without this, text typed after the pasted link could continue it.
      if (schema.marks.link) transaction.removeStoredMark(schema.marks.link)
    })
    session.noteLinkPicker.set(closedNoteLinkPicker)
    if (!session.isGuest()) void insertLinkTitles(view, t('editorTabs.noTitle'))
    // `selection` was read before the insertion, so its start is still where the pasted text
    // begins.
    if (looksLikeMarkdown(text)) offerConversion(session, view, text, selection.from)
    return
  }
  const rtf = data.getData('text/rtf')
  // Guests count as having no pictures, so their paste takes the normal text path.
  const pictures = session.isGuest() ? 0 : countRtfPictures(rtf)
  if (pictures > 0) void pasteWithPictures(session, { rtf, rawHtml, text }, pictures)
  else pasteText(session, view, rawHtml, text, isMoved)
}

/** Pastes the clipboard as HTML, code, Markdown or plain text, whichever keeps the most structure. */
function pasteText(session: EditorSession, view: EditorView, rawHtml: string, text: string, isMoved = false): void {
  const { schema } = view.state
  // Font colours must become styles first, so that the later steps and the colour check see them
  // in one form.
  const pasted = normalizePastedHtmlForBlocks(rawHtml && fontColorToSpan(rawHtml))
  const html = sanitizeEditorHtml(pasted.html)
  const content = parseInertHtml(html)
  // Both selectors are needed: in `<pre><code>` the last child of the outer element is usually an
  // element, and the text is one level deeper.
  for (const { lastChild } of content.querySelectorAll('pre, pre code')) {
    if (lastChild?.nodeType === 3) lastChild.nodeValue = trimLastLineBreak(lastChild.nodeValue ?? '')
  }
  // HTML with structure wins. Otherwise the plain text is tested as Markdown, then as code, and if
  // neither fits, the HTML is used after all.
  if (text && !hasStructure(content, rawHtml, text)) {
    const fullText = hasSuperscriptOrFormula(rawHtml) ? restoreMathInPlainText(text, rawHtml) : text
    if (looksLikeMarkdown(fullText)) {
      // Read before the insertion, because the selection moves to another place with it.
      const start = view.state.selection.from
      insertPlainText(view, fullText)
      offerConversion(session, view, fullText, start)
      return
    }
    if (fullText.includes('\n') && looksLikeCode(fullText)) {
      const code = schema.nodes.codeBlock?.create(null, schema.text(trimLastLineBreak(normalizeLineEndings(fullText))))
      // `false` keeps the marks at the caret, such as bold, from being applied to the code block.
      if (code) view.dispatch(view.state.tr.replaceSelectionWith(code, false).scrollIntoView())
      return
    }
  }
  // Nothing usable is left of the HTML, for example when it held only images that failed, so the
  // plain text is used and the failures are still reported.
  if (!html.trim()) {
    insertPlainText(view, text, addTypedMarks)
    reportFailedImages(session, pasted, rawHtml)
    return
  }
  const risk = analyzePasteColorRisk(html)
  if (risk.total > 0 && !isMoved) {
    // The user may edit while the dialog is open, so the place is kept by an anchor. It is
    // released after the answer, also when the dialog is cancelled or fails.
    const anchor = session.anchors.create()
    void insertWithColorChoice(session, anchor, html, risk)
      .then((inserted) => inserted && finishHtmlPaste(session, pasted, rawHtml))
      .finally(() => session.anchors.release(anchor))
    return
  }
  // Only moved text gets here with risky colours. Its colours are removed without a question,
  // because cancelling would lose text that the other program has already deleted.
  const readable = risk.total > 0 ? parseInertHtml(stripTextColors(html)) : content
  insertSlice(view, parseOpenSlice(schema, readable), addTypedMarks)
  finishHtmlPaste(session, pasted, rawHtml)
}

/** Removes the trailing line break of copied code, which is invisible on web pages. */
const trimLastLineBreak = (code: string) => code.replace(/\n$/, '')

function finishHtmlPaste(session: EditorSession, pasted: NormalizedPaste, rawHtml: string): void {
  reportFailedImages(session, pasted, rawHtml)
  void copyPastedFiles(session, rawHtml)
}

/**
 * Logs lengths and the files' names, types and sizes, but not the copied text itself.
 */
function logClipboard(text: string, html: string, rtf: string, files: readonly File[]): void {
  console.debug('[paste-diag]', {
    text: text.length,
    html: html.length,
    rtf: rtf.length,
    files: files.map(({ name, type, size }) => ({ name, type, size })),
  })
}

function insertSlice(view: EditorView, slice: Slice, finish?: FinishPaste): void {
  const { tr, doc, selection } = view.state
  const passage = renumberPassage(slice, doc, selection)
  // Copied table cells are pasted into the cells from the caret on. The event isn't used.
  if (pasteIntoTable(view, undefined as never, passage)) return
  // `selection` still describes the document before this replacement. The next step needs both,
  // because it maps the old positions through the transaction.
  tr.replaceSelection(passage)
  continueListNumbers(tr, passage, selection)
  finish?.(tr, selection)
  view.dispatch(tr.scrollIntoView())
}

/** If the first list item was merged into the current line, the remaining items keep their numbers. */
function continueListNumbers(transaction: Transaction, { content, openStart }: Slice, { from, to }: Selection): void {
  const list = content.firstChild
  // With `openStart` 0 the list was inserted whole and keeps its own start. A list with one item
  // has no rest to number.
  if (openStart === 0 || list?.type.name !== 'orderedList' || list.childCount < 2) return
  const { doc, mapping } = transaction
  // The bias -1 keeps the start in front of the inserted content, while the end maps to behind it.
  const start = mapping.map(from, -1)
  let isFound = false
  doc.nodesBetween(start, mapping.map(to), (node, position) => {
    // Nodes that begin before the pasted content are entered but not changed, so a list around the
    // caret keeps its start.
    if (isFound || position < start || node.type !== list.type) return !isFound
    // The rest has one item fewer and starts with the text of the second. If a list of three
    // starts at 3 and its first item joins the current line, the other two start at 4.
    const isRest = node.childCount === list.childCount - 1 && node.textContent.startsWith(list.child(1).textContent)
    if (isRest) transaction.setNodeAttribute(position, 'start', list.attrs.start + 1)
    isFound = isRest
    return !isFound
  })
}

function reportFailedImages(
  { notices }: EditorSession,
  { imageStats, isWordSource }: NormalizedPaste,
  rawHtml: string,
): void {
  const { failed: count } = imageStats
  if (count === 0) return
  const names = listLocalPictures(rawHtml).join(', ')
  const key = names ? 'tiptap.localPicturesMissing' : 'tiptap.imagesNotLoaded'
  // Word has its own message. For other sources the local file names are shown if the HTML has
  // any.
  notices.show('error', t(isWordSource ? 'tiptap.wordImagesNotPastable' : key, { count, names }), noticeDuration)
}

function setAutoTitles(content: HTMLElement, titles: ReadonlyMap<string, string>): void {
  // Only links with automatic titles are touched. One whose address isn't in the map keeps its
  // text.
  for (const link of content.querySelectorAll(`a[rel="${noteLinkRel('auto')}"]`)) {
    link.textContent = titles.get(link.getAttribute('href') ?? '') ?? link.textContent
  }
}

/** Offers to convert pasted Markdown, which is inserted as plain text. Edits made in it until then are included. */
function offerConversion(session: EditorSession, view: EditorView, text: string, start: number): void {
  const { anchors, notices } = session
  // Blank lines at the end, each a paragraph of size 2, aren't converted: the user continues typing there.
  const blankLines = /(?<![\r\n])[\r\n]+$/.exec(text)?.[0].match(/\r\n?|\n/g)?.length ?? 0
  // The caret is at the end of the inserted text. For text that ends in two line breaks, the
  // anchor ends 4 positions before it.
  const anchor = anchors.create(start, view.state.selection.to - 2 * blankLines)
  notices.confirm(t('tiptap.markdownDetected'), t('tiptap.markdownConvertNow'), () => {
    const { editor } = session
    // The notice can be clicked much later, when the editor may be gone.
    if (!editor || !anchor) return
    try {
      const { doc, schema } = editor.state
      // The passage is read from the current document, not from `text`, which is how later edits
      // are included. Note links become Markdown text here, and their automatic titles are put
      // back after the conversion.
      const { markdown, autoTitles } = anchorsToWikiLinks(doc.cut(anchor.from, anchor.to))
      const content = parseInertHtml(
        sanitizeEditorHtml(markdownToHtml(normalizeFormulaDelimiters(markdown), 'document')),
      )
      setAutoTitles(content, autoTitles)
      if (!insertAt(session, anchor, parseOpenSlice(schema, content))) return
      notices.show('success', t('tiptap.markdownConvertSuccess'))
    } catch (error) {
      console.error('Markdown paste conversion failed:', error)
      notices.show('error', t('tiptap.markdownConvertError'))
    }
  })
  // Any next change of the notice ends the offer, whether it was accepted or not. The listener
  // must not be called during `subscribe` itself, because `unsubscribe` has no value yet.
  const unsubscribe = notices.current.subscribe(() => {
    unsubscribe()
    // The notice is closed just before its action runs, so the anchor is released afterwards.
    queueMicrotask(() => anchors.release(anchor))
  })
}

/**
 * Pastes text with images from a word processor. Its HTML refers to local files; the image data is only in the RTF
 * version of the clipboard. Text and images are inserted together after the upload.
 */
async function pasteWithPictures(
  session: EditorSession,
  { rtf, rawHtml, text }: { rtf: string; rawHtml: string; text: string },
  pictureCount: number,
): Promise<void> {
  const { anchors, notices } = session
  // Created before the first `await`, while the selection is still the place of the paste.
  const anchor = anchors.create()
  notices.show('converting', t('tiptap.rtfRescueProcessing', { count: pictureCount }))
  try {
    // A failed extraction counts as no pictures, so the text is still pasted below.
    const pictures = await extractRtfImagesAsync(rtf).catch((error) => {
      console.warn('[paste-diag] rtf-rescue failed:', error)
      return []
    })
    const { editor } = session
    // Checked again after waiting and before the upload, so no picture is stored for a place that
    // can't be used any more.
    if (!editor || !anchor?.active) {
      notices.clear()
      insertAt(session, anchor, undefined)
      return
    }
    if (pictures.length === 0) {
      notices.clear()
      const { view, state } = editor
      // The caret may have moved during the extraction. `pasteText` works on the selection, so the
      // anchor's range is selected first.
      view.dispatch(
        state.tr.setSelection(TextSelection.between(state.doc.resolve(anchor.from), state.doc.resolve(anchor.to))),
      )
      pasteText(session, view, rawHtml, text)
      return
    }
    const { sources, failed } = await storePictures(session, pictures)
    // The stored pictures are joined in before normalizing and sanitizing, so the combined HTML
    // passes through the same steps as other pastes.
    const joined = fontColorToSpan(joinTextAndPictures(rawHtml, text, sources))
    const html = sanitizeEditorHtml(normalizePastedHtmlForBlocks(joined).html)
    const risk = analyzePasteColorRisk(html)
    notices.clear()
    const isInserted =
      risk.total > 0
        ? await insertWithColorChoice(session, anchor, html, risk)
        : insertAt(session, anchor, parseOpenSlice(editor.schema, parseInertHtml(html)))
    // False also means that the colour dialog was cancelled, and then no result is shown.
    if (!isInserted) return
    const total = pictures.length
    // If 2 of 5 pictures failed, the message reports 3 as uploaded, and the text is in the note in
    // either case.
    if (failed === 0) notices.show('success', t('tiptap.rtfRescueDone', { count: total }), 1500)
    else notices.show('error', t('tiptap.rtfRescueUploadPartial', { uploaded: total - failed, total, failed }), 4000)
  } finally {
    // Runs on each way out, including the early returns and errors.
    anchors.release(anchor)
  }
}

async function insertWithColorChoice(
  session: EditorSession,
  anchor: InsertAnchor | null,
  html: string,
  { total: count, dark, light }: ColorRiskSummary,
): Promise<boolean> {
  const answer = await showChoiceDialog({
    title: t('tiptap.pasteColorRiskTitle'),
    description: t('tiptap.pasteColorRiskDescription', { count, dark, light }),
    choices: [
      { value: 'keep', label: t('tiptap.pasteColorKeepAndPaste'), variant: 'outline' },
      { value: 'strip', label: t('tiptap.pasteColorRemoveAndPaste'), variant: 'default' },
    ],
  })
  // Read only after the answer, because the editor may have closed while the dialog was open.
  const { editor } = session
  // Closing the dialog without a choice inserts nothing, and callers skip their final steps.
  if (!answer || !editor) return false
  const content = parseInertHtml(answer === 'strip' ? stripTextColors(html) : html)
  return insertAt(session, anchor, parseOpenSlice(editor.schema, content))
}
