/*
 * Talks to the web API of the cloud with the user's cookie: it checks the cookie, lists the notes
 * page by page, and reads single notes and their files. JSON requests pass through `requestData`,
 * which tells a refused cookie from a response it can't make sense of, and files are fetched by
 * `sendRequest` directly. `noteOf` turns an entry into a `CloudNote`, whether it comes from the
 * list or was read alone.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { isSupportedTime } from '@/lib/dateKeys'
import { mediaExtension, mediaTypeOf } from '../../files/mediaType'
import { HttpError, type LocalizedText } from '../../httpError'
import { type ExternalResponse, readBody, requestExternal } from '../../network/fetchExternal'
import { parseJson } from '../../requests/json'
import { type Json, listOf, textOf } from '../looseJson'

/* The cloud's API is undocumented and may change at any time: unexpected responses are errors, never empty lists. */

const site = 'https://i.mi.com'
/**
 * With 200 entries per page, this ends at 100,000 entries; a longer list is an error, not a
 * shortened one.
 */
const maxPages = 500
const perPage = 200
const requestTimeout = 60_000
const maxFileSize = 200 * 2 ** 20
const retryDelay = 3000

const unexpectedResponseText: LocalizedText = {
  en: 'The cloud returned an unexpected response.',
  zh: '小米云返回了无法识别的数据',
}

export class RefusedCookie extends HttpError {
  constructor(reason = '') {
    super(422, 'COOKIE_REFUSED', {
      en: reason || 'The cookie is invalid or has expired.',
      zh: reason || 'Cookie 无效或已过期，请重新获取',
    })
  }
}

/** Throws a `RefusedCookie` if the cloud doesn't accept the cookie. */
export async function verifyCookie(cookie: string): Promise<void> {
  const requestOneNote = () => requestData(cookie, `/note/full/page/?ts=${Date.now()}&limit=1`)
  try {
    await requestOneNote()
  } catch (error) {
    // An empty cookie was refused without a request, so a second try is pointless.
    if (!(error instanceof RefusedCookie) || !cookie.trim()) throw error
    // New cookies may be refused for a few seconds.
    await wait(retryDelay)
    await requestOneNote()
  }
}

interface CloudNote {
  id: string
  title: string
  folderId: string
  createdAt?: Date
  modifiedAt?: Date
  /** Complete in `readNote`, only the beginning in `listNotes`. */
  content: string
  /** JSON of a mind map, or ''. */
  mindMap: string
  /** Declared MIME types, by file id. */
  fileTypes: ReadonlyMap<string, string>
}

interface CloudList {
  notes: CloudNote[]
  folders: Record<string, string>
}

export async function listNotes(cookie: string): Promise<CloudList> {
  // By id, so a note that shows up on a second page replaces the first instead of doubling.
  const notes = new Map<string, CloudNote>()
  const folders: Record<string, string> = {}
  const seen = new Set<string>()
  let syncTag = ''
  for (let page = 0; page < maxPages; page += 1) {
    const tag = syncTag && `&syncTag=${encodeURIComponent(syncTag)}`
    const data = await requestData(cookie, `/note/full/page/?ts=${Date.now()}&limit=${perPage}${tag}`)
    if (!Array.isArray(data.entries)) throw unexpectedResponse()
    for (const folder of listOf(data.folders)) folders[textOf(folder.id)] = textOf(folder.subject)
    const before = seen.size
    for (const entry of listOf(data.entries)) {
      const id = textOf(entry.id)
      if (!id) continue
      // Entries that aren't normal notes count too, since a page may hold nothing else and still
      // be progress.
      seen.add(id)
      const isNote = (entry.type ?? 'note') === 'note' && (entry.status ?? 'normal') === 'normal'
      if (isNote) notes.set(id, noteOf(entry))
    }
    if (data.lastPage === true) return { notes: [...notes.values()], folders }
    syncTag = textOf(data.syncTag)
    // Throws, since an incomplete list would look complete.
    if (seen.size === before || !syncTag) throw unexpectedResponse()
  }
  throw unexpectedResponse()
}

export async function readNote(cookie: string, id: string): Promise<CloudNote> {
  const { entry } = await requestData(cookie, `/note/note/${encodeURIComponent(id)}/?ts=${Date.now()}`)
  if (!entry || typeof entry !== 'object') throw unexpectedResponse()
  return noteOf(entry as Json)
}

export async function readFile(cookie: string, id: string, declaredType = '') {
  const { status, body } = await sendRequest(
    cookie,
    `/file/full?type=note_img&fileid=${encodeURIComponent(id)}&ts=${Date.now()}`,
  )
  if (status !== 200) {
    // Nothing reads this body, so it must be closed here.
    body.destroy()
    throw status === 401 ? new RefusedCookie() : unexpectedResponse()
  }
  const bytes = await readBody(body, maxFileSize)
  // Latin-1 turns each byte into one character, so positions in the text are positions in the
  // file.
  const start = bytes.toString('latin1', 0, 512)
  const mimeType = audioTypeOf(start, declaredType) ?? mediaTypeOf(start)
  // An error page, or a proprietary audio format.
  if (!mimeType) throw unexpectedResponse()
  // Only the part after the last dot of the id is used: `12.abc` gives `abc`.
  return { bytes, mimeType, filename: `${id.split('.').at(-1) || 'file'}.${mediaExtension(mimeType)}` }
}

