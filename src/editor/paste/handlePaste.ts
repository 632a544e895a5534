import type { Slice } from '@tiptap/pm/model'
import { handlePaste as pasteIntoTable } from '@tiptap/pm/tables'
import type { EditorView } from '@tiptap/pm/view'
import { markdownToHtml } from '@/content/markdownToHtml'
import { parseInertHtml } from '@/content/richTextHtml'
import { sanitizeEditorHtml } from '@/content/sanitize'
import { t } from '@/i18n'
import { showChoiceDialog } from '@/shell/feedback'
import { insertAt } from '../commands/insertMedia'
import { closedNoteLinkPicker, type EditorSession } from '../editorSession'
import { insertFiles } from '../media/insertFiles'
import { type FinishPaste, insertPlainText, parseOpenSlice } from '../plainText'
import { analyzePasteColorRisk, fontColorToSpan, stripTextColors } from './colors'
import { type NormalizedPaste, normalizePastedHtmlForBlocks } from './normalizeHtml'
import { linkSelectedText, markPastedText } from './pastedMarks'
import { looksLikeCode, looksLikeMarkdown } from './textKinds'
import { wikiLinksToAnchors } from './wikiLinks'

/** What plain text can't say. Where HTML brings it, the text beside is only its shadow, however much it looks like code. */
const STRUCTURE = 'h1,h2,h3,h4,h5,h6,ul,ol,blockquote,img,a[href]'

const LONG_ENOUGH_TO_READ = 6000

/** Decides what the clipboard becomes. The first answer that fits ends it, and nobody else sees the paste. */
export function handlePaste(session: EditorSession, view: EditorView, event: ClipboardEvent, slice: Slice): true {
  event.preventDefault()
  const data = event.clipboardData
  if (!data) return true
  const text = data.getData('text/plain')
  try {
    paste(session, view, event, slice, data, text)
  } catch (error) {
    console.error('Paste handling error:', error)
    insertPlainText(view, text)
  }
  return true
}

function paste(
  session: EditorSession,
  view: EditorView,
  event: ClipboardEvent,
  slice: Slice,
  data: DataTransfer,
  text: string,
): void {
  const rawHtml = data.getData('text/html')
  const files = Array.from(data.files)
  describe(text, rawHtml, data.getData('text/rtf'), files)

  // Spreadsheets and office programs put a picture of the copied text beside it: there the text is meant.
  if (files.length > 0 && !(rawHtml && text.trim())) {
    void insertFiles(session, files, 'paste')
    return
  }

  const { selection, schema } = view.state
  if (selection.$from.parent.type.spec.code) {
    if (text) view.dispatch(view.state.tr.insertText(text.replace(/\r\n?/g, '\n')).scrollIntoView())
    return
  }

  if (linkSelectedText(view, text)) return

  // Copied in an editor of ours: the framework has read it back as it was.
  if (slice.size > 0 && /\bdata-pm-slice=/.test(rawHtml)) {
    insertSlice(view, event, slice)
    return
  }

  const links = wikiLinksToAnchors(text, t('editorTabs.noTitle'))
  if (links) {
    insertSlice(view, event, parseOpenSlice(schema, links), (transaction) => {
      if (schema.marks.link) transaction.removeStoredMark(schema.marks.link)
    })
    session.noteLinkPicker.set(closedNoteLinkPicker)
    return
  }

  const pasted = normalizePastedHtmlForBlocks(rawHtml && fontColorToSpan(rawHtml))
  const html = sanitizeEditorHtml(pasted.html)
  const content = parseInertHtml(html)
  const isStructured = content.querySelector(STRUCTURE) || (text.includes('\t') && content.querySelector('table'))
  if (text && !isStructured) {
    if (looksLikeMarkdown(text)) {
      pasteMarkdown(session, view, text)
      return
    }
    if (text.includes('\n') && looksLikeCode(text)) {
      const code = schema.nodes.codeBlock?.create(null, schema.text(text.replace(/\r\n?/g, '\n')))
      if (code) view.dispatch(view.state.tr.replaceSelectionWith(code, false).scrollIntoView())
      return
    }
  }

  if (!html.trim()) {
    insertPlainText(view, text, markPastedText)
    tellFailedImages(session, pasted)
    return
  }
  const risk = analyzePasteColorRisk(html)
  if (risk.total > 0) {
    void askAboutColors(session, html, risk).then((inserted) => inserted && tellFailedImages(session, pasted))
    return
  }
  insertSlice(view, event, parseOpenSlice(schema, content), markPastedText)
  tellFailedImages(session, pasted)
}

