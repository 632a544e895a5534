/*
 * Defines what HTML may remain in the preview, by extending the default schema with media, frames,
 * text formatting and the data attributes that carry formulas, note links, embeds, callouts and
 * colours.
 */
import { defaultSchema, type Options } from 'rehype-sanitize'

const noteAttributes = [
  'dataSornaMathSource',
  'dataSornaMathDisplay',
  'dataSornaTitleMode',
  'dataSornaBlockEmbed',
  'dataCalloutType',
  'dataCalloutTitle',
  'dataCalloutFold',
  'dataColor',
]

/** Allowed style properties. Others could position elements outside of the text. */
const styleDeclaration = '(?:color|background-color|font-size|text-align):[^:;()]*(?:\\([\\d\\s.,%]*\\))?'
/**
 * The whole value has to match, so one other property removes the style completely:
 * "color:red;position:fixed" is dropped, while "font-size:20px;color:rgb(1, 2, 3)" stays.
 * Parentheses may only hold numbers, which excludes url().
 */
const allowedStyle = new RegExp(`^${styleDeclaration}(?:;\\s*${styleDeclaration})*;?\\s*$`)

/**
 * Data and blob addresses are accepted for media but not for links, and note is the scheme of
 * links between notes.
 */
export const previewSchema: Options = {
  ...defaultSchema,
  // Ids aren't prefixed, because links to footnotes and headings use them.
  clobber: [],
  tagNames: [
    ...(defaultSchema.tagNames ?? []),
    'iframe',
    'details',
    'summary',
    'mark',
    'kbd',
    'u',
    'sup',
    'sub',
    'video',
    'audio',
    'source',
  ],
  attributes: {
    ...defaultSchema.attributes,
    '*': [...(defaultSchema.attributes?.['*'] ?? []), ...noteAttributes, ['style', allowedStyle]],
    iframe: ['src', 'title', 'width', 'height', 'loading', 'allow', 'allowFullScreen', 'referrerPolicy'],
    video: ['src', 'controls', 'poster', 'preload', 'width', 'height'],
    audio: ['src', 'controls', 'preload'],
    source: ['src', 'type'],
    details: ['open'],
    // Other class names could match styles of the application.
    code: [['className', /^language-\S+$/]],
    img: [...(defaultSchema.attributes?.img ?? []), 'dataImageRotation', 'dataImageFlipX'],
    ol: [...(defaultSchema.attributes?.ol ?? []), 'type'],
    input: ['type', 'checked', 'disabled'],
  },
  protocols: {
    ...defaultSchema.protocols,
    href: ['http', 'https', 'mailto', 'tel', 'note'],
    src: ['http', 'https', 'data', 'blob'],
    poster: ['http', 'https', 'data', 'blob'],
  },
}
