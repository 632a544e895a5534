/* In both formats, a quote that starts with a marker such as `[!TIP]` or `[!WARNING]- Title` is a callout. */

const callouts = {
  tip: { title: 'Tip', icon: '\u{1F4A1}', aliases: 'tip hint success check done' },
  note: { title: 'Note', icon: '\u270F\uFE0F', aliases: 'note info abstract summary tldr quote cite' },
  important: { title: 'Important', icon: '\u2757', aliases: 'important question help faq example' },
  warning: { title: 'Warning', icon: '\u26A0\uFE0F', aliases: 'warning warn attention' },
  caution: { title: 'Caution', icon: '\u{1F6A8}', aliases: 'caution danger error failure fail bug' },
} as const

export type CalloutKind = keyof typeof callouts

const kinds = Object.keys(callouts) as CalloutKind[]

const calloutPattern = new RegExp(
  `^(\\s*\\[!(${kinds.join('|')})\\]([+-]?)(?:[ \\t]+(?=[^\\r\\n]))?)([^\\r\\n]*)\\s*$`,
  'i',
)

export function isCalloutKind(value: unknown): value is CalloutKind {
  return typeof value === 'string' && Object.hasOwn(callouts, value)
}

/** Also accepts the names that other programs use. */
export function calloutKindOf(word: string): CalloutKind | undefined {
  return kinds.find((kind) => callouts[kind].aliases.split(' ').includes(word.toLowerCase()))
}

export const calloutTitle = (kind: CalloutKind) => callouts[kind].title

interface CalloutHeader {
  type: CalloutKind
  title: string
  icon: string
  fold: '+' | '-' | ''
  /** Length of the marker in the text; the whole text if there is no custom title. */
  markerLength: number
  titleStart: number
}

/** Parses the first paragraph of a quote in rich text. Returns null for ordinary quotes. */
export function parseCalloutHeader(text: string): CalloutHeader | null {
  const [, marker = '', kind = '', fold = '', titleText = ''] = calloutPattern.exec(text) ?? []
  if (!marker || (titleText.trim() && !/[ \t]$/.test(marker))) return null
  const type = kind.toLowerCase() as CalloutKind
  const { icon } = callouts[type]
  const title = normalizeCalloutTitle(titleText, type)
  const hasCustomTitle = title === titleText.trim()
  const titleStart = marker.length
  const markerLength = hasCustomTitle ? titleStart : text.length
  return { type, title, icon, fold: fold as CalloutHeader['fold'], markerLength, titleStart }
}

/** Restores the marker from the icon that a callout was displayed with. Returns null for other text. */
export function restoreCalloutMarker(text: string): string | null {
  const kind = kinds.find((known) => text.startsWith(`${callouts[known].icon} `))
  return kind ? `[!${kind}] ${text.slice(callouts[kind].icon.length + 1)}` : null
}

/** Other programs add the icon to the title. */
function normalizeCalloutTitle(titleText: string, kind: CalloutKind): string {
  const { title, icon } = callouts[kind]
  const text = titleText.trim()
  return !text || text === `${title} ${icon}` || text === `${icon} ${title}` ? title : text
}
