/** As many signs as tell one language from another. */
const sampleLength = 20_000
const manySigns = 12
/** What people write with letters of their own, and how much of a text these are. */
const languages = [
  { encodings: ['shift_jis', 'euc-jp'], letters: /[ぁ-ヶー]/g, share: 0.25 },
  { encodings: ['euc-kr'], letters: /[가-힣]/g, share: 0.95 },
  // Whole words: other texts have some of these letters, too.
  {
    encodings: ['windows-1251', 'koi8-r'],
    letters: /(?<![^\0-\xbf\u2000-\u203f])[А-ЯЁ]?[а-яё]+(?![^\0-\xbf\u2000-\u203f])/g,
    share: 0.85,
  },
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
  const wide = findWideEncoding(bytes.subarray(0, sampleLength))
  if (wide) return new TextDecoder(wide).decode(bytes, { stream: isPart })
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: isPart })
  } catch {
    const western = fromWindows(bytes)
    if (isWestern(western)) return western
    const other = new TextDecoder(findEncoding(bytes.subarray(0, sampleLength))).decode(bytes, { stream: isPart })
    return isDamaged(other) ? western : other
  }
}

function fromWindows(bytes: Uint8Array): string {
  // Node knows quotes and dashes only in a stream.
  const decode = (encoding: string) => new TextDecoder(encoding).decode(bytes, { stream: true })
  const western = decode('windows-1252')
  return isEastern(western) ? decode('windows-1250') : western
}

/** Plain letters of two bytes each have a zero in every second place. */
function findWideEncoding(start: Uint8Array): string | undefined {
  const zeros = [0, 1].map((parity) => start.filter((byte, place) => byte === 0 && place % 2 === parity).length)
  const [even = 0, odd = 0] = zeros
  if (Math.max(even, odd) * 10 < start.length || Math.min(even, odd) > 0) return undefined
  return odd > even ? 'utf-16le' : 'utf-16be'
}

function findEncoding(start: Uint8Array): string {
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

/** Polish, Czech and Hungarian words would have signs such as ³ and ¹ in their middle. */
const isEastern = (western: string) => (western.match(/(?<=[a-zà-ÿ])[¹³¿¼¾£¥ªº»¯¶±](?=[a-zà-ÿ])/g)?.length ?? 0) > 1

/** More than a bad spot or two: another encoding. */
function isDamaged(text: string): boolean {
  const signs = text.slice(0, sampleLength).replace(/[\0-\x7f]+/g, '')
  return (signs.match(/\ufffd/g)?.length ?? 0) * 20 > signs.length
}

/** Western letters with accents, and curly quotes, stand alone or in twos among plain ones; Chinese has few of those. */
function isWestern(text: string): boolean {
  const start = text.search(/[^\0-\x7f]/)
  const sample = text.slice(Math.max(0, start - 1), start + sampleLength)
  const alone = sample.match(
    /(?:(?<![^\0-\x7f\xa0])[^\0-\x7f\xa0]|(?<=[a-zA-Z])[Ø-þ][¡-þ])(?![^\0-\x7f\xa0]|[\0-\x7f][^\0-\x7f\xa0])/g,
  )
  return (alone ?? []).join('').length * 2 > sample.replace(/[\0-\x7f\xa0]+/g, '').length
}
