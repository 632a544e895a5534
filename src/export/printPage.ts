/*
 * Builds the standalone HTML page of a note, and the CSS it needs. `buildExportHtmlDocument`
 * renders the note to elements, lets `fitOnPage` adjust tables and formulas under the real styles,
 * relaxes the page breaks of long blocks, and only then turns the elements into text. The style
 * functions take the selector of the note's text as `body`, put it before their rules and return
 * CSS, which `pageStyles` joins once when the module loads.
 */
import type { CalloutKind } from '@/content/callouts'
import { escapeHtmlText } from '@/content/escapeHtml'
import { t } from '@/i18n'
import { formatDayAndTime } from '@/lib/formatDate'
import { mountForMeasuring, waitForFonts, waitForPictures } from './frame'
import type { FailedResource } from './pictures'
import { type PrintableNote, renderPrintableNote } from './printableNote'
import { fitWideParts, widePartStyles } from './wideParts'
import './texts'

/** Latin fonts come first, since Chinese fonts have full-width quotes, which look wrong in English text. */
export const textFonts =
  '-apple-system, BlinkMacSystemFont, "Segoe UI", Roboto, "Noto Sans", "Helvetica Neue", Arial, "Liberation Sans", "DejaVu Sans", "PingFang SC", "Microsoft YaHei", sans-serif'
export const monospaceFonts =
  'ui-monospace, SFMono-Regular, Menlo, Monaco, Consolas, "Liberation Mono", "DejaVu Sans Mono", monospace'

/**
 * Used both for the layout and for measuring in `fitOnPage`. If the two differed, tables and
 * formulas would be fitted to the wrong width.
 */
const pageWidth = 760
/** Blocks that aren't split between pages, unless they are long. */
const unbrokenBlocks = 'pre, blockquote, .callout, table'
/**
 * Also set on the page used for measuring, since the language can affect the choice of fonts and
 * thus the widths.
 */
const language = 'zh'

/**
 * The keys must equal the values of `data-callout-type`, from which `calloutStyles` makes its
 * selectors. The `Record` type makes the compiler demand a color for each kind.
 */
const calloutColors: Record<CalloutKind, string> = {
  note: '#3b82f6',
  tip: '#16a34a',
  important: '#8b5cf6',
  warning: '#d97706',
  caution: '#dc2626',
}

/**
 * A key lists class names without their `hljs-` prefix: `comment quote` becomes the selectors
 * `.hljs-comment, .hljs-quote` in `codeStyles`.
 */
const highlightColors: Record<string, string> = {
  'comment quote': '#8b949e',
  'keyword selector-tag type': '#ff7b72',
  'string attr template-tag': '#a5d6ff',
  'number literal': '#79c0ff',
  'title section function': '#d2a8ff',
  'variable params property': '#ffa657',
  'built_in symbol': '#f2cc60',
}

/** Three alternating bullet characters, for up to nine nested lists. */
export function bulletStyles(body: string): string {
  // Each string is inserted after `content:` and may carry further declarations. The last one has
  // no semicolon, because the rule adds it.
  const characters = ['"•"; font-size: 1.1em', '"◦"; font-size: 1.1em', '"▪"; font-size: 1.2em; margin-top: -0.05em']
  // Task items show a checkbox, so they get no bullet. They occur with either an attribute or a
  // class.
  const task = ':not([data-type="taskItem"], .task-list-item)'
  // The selector for depth 2 is `ul ul ul > li` after `body`, and gets the third character. An
  // item nested that deep matches the shorter selectors too, but the longest has the highest
  // specificity and wins. Lists deeper than nine still match the ninth rule and keep its
  // character.
  const rules = Array.from({ length: 9 }, (_, depth) => {
    const list = `${body}${' ul'.repeat(depth + 1)}`
    return `${list} > li${task}::before { content: ${characters[depth % 3]}; }`
  })
  // The bullet is positioned relative to its `li`, so without `position: relative` there it would
  // be placed against some outer element.
  return `
    ${body} ul { list-style: none; }
    ${body} ul > li { position: relative; }
    ${body} ul > li${task}::before { position: absolute; left: -1.2em; line-height: inherit; }
    ${rules.join('\n')}`
}

export function calloutStyles(body: string): string {
  // Only sets a variable for each kind. The shared rules below derive border, background and title
  // color from it, so a new kind needs nothing but its color.
  const kinds = Object.entries(calloutColors).map(
    ([kind, color]) => `${body} [data-callout-type="${kind}"] { --callout: ${color}; }`,
  )
  return `
    ${body} .callout {
      margin: 14px 0; padding: 10px 14px; border: 1px solid color-mix(in srgb, var(--callout) 30%, transparent);
      border-left-width: 3px; border-radius: 8px; background: color-mix(in srgb, var(--callout) 7%, transparent);
    }
    ${body} .callout > p { margin: 4px 0; }
    ${body} .callout-title { color: var(--callout); font-weight: 600; }
    ${kinds.join('\n')}`
}

