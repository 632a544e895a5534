/*
 * Gives the rendered text of a shared note its behavior, using plain DOM elements instead of
 * React. One handler receives all clicks in the text and tries images first, then links, then copy
 * buttons. Images are returned to the caller for its viewer, while links and code are dealt with
 * here. The two functions at the end run over freshly rendered text: one sets image widths, the
 * other disables or marks links, which determines what the click handler later finds in them.
 */
import { parseNoteLink } from '@/content/noteLink'
import { parseImageFlipX, parseImageRotation } from '@/content/schema/image'
import { type TextKey, t } from '@/i18n'
import { showAtTop } from '@/markdown/preview/showAtTop'
import { copyTextToClipboard } from '@/platform/clipboard'
import { toast } from '@/shell/feedback'
import type { Picture } from '@/ui/PictureViewer'
import { findInSharedText } from './Outline'
import { isExternalHttpLink, toAbsoluteLink } from './text/renderContent'
import './texts'

/**
 * `index` is the position of the clicked picture within `pictures`.
 */
export interface OpenPictures {
  pictures: Picture[]
  index: number
}

const copiedDuration = 1500
const flashDuration = 1200

/**
 * The keys are in lower case, so a scheme has to be lowered before the lookup.
 */
const contactLabels: Record<string, TextKey> = {
  mailto: 'guestText.eMail',
  tel: 'guestText.phone',
  sms: 'guestText.number',
}

/** Handles clicks in the text of a shared note. After a click on an image, returns all images for the viewer. */
export function handleSharedContentClick(event: Pick<MouseEvent, 'target' | 'preventDefault'>): OpenPictures | null {
  if (!(event.target instanceof Element)) return null
  const content = event.target.closest('.shared-note-content')
  const image = event.target.closest('img')
  // Checked before links, so a picture inside a link opens the viewer instead of the link.
  if (image && content?.contains(image)) {
    event.preventDefault()
    // Pictures without a source have nothing to show. Leaving them out before `pictures` is built
    // keeps its positions equal to those in `images`.
    const images = [...content.querySelectorAll('img')].filter(({ src }) => src)
    // `currentSrc` is the source that the browser actually chose. It is empty until one has been
    // chosen, hence the fallback.
    const pictures = images.map((one) => ({
      src: one.currentSrc || one.src,
      alt: one.alt,
      rotation: parseImageRotation(one),
      flipX: parseImageFlipX(one),
    }))
    // A click on a picture without a source finds no position and opens nothing.
    return images.includes(image) ? { pictures, index: images.indexOf(image) } : null
  }
  const link = event.target.closest('a')
  if (link) openLink(event, link)
  else {
    const button = event.target.closest<HTMLElement>('[data-copy-code]')
    if (button) {
      event.preventDefault()
      void copyCode(button)
    }
  }
  return null
}

function openLink(event: Pick<MouseEvent, 'preventDefault'>, link: HTMLAnchorElement): void {
  const { footnoteJump, footnoteBack } = link.dataset
  const address = link.getAttribute('href') ?? ''
  if (footnoteJump !== undefined || footnoteBack !== undefined) {
    event.preventDefault()
    // The two directions use different id prefixes: a jump with the value 2 leads to `fn-2`, the
    // way back to `fnref-2`.
    const target = document.getElementById(footnoteJump !== undefined ? `fn-${footnoteJump}` : `fnref-${footnoteBack}`)
    if (!target) return
    target.scrollIntoView({ behavior: 'smooth', block: 'center' })
    target.classList.add('shared-footnote-flash')
    setTimeout(() => target.classList.remove('shared-footnote-flash'), flashDuration)
    return
  }
  if (address.startsWith('#')) {
    event.preventDefault()
    // Searches in the note's text only, because the page around it may have an element with the
    // same id.
    const target = findInSharedText(decodeFragment(address.slice(1)))
    if (target) showAtTop(target, 'smooth')
    return
  }
  if (/^note:/i.test(address)) {
    // Browsers can't open `note:` links. The guest can only read this note, so it scrolls to the top.
    event.preventDefault()
    const text = link.closest<HTMLElement>('.shared-note-content')
    if (text) showAtTop(text, 'smooth')
    return
  }
  // Splits off the scheme and drops everything from the question mark on: "sms:555?body=hi" gives
  // "sms" and "555". Other addresses don't match and leave `scheme` undefined.
  const [, scheme, contact] = /^(mailto|tel|sms):([^?]*)/i.exec(address) ?? []
  if (scheme) {
    event.preventDefault()
    // Copies the contact instead of starting another program.
    void copyContact(contactLabels[scheme.toLowerCase()], contact ?? '')
  } else if (isExternalHttpLink(address)) {
    event.preventDefault()
    // Opened by script, so the default action was prevented above to avoid a second opening.
    // Addresses that match no branch keep the browser's own behavior.
    window.open(toAbsoluteLink(address), '_blank', 'noopener,noreferrer')
  }
}

