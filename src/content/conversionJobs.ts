import type { ContentFormat } from '@/api/records'

/** A text on its way from one form to another. `from` is worked out where it isn't known. */
export interface ConversionJob {
  text: string
  from?: 'markdown' | 'html' | 'tiptap-json'
  to: 'markdown' | 'tiptap-json'
}

export interface ConvertedText {
  content: string
  contentText: string
  contentFormat: ContentFormat
}
