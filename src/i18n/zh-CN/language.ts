/**
 * Chinese label of the language choice; each language is named in itself.
 */
export const language = {
  label: '语言',
  zh: '简体中文',
  en: 'English',
}
