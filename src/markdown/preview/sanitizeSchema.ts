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

/** The looks that text has in notes. With any other it could leave its place. */
const look = '(?:color|background-color|font-size|text-align):[^:;()]*(?:\\([\\d\\s.,%]*\\))?'
const onlyLooks = new RegExp(`^${look}(?:;\\s*${look})*;?\\s*$`)

/** What written HTML may bring into a preview. */
export const previewSchema: Options = {
  ...defaultSchema,
  // Footnotes and headings find each other by their ids.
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
    '*': [...(defaultSchema.attributes?.['*'] ?? []), ...noteAttributes, ['style', onlyLooks]],
    iframe: ['src', 'title', 'width', 'height', 'loading', 'allow', 'allowFullScreen', 'referrerPolicy'],
    video: ['src', 'controls', 'poster', 'preload', 'width', 'height'],
    audio: ['src', 'controls', 'preload'],
    source: ['src', 'type'],
    details: ['open'],
    // A single name each: any other would reach the application's own styles.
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