function describe(text: string, html: string, rtf: string, files: readonly File[]): void {
  console.debug('[paste-diag]', {
    ...{ text: text.length, html: html.length, rtf: rtf.length },
    files: files.map(({ name, type, size }) => ({ name, type, size })),
  })
}

function insertSlice(view: EditorView, event: ClipboardEvent, slice: Slice, finish?: FinishPaste): void {
  // Copied cells fill the cells from the caret on.
  if (pasteIntoTable(view, event, slice)) return
  const { tr, selection } = view.state
  tr.replaceSelection(slice)
  finish?.(tr, selection)
  view.dispatch(tr.scrollIntoView())
}

function tellFailedImages({ notices }: EditorSession, { imageStats, isWordSource }: NormalizedPaste): void {
  const { failed: count } = imageStats
  if (count === 0) return
  const key = isWordSource ? 'tiptap.wordImagesNotPastable' : 'tiptap.imagesNotLoaded'
  notices.show('error', t(key, { count }), LONG_ENOUGH_TO_READ)
}

/** The text goes in as it is, and for a while its conversion is on offer, with whatever was changed in it by then. */
function pasteMarkdown(session: EditorSession, view: EditorView, text: string): void {
  const { anchors, notices } = session
  const start = view.state.selection.from
  insertPlainText(view, text)
  // The lines left blank at the end are for what is typed next.
  const blankLines = /(?<![\r\n])[\r\n]+$/.exec(text)?.[0].match(/\r\n?|\n/g)?.length ?? 0
  const anchor = anchors.take(start, view.state.selection.to - 2 * blankLines)
  notices.confirm(t('tiptap.markdownDetected'), t('tiptap.markdownConvertNow'), () => {
    const { editor } = session
    if (!editor || !anchor) return
    try {
      const { doc, schema } = editor.state
      const markdown = doc.textBetween(anchor.from, anchor.to, '\n', '\n')
      const html = sanitizeEditorHtml(markdownToHtml(markdown, 'document'))
      if (!insertAt(session, anchor, parseOpenSlice(schema, parseInertHtml(html)))) return
      notices.show('success', t('tiptap.markdownConvertSuccess'))
    } catch (error) {
      console.error('Markdown paste conversion failed:', error)
      notices.show('error', t('tiptap.markdownConvertError'))
    }
  })
  const stop = notices.current.subscribe(() => {
    stop()
    // The notice goes just before its action runs.
    queueMicrotask(() => anchors.release(anchor))
  })
}

async function askAboutColors(
  session: EditorSession,
  html: string,
  { total: count, dark, light }: ReturnType<typeof analyzePasteColorRisk>,
): Promise<boolean> {
  const anchor = session.anchors.take()
  try {
    const answer = await showChoiceDialog({
      title: t('tiptap.pasteColorRiskTitle'),
      description: t('tiptap.pasteColorRiskDescription', { count, dark, light }),
      cancelText: t('common.cancel'),
      choices: [
        { value: 'keep', label: t('tiptap.pasteColorKeepAndPaste'), variant: 'outline' },
        { value: 'strip', label: t('tiptap.pasteColorRemoveAndPaste'), variant: 'default' },
      ],
    })
    const { editor } = session
    if (!answer || !editor) return false
    const content = parseInertHtml(answer === 'strip' ? stripTextColors(html) : html)
    return insertAt(session, anchor, parseOpenSlice(editor.schema, content))
  } finally {
    session.anchors.release(anchor)
  }
}
