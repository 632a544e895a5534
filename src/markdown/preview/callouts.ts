/*
 * Rewrites the tree of a parsed note in place, in four walks. Attribute lists are removed before
 * video links are looked for, so a link still counts as directly below its video when such a list
 * stood between them. Callouts stay quotes in the tree and only gain `hProperties`, which become
 * properties of the HTML element.
 */
import type { Blockquote, Paragraph, PhrasingContent, Root, RootContent } from 'mdast'
import { visit } from 'unist-util-visit'
import { calloutKindOf, calloutTitle } from '@/content/callouts'
import { videoLinkLabel } from '@/content/schema/video'

/**
 * Extensions of Markdown blocks: quotes starting with `[!kind]` are callouts, attribute lists and the fallback links
 * below videos are hidden, and spaces before hidden block markers don't cause line breaks.
 */
export function remarkNoteBlocks({ source }: { source: string }): (tree: Root) => void {
  return (tree: Root) => {
    visit(tree, 'paragraph', (paragraph, index, parent) => {
      if (!parent || index === undefined || !/^\s*\{:[^}]*\}\s*$/.test(textOf(paragraph))) return
      parent.children.splice(index, 1)
      // The next sibling has moved into this index, so the walk must continue here or it would
      // skip that sibling.
      return index
    })
    visit(tree, 'paragraph', (paragraph, index, parent) => {
      if (parent && index && isVideoLink(paragraph, parent.children[index - 1])) {
        // Replacing the node instead of removing it keeps the indexes of its siblings, so this
        // walk can go on normally.
        parent.children[index] = { type: 'html', value: '' }
      }
    })
    visit(tree, 'blockquote', convertToCallout)
    visit(tree, 'break', (node, index, parent) => {
      const { start, end } = node.position ?? {}
      // A break node doesn't contain the characters it was made from, so they are read from
      // `source`. This needs the parsed text and `source` to have the same offsets.
      if (!parent || index === undefined || !source.slice(start?.offset, end?.offset).includes('^blk_')) return
      parent.children[index] = { type: 'text', value: '\n' }
    })
  }
}

/** Whether a paragraph is the fallback link below a video. */
function isVideoLink({ children }: Paragraph, previous: RootContent | undefined): boolean {
  const [link] = children
  return (
    previous?.type === 'html' &&
    previous.value.includes('data-video-platform=') &&
    link?.type === 'link' &&
    textOf(link) === videoLinkLabel
  )
}

/**
 * Leaves the quote as it is unless it starts with text that names a known kind. For `[!note]-
 * Plan` followed by a line `Body`, the match gives the kind `note`, the fold sign `-` and the
 * title `Plan`, and `Body` remains as the text of the first paragraph.
 */
function convertToCallout(quote: Blockquote): void {
  const first = quote.children[0]
  const head = first?.type === 'paragraph' ? first.children[0] : undefined
  if (first?.type !== 'paragraph' || head?.type !== 'text') return
  const match = /^\s*\[!([\w-]+)\]([+-]?)[ \t]*([^\n]*)(\n?)/.exec(head.value)
  const type = match && calloutKindOf(match[1] as string)
  if (!match || !type) return
  const [start, , fold, text = '', lineBreak] = match
  head.value = head.value.slice(start.length)
  // Without a line break in this text node, the title goes on in the following nodes: `[!tip] Read
  // **this** now` matches only `Read `, and `takeFirstLine` adds `this now`.
  const title = (text + (lineBreak ? '' : takeFirstLine(first))).trim()
  // Drops the first paragraph if only blank text is left, but keeps one with, for example, just an
  // image.
  if (!first.children.some((child) => textOf(child).trim() || child.type !== 'text')) quote.children.shift()
  quote.data = {
    hProperties: {
      dataCalloutType: type,
      dataCalloutTitle: title || calloutTitle(type),
      ...(fold && { dataCalloutFold: fold === '+' ? 'expanded' : 'collapsed' }),
    },
  }
}

/**
 * Removes the first line from the paragraph and returns its text without formatting. Line feeds
 * are looked for only in direct text children, so a formatted part that spans two lines goes into
 * the title as a whole.
 */
function takeFirstLine(paragraph: Paragraph): string {
  let line = ''
  while (paragraph.children.length > 0) {
    const child = paragraph.children[0] as PhrasingContent
    if (child.type === 'break') {
      paragraph.children.shift()
      return line
    }
    if (child.type === 'text' && child.value.includes('\n')) {
      const end = child.value.indexOf('\n')
      line += child.value.slice(0, end)
      child.value = child.value.slice(end + 1)
      return line
    }
    line += textOf(child)
    paragraph.children.shift()
  }
  return line
}

export function textOf(node: { value?: string; children?: readonly unknown[] } | object): string {
  const { value, children } = node as { value?: string; children?: readonly object[] }
  return value ?? children?.map(textOf).join('') ?? ''
}
