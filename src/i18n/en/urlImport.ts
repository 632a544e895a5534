/**
 * English texts for importing an article from its link, from entering the address to the result.
 * Images are reported in two separate counts, downloaded and failed, and the wording "image(s)"
 * lets one text serve every number.
 */
export const urlImport = {
  title: 'Import From URL',
  description:
    'Paste a WeChat public-account article link (mp.weixin.qq.com/s/...). The article body is fetched, layout preserved, and inline images downloaded into your local attachment library.',
  urlLabel: 'Article URL',
  urlRequired: 'Please enter an article URL',
  unsupportedUrl: 'Only WeChat public-account article links are supported for now (mp.weixin.qq.com/s/...)',
  autoCreateNotebook: 'Auto-create "Imported Articles"',
  importing: 'Fetching and importing...',
  importButton: 'Import Article',
  importedAgain: 'Import another',
  importSuccess: 'Imported: {{title}}',
  importFailed: 'Import failed',
  imagesDownloaded: 'Downloaded {{count}} image(s) to attachments',
  imagesFailed: '{{count}} image(s) failed; original URLs kept',
  openNote: 'Open Note',
}
