/*
 * Builds random notes in two forms, a rich text tree and a Markdown string, and flattens a rich
 * text tree to comparable lines. Both builders draw each choice from one number sequence kept in a
 * closure, so an added, removed or reordered draw changes what follows it for the same seed. An
 * array of footnotes is passed down or captured while the blocks are made, and the definitions are
 * appended at the end. The flattening function draws nothing and calls itself for nested blocks,
 * each level putting its own name before the lines.
 */
import type { RichTextDocument, RichTextMark, RichTextNode } from './formats'
import { formatNoteLink, noteLinkHref, noteLinkLabel, noteLinkRel } from './noteLink'

/*
 * Test data: random notes with typical text, and with characters that have a meaning in Markdown, HTML or formulas. The
 * same seed returns the same note. `visibleContentOf` describes what is visible, to compare a note after a conversion.
 */

const wordList = [
  'plum jam sugar kettle o’clock snow_white north-east 12 3.5 Nr. I’d e.g.',
  '果酱 三斤糖 慢火 明天 “好” 《红楼梦》 第1章 一、',
  'варенье сахар ёлка «да» в.т.ч. №5',
].map((text) => text.split(' '))

/**
 * Splitting at blanks means that no entry contains one: `[ ]` yields `[` and `]`. The filter drops
 * the empty string that the trailing blank leaves. The separators U+2028 and U+2029 stay inside
 * their entries.
 */
const specialCharacters = [
  '* ** *** _ __ __init__.py 2*3*4 a*b* *c _d_ snake_ ~ ~~ ~~x~~ == === a==b ==c== ` `` `x` ``` #x # ## 1. 2) - + > --- ***',
  '$ $5 $x$ $$ $$y$$ US$ a^2 ^ \\ \\\\ \\* C:\\dir\\ \\( \\[ { } {x} {:.x} | || a|b ! !! ![ [ ] [] [x] [ ] [1] [a][b] [a](b) [[ ]] [[x]]',
  '< > <- -> <b> </div> <br> <a> <title> <T> a<b <!-- --> <?php & &amp; &lt; &copy; &nbsp; &#42; AT&T @ a@b.org @me :smile: [^1] [^x] :',
  'www.a.org https://a.org/b_c_d https://a.org/x?y=1&z=*2* https://a.org/中文。 (https://a.org) 100% ... ' +
    '。 ， ！ （ ） 「 」 " \' ^blk_a [!note] ^^ %% // /* */ ---- | - : ⟦1⟧ red\u2028bicycle red\u2029bicycle ',
].flatMap((text) => text.split(' ').filter(Boolean))

const noteIds = ['0a1b2c3d-1111-4222-8333-444455556666', '1a1b2c3d-1111-4222-8333-444455556666']

/**
 * The order matters: rich text images use the first two addresses, and Markdown pictures use the
 * second one.
 */
const addresses = [
  'https://a.org/',
  'https://a.org/b_(c)?d=1&e=2#f',
  'https://a.org/a b',
  'https://a.org/水浒（小说）',
  'mailto:a@b.org',
  '/api/attachments/0a1b2c3d-1111-4222-8333-444455557777',
]

const formulas = ['x', 'x_1^2', '\\frac{a}{b}', 'a < b', 'a|b', 'a \\& b', '\\text{果}', 'x^*', "f'(x)"]
/**
 * The empty entry leads to a code block without content.
 */
const codes = [
  'let x = 1',
  'a\n\n  b',
  '# no heading\n- no list',
  '`',
  '```\ninner\n```',
  '<b>&amp;</b>',
  '',
  '$x$ *y*\t|',
]
const colours = ['#ef4444', '#3b82f6']

/** Returns an integer from 0 to `count` - 1. */
type Random = (count: number) => number

/**
 * Each call of the returned function advances `state`. `count` must be positive, since a remainder
 * of division by 0 is NaN.
 */
function createRandom(seed: number): Random {
  let state = Math.imul(seed + 1, 2654435761)
  return (count) => {
    // The sum can exceed 32 bits, but stays an exact number, and the bitwise operators of the next
    // step cut it to 32 bits again.
    state = Math.imul(state ^ (state >>> 15), 2246822519) + 0x9e3779b9
    // `>>> 0` makes the value unsigned. A negative one would give a negative remainder and thus an
    // invalid index.
    return ((state ^ (state >>> 13)) >>> 0) % count
  }
}

