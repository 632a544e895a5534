import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { currentLanguage } from './index'

type InlineText = readonly [zh: string, en: string]

/** Texts of one screen, both languages side by side: `{ title: ['收集箱', 'Inbox'] }`. */
type InlineTexts = Readonly<Record<string, InlineText>>

/** One of them outside components, which have to draw again by themselves when the language changes. */
export function inlineText([zh, en]: InlineText): string {
  return currentLanguage().toLowerCase().startsWith('zh') ? zh : en
}

export function useInlineTexts<Texts extends InlineTexts>(texts: Texts) {
  const { i18n } = useTranslation()
  const isChinese = i18n.language.toLowerCase().startsWith('zh')
  return useMemo(
    () => ({ isChinese, text: (key: keyof Texts) => (texts[key] as InlineTexts[string])[isChinese ? 0 : 1] }),
    [texts, isChinese],
  )
}
