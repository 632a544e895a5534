/*
 * Rewrites a parsed HTML tree in place, in a fixed sequence of passes that select elements and
 * replace, move or mark them. The order matters where a pass reads what an earlier one left: the
 * list splitter relies on the `data-type` that the check box pass sets on items. The tree is the
 * only state that the passes share. `querySelectorAll` returns a fixed list, so elements can be
 * replaced while a pass runs through it.
 */
import { decodeUri } from '@/lib/decodeUri'
import { joinCodeLines } from './codeLines'
import { type ForeignFormula, findFormulas } from './foreignFormulas'
import { resolveVideoEmbed, withProtocol } from './schema/resolveVideoEmbed'
import { videoElementHtml } from './schema/video'
import { convertSuperscripts } from './superscripts'

/*
 * Converts HTML of web pages, word processors and older notes to the elements that notes use. Runs before the HTML is
 * sanitized or parsed: superscripts, check boxes, audio and others would be lost there.
 */

/** Block elements that notes don't have. They become `div`, so that the texts of neighbours stay separate. */
const foreignBlocks =
  'header, main, footer, nav, aside, center, form, fieldset, legend, hgroup, dialog, menu, search, summary, dt, option'

/** Changes and returns `body`. Elements that notes use themselves stay unchanged. */
export function adaptForeignHtml(body: HTMLElement): HTMLElement {
  joinCodeLines(body)
  // By the time superscripts are converted, a formula is an empty element with its LaTeX in an
  // attribute, so its characters can't be taken for ordinary text.
  for (const formula of findFormulas(body)) replaceFormula(formula)
  convertSuperscripts(body)
  for (const audio of body.querySelectorAll('audio')) replaceAudio(audio)
  for (const frame of body.querySelectorAll('iframe')) replacePlayer(frame)
  for (const item of body.querySelectorAll('li')) convertCheckBox(item)
  // Needs the marks of the pass above. Run earlier, it would find no tasks among items that only
  // have a check box.
  for (const list of body.querySelectorAll<HTMLElement>('ul, ol')) splitTaskLists(list)
  for (const list of body.querySelectorAll('ol')) splitAtItemNumbers(list)
  for (const struckText of body.querySelectorAll('strike')) struckText.replaceWith(copyAsTag(struckText, 's'))
  for (const quote of body.querySelectorAll('q')) quote.replaceWith('“', ...quote.childNodes, '”')
  // `append` moves an element that is already in the tree, so a foot written above the table's
  // body ends up below it.
  for (const foot of body.querySelectorAll('table > tfoot')) foot.parentElement?.append(foot)
  // Captions become paragraphs directly before their table, so their text stays next to it.
  for (const caption of body.querySelectorAll('table > caption')) {
    caption.parentElement?.before(copyAsTag(caption, 'p'))
    caption.remove()
  }
  // Outer blocks come first in the list. Their children are moved, not cloned, so a nested block
  // is still in the tree when its own turn comes.
  for (const block of body.querySelectorAll(foreignBlocks)) block.replaceWith(copyAsTag(block, 'div'))
  return body
}

/**
 * Moves the child nodes into a new element without copying attributes. The old element stays where
 * it is, now empty, so the caller has to replace or remove it.
 */
export function copyAsTag(element: Element, name: string): Element {
  const next = element.ownerDocument.createElement(name)
  next.append(...element.childNodes)
  return next
}

function replaceFormula({ element, latex, isBlock }: ForeignFormula): void {
  const formula = element.ownerDocument.createElement(isBlock ? 'div' : 'span')
  formula.setAttribute(isBlock ? 'data-math-block' : 'data-math-inline', 'true')
  formula.setAttribute('data-latex', latex)
  element.replaceWith(formula)
  // The search for a paragraph works only after the replacement, because a newly created element
  // has no ancestors.
  const paragraph = isBlock && formula.closest('p')
  if (paragraph) splitParagraph(paragraph, formula)
}

/** Splits the paragraph around a block inside it, and removes empty halves. */
function splitParagraph(paragraph: Element, block: Element): void {
  // The range starts inside the paragraph and ends after it, so extracting cuts through the
  // paragraph and returns a clone with whatever followed the block. With `<p>So [x] more</p>`, the
  // old paragraph keeps `So [x]` and `rest` is `<p> more</p>`. The block is moved out only
  // afterwards, since the range depends on its place.
  const range = paragraph.ownerDocument.createRange()
  range.setStartAfter(block)
  range.setEndAfter(paragraph)
  const rest = range.extractContents().firstElementChild
  paragraph.after(block, ...(rest ? [rest] : []))
  // A half without text still stays if it has an image or another formula.
  for (const part of [paragraph, rest])
    if (!part?.textContent?.trim() && !part?.querySelector('img, [data-latex]')) part?.remove()
}