function createGenerator(seed: number) {
  const random = createRandom(seed)
  // The list must not be empty, or the result is undefined in spite of the cast.
  const pick = <T>(list: readonly T[]) => list[random(list.length)] as T
  // Makes at least one element and at most `max`: `repeat(3, make)` returns 1 to 3.
  const repeat = <T>(max: number, make: () => T) => Array.from({ length: 1 + random(max) }, make)
  /** True in one of `count` cases. */
  const oneIn = (count: number) => random(count) === 0
  // One word in three is special. For the others, a script is picked before the word, so that the
  // longer lists aren't preferred.
  const word = () => (oneIn(3) ? pick(specialCharacters) : pick(pick(wordList)))
  /** Usually separated by blanks. */
  const words = (max: number) => repeat(max, word).reduce((text, next) => text + (oneIn(5) ? '' : ' ') + next)
  // Uses only `wordList`, which has no asterisks, brackets or backticks that could end the markup
  // around the text.
  const plain = (max: number) => repeat(max, () => pick(pick(wordList))).join(' ')
  return { random, pick, repeat, oneIn, words, plain }
}

type Generator = ReturnType<typeof createGenerator>

/** A document as the editor stores it: images are inline, and items and cells start with a paragraph. */
export function randomRichText(seed: number): RichTextDocument {
  const generator = createGenerator(seed)
  const footnotes: string[] = []
  const content = generator.repeat(6, () => block(generator, footnotes, 0))
  // Has to follow the creation of the blocks, which fill `footnotes`. Each reference thus gets one
  // definition.
  const notes = footnotes.map((identifier) => ({
    type: 'footnoteDefinition',
    attrs: { identifier, content: generator.plain(4) },
  }))
  return { type: 'doc', content: [...content, ...notes] }
}

/**
 * Adds the identifiers of new footnotes to `footnotes`. `depth` is 0 for blocks of the document
 * and grows by one inside items and quotes.
 */
function block(generator: Generator, footnotes: string[], depth: number): RichTextNode {
  const { random, pick, repeat, oneIn } = generator
  const alignment = () => ({ textAlign: oneIn(5) ? pick(['center', 'right', 'justify']) : null })
  const paragraph = (): RichTextNode => ({ type: 'paragraph', attrs: alignment(), content: line(generator, footnotes) })

  function item(type: string, attrs?: Record<string, unknown>): RichTextNode {
    // One item in four gets one or two further blocks after its paragraph.
    const others = oneIn(4) ? repeat(2, () => block(generator, footnotes, depth + 1)) : []
    return { type, ...(attrs && { attrs }), content: [paragraph(), ...others] }
  }

  // Ends the recursion: from depth 2 on, only 0 to 3 are drawn, which all lead to a paragraph.
  switch (random(depth > 1 ? 4 : 12)) {
    case 4:
      return { type: 'heading', attrs: { level: 1 + random(6), ...alignment() }, content: line(generator, footnotes) }
    case 5:
      return { type: 'bulletList', content: repeat(3, () => item('listItem')) }
    case 6:
      return { type: 'orderedList', attrs: { start: pick([1, 1, 3]) }, content: repeat(3, () => item('listItem')) }
    case 7:
      return { type: 'taskList', content: repeat(3, () => item('taskItem', { checked: oneIn(2) })) }
    case 8:
      return { type: 'blockquote', content: repeat(2, () => block(generator, footnotes, depth + 1)) }
    case 9: {
      const text = pick(codes)
      // An empty code gets no `content` at all instead of a text node without text.
      const content = text ? [{ type: 'text', text }] : undefined
      return { type: 'codeBlock', attrs: { language: pick([null, 'js']) }, ...(content && { content }) }
    }
    case 10: {
      // Drawn once per table, so that all its rows have the same number of cells.
      const columns = 1 + random(3)
      const row = (type: string): RichTextNode => ({
        type: 'tableRow',
        content: Array.from({ length: columns }, () => ({ type, content: [paragraph()] })),
      })
      return { type: 'table', content: [row('tableHeader'), ...repeat(2, () => row('tableCell'))] }
    }
    case 11:
      return oneIn(2) ? { type: 'horizontalRule' } : { type: 'mathBlock', attrs: { latex: pick(formulas) } }
    default:
      return paragraph()
  }
}

