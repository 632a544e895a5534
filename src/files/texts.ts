/*
 * Registers the Chinese and English labels for file storage and the file manager as a side effect
 * of being imported. Both objects use the same nested keys, which must stay in step.
 */
import { addTexts } from '@/i18n/texts'

const zhCN = {
  files: {
    storage: {
      local: '本地存储',
      objectEnabled: '对象存储已启用',
      objectFallback: '配置不完整，已回退本地',
    },
  },
  fileManager: {
    uploadFiles: '上传文件',
    targetFolder: '目标位置',
    unarchived: '未归档文件',
    newFolder: '新建文件夹',
    folderName: '文件夹名称',
    selectFiles: '选择文件',
    dragOrClick: '点击选择文件',
    supportMultiFiles: '支持多文件',
    uploading: '上传中...',
    upload: '上传',
    folderCreated: '文件夹已创建',
  },
}

const en = {
  files: {
    storage: {
      local: 'Local storage',
      objectEnabled: 'Object storage enabled',
      objectFallback: 'Configuration incomplete, using local storage',
    },
  },
  fileManager: {
    uploadFiles: 'Upload Files',
    targetFolder: 'Target Folder',
    unarchived: 'Unarchived',
    newFolder: 'New Folder',
    folderName: 'Folder name',
    selectFiles: 'Select Files',
    dragOrClick: 'Click to select files',
    supportMultiFiles: 'Multiple files supported',
    uploading: 'Uploading...',
    upload: 'Upload',
    folderCreated: 'Folder created',
  },
}

addTexts({ 'zh-CN': zhCN, en })

declare module '@/i18n/keys' {
  interface TextSources {
    /**
     * The type comes from `en` alone, so a key added only to `zhCN` is not part of it.
     */
    files: typeof en
  }
}
