/*
 * Builds notes from a seed, either as a rich text tree or as Markdown, and flattens a tree into
 * comparable lines. A seed becomes a hand of random helpers, which is passed down through the
 * block and line builders. They draw from one sequence, so adding, removing or reordering a roll
 * changes the notes of existing seeds. Footnote references are gathered in a shared array while
 * the blocks are built, and their definitions are appended afterwards. `seenIn` uses no chance: it
 * walks the tree and returns one string per visible line.
 */
import type { RichTextDocument, RichTextMark, RichTextNode } from './formats'
import { formatNoteLink, noteLinkHref, noteLinkLabel, noteLinkRel } from './noteLink'

/*
 * For tests: notes by chance, as people write them, with signs among their words that mean something in Markdown, HTML or
 * formulas. The same seed gives the same note. `seenIn` says what a reader sees of one, to compare it with what came back.
 */

const wordList = [
  'plum jam sugar kettle o’clock snow_white north-east 12 3.5 Nr. I’d e.g.',
  '果酱 三斤糖 慢火 明天 “好” 《红楼梦》 第1章 一、',
  'варенье сахар ёлка «да» в.т.ч. №5',
].map((words) => words.split(' '))

/**
 * Entries are split at plain blanks only, so none contains one, while the line separators U+2028
 * and U+2029 stay inside theirs. The filter drops the empty strings that a blank at the end
 * leaves.
 */
const signs = [
  '* ** *** _ __ __init__.py 2*3*4 a*b* *c _d_ snake_ ~ ~~ ~~x~~ == === a==b ==c== ` `` `x` ``` #x # ## 1. 2) - + > --- ***',
  '$ $5 $x$ $$ $$y$$ US$ a^2 ^ \\ \\\\ \\* C:\\dir\\ \\( \\[ { } {x} {:.x} | || a|b ! !! ![ [ ] [] [x] [ ] [1] [a][b] [a](b) [[ ]] [[x]]',
  '< > <- -> <b> </div> <br> <a> <title> <T> a<b <!-- --> <?php & &amp; &lt; &copy; &nbsp; &#42; AT&T @ a@b.org @me :smile: [^1] [^x] :',
  'www.a.org https://a.org/b_c_d https://a.org/x?y=1&z=*2* https://a.org/中文。 (https://a.org) 100% ... ' +
    '。 ， ！ （ ） 「 」 " \' ^blk_a [!note] ^^ %% // /* */ ---- | - : ⟦1⟧ red\u2028bicycle red\u2029bicycle ',
].flatMap((words) => words.split(' ').filter(Boolean))

const noteIds = ['0a1b2c3d-1111-4222-8333-444455556666', '1a1b2c3d-1111-4222-8333-444455556666']

/**
 * The order matters: pictures in rich text use the first two, and pictures in Markdown the second.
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

/** A whole number from 0 up to below `sides`. */
type Roll = (sides: number) => number

function dice(seed: number): Roll {
  // Adding 1 keeps seed 0 from starting with a state of 0.
  let state = Math.imul(seed + 1, 2654435761)
  return (sides) => {
    state = Math.imul(state ^ (state >>> 15), 2246822519) + 0x9e3779b9
    // `>>> 0` makes the value unsigned; a negative remainder would be no valid index.
    return ((state ^ (state >>> 13)) >>> 0) % sides
  }
}

function createHand(seed: number) {
  const roll = dice(seed)
  // The list must not be empty, since a remainder by 0 is NaN and the result would be undefined.
  const one = <T>(list: readonly T[]) => list[roll(list.length)] as T
  // Gives 1 to `most` entries, never none, which is why `words` can reduce without a start value.
  const many = <T>(most: number, make: () => T) => Array.from({ length: 1 + roll(most) }, make)
  /** Every so many times. */
  const rarely = (sides: number) => roll(sides) === 0
  // One in three is a sign. Otherwise a language is chosen before the word, so a short list counts
  // as much as a long one.
  const word = () => (rarely(3) ? one(signs) : one(one(wordList)))
  /** Mostly with blanks between its words. */
  const words = (most: number) => many(most, word).reduce((text, next) => text + (rarely(5) ? '' : ' ') + next)
  const plain = (most: number) => many(most, () => one(one(wordList))).join(' ')
  return { roll, one, many, rarely, words, plain }
}