function line(generator: Generator, footnotes: string[]): RichTextNode[] {
  const { random, pick, repeat, oneIn, words, plain } = generator

  // Returns one or two marks. If the same type is drawn twice, only the first is kept, so a text
  // never has two colours from `textStyle`.
  function marks(): RichTextMark[] {
    return repeat(2, (): RichTextMark => {
      const type = pick(['bold', 'italic', 'strike', 'underline', 'code', 'highlight', 'textStyle'])
      if (type === 'textStyle') return { type, attrs: { color: pick(colours), fontSize: null } }
      return type === 'highlight' ? { type, attrs: { color: pick([null, '#fef9c3']) } } : { type }
    }).filter(({ type }, index, all) => all.findIndex((mark) => mark.type === type) === index)
  }

  function link(): RichTextNode {
    const isNote = oneIn(2)
    // Only links to notes can show a title. Their `rel` and their text must both say so, hence the
    // same condition below.
    const isTitle = isNote && oneIn(2)
    const href = isNote ? noteLinkHref(pick(noteIds), pick([null, 'blk_0a1b2c3d'])) : pick(addresses)
    const rel = isNote ? noteLinkRel(isTitle ? 'auto' : 'alias') : 'noopener noreferrer nofollow'
    const text = isTitle ? noteLinkLabel : words(3)
    return {
      type: 'text',
      text,
      marks: [...(oneIn(5) ? [{ type: 'bold' }] : []), { type: 'link', attrs: { href, rel, target: '_blank' } }],
    }
  }

  function inlineNode(): RichTextNode {
    switch (random(14)) {
      case 0:
      case 1:
      case 2:
        return { type: 'text', text: words(3), marks: marks() }
      case 3:
      case 4:
        return link()
      case 5:
        return { type: 'mathInline', attrs: { latex: pick(formulas) } }
      case 6:
        return { type: 'image', attrs: { src: pick(addresses.slice(0, 2)), alt: words(2), width: pick([null, 180]) } }
      case 7:
        return { type: 'hardBreak' }
      case 8: {
        // The array is shared by all blocks, so numbers continue through the document: after two
        // footnotes, the next one is "3".
        const identifier = String(footnotes.length + 1)
        footnotes.push(identifier)
        return { type: 'footnoteReference', attrs: { identifier } }
      }
      default:
        return { type: 'text', text: words(6) }
    }
  }

  // Two of three nodes are followed by a blank; the rest touch their neighbour. A link with the
  // title label always gets the blank.
  const parts = repeat(5, inlineNode).flatMap((inlineNode) =>
    oneIn(3) && inlineNode.text !== noteLinkLabel ? [inlineNode] : [inlineNode, { type: 'text', text: ' ' }],
  )
  // The start looks like a link definition, as in "[1]: Anna".
  const start = oneIn(8) ? `[${pick(['1', 'a', '张三'])}]: ${plain(1)}` : plain(2)
  // Each line starts with visible text, even if its first inline node is an image or a break. The
  // filter removes the middle node if an empty string was picked.
  return [{ type: 'text', text: start }, { type: 'text', text: pick(['', ' ', ' ']) }, ...parts].filter(
    ({ text }) => text !== '',
  )
}

/** A note as users type it, with intended and accidental markup. */
export function randomMarkdown(seed: number): string {
  const generator = createGenerator(seed)
  const { random, pick, repeat, oneIn, words, plain } = generator
  const footnotes: string[] = []

  function inline(): string {
    switch (random(13)) {
      case 0:
        return `**${plain(3)}**`
      case 1:
        return `*${plain(3)}*`
      case 2:
        return pick([
          `~~${plain(2)}~~`,
          `==${plain(2)}==`,
          `<u>${plain(2)}</u>`,
          `<span style="color:#ef4444">红</span>`,
        ])
      case 3:
        return `\`${plain(2)}\``
      case 4:
        return `[${plain(2)}](<${pick(addresses)}>)`
      case 5:
        return formatNoteLink(pick(noteIds), pick([null, 'blk_0a1b2c3d']), pick([null, plain(2), 'a [b] c']))
      case 6:
        return `$${pick(formulas)}$`
      case 7:
        return `![${plain(2)}](${addresses[1]})`
      case 8:
        // The number is read before the push adds an entry, and the next line reads the length
        // after it, so both are the same: 1 for the first footnote.
        footnotes.push(`[^${footnotes.length + 1}]: ${plain(4)}`)
        return `[^${footnotes.length}]`
      default:
        return words(6)
    }
  }

  const text = () => `${plain(1)} ${repeat(4, inline).join(' ')}`
  // Leaves the first line and empty lines as they are: with two blanks, `a`, an empty line and `b`
  // become `a`, an empty line and `  b`.
  const indented = (block: string, indent: string) => block.replace(/\n(?=.)/g, `\n${indent}`)

  function paragraphs(depth: number): string {
    // As in `block`, nesting ends at depth 2, where only the default case is left.
    switch (random(depth > 1 ? 4 : 11)) {
      case 4:
        return `${'#'.repeat(1 + random(6))} ${text()}`
      case 5:
        return repeat(3, () => `- ${text()}${oneIn(4) ? `\n\n  ${indented(paragraphs(depth + 1), '  ')}` : ''}`).join(
          '\n',
        )
      case 6:
        return repeat(3, text)
          .map((line, index) => `${index + 1}. ${line}`)
          .join('\n')
      case 7:
        return repeat(3, () => `- [${pick(['x', ' '])}] ${text()}`).join('\n')
      case 8:
        return repeat(2, () => paragraphs(depth + 1))
          .join('\n\n')
          .replace(/^/gm, '> ')
      case 9:
        // The fence uses tildes because some of the codes contain backtick fences.
        return `~~~~js\n${pick(codes)}\n~~~~`
      case 10:
        return ['| a | b |', '| --- | :-: |', ...repeat(2, () => `| ${plain(2)} | **${plain(1)}** |`)].join('\n')
      default:
        // Two blanks before the line break make it a hard break in Markdown; without them it is a
        // soft one.
        return repeat(2, text).join(pick(['\n', '  \n']))
    }
  }

  const blocks = repeat(6, () => paragraphs(0))
  return [...blocks, ...footnotes].join('\n\n')
}

