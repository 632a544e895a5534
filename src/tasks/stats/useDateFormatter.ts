import { format } from 'date-fns'
import { enUS, zhCN } from 'date-fns/locale'
import { useCallback } from 'react'
import { useTranslation } from 'react-i18next'

/** Writes dates by patterns such as "yyyy MMMM", in the language of the interface. */
export function useDateFormatter() {
  const { language } = useTranslation().i18n
  return useCallback(
    (date: Date, pattern: string) => format(date, pattern, { locale: language === 'zh-CN' ? zhCN : enUS }),
    [language],
  )
}