type Hand = ReturnType<typeof createHand>

/** A note as the editor saves it: pictures stand in lines, and items and cells begin with a paragraph. */
export function randomRichText(seed: number): RichTextDocument {
  const hand = createHand(seed)
  const footnotes: string[] = []
  // Must run before the definitions are made, as it fills `footnotes`.
  const content = hand.many(6, () => block(hand, footnotes, 0))
  const notes = footnotes.map((identifier) => ({
    type: 'footnoteDefinition',
    attrs: { identifier, content: hand.plain(4) },
  }))
  return { type: 'doc', content: [...content, ...notes] }
}

function block(hand: Hand, footnotes: string[], depth: number): RichTextNode {
  const { roll, one, many, rarely } = hand
  const side = () => ({ textAlign: rarely(5) ? one(['center', 'right', 'justify']) : null })
  const paragraph = (): RichTextNode => ({ type: 'paragraph', attrs: side(), content: line(hand, footnotes) })

  function item(type: string, attrs?: Record<string, unknown>): RichTextNode {
    // These are built before the item's first paragraph, so their footnotes get lower numbers
    // although they stand below it.
    const others = rarely(4) ? many(2, () => block(hand, footnotes, depth + 1)) : []
    return { type, ...(attrs && { attrs }), content: [paragraph(), ...others] }
  }

  // From depth 2 on only 0 to 3 can be rolled, which all give a paragraph. This ends the nesting.
  switch (roll(depth > 1 ? 4 : 12)) {
    case 4:
      return { type: 'heading', attrs: { level: 1 + roll(6), ...side() }, content: line(hand, footnotes) }
    case 5:
      return { type: 'bulletList', content: many(3, () => item('listItem')) }
    case 6:
      return { type: 'orderedList', attrs: { start: one([1, 1, 3]) }, content: many(3, () => item('listItem')) }
    case 7:
      return { type: 'taskList', content: many(3, () => item('taskItem', { checked: rarely(2) })) }
    case 8:
      return { type: 'blockquote', content: many(2, () => block(hand, footnotes, depth + 1)) }
    case 9: {
      const text = one(codes)
      // An empty text gets no node, and the block then has no `content` at all.
      const content = text ? [{ type: 'text', text }] : undefined
      return { type: 'codeBlock', attrs: { language: one([null, 'js']) }, ...(content && { content }) }
    }
    case 10: {
      // Rolled once for the table, so that its rows have equally many cells.
      const columns = 1 + roll(3)
      const row = (type: string): RichTextNode => ({
        type: 'tableRow',
        content: Array.from({ length: columns }, () => ({ type, content: [paragraph()] })),
      })
      return { type: 'table', content: [row('tableHeader'), ...many(2, () => row('tableCell'))] }
    }
    case 11:
      return rarely(2) ? { type: 'horizontalRule' } : { type: 'mathBlock', attrs: { latex: one(formulas) } }
    default:
      return paragraph()
  }
}

