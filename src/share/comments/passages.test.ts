/*
 * Checks that a commented passage stays with its words while the text around and inside it is
 * edited, deleted, restored or typed anew. The cases are plain strings with brackets around the
 * passage. `follow` removes the brackets, leads the passage through the texts one diff at a time,
 * and puts brackets where it ended up, so that a result can be compared as a string. The last test
 * skips the tracking and searches for the quote directly.
 */
import { expect, it } from 'vitest'
import { buildCommentAnchor } from './anchor'
import { type BlockText, diffTexts, followPassage, type Passage } from './passages'
import { relocateAnchorQuote } from './relocate'

/** Brackets mark the passage. */
function read(marked: string): { text: string; passage: Passage } {
  // The closing bracket's index is one too high once the opening one is removed. In "Only [what]
  // is", the brackets are at 5 and 10, so the passage is 5 to 9 in "Only what is".
  const [start, end] = [marked.indexOf('['), marked.indexOf(']') - 1]
  const text = marked.replace(/[[\]]/g, '')
  return {
    text,
    passage: { now: buildCommentAnchor({ editor: 'markdown', documentText: text, start, end }), past: [] },
  }
}

/**
 * A deleted passage gives the text without brackets, which is how the cases expect a deletion.
 */
function show(text: string, { now }: Passage): string {
  if (!now) return text
  const end = now.start + now.quote.length
  return `${text.slice(0, now.start)}[${text.slice(now.start, end)}]${text.slice(end)}`
}

/** `¶` separates the blocks of a rich text. */
function readBlocks(marked: string): BlockText {
  // "Sea.¶Old plan." becomes the text "Sea.Old plan." with block starts 0 and 4. The separator
  // itself never counts as a character.
  const blocks = marked.split('¶')
  return { text: blocks.join(''), blockStarts: blocks.map((_, index) => blocks.slice(0, index).join('').length) }
}

function follow(first: string, ...texts: readonly string[]): string {
  // The separators are removed first, so that the passage's offsets fit the joined text of the
  // blocks.
  let { passage } = read(first.replaceAll('¶', ''))
  let before = readBlocks(first.replace(/[[\]]/g, ''))
  for (const next of texts.map(readBlocks)) {
    // Each step needs the passage from the step before, including its `past`, and a diff between
    // exactly these two texts.
    passage = followPassage(passage, diffTexts(before, next))
    before = next
  }
  return show(before.text, passage)
}

// The third column serves twice: without brackets it is the edited text, with them the expected
// result. Letters typed directly at the ends stay outside the passage, while those typed inside
// extend it. If the passage is deleted, equal words elsewhere don't replace it.
it.each([
  ['words typed inside', 'Only [what is sure] may go.', 'Only [what is really sure] may go.'],
  ['words typed before it', 'Only [what is sure] may go.', 'Only then [what is sure] may go.'],
  ['words typed behind it', 'Only [what is sure] may go.', 'Only [what is sure] now may go.'],
  ['letters typed at its ends', 'Only [what is sure] may go.', 'Only so[what is sure]ly may go.'],
  ['the same word typed before it', 'See [the plan].', 'See the [the plan].'],
  ['Chinese typed inside', '只有[已经确认的]内容可以删除。', '只有[已经由大家确认的]内容可以删除。'],
  ['Chinese typed beside it', '只有[确认的]内容。', '只有大家[确认的]全部内容。'],
  ['marks of bold inside', 'Only [what is sure] may go.', 'Only [what **is** sure] may go.'],
  ['marks of bold around one word', 'Only [what] is sure.', 'Only **[what]** is sure.'],
  ['a paragraph that is split', 'Only [what is sure] may go.', 'Only [what\n\nis sure] may go.'],
  ['another first word', 'Only [what is sure] may go.', 'Only [all is sure] may go.'],
  ['several changes at once', 'One. Only [what is sure] may go.', 'One, two. Only [what is now sure] can go away.'],
  ['its end deleted with what follows', 'Only [what is sure] may go.', 'Only [what is] go.'],
  ['the second of two', 'the plan, [the plan], the plan', 'the plan, [the big plan], the plan'],
  ['a line like it that was deleted before it', 'Same.\n[Same.]\nEnd.', '[Same.]\nEnd.'],
  [
    'a paragraph of rich text deleted',
    'One: it is so.[Two: it is so.]Three: it is so.',
    'One: it is so.Three: it is so.',
  ],
  ['the same, within it', 'One: it is so.Two: [it is so].Three: it is so.', 'One: it is so.Three: it is so.'],
  ['all of it deleted', 'Only [what is sure] may go. What is sure?', 'Only may go. What is sure?'],
])('moves the passage along with %s', (_, before, after) => {
  expect(follow(before, after.replace(/[[\]]/g, ''))).toBe(after)
})

