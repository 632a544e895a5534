/* What the converter passes over is written into the document where it does look: as names of bookmarks. */

/** Before the count, its format, and what Word shows for it: "3:decimal:2.3". */
export const numberMark = 'sorna-number:'
/** Before the place where a paragraph or a table begins, and for items of lists their level, format and list: "720:0:bullet:3". */
export const placeMark = 'sorna-place:'
/** Before the colour, the background and the size in pixels that a run has of its own: "ff0000::28". */
export const lookMark = 'sorna-look:'
/** Before the height of a paragraph's lines, as a multiple of the usual one. */
export const lineMark = 'sorna-line:'
/** In a table, before the widths of its columns in pixels: "120,80". */
export const columnsMark = 'sorna-columns:'
/** In a row, before its height in pixels. */
export const heightMark = 'sorna-height:'
/** In a paragraph that is nothing but a line across the page. */
export const ruleMark = 'sorna-rule'

/** Before a formula, as Word writes it. */
export const formulaMark = 'sorna-formula:'

export const bookmark = (name: string) => `<w:bookmarkStart w:id="0" w:name="${escapeName(name)}"/>`

const escapeName = (text: string) => text.replace(/[&<>"]/g, (sign) => `&#${sign.charCodeAt(0)};`)
