/*
 * Defines the video block and writes it in two forms: as output for the editor and as an HTML
 * string for Markdown. In both, a wrapper div keeps the node's values in data attributes, and
 * playerElement chooses what goes inside: a video element, a sandboxed frame, a link or plain
 * text. Parsing restores the values from the wrapper, and also accepts bare frames and video
 * files. The wrapper is built separately for each form, so a change to its attributes has to be
 * made in both places and in the parse rule.
 */
import { mergeAttributes, Node } from '@tiptap/core'
import { escapeHtmlAttribute } from '../escapeHtml'
import { isFrameableAddress } from './isFrameableAddress'
import { resolveVideoEmbed } from './resolveVideoEmbed'

/**
 * Missing details are empty strings or 0 rather than null, matching the defaults of the node.
 */
export interface VideoAttributes {
  /** URL of the player page or file. */
  src: string
  platform: string
  /** `file`, or anything else for a player page. */
  kind: string
  /** The URL that the user entered. */
  originalUrl: string
  attachmentId: string
  filename: string
  mimeType: string
  size: number
}

interface VideoUpload {
  previewUrl?: string
  url?: string
  attachmentId?: string
  filename?: string
  mimeType?: string
  size?: number
}

const wrapperStyle = 'margin:12px auto;max-width:720px;border-radius:8px;overflow:hidden;background:#000;'
const fileStyle = 'width:100%;display:block;aspect-ratio:16/9;background:#000;'
const frameStyle = 'width:100%;aspect-ratio:16/9;border:0;display:block;'
const linkStyle = 'display:block;padding:12px;color:#fff;'
export const videoFrameAllow = 'autoplay; fullscreen; encrypted-media; picture-in-picture'
export const videoFrameSandbox = 'allow-scripts allow-same-origin allow-presentation allow-popups'
export const videoLinkLabel = '🎬 视频链接'
/**
 * startTag writes these as a bare name, so their value 'true' doesn't appear in the string.
 */
const booleanAttributes = new Set(['controls', 'playsinline', 'allowfullscreen'])

export function videoAttrsFromUpload(upload: VideoUpload): VideoAttributes {
  // The preview is what plays, while url is kept as the original and becomes the target of the
  // Markdown link. If only one of them is given, it serves as both.
  const src = upload.previewUrl || upload.url || ''
  return {
    src,
    platform: 'file',
    kind: 'file',
    originalUrl: upload.url || src,
    attachmentId: upload.attachmentId ?? '',
    filename: upload.filename ?? '',
    mimeType: upload.mimeType ?? '',
    size: upload.size ?? 0,
  }
}

/** Markdown for a video: its HTML element, then a link for readers that don't display HTML. */
export function videoToMarkdownHtml(attrs: Partial<VideoAttributes>): string {
  // Without a source there is nothing to play or link to, and the parse rule would reject the
  // wrapper anyway.
  if (!attrs.src) return ''
  // The blank line after the element ends the HTML block in Markdown; without it, the link would
  // be taken as part of the HTML.
  return `\n\n${videoElementHtml(attrs)}\n\n[${videoLinkLabel}](${attrs.originalUrl || attrs.src})\n\n`
}

export function videoElementHtml(attrs: Partial<VideoAttributes>): string {
  const { src = '', platform = 'unknown', kind = 'iframe' } = attrs
  const wrapper = {
    'data-video-platform': platform,
    'data-kind': kind,
    'data-src': src,
    'data-original-url': attrs.originalUrl || src,
    ...fileAttributes(attrs),
    class: 'video-embed',
    style: wrapperStyle,
  }
  const [tag, playerAttrs, text = ''] = playerElement(attrs)
  return `${startTag('div', wrapper)}${startTag(tag, playerAttrs)}${escapeHtmlAttribute(text)}</${tag}></div>`
}

function fileAttributes(attrs: Partial<VideoAttributes>): Record<string, string> {
  // Written even when empty; readFileAttributes turns these values back into the same defaults.
  return {
    'data-attachment-id': attrs.attachmentId || '',
    'data-filename': attrs.filename || '',
    'data-mime-type': attrs.mimeType || '',
    'data-size': String(attrs.size || 0),
  }
}

