/*
 * Fetches a text file, decodes it and shows it as code, formatted JSON, a table, rendered Markdown
 * or an SVG image, depending on `getTextPreviewKind`. Large files are read only up to a limit. The
 * code view is also the fallback for a table without rows and for Markdown that can't be rendered.
 * Highlighting is added afterwards: the plain text appears first and is replaced when the
 * highlighter has loaded. The copy button copies the text as it was read, not the formatted JSON.
 */
import clsx from 'clsx'
import { Check, Copy, TriangleAlert, WrapText } from 'lucide-react'
import { useEffect, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { fetchFile } from '@/api/fetchFile'
import { highlightTreeToHtml } from '@/content/highlightedCode'
import { parseInertHtml } from '@/content/richTextHtml'
import { loadCodeHighlighter } from '@/content/runtime/loadCodeHighlighter'
import { sanitizeDisplayHtml, sanitizeSvg } from '@/content/sanitize'
import { showTaskBoxes } from '@/content/taskBoxes'
import { decodeText } from '@/lib/decodeText'
import { messageOf } from '@/lib/errors'
import { detectCodeLanguage, getFileExtension, getTextPreviewKind } from '@/lib/fileKinds'
import { useCopy } from '@/platform/useCopy'
import { toast } from '@/shell/feedback'
import { Badge } from '@/ui/Badge'
import { Button } from '@/ui/Button'
import { SegmentedChoice } from '@/ui/SegmentedChoice'
import { MissingFile, PreviewNotice, type PreviewProps, PreviewWaiting, useIsMissing } from './PreviewNotice'
import {
  getSeparator,
  prettyPrintJson,
  splitDelimitedRows,
  TEXT_PREVIEW_RANGE_BYTES,
  TEXT_PREVIEW_RANGE_THRESHOLD,
} from './textRules'
import '../texts'

/**
 * In KiB, for the messages about truncated files.
 */
const limit = TEXT_PREVIEW_RANGE_BYTES / 1024

export function AttachmentTextPreview(file: PreviewProps) {
  const { url, filename, mimeType = '', size, heightClass = 'min-h-[400px]' } = file
  const { t } = useTranslation()
  const [text, setText] = useState<string | null>(null)
  // Compared with null and not tested for truth, so an error without a message still leads to the
  // notice.
  const [error, setError] = useState<string | null>(null)
  const isMissing = useIsMissing(url, error !== null)
  const [isSourceShown, setSourceShown] = useState(false)
  const [isWrapped, setWrapped] = useState(false)
  // A file of unknown size, or exactly at the threshold, is read in full.
  const isPartial = size !== undefined && size > TEXT_PREVIEW_RANGE_THRESHOLD

  useEffect(() => {
    const controller = new AbortController()
    // Clears the previous result, so that the old text is not shown under a new filename while the
    // next file loads.
    setText(null)
    setError(null)
    // Aborting rejects the request as well. The check keeps a file that was merely left from being
    // reported as failed.
    readText(url, isPartial, controller.signal).then(setText, (error) => {
      if (!controller.signal.aborted) setError(messageOf(error, ''))
    })
    return () => controller.abort()
  }, [url, isPartial])

  if (isMissing) return <MissingFile />
  if (error !== null) {
    return (
      <PreviewNotice icon={<TriangleAlert />} title={t('files.previewFailed')} file={file}>
        {error}
      </PreviewNotice>
    )
  }
  if (text === null) return <PreviewWaiting>{t('files.loadingFile', { name: filename })}</PreviewWaiting>

  const kind = getTextPreviewKind(filename, mimeType)
  // Without a detected language there is no badge, and the code view shows the plain text.
  const language = detectCodeLanguage(filename, mimeType)
  const isMarkdown = kind === 'markdown'
  // Tables, SVG images and rendered Markdown have no lines to wrap, so the button is left out for
  // them.
  const mayWrap = ['code', 'json', 'plain'].includes(kind) || (isMarkdown && isSourceShown)
  const buttonProps = { size: 'sm', variant: 'ghost' } as const
  return (
    <div className={clsx('flex flex-col overflow-hidden rounded-card border border-line', heightClass)}>
      <div className="flex min-h-9 shrink-0 flex-wrap items-center gap-1 border-line border-b px-2">
        {language && <Badge>{language.toUpperCase()}</Badge>}
        {isPartial && (
          <span
            title={t('files.truncatedHint', { size: ((size ?? 0) / 2 ** 20).toFixed(1), limit })}
            className="px-1 text-warning text-xs"
          >
            {t('files.truncated', { limit })}
          </span>
        )}
        <span className="flex-1" />
        {isMarkdown && (
          <SegmentedChoice
            look="plain"
            label={t('files.markdownMode')}
            value={isSourceShown ? 'source' : 'rendered'}
            options={[
              { value: 'rendered', label: t('files.rendered') },
              { value: 'source', label: t('files.sourceText') },
            ]}
            onChange={(shown) => setSourceShown(shown === 'source')}
          />
        )}
        {mayWrap && (
          <Button
            {...buttonProps}
            icon={<WrapText />}
            title={t(isWrapped ? 'files.noWrapHint' : 'files.wrapHint')}
            onClick={() => setWrapped(!isWrapped)}
          >
            {t(isWrapped ? 'files.noWrap' : 'files.wrap')}
          </Button>
        )}
        <CopyButton text={text} />
      </div>
      {kind === 'svg' && <AttachmentSvgView text={text} name={filename} />}
      {isMarkdown &&
        (isSourceShown ? (
          <AttachmentCodeView text={text} language="markdown" wrap={isWrapped} />
        ) : (
          <AttachmentMarkdownView text={text} />
        ))}
      {kind === 'json' && <JsonView text={text} wrap={isWrapped} />}
      {kind === 'csv' && (
        <AttachmentCsvTable
          text={text}
          isPartial={isPartial}
          separator={
            getFileExtension(filename) === 'tsv' || mimeType === 'text/tab-separated-values' ? '\t' : getSeparator(text)
          }
        />
      )}
      {(kind === 'code' || kind === 'plain') && <AttachmentCodeView text={text} language={language} wrap={isWrapped} />}
    </div>
  )
}

async function readText(url: string, isPartial: boolean, signal: AbortSignal): Promise<string> {
  // The end of a byte range is inclusive, hence the minus one: the first 1000 bytes are `0-999`.
  const headers = isPartial ? { Range: `bytes=0-${TEXT_PREVIEW_RANGE_BYTES - 1}` } : undefined
  const response = await fetchFile(url, { headers, signal })
  const bytes = new Uint8Array(await response.arrayBuffer())
  // A server may ignore the range and send the whole file, so the bytes are cut here again.
  // `decodeText` is told about the cut, because it can fall inside a multi-byte character.
  return decodeText(isPartial ? bytes.subarray(0, TEXT_PREVIEW_RANGE_BYTES) : bytes, isPartial)
}

function CopyButton({ text }: { text: string }) {
  const { t } = useTranslation()
  const { isCopied, copy } = useCopy()
  // Failure is signalled by the result of `copy`, which decides between the two messages.
  const copyText = async () => {
    if (await copy(text)) toast.success(t('files.copiedText'))
    else toast.error(t('files.copyTextFailed'))
  }
  return (
    <Button
      size="sm"
      variant="ghost"
      icon={isCopied ? <Check /> : <Copy />}
      title={t('files.copyAll')}
      onClick={copyText}
    >
      {t(isCopied ? 'common.copied' : 'common.copy')}
    </Button>
  )
}

/** Shows an SVG file as an image, so that its styles don't affect the page and its links are inactive. */
function AttachmentSvgView({ text, name }: { text: string; name: string }) {
  const source = useMemo(() => {
    // An SVG used as an image is parsed as XML and needs the namespace, which files written for
    // use inside HTML often lack. The lookahead searches the first tag up to its `>` and skips it
    // if `xmlns=` is present. A prefixed declaration such as `xmlns:xlink=` doesn't count, so the
    // namespace is still added then.
    const svg = sanitizeSvg(text).replace(/<svg(?![^>]*\sxmlns=)/i, '<svg xmlns="http://www.w3.org/2000/svg"')
    // Without encoding, the `#` of a colour such as `#fff` would begin the fragment and cut the
    // image data short.
    return `data:image/svg+xml;charset=utf-8,${encodeURIComponent(svg)}`
  }, [text])
  return (
    <div className="grid flex-1 place-items-center bg-white p-4">
      <img src={source} alt={name} className="max-h-[80dvh] max-w-full" />
    </div>
  )
}

function JsonView({ text, wrap }: { text: string; wrap: boolean }) {
  // Memoised, so switching the line wrapping doesn't format the text again. The line numbers count
  // the formatted lines, not those of the file.
  const printed = useMemo(() => prettyPrintJson(text), [text])
  return <AttachmentCodeView text={printed} language="json" wrap={wrap} />
}

interface CodeViewProps {
  text: string
  language?: string
  wrap?: boolean
}

/**
 * Shows `text` unchanged until highlighted HTML is available, and keeps doing so if there is none.
 */
function AttachmentCodeView({ text, language = '', wrap = false }: CodeViewProps) {
  const html = useHighlighted(text, language)
  // One number for each part between line breaks. A final line break counts as starting another
  // line: 'a\nb\n' gives 1, 2 and 3.
  const lineNumbers = useMemo(() => Array.from(text.split('\n'), (_, index) => index + 1).join('\n'), [text])
  // The line numbers are a separate column with one row per line. A wrapped line takes up several
  // rows and would shift them, so they are shown only without wrapping.
  const classes = clsx('m-0 min-w-0 py-3 pr-4 pl-3', wrap ? 'whitespace-pre-wrap break-words' : 'w-max whitespace-pre')
  return (
    <div className="flex max-h-[80dvh] flex-1 overflow-auto bg-(--code-bg,var(--color-surface)) font-mono text-(--code-fg,var(--color-text-primary)) text-sm leading-5">
      {!wrap && (
        <pre
          aria-hidden
          className="sticky left-0 m-0 h-max shrink-0 select-none bg-(--code-bg,var(--color-surface)) py-3 pr-2 pl-3 text-right opacity-60"
        >
          {lineNumbers}
        </pre>
      )}
      {html === null ? (
        <pre className={classes}>{text}</pre>
      ) : (
        // biome-ignore lint/security/noDangerouslySetInnerHtml: made of escaped text and class names only
        <pre dangerouslySetInnerHTML={{ __html: html }} className={classes} />
      )}
    </div>
  )
}

/** Returns highlighted HTML, or null while the grammars are loading or if highlighting is not possible. */
function useHighlighted(text: string, language: string): string | null {
  const [html, setHtml] = useState<string | null>(null)
  useEffect(() => {
    // The old HTML belongs to the previous text, so the plain new text is shown until its own
    // highlighting is ready.
    setHtml(null)
    if (!language) return
    let isCurrent = true
    loadCodeHighlighter()
      .then((highlighter) => {
        // A language the highlighter doesn't know leaves the value null, and so does an empty
        // result below.
        if (!isCurrent || !highlighter.registered(language)) return
        setHtml(highlightTreeToHtml(highlighter.highlight(language, text)) || null)
      })
      .catch((error) => console.warn('[AttachmentTextPreview] highlight failed:', error))
    return () => {
      // Loading can't be cancelled, so a late result for an earlier text is dropped by this flag.
      isCurrent = false
    }
  }, [text, language])

  return html
}

function AttachmentCsvTable({ text, isPartial, separator }: { text: string; isPartial: boolean; separator: string }) {
  // The first row becomes the header: 'a,b' followed by '1,2' gives the head [a, b] and one body
  // row [1, 2]. `isPartial` is passed on because the last row of a truncated file may be
  // incomplete.
  const [head, ...rows] = useMemo(() => splitDelimitedRows(text, separator, isPartial), [text, separator, isPartial])
  // Destructuring an empty result leaves `head` undefined, and the text is then shown as it is.
  if (!head) return <AttachmentCodeView text={text} />
  return (
    <div className="max-h-[80dvh] flex-1 overflow-auto">
      <table className="border-collapse whitespace-pre text-sm [&_td]:border [&_td]:px-2.5 [&_td]:py-1.5 [&_th]:border [&_th]:px-2.5 [&_th]:py-1.5">
        <thead className="sticky top-0 bg-surface text-left">
          <tr>
            {head.map((cell, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: the file never changes while it is shown
              <th key={index}>{cell}</th>
            ))}
          </tr>
        </thead>
        <tbody>
          {rows.map((cells, row) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: as above
            <tr key={row}>
              {cells.map((cell, index) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: as above
                <td key={index}>{cell}</td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  )
}

function AttachmentMarkdownView({ text }: { text: string }) {
  // Null means that the Markdown is still being converted. An empty string means that the
  // conversion failed or produced nothing, and the source is shown instead.
  const [html, setHtml] = useState<string | null>(null)
  useEffect(() => {
    let isCurrent = true
    // The converter is loaded when Markdown is first rendered. The order of the steps is fixed:
    // convert, sanitise, then adapt the task lists in the sanitised HTML.
    import('@/content/markdownToHtml')
      .then(({ markdownToHtml }) => isCurrent && setHtml(addTaskBoxes(sanitizeDisplayHtml(markdownToHtml(text)))))
      .catch((error) => {
        console.warn('[AttachmentTextPreview] markdown render failed:', error)
        if (isCurrent) setHtml('')
      })
    return () => {
      isCurrent = false
    }
  }, [text])

  if (html === null) return <PreviewWaiting>…</PreviewWaiting>
  if (html === '') return <AttachmentCodeView text={text} wrap />
  return (
    <div
      // biome-ignore lint/security/noDangerouslySetInnerHtml: sanitised above
      dangerouslySetInnerHTML={{ __html: html }}
      className="note-text max-h-[80dvh] flex-1 overflow-auto px-5 py-4"
    />
  )
}

/**
 * Works on a parsed copy of the HTML and returns it as a string again, so changes must end up in
 * the markup to survive.
 */
function addTaskBoxes(html: string): string {
  const body = parseInertHtml(html)
  showTaskBoxes(body)
  for (const list of body.querySelectorAll('[data-type="taskList"]')) list.classList.add('task-list')
  for (const task of body.querySelectorAll('[data-type="taskItem"]')) task.classList.add('task-item')
  // `querySelectorAll` returns a fixed list, so moving the boxes during the loop neither skips nor
  // repeats one.
  for (const box of body.querySelectorAll('input')) {
    const label = body.ownerDocument.createElement('label')
    // Setting this property also sets the attribute, so it is still there after `innerHTML` is
    // read. The preview can't save a changed box.
    box.disabled = true
    // The label takes the place of the box before the box is moved into it. In the other order the
    // box would already have left its place, and the label could not be inserted there.
    box.replaceWith(label)
    label.append(box)
  }
  return body.innerHTML
}
