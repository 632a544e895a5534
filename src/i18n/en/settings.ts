/**
 * English texts for the settings panels, mainly hints below a switch or choice. Many hints spell
 * out both the enabled and the disabled behaviour, so a change to such a setting has to be carried
 * over to its wording here. The icon size limit, the font formats and the sidebar width are plain
 * words that enforce nothing; they must be kept in step with the code that does. Some hints also
 * promise a scope, such as the read-only lock that applies to one device and isn't written to the
 * note. `fontUploadSuccess` takes a `count`: 3 gives "Successfully imported 3 fonts".
 */
export const settings = {
  siteIdentityAdminOnly: 'Only administrators can change the site identity',
  panelLoadFailed: 'Failed to load this panel',
  panelLoadFailedHint: 'Try switching to another tab or reopening Settings. See console for details.',
  siteNamePlaceholder: "e.g. Admin's Knowledge Base",
  saveFailed: 'Save failed, please try again',
  iconTooLarge: 'Icon file must be less than 1MB',
  mobileKnowledgeTreeModeDesc:
    'When enabled, use the expandable tree. When disabled, show recent documents first and browse folders one level at a time under All.',
  mobileKnowledgeTreeCompactDesc:
    'Off by default to match desktop spacing. Turn it on to reduce row height and show more items at once.',
  desktopKnowledgeTreeModeDesc:
    'When enabled, browse Recent and All. When disabled, use the expandable tree with drag-and-drop organization.',
  prefNoteTitleAsAppTitleHint:
    'When enabled, the browser tab and desktop window show "Note title - Site name", so you can tell windows apart. When disabled, only the site name is shown.',
  prefOutlineDefaultOpenHint:
    'When enabled, the outline panel on the right side is expanded every time you open a note. You can still toggle it manually at any time.',
  prefLockOnOpenHint:
    'When enabled, every note opens in read-only view; click the unlock button to start editing. This lock applies only on this device, is not written to the note, and does not affect other users.',
  enableNoteTabsDesc:
    'Open multiple notes and switch between them from the editor header. Disable to use the classic single-note mode.',
  markdownDefaultViewModeDesc: 'Choose whether Markdown notes open in source, preview, or split view.',
  readingDensityDesc: 'Adjust vertical spacing of paragraphs and list items. Compact saves screen space (per-device).',
  importFontHint: 'Supports OTF / OTC / TTC / TTF / WOFF2 · Batch selection',
  fontPreviewEn: 'The quick brown fox jumps over the lazy dog.',
  fontPreviewZh: 'ABCDEFGHIJKLMNOPQRSTUVWXYZ 0123456789',
  sidebarWidthDesc: '260px · Standard',
  fontUploadSuccess: 'Successfully imported {{count}} fonts',
  fontUploadFailed: 'Upload failed',
  interDefault: 'Inter (Default)',
}
