/* Prefixes of bookmark names that carry properties which the converter ignores. */

/** A list number: its count, format and displayed label, as in "3:decimal:2.3". */
export const numberMark = 'sorna-number:'
/** Indentation of a paragraph or table; for list items also level, format and list id, as in "720:0:bullet:3". */
export const placeMark = 'sorna-place:'
/** Text colour, background and font size in pixels of a run, as in "ff0000::28". */
export const lookMark = 'sorna-look:'
/** Line height of a paragraph, as a multiple of the default. */
export const lineMark = 'sorna-line:'
/** Column widths of a table in pixels, as in "120,80". */
export const columnsMark = 'sorna-columns:'
/** Height of a table row in pixels. */
export const heightMark = 'sorna-height:'
export const ruleMark = 'sorna-rule'

export const formulaMark = 'sorna-formula:'

export const bookmark = (name: string) => `<w:bookmarkStart w:id="0" w:name="${escapeName(name)}"/>`

const escapeName = (text: string) => text.replace(/[&<>"]/g, (character) => `&#${character.charCodeAt(0)};`)
