/*
 * Checks the rules that decide what happens to a text when it is queued, meets a newer server text
 * or is compared with a saved one. Most tests are tables whose row names complete the sentence
 * begun by the group or test. Payloads and ancestries are passed in directly, without server or
 * database. Only the test of late saves goes through texts remembered per note, so its calls must
 * keep their order.
 */
import { describe, expect, it } from 'vitest'
import type { Note } from '@/api/records'
import {
  ancestryOfText,
  extendAncestry,
  mergeBaseOf,
  mergeNoteTitle,
  mergeNoteTitleUnlessOlder,
  rememberOwnText,
  rememberSentText,
} from './mergeBase/ancestry'
import type { Ancestry, MergedText, NotePayload } from './mergeBase/ancestryRecords'
import type { OfflineQueueItem } from './queue/items'
import { checkDraftDelivered, decideEnqueue, decideRebase } from './rules'

/** The ancestry of a text that is based on the first of these, with the others as earlier versions. */
function grownFrom(base: { title?: string; content?: string }, ...passed: NotePayload[]): Ancestry {
  // `grownFrom({}, { content: 'a' })` is a text that began empty under the title "Name" and was
  // "a" at some time. Fields missing in `base` get these defaults.
  return extendAncestry({ base: mergeBaseOf({ title: 'Name', content: '', ...base }), passed: [] }, ...passed)
}

describe('adding a text to the queue', () => {
  type Write = Partial<OfflineQueueItem>
  // `more` is spread last, so a `body` in a row replaces the whole default body, including its
  // version.
  const write = (body: NotePayload, more: Write = {}) =>
    ({ type: 'updateNote', noteId: 'n1', page: 'A', body, ...more }) as OfflineQueueItem
  // The conflict was with version 3: a next text on version 2 is still held back, while one on
  // version 3 has seen the server's text.
  const conflict = { conflict: true, serverVersion: 3 }
  const passed = (content: string) => ({ ancestry: grownFrom({}, { content }) })
  // Columns: name, expected rule, changes to the waiting write, changes to the next one. Without
  // changes, "a" waits and "b" follows, both from page A on version 2, which gives "merged".
  it.each<[string, string, Write, Write]>([
    ['whose note is not created yet', 'joinsCreate', { type: 'createNote' }, {}],
    ['of another page than the new note', 'added', { type: 'createNote', page: 'B' }, {}],
    ['that continues one in conflict', 'heldInConflict', conflict, { body: { content: 'b', version: 2 } }],
    ['based on the server’s text after a conflict', 'added', conflict, { body: { content: 'b', version: 3 } }],
    ['that was written before', 'goesFirst', {}, { body: { content: 'b', version: 1 } }],
    ['on the same version', 'merged', {}, {}],
    [
      'on a newer version that includes the first',
      'merged',
      {},
      { body: { content: 'b', version: 3 }, ...passed('a') },
    ],
    ['on a newer version, read again', 'added', {}, { body: { content: 'b', version: 3 } }],
    ['that is the same on a newer version', 'merged', {}, { body: { content: 'a', version: 3 } }],
    ['of another page', 'added', {}, { page: 'B' }],
  ])('%s', (_, rule, waiting, next) => {
    const queue = [write({ content: 'a', version: 2 }, waiting)]
    // On version 3, "b" is merged only if its ancestry contains the waiting "a". Without that
    // proof, it is added separately.
    expect(decideEnqueue(queue, write({ content: 'b', version: 2 }, next)).rule).toBe(rule)
  })

  it('queues two titles separately, unless one is based on the other', () => {
    const queue = [write({ title: 'One' })]
    expect(decideEnqueue(queue, write({ title: 'Two' })).rule).toBe('added')
    // This ancestry shows that "One two" grew from the waiting "One", so the two can become one
    // write. "Two" has no such link.
    const ancestry = grownFrom({}, { title: 'One' })
    expect(decideEnqueue(queue, write({ title: 'One two' }, { ancestry })).rule).toBe('merged')
  })
})

