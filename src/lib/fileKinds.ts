/*
 * Decides from a file's name and MIME type how it can be shown; the content is never read.
 * `detectAttachmentKind` makes the broad choice, and `getTextPreviewKind` the finer one for text,
 * where `detectCodeLanguage` separates code from plain text. The checks run in a fixed order and
 * the first match wins, so moving one can change the result for files that fit several kinds.
 */
import { docxType } from './docxType'
import { toWords } from './splitAtSpaces'

/* Classifies files by name and MIME type. */

const languagesByType: Record<string, string> = {
  'application/json': 'json',
  'application/xml': 'xml',
  'text/xml': 'xml',
  'text/html': 'xml',
  'text/css': 'css',
  'text/javascript': 'javascript',
  'application/javascript': 'javascript',
}

const videoExtensions = toWords('mp4 webm ogg ogv m4v mov mkv avi')
const audioExtensions = toWords('mp3 wav ogg oga aac m4a flac')
const textExtensions = toWords(`
  txt md markdown json xml yaml yml toml ini conf log csv tsv js mjs cjs ts tsx jsx py java c h cpp cc cxx hpp cs go rs rb
  php swift kt kts sh bash zsh ps1 sql html htm css scss less dockerfile
`)

const textTypes = toWords('application/json application/xml application/javascript application/x-yaml application/x-sh')

/**
 * Narrower than the lists above for video: mov, mkv and avi are missing. Here webm counts as audio
 * too, since the caller names the kind.
 */
const playable = {
  video: {
    types: toWords('video/mp4 video/webm video/ogg'),
    extensions: toWords('mp4 webm ogg ogv m4v'),
  },
  audio: {
    types: toWords('audio/mpeg audio/mp3 audio/wav audio/x-wav audio/ogg audio/webm audio/aac audio/mp4 audio/flac'),
    extensions: toWords('mp3 wav ogg oga webm aac m4a flac'),
  },
}

/**
 * Turned around for lookup by extension: `typescript: 'ts tsx'` becomes `ts: 'typescript'` and
 * `tsx: 'typescript'`. An extension listed under two languages would keep the later one.
 */
const languages: Record<string, string> = Object.fromEntries(
  Object.entries({
    javascript: 'js mjs cjs jsx',
    typescript: 'ts tsx',
    python: 'py',
    java: 'java',
    c: 'c h',
    cpp: 'cpp cc cxx hpp',
    csharp: 'cs',
    go: 'go',
    rust: 'rs',
    ruby: 'rb',
    php: 'php',
    swift: 'swift',
    kotlin: 'kt kts',
    bash: 'sh bash zsh',
    powershell: 'ps1',
    sql: 'sql',
    xml: 'html htm xml',
    css: 'css',
    scss: 'scss',
    less: 'less',
    yaml: 'yml yaml',
    ini: 'toml ini conf',
    dockerfile: 'dockerfile',
    markdown: 'md markdown',
    json: 'json',
  }).flatMap(([language, extensions]) => toWords(extensions).map((extension) => [extension, language])),
)

/** In lower case, without the dot. '' if there is none. */
export function getFileExtension(filename: string): string {
  // Only the last dot counts: "a.tar.gz" gives "gz", and a name that ends with a dot gives ''.
  const dot = filename.lastIndexOf('.')
  return dot === -1 ? '' : filename.slice(dot + 1).toLowerCase()
}

type AttachmentPreviewKind = 'svg' | 'image' | 'video' | 'audio' | 'pdf' | 'docx' | 'text' | 'unsupported'

export function detectAttachmentKind(mimeType: string | undefined, filename: string): AttachmentPreviewKind {
  const type = (mimeType ?? '').toLowerCase()
  const extension = getFileExtension(filename)
  // Has to come before the check for `image/`, which the SVG type would also pass.
  if (type === 'image/svg+xml' || extension === 'svg') return 'svg'
  if (type.startsWith('image/')) return 'image'
  if (type.startsWith('video/')) return 'video'
  if (type.startsWith('audio/')) return 'audio'
  // Extensions of media matter only after the media types: "a.ogg" is audio if its type is
  // `audio/ogg`, but video if the type is generic.
  if (videoExtensions.includes(extension)) return 'video'
  if (audioExtensions.includes(extension)) return 'audio'
  if (type === 'application/pdf' || extension === 'pdf') return 'pdf'
  if (type === docxType || extension === 'docx') return 'docx'
  // Comes last because `text/` is broad: "report.pdf" sent as `text/plain` is still a PDF.
  if (type.startsWith('text/') || textTypes.includes(type) || textExtensions.includes(extension)) return 'text'
  return 'unsupported'
}

/** Whether browsers usually play it. */
export function isPlayableMedia(mimeType: string | undefined, filename: string, kind: 'video' | 'audio'): boolean {
  const { types, extensions } = playable[kind]
  // One match is enough, so a known extension makes up for a missing or generic type.
  return types.includes((mimeType ?? '').toLowerCase()) || extensions.includes(getFileExtension(filename))
}

/** The highlighter's name of the language. '' for plain text. */
export function detectCodeLanguage(filename: string, mimeType = ''): string {
  // The extension wins over the type: "a.ts" sent as `text/html` is TypeScript. The type decides
  // for extensions without a language, such as txt.
  return languages[getFileExtension(filename)] ?? languagesByType[mimeType] ?? ''
}

type TextPreviewKind = 'svg' | 'markdown' | 'json' | 'csv' | 'code' | 'plain'

export function getTextPreviewKind(filename: string, mimeType = ''): TextPreviewKind {
  const extension = getFileExtension(filename)
  if (mimeType === 'image/svg+xml' || extension === 'svg') return 'svg'
  // Markdown and JSON have highlighter languages as well, so they must be caught before the last
  // line, which would call them code.
  if (['md', 'markdown'].includes(extension) || mimeType === 'text/markdown') return 'markdown'
  if (mimeType === 'application/json' || extension === 'json') return 'json'
  if (['text/csv', 'text/tab-separated-values'].includes(mimeType) || ['csv', 'tsv'].includes(extension)) return 'csv'
  return detectCodeLanguage(filename, mimeType) ? 'code' : 'plain'
}