/** Task boxes as on the screen, drawn by CSS: Firefox omits native checkboxes in SVG images. */
export function taskBoxStyles(body: string, border: string): string {
  const box = `${body} input[type="checkbox"]`
  const accent = '#4f7cff'
  // `flex: none` keeps the box at 15px when it stands in a flex row beside long text. The check
  // mark is a white square, cut to shape by `clip-path`.
  return `
    ${box} {
      display: inline-grid; flex: none; place-content: center; width: 15px; height: 15px; margin: 0; appearance: none;
      border: 1.5px solid ${border}; border-radius: 4px; vertical-align: middle;
    }
    ${box}:checked { border-color: ${accent}; background: ${accent}; }
    ${box}:checked::before {
      width: 12px; height: 12px; background: #fff; content: "";
      clip-path: polygon(13% 54%, 23% 44%, 39.5% 61%, 77% 21%, 87% 31%, 39.5% 81%);
    }
    ${body} li[data-type="taskItem"] input { margin-top: 0.4em; }`
}

/** Sizes of `h4` to `h6` as on the screen. The browser's defaults are smaller than the text. */
export function smallHeadingStyles(body: string, muted: string): string {
  return `
    ${body} :is(h4, h5, h6) { margin: 20px 0 8px; }
    ${body} h4 { font-size: 15px; }
    ${body} h5 { font-size: 14px; }
    ${body} h6 { font-size: 13px; color: ${muted}; }`
}

/** Dark code blocks as on the screen, but with wrapped lines instead of scrolling. */
export function codeStyles(body: string, background: string): string {
  const colors = Object.entries(highlightColors).map(([names, color]) => {
    const selectors = names.split(' ').map((name) => `${body} .hljs-${name}`)
    return `${selectors.join(', ')} { color: ${color}; }`
  })
  // A block with `data-language` gets more padding at the top, which makes room for the label that
  // `attr()` puts there. The rule for `pre code` undoes the padding and background that
  // `pageStyles` gives to inline code; it wins by its higher specificity, whatever the order.
  return `
    ${body} pre {
      position: relative; margin: 14px 0; padding: 18px 18px 16px; border-radius: 10px; background: ${background};
      color: #e6edf3; overflow: hidden; white-space: pre-wrap; tab-size: 4;
    }
    ${body} pre[data-language] { padding-top: 32px; }
    ${body} pre[data-language]::before {
      position: absolute; top: 10px; right: 14px; color: #8b949e; content: attr(data-language);
      font: 600 10px/1.4 ${monospaceFonts}; letter-spacing: 0.08em;
    }
    ${body} pre code {
      display: block; padding: 0; background: none; color: inherit; font-size: 12.5px; line-height: 1.6; white-space: inherit;
    }
    ${colors.join('\n')}`
}

/**
 * On paper, the side padding shrinks from 56px to 28px, so the minimum width of 760 - 56 = 704px
 * leaves 704 - 2 * 28 = 648px for the text. That equals the width on the measured page, 760 - 2 *
 * 56, so these numbers must change together.
 */
const pageStyles = `
  html, body { margin: 0; background: #fff; }
  .page {
    color-scheme: light; box-sizing: border-box; max-width: ${pageWidth}px; margin: 0 auto; padding: 48px 56px;
    background: #fff; color: #24292f; overflow-wrap: anywhere;
    font: 14px/1.7 ${textFonts};
  }
  .page * { box-sizing: border-box; }
  .title { margin: 0 0 8px; font-size: 28px; font-weight: 700; line-height: 1.3; }
  .meta { margin: 0 0 28px; color: #6b7280; font-size: 12px; }
  .content p:empty { min-height: 1lh; }
  .content h1 { font-size: 24px; }
  .content h2 { font-size: 20px; }
  .content h3 { font-size: 17px; }
  ${smallHeadingStyles('.content', '#6b7280')}
  .content a { color: #2563eb; text-decoration: none; }
  .content code { padding: 0.1em 0.35em; border-radius: 4px; background: #f3f4f6; font-family: ${monospaceFonts}; font-size: 0.92em; }
  ${codeStyles('.content', '#0d1117')}
  .content blockquote { margin: 14px 0; padding: 4px 14px; border-left: 3px solid #d1d5db; background: #f9fafb; color: #6b7280; }
  ${calloutStyles('.content')}
  .content img { max-width: 100%; height: auto; border-radius: 6px; }
  .content table { width: 100%; margin: 14px 0; border-collapse: collapse; }
  .content th, .content td { padding: 6px 10px; border: 1px solid #d1d5db; text-align: left; vertical-align: top; }
  ${widePartStyles('.content')}
  .content th { background: #f3f4f6; font-weight: 600; }
  .content td > p, .content th > p { margin: 0; }
  .content li > p, .content li[data-type="taskItem"] > div > p { margin: 2px 0; }
  .content mark { background: #fef3a2; color: inherit; }
  .content kbd { padding: 0.1em 0.4em; border: 1px solid #d1d5db; border-radius: 4px; font-size: 0.85em; }
  .content hr { margin: 20px 0; border: 0; border-top: 1px solid #d1d5db; }
  .content [data-math-block] { margin: 14px 0; overflow: hidden; text-align: center; }
  ${bulletStyles('.content')}
  .content li[data-type="taskItem"] { display: flex; align-items: flex-start; gap: 8px; }
  ${taskBoxStyles('.content', '#8a92a0')}
  .content li[data-type="taskItem"] > div { flex: 1; min-width: 0; }
  .content ul[data-type="taskList"] { padding-left: 4px; }
  @media print {
    .page { max-width: none; padding: 24px 28px; }
    /* Tables and formulas were fitted to this width. On smaller paper, browsers scale the whole page. */
    .page:has(table, .katex) { min-width: ${pageWidth - 56}px; }
    .content a { color: inherit; }
    .content :is(pre, mark, th, input, .callout) { -webkit-print-color-adjust: exact; print-color-adjust: exact; }
    ${unbrokenBlocks}, tr, img { break-inside: avoid; }
    h1, h2, h3, h4, h5, h6, tr:not(:has(td)) { break-after: avoid; }
  }`

