/** Nobody mixes letters of Latin, Greek, Cyrillic, Hebrew and Arabic in one name, or uses the odd ones among them. */
const alphabets = new RegExp(
  ['À-žƠơƯưǍ-ǜȘ-ț', 'Ά-ώ', 'Ѐ-џҐ-ӿ', '֐-׿', '؀-ۿ']
    .map((letters) => `^[\\0-\\x7f\\xa0-\\xbf\\u0300-\\u036f${letters}]*$`)
    .join('|'),
)

/** Accents belong to a letter. */
const looseAccent = /(?<![\p{L}\p{M}])\p{M}/u

/** What a Western Windows writes from byte 128 on. */
const westernSigns =
  'ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜø£Ø×ƒáíóúñÑªº¿®¬½¼¡«»░▒▓│┤ÁÂÀ©╣║╗╝¢¥┐└┴┬├─┼ãÃ╚╔╩╦╠═╬¤ðÐÊËÈıÍÎÏ┘┌█▄¦Ì▀ÓßÔÒõÕµþÞÚÛÙýÝ¯´\u00ad±‗¾¶§÷¸°¨·¹³²■\u00a0'
/** Letters with accents stand alone among plain ones, or in twos. Chinese has signs in those places that no word has. */
const westernLetters =
  /(?<![^\0-\x7f])(?:[ÄÅÉÆÖÜØÑÃÕÁÂÀ]|[üéâäàåçêëèïîìæôöòûùÿøáíóúñ]?[üéâäàåçêëèïîìæôöòûùÿøáíóúñßãõªº](?![A-Z]))(?![^\0-\x7f])/g

/**
 * Reads the names of an archive that don't say how they are written: UTF-8, or the signs of a Chinese or Western Windows.
 * They are judged together, since a short Chinese name may look like proper UTF-8 by chance.
 */
export function createArchiveNameDecoder(names: Iterable<Uint8Array>): (name: Uint8Array) => string {
  const foreign: string[] = []
  let certain = 0
  let odd = 0
  for (const name of names) {
    const text = readUtf8(name)
    if (text === undefined) foreign.push(readWestern(name))
    else if (/[\u0800-\uffff]/.test(text)) certain += 1
    else if (!alphabets.test(text) || looseAccent.test(text)) odd += 1
  }
  const isWestern = foreign.length > 0 && foreign.every((name) => !/[^\0-\x7f]/.test(name.replace(westernLetters, '')))
  if (isWestern) return (name) => readUtf8(name) ?? readWestern(name)
  const isChinese = foreign.length > certain || (certain === 0 && odd > 0)
  return (name) => (isChinese ? undefined : readUtf8(name)) ?? new TextDecoder('gb18030').decode(name)
}

const readWestern = (name: Uint8Array) =>
  Array.from(name, (byte) => westernSigns[byte - 128] ?? String.fromCharCode(byte)).join('')

function readUtf8(name: Uint8Array): string | undefined {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(name)
  } catch {
    return undefined
  }
}

/** What macOS packs beside people's own files, in whichever folder. */
export const isMacMetadataFile = (name: string) => /(?:^|\/)(?:\._[^/]*|\.DS_Store)$/.test(name)
