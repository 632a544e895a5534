import { joinCodeLines } from './codeLines'
import { type ForeignFormula, findFormulas } from './foreignFormulas'
import { resolveVideoEmbed } from './schema/resolveVideoEmbed'
import { videoElementHtml } from './schema/video'
import { convertSuperscripts } from './superscripts'

/*
 * Pages, word processors and older notes say in HTML what notes have other words for, or none. It is put into the words of
 * notes before anything sanitises or reads it, so that nobody misses a power, a tick or a sound afterwards.
 */

/** Where these go and leave their words, those of two of them would stick together. */
const foreignBlocks =
  'header, main, footer, nav, aside, center, form, fieldset, legend, hgroup, dialog, menu, search, summary, dt, option'

/** Changes the body, and gives it back. What is in the words of notes already stays as it is. */
export function adaptForeignHtml(body: HTMLElement): HTMLElement {
  joinCodeLines(body)
  for (const formula of findFormulas(body)) showFormula(formula)
  convertSuperscripts(body)
  for (const sound of body.querySelectorAll('audio')) linkSound(sound)
  for (const frame of body.querySelectorAll('iframe')) keepPlayer(frame)
  for (const item of body.querySelectorAll('li')) readTick(item)
  for (const list of body.querySelectorAll<HTMLElement>('ul, ol')) partTasks(list)
  for (const list of body.querySelectorAll('ol')) keepItemNumbers(list)
  for (const quote of body.querySelectorAll('q')) quote.replaceWith('“', ...quote.childNodes, '”')
  for (const foot of body.querySelectorAll('table > tfoot')) foot.parentElement?.append(foot)
  for (const caption of body.querySelectorAll('table > caption')) {
    caption.parentElement?.before(renamed(caption, 'p'))
    caption.remove()
  }
  for (const block of body.querySelectorAll(foreignBlocks)) block.replaceWith(renamed(block, 'div'))
  return body
}

function renamed(element: Element, name: string): Element {
  const next = element.ownerDocument.createElement(name)
  next.append(...element.childNodes)
  return next
}

function showFormula({ element, latex, isBlock }: ForeignFormula): void {
  const shown = element.ownerDocument.createElement(isBlock ? 'div' : 'span')
  shown.setAttribute(isBlock ? 'data-math-block' : 'data-math-inline', 'true')
  shown.setAttribute('data-latex', latex)
  element.replaceWith(shown)
  const line = isBlock && shown.closest('p')
  if (line) partLine(line, shown)
}

/** What has lines of its own parts the paragraph that it stands in. */
function partLine(line: Element, block: Element): void {
  const range = line.ownerDocument.createRange()
  range.setStartAfter(block)
  range.setEndAfter(line)
  const rest = range.extractContents().firstElementChild
  line.after(block, ...(rest ? [rest] : []))
  for (const part of [line, rest])
    if (!part?.textContent?.trim() && !part?.querySelector('img, [data-latex]')) part?.remove()
}

function linkSound(sound: HTMLElement): void {
  const address = sound.getAttribute('src') ?? sound.querySelector('source')?.getAttribute('src')
  if (!address) {
    sound.remove()
    return
  }
  const file = /([^/?#]+\.\w+)(?:[?#].*)?$/.exec(address)?.[1] ?? ''
  const link = sound.ownerDocument.createElement('a')
  link.setAttribute('href', address)
  link.textContent = `♪ ${sound.title || sound.dataset.filename || decoded(file)}`.trim()
  sound.replaceWith(link)
}

function decoded(name: string): string {
  try {
    return decodeURIComponent(name)
  } catch {
    return name
  }
}

function keepPlayer(frame: HTMLElement): void {
  const originalUrl = frame.getAttribute('src') ?? ''
  const embed = !frame.closest('[data-video-platform]') && resolveVideoEmbed(originalUrl)
  if (!embed) return
  const place = frame.ownerDocument.createElement('div')
  place.innerHTML = videoElementHtml({ ...embed, src: embed.embedUrl, originalUrl })
  const paragraph = frame.closest('p')
  if (paragraph) {
    frame.remove()
    paragraph.after(...place.childNodes)
  } else frame.replaceWith(...place.childNodes)
}

/** A box at the start of an item makes it a task. */
function readTick(item: HTMLElement): void {
  const box = item.querySelector('input[type="checkbox"]')
  if (!box || box.closest('li') !== item || item.dataset.type) return
  for (let at: Node = box; at !== item; at = at.parentNode as Node) {
    for (let before = at.previousSibling; before; before = before.previousSibling) {
      if (before.textContent?.trim()) return
    }
  }
  item.dataset.type = 'taskItem'
  item.dataset.checked = String(box.hasAttribute('checked'))
  box.remove()
}

/** A list holds tasks or other items, never both. */
function partTasks(list: HTMLElement): void {
  const isTask = (item: Element | undefined) => item?.getAttribute('data-type') === 'taskItem'
  const items = [...list.children]
  if (!items.some(isTask) || list.dataset.type) return
  let filled = list
  for (const [index, item] of items.entries()) {
    if (index > 0 && isTask(item) !== isTask(items[index - 1])) {
      const next = list.cloneNode(false) as HTMLElement
      delete next.dataset.type
      filled.after(next)
      filled = next
    }
    if (isTask(item)) filled.dataset.type = 'taskList'
    if (filled !== list) filled.append(item)
  }
}

/** In a note only a whole list begins with a number: where an item jumps to its own, another list begins. */
function keepItemNumbers(list: Element): void {
  let number = Number(list.getAttribute('start') ?? 1)
  let filled = list
  for (const [index, item] of [...list.children].entries()) {
    const own = Number.parseInt(item.getAttribute('value') ?? '', 10)
    if (own >= 0 && own !== number) {
      number = own
      if (index > 0) {
        const next = list.cloneNode(false) as Element
        filled.after(next)
        filled = next
      }
      filled.setAttribute('start', String(own))
    }
    if (filled !== list) filled.append(item)
    number += 1
  }
}
