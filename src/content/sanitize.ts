import DOMPurify, { type Config, type UponSanitizeAttributeHookEvent } from 'dompurify'
import { toWords } from '@/lib/splitAtSpaces'
import { htmlTags } from './htmlTags'
import { safeLinkRel } from './linkUrls'

/* Sanitizes all HTML from outside. Each destination has its own profile. */

const addressAttributes = ['href', 'src', 'poster', 'cite']

/** Other class names would match the application's own styles: a pasted link could cover the window. */
const noteClass =
  /^(?:language-\S+|(?:contains-)?task-list(?:-item)?|task-item|highlight-mark|video-embed|callout(?:-title)?)$/

let plainPurifier: typeof DOMPurify | null = null
let editorPurifier: typeof DOMPurify | null = null
let displayPurifier: typeof DOMPurify | null = null
let guestPurifier: typeof DOMPurify | null = null

const otherAttributes = toWords(`
  class id dir lang title target rel name alt width height style loading referrerpolicy controls preload colspan
  rowspan scope type datetime start
`)

const editorProfile: Config = {
  ALLOWED_TAGS: [...htmlTags],
  ALLOWED_ATTR: [...addressAttributes, ...otherAttributes],
  ALLOWED_URI_REGEXP:
    /^(?:https?:|mailto:|note:|\/api\/attachments\/|data:image\/(?:png|jpeg|jpg|gif|webp|bmp|avif)(?:;|$))/i,
  // Without this, the sanitizer would check these attributes as URLs.
  ADD_URI_SAFE_ATTR: otherAttributes,
}

export function sanitizeWithConfig(html: string, settings: Config = {}): string {
  plainPurifier ??= createPurifier()
  return plainPurifier.sanitize(html, { ...settings, RETURN_DOM: false, RETURN_DOM_FRAGMENT: false })
}

function createPurifier(): typeof DOMPurify {
  const purifier = DOMPurify(window)
  purifier.addHook('afterSanitizeAttributes', (element) => {
    if (!element.hasAttribute('target')) return
    element.setAttribute('rel', safeLinkRel(element.getAttribute('href'), element.getAttribute('rel')))
  })
  return purifier
}

/** For pasted HTML and Markdown that enters an editor. */
export function sanitizeEditorHtml(html: string): string {
  editorPurifier ??= createNotePurifier()
  return editorPurifier.sanitize(html, { ...editorProfile, RETURN_DOM: false, RETURN_DOM_FRAGMENT: false })
}

function createNotePurifier(): typeof DOMPurify {
  const purifier = createPurifier()
  purifier.addHook('uponSanitizeAttribute', dropForbiddenDataUrl)
  purifier.addHook('uponSanitizeAttribute', (_, attribute) => {
    if (attribute.attrName !== 'class') return
    attribute.attrValue = toWords(attribute.attrValue)
      .filter((name) => noteClass.test(name))
      .join(' ')
    attribute.keepAttr = attribute.attrValue !== ''
  })
  return purifier
}

/** The sanitizer allows any `data:` URL in media elements. SVG is only safe in `<img>`, where it can't run scripts. */
function dropForbiddenDataUrl(element: Element, attribute: UponSanitizeAttributeHookEvent): void {
  const value = attribute.attrValue.replace(/\s/g, '')
  const isSvgImage =
    attribute.attrName === 'src' && element.nodeName === 'IMG' && /^data:image\/svg\+xml[;,]/i.test(value)
  if (!isSvgImage && /^data:/i.test(value) && !editorProfile.ALLOWED_URI_REGEXP?.test(value)) attribute.keepAttr = false
}

/** For footnotes and Markdown files. Links open a new tab, so that no site can imitate the sign-in page in this one. */
export function sanitizeDisplayHtml(html: string): string {
  if (!displayPurifier) {
    displayPurifier = createNotePurifier()
    displayPurifier.addHook('afterSanitizeAttributes', (element) => {
      const href = element.getAttribute('href') ?? ''
      if (!/^(?:https?:|\/)/i.test(href)) return
      element.setAttribute('target', '_blank')
      element.setAttribute('rel', safeLinkRel(href, element.getAttribute('rel')))
    })
  }
  const settings = { ...editorProfile, FORBID_TAGS: toWords('form input textarea select button style') }
  return displayPurifier.sanitize(html, { ...settings, RETURN_DOM: false, RETURN_DOM_FRAGMENT: false })
}

/** Also allows check boxes, copy buttons, and classes of guest pages and highlighted code, such as `function_`. */
export function sanitizeGuestHtml(html: string): DocumentFragment {
  if (!html) return document.createDocumentFragment()
  if (!guestPurifier) {
    guestPurifier = createPurifier()
    guestPurifier.addHook('uponSanitizeAttribute', dropForbiddenDataUrl)
    guestPurifier.addHook('uponSanitizeAttribute', (_, attribute) => {
      if (attribute.attrName !== 'class') return
      attribute.attrValue = toWords(attribute.attrValue)
        .filter((name) => noteClass.test(name) || /^(?:shared-|hljs)/.test(name) || /^[a-z]+_$/.test(name))
        .join(' ')
      attribute.keepAttr = attribute.attrValue !== ''
    })
    guestPurifier.addHook('uponSanitizeElement', (node, { tagName }) => {
      if (!(node instanceof Element) || !['input', 'button'].includes(tagName)) return
      if (!isAllowedControl(node)) node.remove()
    })
  }
  return guestPurifier.sanitize(html, {
    ...editorProfile,
    ALLOWED_TAGS: [...htmlTags, 'input', 'button'],
    ALLOWED_ATTR: [...addressAttributes, ...otherAttributes, 'disabled', 'checked'],
    ADD_URI_SAFE_ATTR: [...otherAttributes, 'disabled', 'checked'],
    ALLOWED_URI_REGEXP:
      /^(?:https?:|\/\/|mailto:|tel:|sms:|note:|blob:|#|\/api\/attachments\/|data:image\/(?:png|jpeg|jpg|gif|webp|bmp|avif)(?:;|$))/i,
    RETURN_DOM_FRAGMENT: true,
  }) as DocumentFragment
}

function isAllowedControl(element: Element): boolean {
  return element.matches('input[type="checkbox"][disabled]') || element.matches('button[data-copy-code]')
}

/** For the output of the formula renderer. It draws roots and wide accents as SVG. */
export function sanitizeFormulaHtml(html: string): string {
  return sanitizeWithConfig(html, {
    ALLOWED_TAGS: ['span', 'svg', 'path', 'line'],
    ALLOWED_ATTR: toWords(`
      class style title role aria-label aria-hidden width height viewBox preserveAspectRatio d x1 x2 y1 y2 stroke-width xmlns
    `),
  })
}

export const sanitizeSvg = (svg: string) => sanitizeWithConfig(svg, { USE_PROFILES: { svg: true, svgFilters: true } })