describe('rebasing a text on a newer one', () => {
  // Every row meets this note. The payloads differ from it in content, format or title.
  const server = { id: 'n1', title: 'Name', content: 'theirs', contentFormat: 'markdown', version: 5 } as Note
  // Stands in for a merge result, so that the rows test the decision and not the merging of texts.
  // `isDelivered` means that the newer text already has everything.
  const joined = (content: string, isDelivered = false): MergedText => ({ content, contentText: content, isDelivered })
  const alone = { isUnattended: true }
  // Columns: name, expected rules, outcome, own payload, its ancestry, circumstances. "mine" goes
  // on because "theirs" is among its own earlier versions. "a" equals its base and is delivered if
  // unattended, but conflicts in an open editor. A `merge` that returns null is a conflict too.
  it.each<[string, string[], string, NotePayload, Ancestry, Parameters<typeof decideRebase>[3]]>([
    ['its own, from before', ['goesOn'], 'send', { content: 'mine' }, grownFrom({}, { content: 'theirs' }), alone],
    ['and equals its base', ['untouched'], 'delivered', { content: 'a' }, grownFrom({ content: 'a' }), alone],
    [
      'and equals its base in an open editor, which would overwrite the newer one',
      ['clashes'],
      'conflict',
      { content: 'a' },
      grownFrom({ content: 'a' }),
      { isUnattended: false },
    ],
    [
      'that has a word which was removed again',
      ['takenBack'],
      'send',
      { content: 'a' },
      grownFrom({ content: 'a' }),
      { ...alone, merge: () => joined('theirs without it') },
    ],
    ['beside it', ['joined'], 'send', { content: 'b' }, grownFrom({}), { ...alone, merge: () => joined('both') }],
    [
      'that has it',
      ['arrived'],
      'delivered',
      { content: 'b' },
      grownFrom({}),
      { ...alone, merge: () => joined('', true) },
    ],
    ['in the same place', ['clashes'], 'conflict', { content: 'b' }, grownFrom({}), { ...alone, merge: () => null }],
    [
      'in the format that it had before',
      ['clashes'],
      'conflict',
      { content: 'mine', contentFormat: 'tiptap-json' },
      grownFrom({}, { content: 'theirs' }),
      alone,
    ],
  ])('%s', (_, rules, kind, payload, ancestry, meeting) => {
    const met = decideRebase(payload, ancestry, server, meeting)
    // Of each decision only the rule is compared, in the order in which they were made.
    expect([met.decisions.map(([, rule]) => rule), met.kind]).toEqual([rules, kind])
  })

  it('does not change the format of others’ text when only the title is new', () => {
    const named: NotePayload = { title: 'New name', contentFormat: 'tiptap-json' }
    const met = decideRebase(named, grownFrom({}), server, alone)
    expect(met).toMatchObject({ kind: 'send', payload: { title: 'New name', version: 5 } })
    // The payload has no content, so sending its format would label the others' markdown text as
    // rich text.
    expect(met).not.toHaveProperty('payload.contentFormat')
  })

  it('merges a title on its own merge base, whatever the local copy has', () => {
    // The title was typed on version 2, while the local copy is still at version 1 with "Old". The
    // older copy must not take "colleague" out of the typed title.
    const typed = { ancestry: grownFrom({ title: 'Old colleague' }), baseVersion: 2 }
    expect(mergeNoteTitleUnlessOlder({ id: 'n1', title: 'Old', version: 1 }, 'Old colleague mine', typed)).toBe(
      'Old colleague mine',
    )
  })

  // Columns: name, base title, words taken in from another window, own title, the others' title,
  // expected result. In the first row, both titles contain "Anna", which must appear once. In the
  // second, the others don't have it yet, so the own title still contributes it.
  it.each([
    ['in one piece', 'Old', ['Anna'], 'Old one two Anna four', 'Old five Anna six', 'Old five Anna six one two four'],
    ['before they are sent', 'Old', ['Anna'], 'Old one Anna', 'Old five', 'Old five one Anna'],
    ['at the start', 'Plan', ['Anna'], 'Plan Anna one two three', 'Plan four Anna', 'Plan four Anna one two three'],
    [
      'beside one that was already sent',
      'Plan Anna',
      ['Anna Bert'],
      'Plan Anna Bert one',
      'Plan Anna Bert',
      'Plan Anna Bert one',
    ],
    [
      'one of them also typed here',
      'Plan',
      ['for Anna'],
      'Plan for Anna for Bert',
      'Plan for Anna',
      'Plan for Anna for Bert',
    ],
  ])('does not duplicate title words that another window sends itself: %s', (...row) => {
    const [, title, takenIn, own, others, joined] = row
    // The row's title becomes the merge base, and `others` is the title that the server's note has
    // now.
    expect(mergeNoteTitle({ id: 'n1', title: others }, own, { ...grownFrom({ title }), takenIn })).toBe(joined)
  })

  it.each([
    [
      'arrived in another order',
      ['Anna', 'Anna Bert'],
      'Plan Anna Bert one',
      'Plan Anna one Bert',
      'Plan Anna one Bert',
    ],
    ['been continued here', ['five Ann'], 'Plan five Anna', 'Plan one five Ann six', 'Plan one five Anna six'],
  ])('does not duplicate title words of another window that have %s', (_, takenIn, own, others, joined) => {
    // The last entry is the latest state taken in, so the own title once was "Plan Anna Bert". In
    // the second row, "five Ann" was continued to "five Anna" here, and only the added "a" may go
    // into the others' title.
    const ancestry = { ...grownFrom({ title: 'Plan' }, { title: `Plan ${takenIn.at(-1)}` }), takenIn }
    expect(mergeNoteTitle({ id: 'n1', title: others }, own, ancestry)).toBe(joined)
  })

  it('does not treat later text as an ancestor of a text that is saved late', () => {
    // "ab" is remembered before the save of "a" is reported. Only one earlier version may then
    // count for "a", so the later "ab" must not be among them.
    for (const content of ['a', 'ab']) rememberOwnText('n1', 1, { content })
    rememberSentText('n1', 1, { content: 'a' })
    expect(ancestryOfText('n1', 1, { content: 'a' })?.passed).toHaveLength(1)
  })
})

