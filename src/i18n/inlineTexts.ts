import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'

/** Texts of one screen, both languages side by side: `{ title: ['收集箱', 'Inbox'] }`. */
type InlineTexts = Readonly<Record<string, readonly [zh: string, en: string]>>

export function useInlineTexts<Texts extends InlineTexts>(texts: Texts) {
  const { i18n } = useTranslation()
  const isChinese = i18n.language.toLowerCase().startsWith('zh')
  return useMemo(
    () => ({ isChinese, text: (key: keyof Texts) => (texts[key] as InlineTexts[string])[isChinese ? 0 : 1] }),
    [texts, isChinese],
  )
}
