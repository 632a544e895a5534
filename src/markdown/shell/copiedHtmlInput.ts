import type { Extension } from '@codemirror/state'
import { EditorView } from '@codemirror/view'
import { attachmentIdFromUrl } from '@/api/attachmentAccess'
import type { Attachment } from '@/api/records'
import { findCodeRanges } from '@/content/codeRanges'
import { hasSuperscriptOrFormula, restoreMathInPlainText } from '@/content/copiedText'
import { numberPassage } from '@/content/passageFootnotes'
import { copyUnplacedText } from '@/editor/commands/aiAssistant'
import { findCopiedFiles, takeCopiedFiles } from '@/editor/copiedFiles'
import { storedPicture } from '@/editor/copiedPictures'
import { hasMarkedWords, hasStructure } from '@/editor/paste/pageParts'
import { findSingleCell } from '@/editor/paste/singleCell'
import { looksLikeMarkdown } from '@/editor/paste/textKinds'
import { t } from '@/i18n'
import { normalizeLineEndings } from '@/lib/normalizeLineEndings'
import { wait } from '@/lib/wait'
import { toast } from '@/shell/feedback'
import type { InsertPlace, InsertPlaces } from './insertPlaces'
import '@/editor/texts'

const loadTimeout = 5000

type Upload = (file: File) => Promise<Attachment>

interface Home {
  places: InsertPlaces
  /** Missing for guests, who add no files. */
  upload?: Upload
}

/**
 * What is pasted or dropped out of a rich-text note or a page becomes Markdown. Words without any formatting are left to the
 * editor, and so is all that goes into code. Their powers and formulas stay what they are.
 */
export function copiedHtmlHandlers(places: InsertPlaces, upload?: Upload): Extension {
  /** Of the text that the editor takes next. */
  let page = ''
  const handlers = EditorView.domEventHandlers({
    paste({ clipboardData }, view) {
      const { main, ranges } = view.state.selection
      if (ranges.length === 1 && takeNotePart(view, { places, upload }, clipboardData, main)) return true
      page = pageWithSigns(view, clipboardData, main.from)
      return false
    },
    drop(event, view) {
      const position = view.posAtCoords({ x: event.clientX, y: event.clientY })
      if (position === null) return false
      const place = { from: position, to: position }
      if (!takeNotePart(view, { places, upload }, event.dataTransfer, place)) {
        page = pageWithSigns(view, event.dataTransfer, position)
        return false
      }
      event.preventDefault()
      view.focus()
      view.dispatch({ selection: { anchor: position } })
      return true
    },
  })
  const withSigns = EditorView.clipboardInputFilter.of((text) => {
    const html = page
    page = ''
    return html ? restoreMathInPlainText(text, html) : text
  })
  return [handlers, withSigns]
}

/** The HTML that comes along with a text which lacks some of its signs. */
function pageWithSigns(view: EditorView, data: DataTransfer | null, position: number): string {
  const html = data?.getData('text/html') ?? ''
  return hasSuperscriptOrFormula(html) && !isInCode(view, position) ? html : ''
}

function takeNotePart(view: EditorView, home: Home, data: DataTransfer | null, place: InsertPlace): boolean {
  const html = data?.getData('text/html') ?? ''
  if (!data || view.state.readOnly || !isFormattedPart(html, data.getData('text/plain')) || isInCode(view, place.from))
    return false
  void insertNotePart(view, home, place, html, normalizeLineEndings(data.getData('text/plain')))
  return true
}

/** Editors of rich text mark what they copy. Of a page, one cell and what is written as Markdown are words, too. */
function isFormattedPart(html: string, text: string): boolean {
  if (!html) return false
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  if (/\bdata-pm-slice=/.test(html)) return body.querySelector(':not(p, br), p[style]') !== null
  const isFormatted = hasStructure(body, html, text) || hasMarkedWords(body)
  return isFormatted && !findSingleCell(body) && !(looksLikeMarkdown(text) && isBare(body))
}

const isBare = (body: HTMLElement) => !body.querySelector('h1,h2,h3,h4,h5,h6,ul,ol,blockquote,img,table')

/** Long texts are read without their syntax, so the text itself has to tell. Behind the closing fence the code is over. */
function isInCode({ state: { doc } }: EditorView, position: number): boolean {
  const line = doc.lineAt(position)
  const isBehindFence = /^[ \t>]*(?:`{3,}|~{3,})[ \t]*$/.test(doc.sliceString(line.from, position))
  return findCodeRanges(doc.toString()).some(({ from, to, kind }) => {
    if (from >= position || position > to) return false
    if (kind === 'span') return position < to
    return !(isBehindFence && from < line.from && to === line.to)
  })
}

/** Whatever is typed before the converter is there stays behind the part. */
async function insertNotePart(
  view: EditorView,
  { places, upload }: Home,
  { from, to }: InsertPlace,
  html: string,
  plain: string,
): Promise<void> {
  const { doc } = view.state
  const place = places.take({ from, to })
  let text = plain
  try {
    const converter = await Promise.race([import('./copiedHtml'), wait(loadTimeout)])
    if (!converter) throw new Error('The converter takes too long to load.')
    const [before, after] = [doc.sliceString(0, from), doc.sliceString(to)]
    const part = upload ? await withOwnFiles(html, upload) : html
    text = numberPassage(converter.copiedHtmlToMarkdown(part, before, after), () => `${before}\n${after}`)
    if (!text.trim()) throw new Error('Nothing is left of the pasted part.')
  } catch (error) {
    text = plain
    console.error('[markdown] pasted part not converted:', error)
    toast.error(t('markdown.pastedPlain'))
  }
  if (!places.insert(view, place, () => text)) copyUnplacedText(text)
  places.release(place)
}

/** With the files that the writer may not read where they lie, stored anew. */
async function withOwnFiles(html: string, upload: Upload): Promise<string> {
  const files = findCopiedFiles(html)
  if (files.length === 0) return html
  const { moved, missing } = await takeCopiedFiles(files, upload)
  if (missing > 0) toast.error(t('tiptap.copiedFilesMissing', { count: missing }))
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  for (const picture of body.querySelectorAll('img')) {
    const id = attachmentIdFromUrl(storedPicture(picture)?.getAttribute('src') ?? '')
    const file = id ? moved.get(id) : undefined
    if (!file?.isDrawn) continue
    const own = body.ownerDocument.createElement('img')
    own.src = file.url
    own.alt = picture.alt
    if (file.width) own.width = file.width
    picture.replaceWith(own)
  }
  let part = body.innerHTML
  for (const [id, { stored, url }] of moved) {
    if (stored) part = part.replaceAll(id, id.startsWith('data:') ? url : stored.id)
    // A page has them at an address that ends.
    part = part.replace(new RegExp(`https?://[^"'\\s]*${url}\\?[^"'\\s]*`, 'g'), url)
  }
  return part
}
