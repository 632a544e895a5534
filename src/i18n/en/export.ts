/**
 * English progress and result messages for exporting notes, named `exportTexts` because `export`
 * is a reserved word. `percent` comes without its sign: 40 gives "Compressing 40%...".
 */
export const exportTexts = {
  fetchingData: 'Fetching note data...',
  noNotesToExport: 'No notes to export',
  converting: 'Converting: {{title}}',
  uncategorized: 'Uncategorized',
  generatingZip: 'Generating ZIP archive...',
  compressing: 'Compressing {{percent}}%...',
  exportComplete: 'Export complete!',
  exportFailed: 'Export failed: {{error}}',
  exportingNotebook: 'Exporting notebook "{{name}}"...',
  exportingNote: 'Exporting note "{{name}}"...',
  someImagesFailed: '{{count}} image(s) failed to download; original URLs kept in md',
}
