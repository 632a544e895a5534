/** File names use the common letters of a single alphabet. Anything else hints at a wrong encoding. */
const singleAlphabet = new RegExp(
  ['À-žƠơƯưǍ-ǜȘ-ț', 'Ά-ώ', 'Ѐ-џҐ-ӿ', '֐-׿', '؀-ۿ']
    .map((letters) => `^[\\0-\\x7f\\xa0-\\xbf\\u0300-\\u036f${letters}]*$`)
    .join('|'),
)

/** A combining accent without a letter before it. */
const looseAccent = /(?<![\p{L}\p{M}])\p{M}/u

/** Code page 850 from byte 128 on, as Western Windows writes archive names. */
const codePage850 =
  'ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜø£Ø×ƒáíóúñÑªº¿®¬½¼¡«»░▒▓│┤ÁÂÀ©╣║╗╝¢¥┐└┴┬├─┼ãÃ╚╔╩╦╠═╬¤ðÐÊËÈıÍÎÏ┘┌█▄¦Ì▀ÓßÔÒõÕµþÞÚÛÙýÝ¯´\u00ad±‗¾¶§÷¸°¨·¹³²■\u00a0'
/** Accented letters as they occur in Western words. Chinese names in code page 850 contain other sequences, too. */
const westernLetters =
  /(?<![^\0-\x7f])(?:[ÄÅÉÆÖÜØÑÃÕÁÂÀ]|[üéâäàåçêëèïîìæôöòûùÿøáíóúñ]?[üéâäàåçêëèïîìæôöòûùÿøáíóúñßãõªº](?![A-Z]))(?![^\0-\x7f])/g

/** For UTF-8, GB 18030 and code page 850. Judges names together: a short one may be valid UTF-8 by chance. */
export function createArchiveNameDecoder(names: Iterable<Uint8Array>): (name: Uint8Array) => string {
  const nonUtf8: string[] = []
  let utf8Count = 0
  let suspiciousCount = 0
  for (const name of names) {
    const text = decodeUtf8(name)
    if (text === undefined) nonUtf8.push(decodeCodePage850(name))
    else if (/[\u0800-\uffff]/.test(text)) utf8Count += 1
    else if (!singleAlphabet.test(text) || looseAccent.test(text)) suspiciousCount += 1
  }
  const isWestern = nonUtf8.length > 0 && nonUtf8.every((name) => !/[^\0-\x7f]/.test(name.replace(westernLetters, '')))
  if (isWestern) return (name) => decodeUtf8(name) ?? decodeCodePage850(name)
  const isChinese = nonUtf8.length > utf8Count || (utf8Count === 0 && suspiciousCount > 0)
  return (name) => (isChinese ? undefined : decodeUtf8(name)) ?? new TextDecoder('gb18030').decode(name)
}

const decodeCodePage850 = (name: Uint8Array) =>
  Array.from(name, (byte) => codePage850[byte - 128] ?? String.fromCharCode(byte)).join('')

function decodeUtf8(name: Uint8Array): string | undefined {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(name)
  } catch {
    return undefined
  }
}

/** Metadata that macOS adds to archives (`._name`, `.DS_Store`). */
export const isMacMetadataFile = (name: string) => /(?:^|\/)(?:\._[^/]*|\.DS_Store)$/.test(name)
