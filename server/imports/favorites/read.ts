/*
 * Reads the favorites from an export archive. It looks for the `messages.json` whose conversation
 * is `__favorites__`, parses it in pieces and groups its messages by the ids in their names. Each
 * group then becomes a `Favorite`, whose type, title, time and hash are derived from its messages.
 * Parsing and conversion run as tasks of the scheduler, so that a large package doesn't block the
 * server. An archive without favorites ends in an error that says what it seems to be.
 */
import { createHash } from 'node:crypto'
import { JSONParser } from '@streamparser/json'
import { isSupportedTime } from '@/lib/dateKeys'
import type { Archive } from '../../files/zip'
import { type HttpError, invalid } from '../../httpError'
import { createJsonMeter } from '../../requests/json'
import type { Scheduler } from '../../scheduling/scheduler'
import { type Json, listOf, shortTextOf, textOf } from '../looseJson'

/**
 * One message of a favorite: a text, a file, a link or a chat history. Text fields that the
 * message lacks are empty, and numbers are 0.
 */
export interface FavoritePart {
  /**
   * The end of the message's id, such as `text_0`, `attachment_d1`, `chat_history` or `fallback`.
   */
  kind: string
  type: number
  renderType: string
  linkType: string
  title: string
  content: string
  url: string
  from: string
  sender: string
  place: string
  /** XML of a chat's history. */
  history: string
  length: number
  media: { kind: string; path: string; title: string }[]
  /**
   * Files that `report.json` lists as missing for this message. Paths in `media` can be absent
   * from the archive as well; the importer counts those.
   */
  missing: number
}

export interface Favorite {
  id: string
  account: string
  type: string
  title: string
  /**
   * Not set if the package has no time for it, or one outside the supported range.
   */
  time?: Date
  tags: string[]
  parts: FavoritePart[]
  /**
   * Hash of all `parts`, including `missing`, so a package that now contains a lost file counts as
   * changed. Tags and time aren't covered. Adding or reordering fields of a part changes every
   * hash, and unchanged favorites would then look new to an update.
   */
  contentHash: string
}

/** Bytes of the list. */
const maxTextSize = 128 * 2 ** 20
/** JSON values per message. */
const maxValues = 1_000_000
const maxFavorites = 100_000
/** Bytes that are parsed before other requests can run. */
const pieceSize = 2 ** 18

/**
 * Used only for `fallback` parts. Other numbers become `other`.
 */
const typeNames: Record<number, string> = {
  1: 'text',
  2: 'image',
  3: 'voice',
  4: 'video',
  5: 'link',
  6: 'location',
  7: 'music',
  8: 'file',
  14: 'chatHistory',
  16: 'product',
  18: 'note',
  20: 'channels',
}

const linkTypes: Record<string, string> = { link: 'link', music: 'music', finder: 'channels' }
/**
 * Pairs of `type` and `renderType`. The number alone isn't enough, since attachments count
 * differently: 3 is a voice message in `typeNames`, but a text here.
 */
const typesInNotes = new Set(['3/text', '4/voice', '5/video', '6/link', '7/location'])
const maxTitleLength = 80

/**
 * Collects the messages of one favorite while the list is parsed. `createTime` is still the raw
 * value.
 */
interface MessageGroup {
  serverId: string
  localId: string
  parts: FavoritePart[]
  createTime: unknown
  tags: Set<string>
}

interface FavoriteList {
  username: string
  account: string
  groups: Map<string, MessageGroup>
}

type RunTask = <T>(piece: () => T) => Promise<T>

/** Throws an `HttpError` that names the kind of archive if it has no favorites. */
export async function readFavorites(archive: Archive, scheduler: Scheduler, userId: string): Promise<Favorite[]> {
  const runTask: RunTask = (piece) => scheduler.runTask(userId, piece)
  const names = [...archive.entries.keys()]
  for (const name of names.filter((one) => /(?:^|\/)messages\.json$/.test(one))) {
    const entry = archive.entries.get(name)
    if (!entry || entry.size > maxTextSize) continue
    const text = await entry.bytes(maxTextSize)
    // A quick search in the raw bytes, which avoids parsing ordinary chats. A chat can mention
    // this name too, so the parsed username is checked below.
    if (!text.includes('__favorites__')) continue
    const list = await readList(text, await countMissingMedia(archive), runTask)
    if (!list) {
      throw invalid(
        'The list of favorites in this package is damaged. Please export it again.',
        '数据包中的收藏列表已损坏，请重新导出',
        'DAMAGED_PACKAGE',
      )
    }
    if (list.username !== '__favorites__') continue
    if (list.groups.size > maxFavorites) {
      throw invalid(
        `A package can contain up to ${maxFavorites} favorites. Please export them in parts.`,
        `每个数据包最多包含 ${maxFavorites} 条收藏，请分批导出`,
      )
    }
    const favorites: Favorite[] = []
    // One task per favorite, in the order in which they first appear in the list.
    for (const group of list.groups.values()) favorites.push(await runTask(() => toFavorite(group, list.account)))
    return favorites
  }
  throw await createRefusal(archive, names)
}