/** Whether a block fills much of a page. Moving it to the next one would leave a large gap. */
function isLong(block: HTMLElement): boolean {
  // Line breaks count the lines of code, while elements count rows, paragraphs and items, which
  // `textContent` joins without a break. A table without line breaks in its text is long from 25
  // rows on, as 1 + 25 exceeds 25; paragraphs in its cells count as well.
  const text = block.textContent ?? ''
  return text.length > 2000 || text.split('\n').length + block.querySelectorAll('tr, p, li').length > 25
}

/** A standalone HTML page for print and PDF. Adds failed images and warnings to the given arrays. */
export async function buildExportHtmlDocument(
  note: PrintableNote,
  failures: FailedResource[] = [],
  warnings: string[] = [],
): Promise<string> {
  const { body, styles, images } = await renderPrintableNote(note)
  // Adds to the caller's array instead of returning a new one, and renames `error` to `reason`.
  failures.push(...images.failures.map(({ src, error }) => ({ src, reason: error })))
  // Must come before `body.innerHTML` is read, since the fitting changes the elements. It gets the
  // same styles as the final page, or the measured widths would not hold.
  warnings.push(...(await fitOnPage(body, pageStyles + styles)))
  for (const block of body.querySelectorAll<HTMLElement>(unbrokenBlocks)) {
    // An inline style overrides the `break-inside: avoid` of the print styles. Rows and images
    // inside the block still stay whole.
    if (isLong(block)) block.style.breakInside = 'auto'
  }
  // Escaped once for both the `title` element and the heading. The browser's PDF export later
  // reads the document title back as the title of the file.
  const title = escapeHtmlText(note.title || t('common.untitledNote'))
  const meta = `${t('export.metaCreated')}: ${formatTime(note.createdAt)} · ${t('export.metaUpdated')}: ${formatTime(note.updatedAt)}`
  return `<!doctype html>
<html lang="${language}">
<head><meta charset="utf-8" /><title>${title}</title><style>${pageStyles}\n${styles}</style></head>
<body><div class="page"><h1 class="title">${title}</h1><div class="meta">${escapeHtmlText(meta)}</div><div class="content">${body.innerHTML}</div></div></body>
</html>`
}

/** Fits tables and formulas to the page. Measured here, since the result is HTML without scripts. Returns warnings. */
async function fitOnPage(body: HTMLElement, styleText: string): Promise<string[]> {
  // Mounting and waiting would be wasted on notes without such parts.
  if (!body.querySelector('table, [data-math-inline], [data-math-block]')) return []
  const page = document.createElement('div')
  page.className = 'page'
  page.lang = language
  const content = document.createElement('div')
  content.className = 'content'
  // Moves the nodes instead of copying them, so the changes made while measuring reach the
  // caller's `body` once they are moved back.
  content.append(...body.childNodes)
  page.append(content)
  const remove = mountForMeasuring(page, styleText, pageWidth, '#fff')
  try {
    // Pictures matter here only inside tables, where their size affects the width of columns.
    if (content.querySelector('table img')) await waitForPictures(content)
    await waitForFonts(content)
    return fitWideParts(content)
  } finally {
    // Runs after errors as well: the measuring page goes away and `body` gets its content back.
    remove()
    body.append(...content.childNodes)
  }
}

/**
 * Falls back to the stored text if formatting gives an empty result, and to an empty string if
 * there is no time.
 */
const formatTime = (time: string | undefined) => formatDayAndTime(time) || (time ?? '')