function replaceAudio(audio: HTMLElement): void {
  const url = audio.getAttribute('src') ?? audio.querySelector('source')?.getAttribute('src')
  // Without an address there is nothing to link to.
  if (!url) {
    audio.remove()
    return
  }
  const file = /([^/?#]+\.\w+)(?:[?#].*)?$/.exec(url)?.[1] ?? ''
  const link = audio.ownerDocument.createElement('a')
  link.setAttribute('href', url)
  link.textContent = `♪ ${audio.title || audio.dataset.filename || decodeUri(file)}`.trim()
  audio.replaceWith(link)
}

function replacePlayer(frame: HTMLElement): void {
  const originalUrl = withProtocol(frame.getAttribute('src') ?? '')
  // Frames inside an element that already names its video platform stay as they are, as do frames
  // whose address yields no embed.
  const embed = !frame.closest('[data-video-platform]') && resolveVideoEmbed(originalUrl)
  if (!embed) return
  const container = frame.ownerDocument.createElement('div')
  container.innerHTML = videoElementHtml({ ...embed, src: embed.embedUrl, originalUrl })
  // Looked up before the frame is removed, because afterwards it has no ancestors. The video goes
  // below the whole paragraph, so text on both sides of the frame stays together.
  const paragraph = frame.closest('p')
  if (paragraph) {
    frame.remove()
    paragraph.after(...container.childNodes)
  } else frame.replaceWith(...container.childNodes)
}

/** Turns list items that start with a check box into tasks. */
function convertCheckBox(item: HTMLElement): void {
  const box = item.querySelector('input[type="checkbox"]')
  // A box whose nearest item is another one belongs to a nested list, and is handled when the loop
  // reaches that item.
  if (!box || box.closest('li') !== item || item.dataset.type) return
  // Climbs from the box to the item and checks what precedes it at each step. Any text there means
  // that the item doesn't start with the box: `<li><p><input> a</p></li>` becomes a task, `<li>a
  // <input></li>` doesn't.
  for (let ancestor: Node = box; ancestor !== item; ancestor = ancestor.parentNode as Node) {
    for (let sibling = ancestor.previousSibling; sibling; sibling = sibling.previousSibling) {
      if (sibling.textContent?.trim()) return
    }
  }
  item.dataset.type = 'taskItem'
  item.dataset.checked = String(box.hasAttribute('checked'))
  box.remove()
}

/**
 * Cuts a list wherever tasks and ordinary items meet, as one list can't be of both types. Tasks
 * `a` and `b` followed by a plain `c` leave `a` and `b` in the old list and put `c` into a new
 * one.
 */
function splitTaskLists(list: HTMLElement): void {
  const isTask = (item: Element | undefined) => item?.getAttribute('data-type') === 'taskItem'
  const items = [...list.children]
  if (!items.some(isTask) || list.dataset.type) return
  let current = list
  for (const [index, item] of items.entries()) {
    if (index > 0 && isTask(item) !== isTask(items[index - 1])) {
      // The shallow clone keeps the tag and attributes but no items. Its type is dropped because
      // the items that follow are of the other kind.
      const next = list.cloneNode(false) as HTMLElement
      delete next.dataset.type
      current.after(next)
      current = next
    }
    if (isTask(item)) current.dataset.type = 'taskList'
    if (current !== list) current.append(item)
  }
}

/** Starts a new list where an item has a number of its own: notes only store the first number of a list. */
function splitAtItemNumbers(list: Element): void {
  // The number that the next item gets by plain counting. Only a different `value` needs a new
  // list.
  let number = Number(list.getAttribute('start') ?? 1)
  let current = list
  for (const [index, item] of [...list.children].entries()) {
    // An item without a number gives `NaN`, which fails the comparison below, so counting goes on.
    const itemNumber = Number.parseInt(item.getAttribute('value') ?? '', 10)
    if (itemNumber >= 0 && itemNumber !== number) {
      number = itemNumber
      // For `<li>a</li><li value="5">b</li>`, the count is 2 when `b` arrives with 5, so `b`
      // starts a list at 5. If the first item differs, there is nothing to split off, and the list
      // itself gets the new start.
      if (index > 0) {
        const next = list.cloneNode(false) as Element
        current.after(next)
        current = next
      }
      current.setAttribute('start', String(itemNumber))
    }
    if (current !== list) current.append(item)
    number += 1
  }
}