function line(hand: Hand, footnotes: string[]): RichTextNode[] {
  const { roll, one, many, rarely, words, plain } = hand

  function marks(): RichTextMark[] {
    // A second mark of the same type is dropped, so a text has one or two different marks.
    return many(2, (): RichTextMark => {
      const type = one(['bold', 'italic', 'strike', 'underline', 'code', 'highlight', 'textStyle'])
      if (type === 'textStyle') return { type, attrs: { color: one(colours), fontSize: null } }
      return type === 'highlight' ? { type, attrs: { color: one([null, '#fef9c3']) } } : { type }
    }).filter(({ type }, index, all) => all.findIndex((mark) => mark.type === type) === index)
  }

  function link(): RichTextNode {
    const isNote = rarely(2)
    // Half of the note links carry the fixed label and the `auto` rel; the others have their own
    // words and the `alias` rel.
    const isTitle = isNote && rarely(2)
    const href = isNote ? noteLinkHref(one(noteIds), one([null, 'blk_0a1b2c3d'])) : one(addresses)
    const rel = isNote ? noteLinkRel(isTitle ? 'auto' : 'alias') : 'noopener noreferrer nofollow'
    const text = isTitle ? noteLinkLabel : words(3)
    return {
      type: 'text',
      text,
      marks: [...(rarely(5) ? [{ type: 'bold' }] : []), { type: 'link', attrs: { href, rel, target: '_blank' } }],
    }
  }

  function part(): RichTextNode {
    switch (roll(14)) {
      case 0:
      case 1:
      case 2:
        return { type: 'text', text: words(3), marks: marks() }
      case 3:
      case 4:
        return link()
      case 5:
        return { type: 'mathInline', attrs: { latex: one(formulas) } }
      case 6:
        return { type: 'image', attrs: { src: one(addresses.slice(0, 2)), alt: words(2), width: one([null, 180]) } }
      case 7:
        return { type: 'hardBreak' }
      case 8: {
        // Counts the references so far, so the first is 1. The definitions reuse these strings,
        // and each reference has exactly one.
        const identifier = String(footnotes.length + 1)
        footnotes.push(identifier)
        return { type: 'footnoteReference', attrs: { identifier } }
      }
      default:
        return { type: 'text', text: words(6) }
    }
  }

  // One part in three touches the next one without a blank. A link with the fixed label is exempt
  // and is always followed by one.
  const parts = many(5, part).flatMap((part) =>
    rarely(3) && part.text !== noteLinkLabel ? [part] : [part, { type: 'text', text: ' ' }],
  )
  // As people write down who said what.
  const start = rarely(8) ? `[${one(['1', 'a', '张三'])}]: ${plain(1)}` : plain(2)
  // In one of three cases no blank follows the first words, so that a mark or link can begin right
  // behind a letter. Empty texts are removed, as they may not become nodes of their own.
  return [{ type: 'text', text: start }, { type: 'text', text: one(['', ' ', ' ']) }, ...parts].filter(
    ({ text }) => text !== '',
  )
}

/** A note as people type it: most signs are meant, some are not. */
export function randomMarkdown(seed: number): string {
  const hand = createHand(seed)
  const { roll, one, many, rarely, words, plain } = hand
  const footnotes: string[] = []

  function inline(): string {
    switch (roll(13)) {
      case 0:
        return `**${plain(3)}**`
      case 1:
        return `*${plain(3)}*`
      case 2:
        return one([
          `~~${plain(2)}~~`,
          `==${plain(2)}==`,
          `<u>${plain(2)}</u>`,
          `<span style="color:#ef4444">红</span>`,
        ])
      case 3:
        return `\`${plain(2)}\``
      case 4:
        // The angle brackets let an address contain blanks and parentheses.
        return `[${plain(2)}](<${one(addresses)}>)`
      case 5:
        return formatNoteLink(one(noteIds), one([null, 'blk_0a1b2c3d']), one([null, plain(2), 'a [b] c']))
      case 6:
        return `$${one(formulas)}$`
      case 7:
        return `![${plain(2)}](${addresses[1]})`
      case 8:
        // Pushed first, so the length below is already the new number: the first footnote adds
        // `[^1]: …` and returns `[^1]`.
        footnotes.push(`[^${footnotes.length + 1}]: ${plain(4)}`)
        return `[^${footnotes.length}]`
      default:
        return words(6)
    }
  }

  // Begins with a plain word, so that a sign from `words` can't turn the start of the line into
  // another block.
  const text = () => `${plain(1)} ${many(4, inline).join(' ')}`
  // Indents the lines after the first, which the caller indents itself, and leaves empty lines
  // empty: `a\n\nb` becomes `a\n\n  b`.
  const indented = (block: string, indent: string) => block.replace(/\n(?=.)/g, `\n${indent}`)

  function paragraphs(depth: number): string {
    // Ends the nesting as in `block`: beyond depth 1 there are only plain lines.
    switch (roll(depth > 1 ? 4 : 11)) {
      case 4:
        return `${'#'.repeat(1 + roll(6))} ${text()}`
      case 5:
        return many(3, () => `- ${text()}${rarely(4) ? `\n\n  ${indented(paragraphs(depth + 1), '  ')}` : ''}`).join(
          '\n',
        )
      case 6:
        return many(3, text)
          .map((line, index) => `${index + 1}. ${line}`)
          .join('\n')
      case 7:
        return many(3, () => `- [${one(['x', ' '])}] ${text()}`).join('\n')
      case 8:
        // Empty lines get the sign too; without it the quote would end between its blocks.
        return many(2, () => paragraphs(depth + 1))
          .join('\n\n')
          .replace(/^/gm, '> ')
      case 9:
        // Fenced with tildes, because some of the codes contain backtick fences.
        return `~~~~js\n${one(codes)}\n~~~~`
      case 10:
        // Cells use `plain`, since a `|` among the signs would split them.
        return ['| a | b |', '| --- | :-: |', ...many(2, () => `| ${plain(2)} | **${plain(1)}** |`)].join('\n')
      default:
        // Joins two lines by a soft break or, with two blanks at the end, by a hard one.
        return many(2, text).join(one(['\n', '  \n']))
    }
  }

  const blocks = many(6, () => paragraphs(0))
  return [...blocks, ...footnotes].join('\n\n')
}

