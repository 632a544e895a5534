/* Prefixes of bookmark names that carry properties which the converter ignores. */

/** A list number: its count, format and displayed label, as in "3:decimal:2.3". */
export const numberPrefix = 'sorna-number:'
/** Indentation of a paragraph or table; for list items also level, format and list id, as in "720:0:bullet:3". */
export const indentPrefix = 'sorna-place:'
/** Text colour, background and font size in pixels of a run, as in "ff0000::28". */
export const runStylePrefix = 'sorna-look:'
/** Line height of a paragraph, as a multiple of the default. */
export const lineHeightPrefix = 'sorna-line:'
/** Column widths of a table in pixels, as in "120,80". */
export const columnWidthsPrefix = 'sorna-columns:'
/** Height of a table row in pixels. */
export const rowHeightPrefix = 'sorna-height:'
export const ruleName = 'sorna-rule'

export const formulaPrefix = 'sorna-formula:'

export const createBookmark = (name: string) => `<w:bookmarkStart w:id="0" w:name="${escapeName(name)}"/>`

const escapeName = (text: string) => text.replace(/[&<>"]/g, (character) => `&#${character.charCodeAt(0)};`)
