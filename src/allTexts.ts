import { en } from '@/i18n/shell/en'
import { zhCN } from '@/i18n/shell/zh-CN'
import { addTexts } from '@/i18n/texts'

/** Registers all texts in both languages, for pages and tests that don't load the features themselves. */
addTexts({ 'zh-CN': zhCN, en })
import.meta.glob('./**/texts.ts', { eager: true })