/**
 * What a person sees of a note, block by block: words with their looks, links, pictures, formulas, ticks. Not seen: whether
 * a blank is bold, a bare address is a link already, or a line ends with a break.
 */
export function seenIn(node: RichTextNode, parent?: RichTextNode): string[] {
  const { type, attrs = {}, content = [] } = node
  const lines: string[] = []
  let line = ''
  let looks = ''

  function show(text: string, marks: readonly RichTextMark[] = []): void {
    // Marks are sorted, so their order in the node makes no difference. Looks are written only
    // where they change, and only before a visible part: a bold `a b` and a plain ` c` give
    // `{bold}a b {}c`.
    const next = marks
      .filter(({ attrs }) => !isOwnAddress(text, attrs?.href))
      .map(({ type, attrs }) => [type, attrs?.href, attrs?.color].filter(Boolean).join(' '))
      .sort()
      .join(', ')
    for (const part of text.split(/(\s+)/)) {
      const isBlank = !part.trim()
      if (!isBlank && next !== looks) {
        line += `{${next}}`
        looks = next
      }
      // Any run of blanks counts as one, line breaks in code included.
      line += isBlank && part ? ' ' : part
    }
  }

  function endLine(): void {
    // A break at the end leaves `{bold}a {}⏎ `, which is cut to `{bold}a`.
    const text = line.replace(/(?:\s|⏎|\{\})+$/, '').replace(/\s+/g, ' ')
    if (text.trim()) lines.push(text.trim())
    line = ''
    // Each line states its looks afresh, whatever the one before ended with.
    looks = ''
  }

  for (const child of content) {
    const { attrs = {} } = child
    if (child.type === 'text') show(child.text ?? '', child.marks)
    else if (child.type === 'hardBreak') show(' ⏎ ')
    else if (child.type === 'image')
      show(
        `▣(${attrs.src} ${attrs.alt ?? ''} ${attrs.width ?? ''})`,
        child.marks?.filter(({ type }) => type === 'link'),
      )
    else if (child.type === 'mathInline') show(`ƒ(${attrs.latex})`)
    else if (child.type === 'footnoteReference') show(`^(${attrs.identifier})`)
    else {
      // Text before a nested block has to be closed first, or it would come after the block's
      // lines.
      endLine()
      lines.push(...seenIn(child, node))
    }
  }
  endLine()
  const traits = ['level', 'checked', 'start', 'language', 'latex', 'identifier', 'content', 'src', 'href', 'textAlign']
  // A column's titles stand as what is below them.
  const textAlign = parent?.type === 'tableHeader' ? null : (attrs.textAlign ?? parent?.attrs?.align)
  const seen: Record<string, unknown> = { ...attrs, textAlign }
  // `false` is kept, so an open task reads `taskItem false`; null, 0 and empty values are left
  // out. The names' fixed order makes that of the attributes irrelevant.
  const own = traits.flatMap((name) => (seen[name] || seen[name] === false ? [`${seen[name]}`] : []))
  const name = [type, ...own].join(' ')
  // Each level puts its name in front, as in `bulletList: listItem: paragraph: plum`. A block
  // without lines, such as a rule, is just its name.
  return type === 'doc' ? lines : lines.length > 0 ? lines.map((line) => `${name}: ${line}`) : [name]
}

const isOwnAddress = (text: string, href: unknown) =>
  typeof href === 'string' && [text, `https://${text}`, `http://${text}`, `mailto:${text}`].includes(href)
