/*
 * Puts the markup hidden by prepareMarkdown back into the parsed tree. restore goes through the
 * tree depth first and decides by context: text in code and attribute values get the original
 * source, while other text is cut at its placeholders and filled with new elements. Paragraphs are
 * split afterwards, since only then it is known which of them contain blocks. The placeholders are
 * resolved with the lists in prepared, so the tree must come from the text of the same object.
 */
import type { Element, ElementContent, Root, RootContent, Text } from 'hast'
import { titleModeFor } from '@/content/noteLink'
import { t } from '@/i18n'
import {
  fillerPattern,
  getMarkup,
  type Markup,
  markupPlaceholderPattern,
  type PreparedMarkdown,
  videoAltPrefix,
} from './prepareMarkdown'

type Parent = Root | Element

/** Replaces placeholders by elements, or by the original text in code and attributes. */
export function rehypeRestoreMarkup(prepared: PreparedMarkdown): (tree: Root) => void {
  // A placeholder without an entry disappears. Fillers outside of placeholders stand for invisible
  // characters and are removed too.
  function restoreSource(text: string): string {
    return text
      .replace(markupPlaceholderPattern, (_, digits: string) => getMarkup(prepared, digits)?.source ?? '')
      .replace(fillerPattern, '')
  }

  function restoreText(text: Text, isCell: boolean): ElementContent[] {
    const nodes: ElementContent[] = []
    let position = 0
    for (const match of text.value.matchAll(markupPlaceholderPattern)) {
      const markup = getMarkup(prepared, match[1] as string)
      nodes.push({ type: 'text', value: text.value.slice(position, match.index).replace(fillerPattern, '') })
      if (markup) nodes.push(createMarkupElement(isCell ? unescapeBars(markup) : markup))
      position = match.index + match[0].length
    }
    nodes.push({ type: 'text', value: text.value.slice(position).replace(fillerPattern, '') })
    // Text before, between or after placeholders may be empty, for example if a formula is the
    // whole paragraph. Such nodes are dropped.
    return nodes.filter((node) => node.type !== 'text' || node.value)
  }

  function restore(parent: Parent, isCode: boolean, isCell: boolean): void {
    const children: RootContent[] = []
    for (const child of parent.children) {
      if (child.type === 'text') {
        if (!/[\uFDD0-\uFDD2]/.test(child.value)) children.push(child)
        else if (isCode) children.push({ ...child, value: restoreSource(child.value) })
        else children.push(...restoreText(child, isCell))
      } else if (child.type === 'element') {
        // Placeholders get into attributes when markup is written in an address or a title, for
        // example. Only strings are restored, not lists of values.
        for (const [name, value] of Object.entries(child.properties)) {
          if (typeof value === 'string' && /[\uFDD0-\uFDD2]/.test(value)) child.properties[name] = restoreSource(value)
        }
        const { tagName } = child
        // Children come first, because splitAtBlocks looks for the elements that this call
        // creates. Both flags are passed down, so bold text in a cell still counts as part of the
        // cell.
        restore(
          child,
          isCode || tagName === 'code' || tagName === 'pre',
          isCell || tagName === 'td' || tagName === 'th',
        )
        if (child.tagName === 'p') children.push(...splitAtBlocks(child))
        else children.push(child)
      } else children.push(child)
    }
    parent.children = children as typeof parent.children
  }

  return (tree: Root) => restore(tree, false, false)
}

/** In table cells, bars are escaped even in formulas. */
function unescapeBars(markup: Markup): Markup {
  // Returns a copy, because repeated formulas share one entry, and the same source may also stand
  // outside of a table, where an escaped bar is a symbol of its own.
  return markup.type === 'math' ? { ...markup, latex: markup.latex.replaceAll('\\|', '|') } : markup
}

function createMarkupElement(markup: Markup): ElementContent {
  switch (markup.type) {
    case 'text':
      return { type: 'text', value: markup.source }
    case 'math': {
      // The formula travels as an encoded attribute without children. A display formula is a div,
      // which makes isBlock split the paragraph around it.
      const properties = {
        dataSornaMathSource: encodeURIComponent(markup.latex),
        dataSornaMathDisplay: markup.display ? '1' : '0',
      }
      return createElement(markup.display ? 'div' : 'span', properties)
    }
    case 'link': {
      const { href, alias } = markup
      const label: Text = { type: 'text', value: alias || t('links.defaultLabel') }
      return createElement('a', { href, dataSornaTitleMode: titleModeFor(alias) }, [label])
    }
    case 'embed':
      return createElement('div', { dataSornaBlockEmbed: markup.href })
    case 'video':
      return createElement('img', { src: markup.url, alt: `${videoAltPrefix}${markup.name}` })
  }
}

function createElement(tagName: string, properties: Element['properties'], children: ElementContent[] = []): Element {
  return {
    type: 'element',
    tagName,
    properties,
    children,
  }
}

/** Splits a paragraph at block elements, which can't be inside of paragraphs. */
function splitAtBlocks(paragraph: Element): ElementContent[] {
  // Paragraphs without blocks are kept as the same object.
  if (!paragraph.children.some(isBlock)) return [paragraph]
  const parts: ElementContent[] = []
  let inlineNodes: ElementContent[] = []
  // Closes the paragraph collected so far. Runs of nothing but white space are dropped, so a
  // formula on its own line leaves no empty paragraphs around it. All parts share the properties
  // of the original paragraph.
  function endParagraph(): void {
    const hasContent = inlineNodes.some((node) => node.type !== 'text' || node.value.trim())
    if (hasContent) parts.push({ ...paragraph, children: inlineNodes })
    inlineNodes = []
  }
  for (const child of paragraph.children) {
    if (isBlock(child)) {
      endParagraph()
      parts.push(child)
    } else inlineNodes.push(child)
  }
  endParagraph()
  return parts
}

/**
 * Ordinary images stay inline. Only those whose alternative text marks them as videos are blocks.
 */
function isBlock(node: ElementContent): boolean {
  return (
    node.type === 'element' &&
    (node.tagName === 'div' || (node.tagName === 'img' && String(node.properties.alt).startsWith(videoAltPrefix)))
  )
}
