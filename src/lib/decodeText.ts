/** As many signs as tell one language from another. */
const sampleLength = 20_000
const manySigns = 12
/** What people write with letters of their own, and how much of a text these are. */
const languages = [
  { encodings: ['shift_jis', 'euc-jp'], letters: /[ぁ-ヶー]/g, share: 0.25 },
  { encodings: ['euc-kr'], letters: /[가-힣]/g, share: 0.95 },
]
/** Letters beyond a to z as each language has them, the most frequent ones first, and how its computers wrote them. */
const alphabets: readonly (readonly [letters: string, ...encodings: string[]])[] = [
  ['éàèêçôùâîûëïœ', 'windows-1252', 'macintosh'],
  ['üäößé', 'windows-1252', 'macintosh'],
  ['óíáéñúüç', 'windows-1252', 'macintosh'],
  ['ãçáéíóõêâôúà', 'windows-1252'],
  // Names and words of several languages in an English text.
  ['éüöäñóíáèàçêëïúâîôûßãõåøæœ', 'windows-1252', 'macintosh'],
  ['èàùòìé', 'windows-1252', 'macintosh'],
  ['äåöøæé', 'windows-1252', 'macintosh'],
  ['äüõöšž', 'windows-1252'],
  ['íáðöéúóþæý', 'windows-1252'],
  ['łęąóżśćńź', 'windows-1250', 'iso-8859-2'],
  ['íáéěýřčžšůúťóňďľôĺŕä', 'windows-1250', 'iso-8859-2'],
  ['áéőöóüíúű', 'windows-1250', 'iso-8859-2'],
  ['ăîâşţșț', 'windows-1250', 'iso-8859-2'],
  ['čšžćđ', 'windows-1250', 'iso-8859-2'],
  ['ėšžųįąčęū', 'windows-1257'],
  ['āīēšūļķņģžč', 'windows-1257'],
  ['ıüşçğöiâî', 'windows-1254'],
  ['\u0301\u0300\u0323\u0309đưâôơêă\u0303àáèéìíòóùúý', 'windows-1258'],
  ['оеаинтсрвлкмдпуяыьгзбчйхжшюцщэфъё', 'windows-1251', 'koi8-r', 'ibm866', 'iso-8859-5'],
  ['оаинітвреслкудмпзяьбгчйхцжїєюшфщґ', 'windows-1251', 'koi8-u'],
  ['αοιετσνηυρπκμλςωγίήάόδχέθφβύώξζψϊ', 'windows-1253'],
  ['יוהלאתרבשמנםחעדקפגכזצטןסךףץ', 'windows-1255'],
  ['اليمنوترهبةعدسفكقأحجشطصخإزضذثغئىظءؤآ', 'windows-1256'],
  ['านรอก่เ้งมิัยลวดีทสตะุป็บคูหแำจพืใขช์ไึโถณศษซธผภญฟฝฐฉ', 'windows-874'],
]
/** More than an eighth of what people write in Chinese or Japanese is one of these. */
const everydaySigns =
  /[的一是不了在人有我他这中大来上个到说们为子和你地出也时年得就那要下以会自着去之过家学对可里后小么心多天而能好都然没ぁ-ヶ，。、]/g

/**
 * Files without a word on their encoding are UTF-8, or in one of those that people had before, which their letters tell.
 * `isPart`: the file goes on, and its last character may be cut.
 */
