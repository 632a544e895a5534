/**
 * Chinese texts for importing a WeChat article by its link, from the form to the report, which
 * counts downloaded images and those that failed and keep their original links.
 */
export const urlImport = {
  title: '从 URL 导入文章',
  description:
    '粘贴微信公众号文章链接（mp.weixin.qq.com/s/...），自动抓取正文、保留排版，并把内嵌图片下载到本地附件库。',
  urlLabel: '文章链接',
  urlRequired: '请输入文章链接',
  unsupportedUrl: '目前仅支持微信公众号文章链接（mp.weixin.qq.com/s/...）',
  autoCreateNotebook: '自动创建「导入的文章」',
  importing: '正在抓取并导入...',
  importButton: '导入文章',
  importedAgain: '再导入一篇',
  importSuccess: '已导入：{{title}}',
  importFailed: '导入失败',
  imagesDownloaded: '已下载 {{count}} 张图片到附件库',
  imagesFailed: '{{count}} 张图片下载失败，已保留原链接',
  openNote: '打开笔记',
}
