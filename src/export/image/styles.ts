/*
 * Builds the style sheet of the exported page for a light or a dark theme. The preview is measured
 * with these styles and painted with the same text, so a change here affects both the height and
 * the result. Colors come from a palette, while rules for bullets, code, callouts, task boxes and
 * wide parts come from shared builders, which receive the selector of the note's body. The font
 * family and line height are inserted into the CSS as they are given.
 */
import {
  bulletStyles,
  calloutStyles,
  codeStyles,
  monospaceFonts,
  smallHeadingStyles,
  taskBoxStyles,
} from '../printPage'
import { widePartStyles } from '../wideParts'

/**
 * With a padding of 56px on both sides and border-box sizing, 794 - 112 = 682 pixels remain for
 * the text.
 */
export const pageWidth = 794 // A4 at 96 dpi

/**
 * Both themes need the same keys, since buildImageExportStyles reads each of them from whichever
 * palette is chosen. The code color is dark in both.
 */
const palettes = {
  light: {
    background: '#ffffff',
    text: '#1f2328',
    muted: '#6b7280',
    line: '#d0d7de',
    surface: '#f6f8fa',
    link: '#0969da',
    mark: '#fff3a3',
    code: '#0d1117',
    taskBox: '#8a92a0',
  },
  dark: {
    background: '#111318',
    text: '#e7e9ee',
    muted: '#9299a8',
    line: '#343943',
    surface: '#1b1f27',
    link: '#79b8ff',
    mark: '#5c4b14',
    code: '#0b0e14',
    taskBox: '#6e7681',
  },
}

/**
 * Derived from the palettes, so a new palette extends the type as well.
 */
export type ExportTheme = keyof typeof palettes

/**
 * Also used outside the style sheet, for mounting the page and for painting, so that the color
 * behind the page matches it.
 */
export const backgroundOf = (theme: ExportTheme) => palettes[theme].background

/**
 * The line height should be a number without a unit. Each element then multiplies it by its own
 * font size: 1.6 gives 24px for text of 15px and 22.4px for tables of 14px, whereas a length would
 * be inherited unchanged.
 */
export function buildImageExportStyles(theme: ExportTheme, fontFamily: string, lineHeight: string): string {
  const { background, text, muted, line, surface, link, mark, code, taskBox } = palettes[theme]
  // Prefix of the rules for the note's content. Being a class, it also keeps them away from the
  // application's own elements while the page is mounted.
  const body = '.sorna-note-image-export-body'
  // Two spellings of a task list: by data attribute and by class.
  const list = '[data-type="taskList"], .contains-task-list'
  // Some rules depend on specificity or order. The margin resets for the first and last child
  // outrank the later margins of h1 to h3 and p. The rules for left and right images are as
  // specific as the one that centers aligned images, so they must follow it. Marks with a color of
  // their own get the light theme's dark text in both themes, unless they sit directly in a span
  // with an inline color.
  return `
    .sorna-note-image-export-host, .sorna-note-image-export-host * { box-sizing: border-box; }
    .sorna-note-image-export-host { width: ${pageWidth}px; background: ${background}; color: ${text}; }
    .sorna-note-image-export-page {
      color-scheme: ${theme}; box-sizing: border-box; width: ${pageWidth}px; min-height: 120px; padding: 48px 56px 56px;
      background: ${background}; color: ${text}; font-family: ${fontFamily}; font-size: 15px; line-height: ${lineHeight};
      overflow-wrap: anywhere; -webkit-font-smoothing: antialiased;
    }
    .sorna-note-image-export-page * { box-sizing: border-box; }
    .sorna-note-image-export-title {
      margin: 0 0 8px; font-size: 30px; line-height: 1.28; font-weight: 750; letter-spacing: -0.02em;
    }
    .sorna-note-image-export-meta { margin: 0 0 30px; color: ${muted}; font-size: 12px; line-height: 1.5; }
    ${body} > :first-child { margin-top: 0; }
    ${body} > :last-child { margin-bottom: 0; }
    ${body} :is(h1, h2, h3, h4, h5, h6) { line-height: 1.35; }
    ${body} h1 { margin: 30px 0 12px; font-size: 25px; font-weight: 720; }
    ${body} h2 { margin: 26px 0 10px; font-size: 21px; font-weight: 700; }
    ${body} h3 { margin: 22px 0 8px; font-size: 18px; font-weight: 680; }
    ${smallHeadingStyles(body, muted)}
    ${body} p { margin: 9px 0; }
    ${body} p:empty { min-height: 1lh; }
    ${body} a { color: ${link}; text-decoration: none; }
    ${body} :is(ul, ol) { margin: 10px 0; padding-left: 1.6em; }
    ${body} li { margin: 4px 0; }
    ${body} li p { margin: 2px 0; }
    ${body} :is(strong, b) { font-weight: 700; }
    ${bulletStyles(body)}
    ${body} :is(${list}) { padding-left: 0.5em; }
    ${body} li[data-type="taskItem"] { display: flex; align-items: flex-start; gap: 9px; }
    ${body} li[data-type="taskItem"] > div { flex: 1; min-width: 0; }
    ${taskBoxStyles(body, taskBox)}
    ${body} blockquote {
      margin: 14px 0; padding: 6px 16px; border-left: 4px solid ${line}; border-radius: 0 8px 8px 0; background: ${surface};
      color: ${muted};
    }
    ${calloutStyles(body)}
    ${body} hr { height: 1px; margin: 24px 0; border: 0; background: ${line}; }
    ${body} table { width: 100%; margin: 16px 0; border-collapse: collapse; table-layout: fixed; font-size: 14px; }
    ${body} :is(th, td) {
      max-width: none; padding: 8px 10px; border: 1px solid ${line}; text-align: left; vertical-align: top;
      overflow-wrap: anywhere;
    }
    ${widePartStyles(body)}
    ${body} :is(th, td) > * { max-width: 100%; }
    ${body} :is(th, td) > p { margin: 0; }
    ${body} th { background: ${surface}; font-weight: 650; }
    ${body} img { max-width: 100%; height: auto; border-radius: 8px; vertical-align: middle; }
    ${body} img:is([align], [data-align]) { display: block; margin: 14px auto; }
    ${body} img:is([align="left"], [data-align="left"]) { margin-left: 0; }
    ${body} img:is([align="right"], [data-align="right"]) { margin-right: 0; }
    ${body} figure { margin: 16px 0; }
    ${body} figcaption { margin-top: 6px; color: ${muted}; font-size: 12px; text-align: center; }
    ${body} code { padding: 0.12em 0.36em; border-radius: 4px; background: ${surface}; font-family: ${monospaceFonts}; font-size: 0.91em; }
    ${codeStyles(body, code)}
    ${body} kbd { padding: 0.1em 0.4em; border: 1px solid ${line}; border-radius: 4px; font-size: 0.85em; }
    ${body} mark { border-radius: 3px; background: ${mark}; color: inherit; }
    ${body} :not(span[style*="color:"]) > mark[data-color] { color: ${palettes.light.text} !important; }
    ${body} [data-math-block] { margin: 16px 0; overflow: hidden; text-align: center; }`
}
