/*
 * Registers the Chinese and English messages about passing a password to an embedded page, and
 * adds their keys to the type of known texts. Both happen through an import for its side effect,
 * because nothing is exported.
 */
import { addTexts } from '@/i18n/texts'

const zhCN = {
  embedPassword: {
    found: '检测到密码/提取码，正在确认嵌入页面能力…',
    filled: '密码已填写（未自动提交）',
    offered: '检测到密码/提取码；页面确认后才会安全填充，也可直接复制',
    notOffered: '无法自动确认嵌入页面，请复制密码后手动填写',
    sending: '嵌入页面已确认，正在填写…',
    notSent: '安全填充失败，请复制密码后手动填写',
    refused: '页面未能填写，请复制密码后手动输入',
    applied: '嵌入页面已确认填写（未自动提交）',
    copied: '密码已复制，请在嵌入页面中粘贴',
    notCopied: '复制失败，请在新窗口打开后手动输入',
    copy: '复制密码',
  },
}

const en = {
  embedPassword: {
    found: 'Password or access code found. Asking the page whether it takes it…',
    filled: 'Password filled in (not submitted)',
    offered: 'Password or access code found. It is filled in once the page confirms; you can also copy it',
    notOffered: 'The page could not be asked. Copy the password and enter it there',
    sending: 'The page has confirmed. Filling in…',
    notSent: 'Filling in failed. Copy the password and enter it there',
    refused: 'The page could not fill it in. Copy the password and enter it there',
    applied: 'The page has filled it in (not submitted)',
    copied: 'Password copied. Paste it into the page',
    notCopied: 'Copying failed. Open the page in a new window and enter the password there',
    copy: 'Copy password',
  },
}

addTexts({ 'zh-CN': zhCN, en })

/**
 * The keys are typed from `en`, so a new message has to be added there before the type knows it,
 * and to `zhCN` for its translation.
 */
declare module '@/i18n/keys' {
  interface TextSources {
    markdownPreview: typeof en
  }
}