/** The visible content of each block, except formatted blanks, links equal to their text, and final line breaks. */
export function visibleContentOf(node: RichTextNode, parent?: RichTextNode): string[] {
  const { type, attrs = {}, content = [] } = node
  const lines: string[] = []
  let line = ''
  let formatting = ''

  function addText(text: string, marks: readonly RichTextMark[] = []): void {
    // Describes the marks by type, address and colour, sorted so that their order makes no
    // difference. Other attributes, such as `rel` and `fontSize`, are ignored.
    const next = marks
      .filter(({ attrs }) => !isTextOfLink(text, attrs?.href))
      .map(({ type, attrs }) => [type, attrs?.href, attrs?.color].filter(Boolean).join(' '))
      .sort()
      .join(', ')
    // The group in the pattern keeps the blanks as parts. A change of marks is written only before
    // visible text: bold `a b` after plain text gives `{bold}a b`, and a bold blank leaves no
    // trace.
    for (const part of text.split(/(\s+)/)) {
      const isBlank = !part.trim()
      if (!isBlank && next !== formatting) {
        line += `{${next}}`
        formatting = next
      }
      line += isBlank && part ? ' ' : part
    }
  }

  function endLine(): void {
    // A final break after bold text gives `{bold}a {}⏎ `, which becomes `{bold}a`.
    const text = line.replace(/(?:\s|⏎|\{\})+$/, '').replace(/\s+/g, ' ')
    if (text.trim()) lines.push(text.trim())
    line = ''
    formatting = ''
  }

  for (const child of content) {
    const { attrs = {} } = child
    if (child.type === 'text') addText(child.text ?? '', child.marks)
    else if (child.type === 'hardBreak') addText(' ⏎ ')
    else if (child.type === 'image')
      addText(
        `▣(${attrs.src} ${attrs.alt ?? ''} ${attrs.width ?? ''})`,
        child.marks?.filter(({ type }) => type === 'link'),
      )
    else if (child.type === 'mathInline') addText(`ƒ(${attrs.latex})`)
    else if (child.type === 'footnoteReference') addText(`^(${attrs.identifier})`)
    else {
      // Text collected so far must be stored before the lines of a nested block, or the order
      // would change.
      endLine()
      lines.push(...visibleContentOf(child, node))
    }
  }
  endLine()
  const names = ['level', 'checked', 'start', 'language', 'latex', 'identifier', 'content', 'src', 'href', 'textAlign']
  // Header cells have the alignment of their column.
  const textAlign = parent?.type === 'tableHeader' ? null : (attrs.textAlign ?? parent?.attrs?.align)
  const shown: Record<string, unknown> = { ...attrs, textAlign }
  // False is kept, so that an open task differs from a node without the attribute. Null, 0 and
  // empty strings are left out.
  const values = names.flatMap((name) => (shown[name] || shown[name] === false ? [`${shown[name]}`] : []))
  const name = [type, ...values].join(' ')
  // Names pile up from the outside in, as in `bulletList: listItem: paragraph: a`. A block without
  // lines returns its name, so that losing a rule or an empty paragraph is noticed.
  return type === 'doc' ? lines : lines.length > 0 ? lines.map((line) => `${name}: ${line}`) : [name]
}

const isTextOfLink = (text: string, href: unknown) =>
  typeof href === 'string' && [text, `https://${text}`, `http://${text}`, `mailto:${text}`].includes(href)
