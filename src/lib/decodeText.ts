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
  ['éàèêçôùâîûëïœ', 'windows-1252'],
  ['üäößé', 'windows-1252'],
  ['óíáéñúüç', 'windows-1252'],
  ['ãçáéíóõêâôúà', 'windows-1252'],
  ['èàùòìé', 'windows-1252'],
  ['äåöøæé', 'windows-1252'],
  ['íáðöéúóþæý', 'windows-1252'],
  ['łęąóżśćńź', 'windows-1250', 'iso-8859-2'],
  ['íáéěýřčžšůúťóňďľôĺŕä', 'windows-1250', 'iso-8859-2'],
  ['áéőöóüíúű', 'windows-1250', 'iso-8859-2'],
  ['ăîâşţșț', 'windows-1250', 'iso-8859-2'],
  ['čšžćđ', 'windows-1250', 'iso-8859-2'],
  ['ıüşçğöiâî', 'windows-1254'],
  ['оеаинтсрвлкмдпуяыьгзбчйхжшюцщэфъё', 'windows-1251', 'koi8-r', 'ibm866', 'iso-8859-5'],
  ['оаинітвреслкудмпзяьбгчйхцжїєюшфщґ', 'windows-1251', 'koi8-u'],
  ['αοιετσνηυρπκμλςωγίήάόδχέθφβύώξζψϊ', 'windows-1253'],
  ['יוהלאתרבשמנםחעדקפגכזצטןסךףץ', 'windows-1255'],
  ['اليمنوترهبةعدسفكقأحجشطصخإزضذثغئىظءؤآ', 'windows-1256'],
  ['านรอก่เ้งมิัยลวดีทสตะุป็บคูหแำจพืใขช์ไึโถณศษซธผภญฟฝฐฉ', 'windows-874'],
]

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
    if (wide) return new TextDecoder(wide.encoding).decode(bytes, { stream: isPart })
  }
  const encoding = namedEncoding(sample) ?? ((!isOfSigns(sample) && findAlphabet(sample)) || findSigns(sample))
  // Node knows quotes and dashes only in a stream.
  return new TextDecoder(encoding).decode(bytes, { stream: true })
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
  let best: { encoding?: string; likeness: number } = { likeness: 0.45 }
  for (const [letters, ...encodings] of alphabets) {
    for (const encoding of encodings) {
      const found = words.get(encoding) ?? findWords(new TextDecoder(encoding).decode(start, { stream: true }))
      words.set(encoding, found)
      const likeness = likenessOf(found, letters)
      if (likeness > best.likeness) best = { encoding, likeness }
    }
  }
  return best.encoding
}

/** Those with anything beyond ASCII in them. */
const findWords = (text: string) =>
  text.match(/[^\0-@[-`{-~\xa0«»‘-„†-…‰‹›€№•]+/g)?.filter((word) => /[^\0-\x7f]/.test(word)) ?? []

const isThai = /[ก-๛]/
/** Many marks stand above and behind letters, in this order. Chinese that is read as Thai hardly ever keeps to it for long. */
const thaiWords = /^(?=.{8})(?:[เ-ไ]?[ก-ฮ][ัิ-ฺ]?[็-๎]?[ะาำๅ]*[ฯๆ]?)+$/

/** From 0 to 1: how often the letters are that are frequent in this language. No word has capitals behind small letters. */
function likenessOf(words: readonly string[], letters: string): number {
  const isLatin = /^[\0-\u024f]/.test(letters)
  let count = 0
  let known = 0
  for (const word of words) {
    const isWhole = /^(?:\P{Lu}*|\p{Lu}\P{Lu}*|\P{Ll}*)$/u.test(word) && (isLatin || !/[a-z]/i.test(word))
    const isWord = isThai.test(word) ? thaiWords.test(word) : isWhole
    for (const letter of word.toLowerCase()) {
      if (letter <= '\x7f') continue
      const rank = letters.indexOf(letter)
      count += 1
      if (isWord && rank >= 0) known += 1 - (0.6 * rank) / letters.length
    }
  }
  return count === 0 ? 1 : known / count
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