/**
 * Returns the error for the caller to throw. The checks go from file names, which cost nothing, to
 * the manifest, which has to be read.
 */
async function createRefusal(archive: Archive, names: readonly string[]): Promise<HttpError> {
  const refuse = (en: string, zh: string) => invalid(en, zh, 'OTHER_PACKAGE')
  if (names.some((name) => name.endsWith('messages.html'))) {
    return refuse(
      'This export is HTML. Please export the favorites as JSON.',
      '该导出为 HTML 格式，请改为 JSON 后重新导出',
    )
  }
  if (names.some((name) => name.endsWith('messages.json'))) {
    return refuse('This package contains chats, not favorites.', '这是聊天记录数据包，不是收藏数据包')
  }
  if (names.some((name) => name.endsWith('.sy'))) {
    return refuse(
      'This is a SiYuan archive. Its import is called "Siyuan Notes".',
      '这是思源笔记数据包，请使用「思源笔记」导入',
    )
  }
  const manifest = archive.entries.get('manifest.json')
  const isSornaPackage = (await manifest?.bytes())?.includes('"packageKind"')
  return isSornaPackage
    ? refuse(
        'This is a package of sorna-note. Its import is called "Sorna package".',
        '这是 Sorna 数据包，请使用「Sorna 数据包」导入',
      )
    : refuse('There are no WeChat favorites in this archive.', '该压缩包中没有微信收藏数据')
}

/**
 * Counts the missing files by message id. An entry for `favorite_8_0_chat_history` adds 1 to that
 * message.
 */
async function countMissingMedia(archive: Archive): Promise<Map<string, number>> {
  const missing = new Map<string, number>()
  // A damaged report is ignored.
  const report = (await archive.entries
    .get('report.json')
    ?.json()
    .catch(() => undefined)) as Json | null | undefined
  for (const one of listOf(report?.missingMedia)) {
    // Either field can have the message's id; the other one is the file's.
    const id = [textOf(one.id), textOf(one.messageId)].find((name) => name.startsWith('favorite_')) ?? ''
    missing.set(id, (missing.get(id) ?? 0) + 1)
  }
  return missing
}

/** Parses the list in pieces, so that other requests can run. undefined: it is damaged. */
async function readList(
  text: Buffer,
  missing: ReadonlyMap<string, number>,
  runTask: RunTask,
): Promise<FavoriteList | undefined> {
  const list: FavoriteList = { username: '', account: '', groups: new Map() }
  // Limits the values of a single message, since `onValue` resets the count after each one.
  const meter = createJsonMeter(maxValues)
  let isValid = true
  // Only these values are passed on. Without a stack, messages that were handled don't stay in
  // memory.
  const parser = new JSONParser({
    paths: ['$.messages.*', '$.account', '$.conversation.username'],
    keepStack: false,
  })
  // Ends the loop below instead of throwing.
  parser.onError = () => {
    isValid = false
  }
  parser.onValue = ({ value, key }) => {
    meter.resetCount()
    // For messages, `key` is their index in the array, so it can't be confused with the two names.
    if (key === 'account') list.account = shortTextOf(value)
    else if (key === 'username') list.username = shortTextOf(value)
    else if (value && typeof value === 'object') addMessage(list.groups, value as Json, missing)
  }
  // 600,000 bytes make three pieces, the last with 75,712. A piece can end in the middle of a
  // value; the parser keeps its state, so the pieces must be written one after another.
  for (let offset = 0; offset < text.length && isValid; offset += pieceSize) {
    const piece = text.subarray(offset, offset + pieceSize)
    await runTask(() => {
      // The meter comes first, so a piece that exceeds the limit doesn't reach the parser.
      isValid &&= meter.fits(piece)
      if (isValid) parser.write(piece)
    })
  }
  // A list that was cut off causes no error, but the parser hasn't ended, so it counts as damaged
  // too.
  return isValid && parser.isEnded ? list : undefined
}

/** Adds a message to its favorite: each text and each file is a separate message. */
function addMessage(groups: FavoriteList['groups'], message: Json, missing: ReadonlyMap<string, number>): void {
  const id = shortTextOf(message.id)
  // `favorite_7_501_attachment_d1` gives the local id 7, the server id 501 and the kind
  // `attachment_d1`. Messages with other ids are ignored.
  const [, localId, serverId = '', kind = ''] = /^favorite_(-?\d+)_(-?\d+)_(.+)$/.exec(id) ?? []
  if (!localId) return
  // Needs both ids, since several favorites can have the server id 0.
  const key = `${localId}_${serverId}`
  const existing = groups.get(key) ?? { serverId, localId, parts: [], createTime: undefined, tags: new Set() }
  groups.set(key, existing)
  existing.parts.push(toPart(message, kind, missing.get(id) ?? 0))
  // The first message with a positive time decides.
  if (existing.createTime === undefined && Number(message.createTime) > 0) existing.createTime = message.createTime
  for (const tag of tagsOf(message)) existing.tags.add(tag)
}

