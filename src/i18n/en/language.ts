/**
 * Labels for the language choice, each language written in its own script.
 */
export const language = {
  label: 'Language',
  zh: '简体中文',
  en: 'English',
}