/**
 * `decodeURIComponent` throws on a malformed escape such as the one in "100%". The text is then
 * used unchanged, so the click still looks for a heading.
 */
function decodeFragment(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}

/**
 * If copying fails, the message still shows the contact, so that the guest can write it down.
 */
async function copyContact(kind: TextKey | undefined, value: string): Promise<void> {
  if (await copyTextToClipboard(value)) {
    toast.success(t('guestText.copiedContact', { kind: kind ? t(kind) : '', value }))
  } else toast.info(t('guestText.contact', { kind: kind ? t(kind) : '', value }))
}

/**
 * Stops without any mark if copying fails. Otherwise `data-copied` is set on the button and
 * removed after 1.5 seconds.
 */
async function copyCode(button: HTMLElement): Promise<void> {
  const code = button.closest('.shared-code-block')?.querySelector('code')?.textContent ?? ''
  if (!(await copyTextToClipboard(code))) return
  button.dataset.copied = '1'
  setTimeout(() => delete button.dataset.copied, copiedDuration)
}

/** Applies the widths that images have in their note, if given in pixels. */
export function sizeSharedImages(content: Element): void {
  for (const image of content.querySelectorAll('img')) {
    if (image.closest('.turned-picture')) continue // sized by its frame
    const { width, imageWidth } = image.dataset
    // The first width that is given wins: inline style, then attribute, then the two data
    // attributes.
    const specifiedWidth = image.style.width || image.getAttribute('width') || width || imageWidth || ''
    // Accepts plain numbers and pixels, so "320.6px" becomes 321. Something like "50%" doesn't
    // match, yields 0 and leaves the width as it was.
    const pixels = Math.round(Number(/^\s*(\d+(?:\.\d+)?)(?:px)?\s*$/.exec(specifiedWidth)?.[1] ?? 0))
    if (pixels > 0) {
      image.style.width = `${pixels}px`
      image.setAttribute('width', String(pixels))
    }
    // Applies to images without a pixel width too: none may be wider than the text, and the height
    // follows the width.
    Object.assign(image.style, { maxWidth: '100%', height: 'auto', cursor: 'zoom-in' })
  }
}

/** Disables links to notes that aren't in `notes` (titles by id). External links open in a new tab. */
export function prepareSharedLinks(content: Element, notes: ReadonlyMap<string, string>): void {
  for (const link of content.querySelectorAll('a')) {
    const address = link.getAttribute('href') ?? ''
    // Without `href` the element keeps its text but is no longer a link. `openLink` then finds no
    // address to act on.
    if (/^note:/i.test(address) && !notes.has(parseNoteLink(address)?.noteId ?? '')) link.removeAttribute('href')
    if (!isExternalHttpLink(address)) continue
    link.target = '_blank'
    link.rel = 'noopener noreferrer'
    // A title from the note itself is kept and not marked as generated.
    if (link.title) continue
    link.title = t('guestText.openInNewTab')
    // Marks the title as generated: the editors drop it when the link is pasted.
    link.dataset.hint = 'true'
  }
}