function toFavorite({ serverId, localId, parts, createTime, tags }: MessageGroup, account: string): Favorite {
  return {
    // The local id is only unique on one computer.
    id: serverId === '0' ? `local:${localId}` : serverId,
    account,
    type: typeOf(parts),
    title: titleOf(parts),
    time: timeOf(createTime),
    tags: [...tags],
    parts,
    contentHash: createHash('sha256').update(JSON.stringify(parts)).digest('hex'),
  }
}

function toPart(message: Json, kind: string, missing: number): FavoritePart {
  // `field` is for long texts, `name` for short ones.
  const field = (name: string) => textOf(message[name])
  const name = (key: string) => shortTextOf(message[key])
  const sender = name('senderDisplayName')
  const coordinates = [name('locationLat'), name('locationLng')].filter(Boolean).join(', ')
  // Sender names such as `favorite_source_12` are dropped. Media paths lose a leading `./` or `/`,
  // so that they match the names of the archive's entries.
  return {
    kind,
    type: Number(message.type) || 0,
    renderType: name('renderType'),
    linkType: name('linkType'),
    title: field('title'),
    content: field('content'),
    url: /^https?:\/\//i.test(field('url')) ? field('url') : '',
    from: name('from'),
    sender: /^favorite_source_\d+$/.test(sender) ? '' : sender,
    place: [name('locationPoiname'), name('locationLabel'), coordinates].filter(Boolean).join(' · '),
    history: field('recordItem'),
    length: Number(message.voiceLength) || 0,
    media: listOf(message.offlineMedia).map((file) => ({
      kind: shortTextOf(file.kind),
      path: shortTextOf(file.path).replace(/^\.?\//, ''),
      title: shortTextOf(file.title),
    })),
    missing,
  }
}

/** Derives the type of a favorite from its parts, since packages don't contain it. */
function typeOf(parts: readonly FavoritePart[]): string {
  // The order of these checks matters: a chat history wins over everything else, and the number of
  // parts is considered only if no attachment gives a clearer sign.
  if (parts.some(({ kind }) => kind === 'chat_history')) return 'chatHistory'
  const fallback = parts.find(({ kind }) => kind === 'fallback')
  if (fallback) return typeNames[fallback.type] ?? 'other'
  const files = parts.filter(({ kind }) => kind.startsWith('attachment'))
  function isFromNote({ type, renderType }: FavoritePart): boolean {
    return typesInNotes.has(`${type}/${renderType}`) || [17, 19, 22, 23, 29, 36].includes(type)
  }
  if (files.some(isFromNote)) return 'note'
  // The first attachment with a known link type decides.
  const link = files.map(({ linkType }) => linkTypes[linkType]).find(Boolean)
  if (link) return link
  if (files.some(({ type }) => type === 16)) return 'product'
  if (files.some(({ renderType }) => renderType === 'location')) return 'location'
  // For example a text with a picture.
  if (parts.length > 1) return 'note'
  const [only] = parts
  if (!only) return 'other'
  if (only.kind.startsWith('text')) return 'text'
  return /^(?:image|video|voice|file|emoji)$/.test(only.renderType) ? only.renderType : 'other'
}

function titleOf(parts: readonly FavoritePart[]): string {
  const text = parts.find(({ kind }) => kind.startsWith('text'))
  // Prefers the text, then the first title or content of any part. `Packing list\nSocks` gives
  // `Packing list`. If nothing is found the title stays empty, and the importer uses a general
  // one.
  const fullText = text?.content || parts.map(({ title, content }) => title || content).find(Boolean) || ''
  const line = fullText.split(/\r?\n/).find((one) => one.trim()) ?? ''
  return line.trim().slice(0, maxTitleLength)
}

function timeOf(createTime: unknown): Date | undefined {
  const time = Number(createTime)
  // Written this way to reject NaN as well.
  if (!(time > 0)) return undefined
  // Smaller numbers are seconds, larger ones milliseconds: 1751364000 and 1751364000000 both mean
  // 10:00 UTC on July 1, 2025.
  const date = new Date(time < 1e11 ? time * 1000 : time)
  return isSupportedTime(date.getTime()) ? date : undefined
}

function tagsOf({ tags }: Json): string[] {
  // A tag is either a string or an object with a `name`. Blank ones are dropped.
  return Array.isArray(tags)
    ? tags.map((tag) => shortTextOf(typeof tag === 'string' ? tag : (tag as Json | null)?.name).trim()).filter(Boolean)
    : []
}
