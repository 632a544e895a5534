/**
 * The places around a note's text, from top to bottom. What stands in them reads `useRichTextEditor`, so it takes no
 * inputs here. A presentation has no toolbars.
 */

/** Above the scrolling sheet: the toolbars. */
export function AboveSheet() {
  return null
}

/** Between the title and the text. */
export function BelowTitle() {
  return null
}

/** Whatever floats over the text: bubble menus, the slash menu, pickers, dialogs. */
export function OverEditor() {
  return null
}