// The texts are the states between the original and the undo. The passage must come back whole,
// whether it vanished in one step or shrank over several.
it.each([
  ['all at once', ['Only  may go.']],
  ['by its end', ['Only what may go.']],
  ['letter by letter', ['Only what is may go.', 'Only wh may go.', 'Only w may go.', 'Only  may go.']],
])('restores the passage when an undo follows a deletion %s', (_, texts) => {
  expect(follow('Only [what is sure] may go.', ...texts, 'Only what is sure may go.')).toBe(
    'Only [what is sure] may go.',
  )
})

// `saved` holds the half-typed states in between, each followed as a step of its own. The passage
// should grow with the new words, but end before a following sentence, line or block.
it.each([
  ['a sentence', 'So: [It was.] Yes.', ['So: A Yes.', 'So: All  Yes.', 'So: All is w Yes.'], 'So: [All is well.] Yes.'],
  ['a sentence before a new one', 'So: [It was.]', ['So: I', 'So: It is. A'], 'So: [It is.] And on'],
  ['a Chinese sentence', '只有[这些。]其他', ['只有我们的其他', '只有我们的目的其他'], '只有[我们的目的。]其他'],
  ['a line before a new one', '[Old plan]', ['New pl'], '[New plan]\nWe start'],
  ['a word while others write elsewhere', 'a [b c] d', ['a b x d', 'New: a b x d!'], 'New: a [b x y] d!'],
  ['a word, but not what follows after a change beyond it', 'a [b c] d e', ['a b x d e', 'a b z e'], 'a [b] z y e'],
  ['a block while others write in the one above', 'Sea.¶[Old plan.]', ['Sea. So¶New'], 'Sea. So it is¶[New house.]'],
  ['a block before a similar one', '[Costs of the sea]¶At the sea', ['Price¶At the sea'], '[Price of it]¶At the sea'],
])('saves do not end the passage while an author types it anew: %s', (_, first, saved, expected) => {
  // `show` prints the blocks joined, so the separators are removed from the expected text, too.
  expect(follow(first, ...saved, expected.replace(/[[\]]/g, ''))).toBe(expected.replaceAll('¶', ''))
})

// In the first case, the equal sentence was there all along, so it isn't taken for the deleted
// one. In the second, the words appear anew at the end, which counts as pasting them.
it('follows a passage that is cut and pasted, but never jumps to equal text elsewhere', () => {
  expect(follow('It is so. Then [It is so.] End.', 'It is so. Then End.', 'It is so. The End.')).toBe(
    'It is so. The End.',
  )
  expect(follow('One [two and three] four.\nEnd.', 'One  four.\nEnd.', 'One  four.\nEnd. two and three')).toBe(
    'One  four.\nEnd. [two and three]',
  )
})

// Here the anchor of the original sentence meets the changed text without any diff. In the second
// case, 400 times "New. " shifts the passage by 2000 characters, from offset 5 to 2005, so its old
// position is of little help.
it.each([
  ['words inside', 'Only what is really sure may go. So what is sure?', 'what is really sure'],
  ['words inside and much above', `${'New. '.repeat(400)}Only what is really sure may go.`, 'what is really sure'],
  ['nothing of it', 'Only may go. Nothing else is here.', undefined],
])('locates the passage in a text that was changed without tracking, with %s', (_, text, expected) => {
  const { now } = read('Only [what is sure] may go.').passage
  const match = relocateAnchorQuote(text, now!)
  expect(match ? text.slice(match.start, match.end) : undefined).toBe(expected)
})
