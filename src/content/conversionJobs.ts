import type { ContentFormat } from '@/api/records'

/** `from` is detected if it is missing. */
export interface ConversionJob {
  text: string
  from?: 'markdown' | 'html' | 'tiptap-json'
  to: 'markdown' | 'tiptap-json'
}

/** Requests a list of what `after` lacks. */
export interface LossJob {
  before: StoredContent
  after: StoredContent
}

/** Requests the positions of all image URLs in this Markdown text. */
export interface PictureJob {
  markdown: string
}

export type ContentJob = ConversionJob | LossJob | PictureJob

export interface StoredContent {
  content: string
  contentFormat?: ContentFormat
}

export interface ConversionLoss {
  words: string[]
  links: string[]
  /** Lists with letters or Roman numerals now have Arabic numbers. */
  isRenumbered?: true
  /** Layout that Markdown can't express. */
  layout?: BlockLayout[]
}

export type BlockLayout = 'indent' | 'lineHeight'

export interface ConvertedText {
  content: string
  contentText: string
  contentFormat: ContentFormat
}
