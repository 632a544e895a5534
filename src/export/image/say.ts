/*
 * Passes a Chinese and an English text on as a pair.
 */
import { inlineText } from '@/i18n/inlineTexts'

export const say = (zh: string, en: string) => inlineText([zh, en])