export function decodeText(file: ArrayBuffer | Uint8Array, isPart = false): string {
  const bytes = file instanceof Uint8Array ? file : new Uint8Array(file)
  const [first, second] = bytes
  if (first === 0xff && second === 0xfe) return new TextDecoder('utf-16le').decode(bytes, { stream: isPart })
  if (first === 0xfe && second === 0xff) return new TextDecoder('utf-16be').decode(bytes, { stream: isPart })
  const sample = bytes.subarray(0, sampleLength)
  if (isSwitched(sample)) return new TextDecoder('iso-2022-jp').decode(bytes, { stream: isPart })
  const wide = sample.includes(0) ? findWideEncoding(sample) : undefined
  if (wide && wide.share > 0.05) return new TextDecoder(wide.encoding).decode(bytes, { stream: isPart })
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: isPart })
  } catch {
    if (isNearlyUtf8(sample)) return new TextDecoder('utf-8').decode(bytes, { stream: isPart })
    const encoding = wide?.encoding ?? findWideSigns(sample)
    if (encoding) return new TextDecoder(encoding).decode(bytes, { stream: isPart })
  }
  const encoding = namedEncoding(sample) ?? ((!isOfSigns(sample) && findAlphabet(sample)) || findSigns(sample))
  // Node knows quotes and dashes only in a stream.
  return new TextDecoder(encoding).decode(bytes, { stream: true })
}

/** A bad spot, such as an end that was cut off, doesn't change what all else is. */
function isNearlyUtf8(start: Uint8Array): boolean {
  const text = new TextDecoder('utf-8').decode(start, { stream: true })
  const bad = text.match(/\ufffd/g)?.length ?? 0
  const good = (text.match(/[^\0-\x7f]/g)?.length ?? 0) - bad
  return good > 2 * bad
}

