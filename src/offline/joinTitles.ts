/* Titles that two writers have changed, word by word. Small enough to be there from the start. */

type Words = readonly string[]

/**
 * All words of the first text stand in the second, in their order. The last one may still have been typed, where `isBegun`
 * doesn't know better.
 */
export function goesOn(text: Words, later: Words, isBegun = (_word: string, _later: string) => true): boolean {
  let at = 0
  return text.every((word, index) => {
    const isLast = index === text.length - 1
    const isHere = (now: string) => now === word || (isLast && now.startsWith(word) && isBegun(word, now))
    while (at < later.length && !isHere(later[at] as string)) at += 1
    at += 1
    return at <= later.length
  })
}

/** Nothing of the old name is left. */
export function isNamedAnew(before: string, title: string): boolean {
  return before !== title && !wordsOf(before).some((word) => wordsOf(title).includes(word))
}

/** Chinese has no spaces between its words. */
export const wordsOf = (title: string): Words => title.match(/\p{Script=Han}|[^\s\p{Script=Han}]+/gu) ?? []

/**
 * Both have given the note another name: each keeps the words that they added, and what one of them took out is gone.
 * `sent`: names that this writer has given it meanwhile, and which may have arrived. A word that was half typed by then may
 * stand there in full, if `isTyped` says that it comes from the same writer: somebody else's is another word.
 */
export function joinTitles(
  base: string,
  own: string,
  other: string,
  sent: readonly string[] = [],
  isTyped = (_word: string) => false,
): string {
  if (own === base || own === other) return other
  if (other === base) return own
  const read = readerOf([base, own, other])
  const [old, mine, theirs] = [read(base), read(own), read(other)]
  // Half a word of one is no beginning of another's.
  if (isWithin(old, mine) && isWithin(mine, theirs)) return other
  if (isWithin(old, theirs) && isWithin(theirs, mine)) return own
  const hasArrived = (words: Words) => isBegun(words, theirs, isTyped) && !isBegun(words, old, () => true)
  return write(joinWords(sent.map(read).findLast(hasArrived) ?? old, mine, theirs), [other, own]) || other
}

/** All words of a title stand in a later one, in their order, whole or as beginnings of others. */
function isBegun(words: Words, later: Words, isLonger: (word: string) => boolean): boolean {
  let at = 0
  return words.every((word) => {
    at = later.findIndex((now, index) => index >= at && (now === word || (now.startsWith(word) && isLonger(now)))) + 1
    return at > 0
  })
}

/** Where a word stands with other signs behind it, or with none, in another title, they are no part of it. */
function readerOf(titles: readonly string[]): (title: string) => Words {
  const known = [...new Set(titles.flatMap(wordsOf))].map(withoutSigns)
  return (title) =>
    wordsOf(title).flatMap((word) => {
      const bare = withoutSigns(word)
      const isSame = !bare || known.indexOf(bare) === known.lastIndexOf(bare)
      return isSame ? [word] : [bare, ...word.slice(bare.length)]
    })
}

const withoutSigns = (word: string) => word.replace(/[!?.,:;…！？。，：；]+$/u, '')

/** Chinese words stand apart only where they did before, and so do signs. */
function write(words: Words, titles: readonly string[]): string {
  const isHan = (word: string) => /\p{Script=Han}/u.test(word)
  const isKnown = (text: string) => titles.some((title) => title.includes(text))
  return words.reduce((title, word, index) => {
    const last = words[index - 1]
    if (last === undefined) return word
    const isApart = isHan(last) || isHan(word) ? isKnown(`${last} ${word}`) : withoutSigns(word) || isKnown(` ${word}`)
    return title + (isApart ? ' ' : '') + word
  }, '')
}

const isWithin = (words: Words, others: Words) => findCommon(words, others).length === words.length

function joinWords(base: Words, own: Words, other: Words): string[] {
  const [mine, theirs] = [findChanges(base, own), findChanges(base, other)]
  return mine.added.flatMap((added, index) => {
    const kept = mine.kept.has(index) && theirs.kept.has(index) ? base.slice(index, index + 1) : []
    return [...joinAdded(added, theirs.added[index] ?? []), ...kept]
  })
}

/** What was added before each word and behind the last one, and which words have stayed. */
function findChanges(base: Words, words: Words): { added: string[][]; kept: Set<number> } {
  const added: string[][] = Array.from({ length: base.length + 1 }, () => [])
  const kept = new Set<number>()
  let at = 0
  let read = 0
  for (const [old, now] of [...findCommon(base, words), [base.length, words.length] as const]) {
    added[at]?.push(...words.slice(read, now))
    kept.add(old)
    at = old + 1
    read = now + 1
  }
  return { added, kept }
}

/**
 * What both have added counts once, in whatever order: most often it is this writer's own, sent before the page was loaded
 * anew, or by another window.
 */
function joinAdded(own: Words, other: Words): string[] {
  const common = findCommon(own, other)
  const twins = new Set(common.map(([, twin]) => twin))
  const elsewhere = other.filter((_, index) => !twins.has(index))
  function isNew(word: string): boolean {
    const at = elsewhere.indexOf(word)
    if (at !== -1) elsewhere.splice(at, 1)
    return at === -1
  }
  const joined: string[] = []
  let [mine, theirs] = [0, 0]
  for (const [at, twin] of [...common, [own.length, other.length] as const]) {
    joined.push(...other.slice(theirs, twin), ...own.slice(mine, at).filter(isNew), ...own.slice(at, at + 1))
    mine = at + 1
    theirs = twin + 1
  }
  return joined
}

/** The places of the longest row of words that stand in both. */
function findCommon(a: Words, b: Words): [number, number][] {
  const lengths = Array.from({ length: a.length + 1 }, () => new Uint16Array(b.length + 1))
  const lengthAt = (i: number, j: number) => lengths[i]?.[j] ?? 0
  for (let i = a.length - 1; i >= 0; i -= 1) {
    const row = lengths[i] as Uint16Array
    for (let j = b.length - 1; j >= 0; j -= 1) {
      row[j] = a[i] === b[j] ? lengthAt(i + 1, j + 1) + 1 : Math.max(lengthAt(i + 1, j), lengthAt(i, j + 1))
    }
  }
  const common: [number, number][] = []
  for (let i = 0, j = 0; i < a.length && j < b.length; ) {
    if (a[i] === b[j]) common.push([i++, j++])
    else if (lengthAt(i + 1, j) >= lengthAt(i, j + 1)) i += 1
    else j += 1
  }
  return common
}