function audioTypeOf(start: string, declaredType: string): string | undefined {
  if (/^(?:ID3|\xff[\xf2\xf3\xfb])/.test(start)) return 'audio/mpeg'
  if (start.startsWith('#!AMR')) return 'audio/amr'
  if (start.startsWith('OggS')) return 'audio/ogg'
  if (start.startsWith('RIFF') && start.slice(8, 12) === 'WAVE') return 'audio/wav'
  // `ftyp` also starts videos, so an MP4 file counts as audio only if the note declares it as such
  // or its brand is `M4A`.
  const isMp4 = start.slice(4, 8) === 'ftyp' && (declaredType.startsWith('audio/') || start.slice(8, 11) === 'M4A')
  return isMp4 ? 'audio/mp4' : undefined
}

function noteOf(entry: Json): CloudNote {
  const extra = jsonIn(textOf(entry.extraInfo))
  const setting = (entry.setting ?? {}) as Json
  // The title in `extraInfo` goes before `subject`, and `snippet` stands in for missing content.
  return {
    id: textOf(entry.id),
    title: textOf(extra.title).trim() || textOf(entry.subject).trim(),
    folderId: textOf(entry.folderId),
    createdAt: dateOf(entry.createDate),
    modifiedAt: dateOf(entry.modifyDate),
    content: textOf(entry.content) || textOf(entry.snippet),
    mindMap: textOf(extra.mind_content),
    fileTypes: new Map(listOf(setting.data).map((file) => [textOf(file.fileId), textOf(file.mimeType)])),
  }
}

async function requestData(cookie: string, path: string): Promise<Json> {
  if (!cookie.trim()) throw new RefusedCookie()
  const { status, body } = await sendRequest(cookie, path)
  if (status === 401) {
    body.destroy()
    throw new RefusedCookie()
  }
  const text = (await readBody(body, 64 * 2 ** 20)).toString('utf8')
  // Without a session, the cloud returns its sign-in page.
  if (/^\s*</.test(text)) throw new RefusedCookie()
  const answer = jsonIn(text)
  if (status !== 200 || !answer.data || typeof answer.data !== 'object') {
    const reason = textOf(answer.description)
    // A stated failure counts as a refused cookie and passes on the cloud's own words; without
    // one, the response is simply not understood.
    if (answer.result !== undefined && answer.result !== 'ok') throw new RefusedCookie(reason)
    throw unexpectedResponse()
  }
  // Data alone isn't enough: `result` must be `ok`, and `code` 0 or missing.
  if (answer.result !== 'ok' || (answer.code ?? 0) !== 0) throw new RefusedCookie(textOf(answer.description))
  return answer.data as Json
}

function sendRequest(cookie: string, path: string): Promise<ExternalResponse> {
  // Characters outside printable ASCII, such as a line break that was copied along, are dropped
  // from the cookie, as they don't belong in a header.
  return requestExternal(site + path, {
    headers: {
      Cookie: cookie.replace(/[^\x20-\x7e]+/g, ''),
      Referer: `${site}/note/h5`,
      'User-Agent': 'Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/140.0 Safari/537.36',
    },
    // Files are on other hosts of the cloud, which need the cookie as well. Redirects elsewhere don't get it.
    sharesHeadersWith: ({ protocol, hostname }) => protocol === 'https:' && /(?:^|\.)i\.mi\.com$/.test(hostname),
    signal: AbortSignal.timeout(requestTimeout),
  })
}

/** Parses JSON. Converts long numbers to strings, since ids may exceed the precision of numbers. */
function jsonIn(text: string): Json {
  // The first alternative swallows whole strings, so digits within them stay. Long whole numbers
  // are quoted from 16 digits on: `12345678901234567` would otherwise be rounded to
  // `12345678901234568`, while times in milliseconds, with 13 digits, stay numbers.
  const exact = text.replace(/"[^"\\]*(?:\\.[^"\\]*)*"|-?\d{16,}(?![\d.eE])/g, (part) =>
    part.startsWith('"') ? part : `"${part}"`,
  )
  // Invalid JSON becomes an empty object.
  return Object(parseJson(exact)) as Json
}

function dateOf(value: unknown): Date | undefined {
  const time = Number(value)
  // A missing value gives NaN and fails the comparison, as 0 does, so the note has no date.
  return time > 0 && isSupportedTime(time) ? new Date(time) : undefined
}

const unexpectedResponse = () => new HttpError(502, 'UNKNOWN_ANSWER', unexpectedResponseText)