/** What a web page says of itself, if browsers know it. */
function namedEncoding(start: Uint8Array): string | undefined {
  const head = new TextDecoder('windows-1252').decode(start.subarray(0, 2000), { stream: true })
  const name = /<meta\s[^>]*\bcharset\s*=\s*["']?\s*([\w-]+)/i.exec(head)?.[1]
  try {
    return name && !/^utf/i.test(name) ? new TextDecoder(name).encoding : undefined
  } catch {
    return undefined
  }
}

/** Two bytes for each character, also for blanks and line ends. `share`: how many of these there are. */
function findWideEncoding(start: Uint8Array): { encoding: string; share: number } | undefined {
  const texts = ['utf-16le', 'utf-16be'].map((encoding) => {
    const text = new TextDecoder(encoding).decode(start, { stream: true })
    const isText = !/(?!\s)\p{Cc}|\ufffd/u.test(text)
    return { encoding, share: isText ? (text.match(/[\s!-~、。，]/g)?.length ?? 0) / text.length : 0 }
  })
  return texts.filter(({ share }) => share > 0).sort((one, other) => other.share - one.share)[0]
}

/** The same without a blank or a line end. */
const findWideSigns = (start: Uint8Array) =>
  ['utf-16le', 'utf-16be'].find((encoding) => {
    const text = new TextDecoder(encoding).decode(start, { stream: true })
    const isText = /^[\u2010-\u2026\u3000-\u30ff\u4e00-\u9fff\uac00-\ud7a3\uff00-\uffef]+$/.test(text)
    return isText && (text.match(everydaySigns)?.length ?? 0) * 8 > text.length
  })

/** Plain characters that change to Japanese ones and back. */
const isSwitched = (start: Uint8Array) =>
  start.some((byte, place) => byte === 0x1b && start[place + 1] === 0x24 && start[place + 2] === 0x42)

/** All in twos, as the signs of every day are; words of few letters have others, too. */
function isOfSigns(start: Uint8Array): boolean {
  const beyond = countSigns(start, () => true)
  return (
    beyond ===
    countSigns(start, (lead, trail) => (!trail || trail >= 0xa1) && (lead <= 0xa5 || (lead >= 0xb0 && lead <= 0xd7)))
  )
}

/** The encoding in which the text is closest to a language of few letters. */
function findAlphabet(start: Uint8Array): string | undefined {
  const words = new Map<string, string[]>()
  let best: { encoding?: string; likeness: number } = { likeness: Number.NEGATIVE_INFINITY }
  const wordsIn = (encoding: string) => findWords(new TextDecoder(encoding).decode(start, { stream: true }))
  // Only quotes, dashes and the like.
  if (wordsIn('windows-1252').length === 0) return 'windows-1252'
  for (const [letters, ...encodings] of alphabets) {
    for (const encoding of encodings) {
      const found = words.get(encoding) ?? wordsIn(encoding)
      words.set(encoding, found)
      const likeness = likenessOf(found, letters)
      if (likeness > best.likeness) best = { encoding, likeness }
    }
  }
  return best.encoding
}

/** Those with anything beyond ASCII in them. */
const findWords = (text: string) =>
  text
    .match(/[^\0-@[-`{-~\xa0«»‘-„†-…‰‹›€№•]+/g)
    ?.map((word) => word.replace(/^[¿¡]/, ''))
    .filter((word) => /[^\0-\x7f]/.test(word) && /\p{L}/u.test(word)) ?? []

const isThai = /[ก-๛]/
/** Many marks stand above and behind letters, in this order. Chinese that is read as Thai hardly ever keeps to it for eight. */
const thaiWords = /^(?:[เ-ไ]?[ก-ฮ][ัิ-ฺ]?[็-๎]?[ะาำๅ]*[ฯๆ]?)+$/

/** How likely it is that words of this language have these letters, for each letter. No word has capitals behind small ones. */
function likenessOf(words: readonly string[], letters: string): number {
  const isLatin = /^[\0-\u036f]/.test(letters)
  // Some have plain letters, too.
  if (isLatin && words.length > 0 && !words.some((word) => /[a-z]/i.test(word))) return Number.NEGATIVE_INFINITY
  const all = [...letters].reduce((sum, _, rank) => sum + 1 / (rank + 2), 0)
  let count = 0
  let known = 0
  let likeness = 0
  for (const word of words) {
    const isWhole = /^(?:\P{Lu}*|\p{Lu}\P{Lu}*|\P{Ll}*)$/u.test(word) && (isLatin || !/[a-z]/i.test(word))
    if (isThai.test(word) && word.length < 8) continue
    const isWord = isThai.test(word) ? thaiWords.test(word) : isWhole
    for (const letter of word.toLowerCase()) {
      if (letter <= '\x7f') continue
      const rank = isWord ? letters.indexOf(letter) : -1
      count += 1
      if (rank >= 0) known += 1
      likeness += Math.log(rank >= 0 ? 1 / (rank + 2) / all : 0.001)
    }
  }
  return known === 0 || known * 4 < count * 3 ? Number.NEGATIVE_INFINITY : likeness / count
}

/** One of those with thousands of signs. */
function findSigns(start: Uint8Array): string {
  for (const { encodings, letters, share } of languages) {
    for (const encoding of encodings) {
      const text = new TextDecoder(encoding).decode(start, { stream: true })
      const signs = text.replace(/[\0-\xbf\u2000-\u303f\uff00-\uff60]+/g, '')
      const known = (text.match(letters) ?? []).join('').length
      if (!isDamaged(text) && known / Math.max(manySigns, signs.length) >= share) return encoding
    }
  }
  const simplified = countSigns(start, (lead, trail) => lead >= 0xb0 && lead <= 0xd7 && trail >= 0xa1)
  const traditional = countSigns(
    start,
    (lead, trail) => lead >= 0xa4 && lead <= 0xc6 && (trail <= 0x7e || trail >= 0xa1),
  )
  const isTraditional = traditional > simplified && !isDamaged(new TextDecoder('big5').decode(start, { stream: true }))
  return isTraditional ? 'big5' : 'gb18030'
}

/** Both Chinese encodings have the signs of every day together. */
function countSigns(bytes: Uint8Array, isOfEveryDay: (lead: number, trail: number) => boolean): number {
  let count = 0
  for (let place = 0; place < bytes.length; place += 1) {
    const lead = bytes[place] ?? 0
    if (lead < 0x80) continue
    place += 1
    if (isOfEveryDay(lead, bytes[place] ?? 0)) count += 1
  }
  return count
}

/** More than a bad spot or two: another encoding. */
function isDamaged(text: string): boolean {
  const signs = text.slice(0, sampleLength).replace(/[\0-\x7f]+/g, '')
  return (signs.match(/\ufffd/g)?.length ?? 0) * 20 > signs.length
}