describe('confirming drafts after a save', () => {
  const text = { title: 'Name', content: 'ab' }
  // Columns: name, expected rule, the draft's differences from the saved text, the saved text's
  // ancestry. Null means that the save doesn't cover the draft. "a" is outgrown if the saved "ab"
  // has passed through it. If each is among the other's passed versions, their order is unclear
  // and the result is null. If the draft "abc" has "ab" only as its base, the saved "ab" counts as
  // the later one.
  it.each<[string, string | null, { title?: string; content?: string; ancestry?: Ancestry }, Ancestry | undefined]>([
    ['that is the draft', 'same', {}, undefined],
    ['with another title than the draft', null, { title: 'Name typed since' }, undefined],
    ['that is based on the draft', 'outgrown', { content: 'a' }, grownFrom({}, { content: 'a' })],
    ['that the draft is based on', null, { content: 'abc', ancestry: grownFrom({}, { content: 'ab' }) }, undefined],
    [
      'whose text was removed and typed again in the draft',
      null,
      { content: 'abc', ancestry: grownFrom({ content: 'a' }, { content: 'abc' }, { content: 'ab' }) },
      grownFrom({ content: 'a' }, { content: 'abc' }, { content: 'ab' }),
    ],
    [
      'that has undone the draft',
      'outgrown',
      { content: 'abc', ancestry: grownFrom({ content: 'ab' }) },
      grownFrom({ content: 'ab' }, { content: 'abc' }, { content: 'ab' }),
    ],
    [
      'that is both an earlier and a later version of the draft',
      null,
      { content: 'a', ancestry: grownFrom({}, { content: 'a' }, { content: 'ab' }) },
      grownFrom({}, { content: 'a' }),
    ],
  ])('%s', (_, rule, draft, ancestry) => {
    expect(checkDraftDelivered({ ...text, ...draft }, text, ancestry)).toBe(rule)
  })
})
