/**
 * English labels for the Markdown view modes and for the preview's empty and failed states.
 */
export const markdown = {
  view: {
    source: 'Source',
    preview: 'Preview',
    split: 'Split',
    resizeSplit: 'Drag to resize split panes',
  },
  preview: {
    imageLoadFailed: 'Image failed to load',
    empty: 'No content',
  },
}
