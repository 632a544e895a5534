import type { ContentFormat } from '@/api/records'

/** A text on its way from one form to another. `from` is worked out where it isn't known. */
export interface ConversionJob {
  text: string
  from?: 'markdown' | 'html' | 'tiptap-json'
  to: 'markdown' | 'tiptap-json'
}

/** Whether a rewritten text still says it all. */
export interface LossJob {
  before: StoredContent
  after: StoredContent
}

/** Where a Markdown text names the pictures that it shows. */
export interface PictureJob {
  shownIn: string
}

export type ContentJob = ConversionJob | LossJob | PictureJob

export interface StoredContent {
  content: string
  contentFormat?: ContentFormat
}

/** What one side says and the other doesn't. */
export interface ConversionLoss {
  words: string[]
  links: string[]
  /** Steps that had letters or Roman numbers have 1, 2, 3. */
  isRenumbered?: true
  /** How blocks stand, which Markdown has no signs for. */
  layout?: BlockLayout[]
}

export type BlockLayout = 'indent' | 'lineHeight'

export interface ConvertedText {
  content: string
  contentText: string
  contentFormat: ContentFormat
}
