/*
 * Registers the Chinese and English texts for imports into the tree, under keys that start with
 * `treeImport.`. Both objects have the same keys. `addTexts` runs when the module loads, so code
 * that looks up these keys has to import the module, if only for this side effect. The declaration
 * at the end adds the shape of the English texts to the app's types.
 */
import { addTexts } from '@/i18n/texts'

/**
 * `otherFiles` is appended directly to `documentsIn`, so it starts with its own punctuation in
 * both languages.
 */
const zhCN = {
  treeImport: {
    importWechatArticle: '导入公众号文章',
    enterLink: '请输入微信公众号文章链接',
    import: '导入',
    pleaseEnterArticleUrl: '请输入文章链接',
    onlyWechat: '暂只支持微信公众号文章链接',
    importingArticle: '正在导入文章…',
    imported: '已导入：{{title}}',
    onlyDocuments: '这里只支持拖入 .md、.markdown 或 .docx 文件',
    importingDocuments: '正在导入 {{count}} 个文档…',
    isBusy: '已有文档正在导入，请稍后再试',
    mayNotCreate: '你没有在该目录下创建文档的权限',
    tooMany: '单次最多导入 100 个文档',
    tooLargeTogether: '本次文件总大小超过 100.0 MB 限制',
    importFailed: '文档导入失败',
    importedFailed: '已导入 {{count}} 个，失败 {{failed}} 个：{{first}}',
    root: '根目录',
    otherFiles: '，已忽略 {{ignored}} 个不支持的文件',
    documentsIn: '已将 {{count}} 个文档导入“{{place}}”',
    tooLarge: '文件超过 20.0 MB 限制',
    notDocx: '不是 .docx 文档，请先将其另存为 .docx',
    untitledMarkdown: '未命名 Markdown',
  },
}

/**
 * `tooLarge` and `notDocx` start in lower case because the file name is put in front: “a.md is
 * larger than 20.0 MB”.
 */
const en = {
  treeImport: {
    importWechatArticle: 'Import a WeChat article',
    enterLink: 'Enter the link of a WeChat public-account article',
    import: 'Import',
    pleaseEnterArticleUrl: 'Please enter an article URL',
    onlyWechat: 'Only links of WeChat public-account articles are supported for now',
    importingArticle: 'Importing the article…',
    imported: 'Imported: {{title}}',
    onlyDocuments: 'Only .md, .markdown and .docx files can be dropped here',
    importingDocuments: 'Importing {{count|document|documents}}…',
    isBusy: 'Other documents are being imported. Please try again then.',
    mayNotCreate: 'You can’t create documents in this folder',
    tooMany: 'No more than 100 documents at once',
    tooLargeTogether: 'These files are larger than 100.0 MB together',
    importFailed: 'The import failed',
    importedFailed: 'Imported: {{count}}, failed: {{failed}}. {{first}}',
    root: 'Top level',
    otherFiles: '; {{ignored|unsupported file was|unsupported files were}} ignored',
    documentsIn: '{{count|document is|documents are}} in “{{place}}”',
    tooLarge: 'is larger than 20.0 MB',
    notDocx: 'is not a .docx document. Please save it as one first.',
    untitledMarkdown: 'Untitled Markdown',
  },
}

addTexts({ 'zh-CN': zhCN, en })

declare module '@/i18n/keys' {
  interface TextSources {
    treeImports: typeof en
  }
}