/** The player inside the video's element. URLs that must not be framed become links or text. */
function playerElement(attrs: Partial<VideoAttributes>): [tag: string, attrs: Record<string, string>, text?: string] {
  const src = attrs.src ?? ''
  if (attrs.kind === 'file') {
    return [
      'video',
      { src, controls: 'true', playsinline: 'true', preload: 'metadata', ...fileAttributes(attrs), style: fileStyle },
    ]
  }
  // Checked only after files, which play in a video element and need no frame.
  if (isFrameableAddress(src)) {
    return [
      'iframe',
      {
        src,
        allow: videoFrameAllow,
        allowfullscreen: 'true',
        referrerpolicy: 'no-referrer',
        sandbox: videoFrameSandbox,
        style: frameStyle,
      },
    ]
  }
  // Only web addresses become links: another scheme, such as javascript:, could run code on a
  // click, so that URL is shown as text.
  if (!/^https?:\/\//i.test(src.trim())) return ['span', { style: linkStyle }, src]
  return ['a', { href: src, target: '_blank', rel: 'noopener noreferrer nofollow', style: linkStyle }, src]
}

function startTag(tag: string, attrs: Record<string, string>): string {
  // Line breaks in values become single spaces, because a blank line inside a tag would end the
  // HTML block in Markdown.
  const attributes = Object.entries(attrs).map(([name, value]) =>
    booleanAttributes.has(name) ? name : `${name}="${escapeHtmlAttribute(value).replace(/\s*\n\s*/g, ' ')}"`,
  )
  return `<${[tag, ...attributes].join(' ')}>`
}

/** An attribute that only the rules of `parseHTML` and `renderHTML` below read and write. */
const unrenderedAttribute = (value: string | number) => ({ default: value, parseHTML: () => null, rendered: false })

/**
 * As an atom, the video has no editable content and is selected, moved and deleted as a whole.
 */
export const video = Node.create({
  name: 'video',
  group: 'block',
  atom: true,
  draggable: true,
  selectable: true,

  // The parse function of each attribute returns null, which Tiptap skips, so the values from
  // getAttrs in the rules below stand.
  addAttributes() {
    return {
      src: unrenderedAttribute(''),
      platform: unrenderedAttribute('unknown'),
      kind: unrenderedAttribute('iframe'),
      originalUrl: unrenderedAttribute(''),
      attachmentId: unrenderedAttribute(''),
      filename: unrenderedAttribute(''),
      mimeType: unrenderedAttribute(''),
      size: unrenderedAttribute(0),
    }
  },

  // Once the wrapper matches, its inner player isn't parsed again, as an atom takes no content.
  // One stored video therefore doesn't come back as two.
  parseHTML() {
    return [
      {
        tag: 'div[data-video-platform]',
        getAttrs(element) {
          const src = element.getAttribute('data-src')
          // Returning false only rejects this rule; the parser goes on into the div and may still
          // find a player there.
          if (!src) return false
          return {
            src,
            platform: element.getAttribute('data-video-platform') || 'unknown',
            kind: element.getAttribute('data-kind') || 'iframe',
            originalUrl: element.getAttribute('data-original-url') || src,
            ...readFileAttributes(element),
          }
        },
      },
      {
        tag: 'iframe[src]',
        getAttrs(element) {
          const originalUrl = element.getAttribute('src') ?? ''
          // The frame's address is kept as the original, and the resolved player address becomes
          // the source. A frame that can't be resolved isn't a video.
          const embed = resolveVideoEmbed(originalUrl)
          if (!embed) return false
          const { embedUrl: src, platform, kind } = embed
          return { src, platform, kind, originalUrl, ...readFileAttributes(element) }
        },
      },
      { tag: 'video[src]', getAttrs: readFile },
      {
        tag: 'video > source[src]',
        getAttrs(element) {
          const file = readFile(element)
          // The selector also matches an empty src, for which readFile returns false; that result
          // has to pass through unchanged to reject the rule.
          return file && { ...file, ...readFileAttributes(element) }
        },
      },
    ]
  },

  renderHTML({ node, HTMLAttributes }) {
    const attrs = node.attrs as VideoAttributes
    const wrapper = {
      'data-video-platform': attrs.platform || 'unknown',
      'data-kind': attrs.kind || 'iframe',
      'data-src': attrs.src,
      'data-original-url': attrs.originalUrl || attrs.src,
      ...fileAttributes(attrs),
      class: 'video-embed',
      style: wrapperStyle,
    }
    const [tag, playerAttrs, text] = playerElement(attrs)
    // An output spec can't contain undefined, so the text is added only where playerElement
    // supplies one, as for links.
    return ['div', mergeAttributes(HTMLAttributes, wrapper), text ? [tag, playerAttrs, text] : [tag, playerAttrs]]
  },
})

function readFileAttributes(element: HTMLElement): Partial<VideoAttributes> {
  return {
    attachmentId: element.getAttribute('data-attachment-id') ?? '',
    filename: element.getAttribute('data-filename') ?? '',
    mimeType: element.getAttribute('data-mime-type') ?? '',
    size: Number(element.getAttribute('data-size')) || 0,
  }
}

function readFile(element: HTMLElement): Partial<VideoAttributes> | false {
  const src = element.getAttribute('src')
  return src ? { src, originalUrl: src, platform: 'file', kind: 'file' } : false
}
