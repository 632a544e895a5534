import { get as getPlain, type IncomingMessage } from 'node:http'
import { get as getSecure } from 'node:https'
import { isPrivateHost, publicLookup } from './privateNetwork'
import { invalid, Refusal } from './refusal'

export interface ForeignFile {
  bytes: Buffer
  /** As its server declares it, without parameters. */
  type: string
  /** Where it was found in the end. */
  url: string
}

const mostRedirects = 5

/**
 * Fetches what a user names somewhere on the web. Nothing leads into this server's own network: neither the address,
 * nor a redirect, nor a name that turns out to live there.
 */
export async function fetchForeign(
  address: string,
  { maxBytes, timeoutMs }: { maxBytes: number; timeoutMs: number },
): Promise<ForeignFile> {
  const signal = AbortSignal.timeout(timeoutMs)
  try {
    let url = openAddress(address)
    for (let hop = 0; hop <= mostRedirects; hop += 1) {
      const answer = await ask(url, signal)
      const { statusCode = 0, headers } = answer
      if (statusCode >= 300 && statusCode < 400 && headers.location) {
        answer.destroy()
        url = openAddress(headers.location, url)
        continue
      }
      if (statusCode !== 200) {
        answer.destroy()
        throw failed(`HTTP ${statusCode}`)
      }
      const bytes = await readWithin(answer, maxBytes)
      return { bytes, type: headers['content-type']?.split(';')[0]?.trim().toLowerCase() ?? '', url: url.href }
    }
    throw failed('too many redirects')
  } catch (error) {
    if (error instanceof Refusal) throw error
    // The reason may name an inner address.
    throw failed(signal.aborted ? 'timeout' : 'unreachable')
  }
}

function openAddress(address: string, base?: URL): URL {
  const url = URL.canParse(address, base?.href) ? new URL(address, base) : undefined
  if (!url || !/^https?:$/.test(url.protocol)) throw invalid('This is no web address.', '该地址不是有效的网址')
  if (isPrivateHost(url.hostname)) throw invalid('This address lies in a private network.', '该地址位于内网')
  return url
}

function ask(url: URL, signal: AbortSignal): Promise<IncomingMessage> {
  const headers = { Accept: '*/*', 'Accept-Encoding': 'identity', 'User-Agent': 'Mozilla/5.0 (compatible; sorna-note)' }
  return new Promise((resolve, reject) => {
    const get = url.protocol === 'https:' ? getSecure : getPlain
    // No shared connections: one that stands already would skip the look at where it leads.
    get(url, { agent: false, headers, lookup: publicLookup, signal }, resolve).on('error', reject)
  })
}

async function readWithin(answer: IncomingMessage, maxBytes: number): Promise<Buffer> {
  const tooLarge = () => new Refusal(413, 'TOO_LARGE', { en: 'This file is too large.', zh: '文件过大' })
  if (Number(answer.headers['content-length']) > maxBytes) {
    answer.destroy()
    throw tooLarge()
  }
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of answer as AsyncIterable<Buffer>) {
    size += chunk.length
    if (size > maxBytes) throw tooLarge() // leaving the loop ends the download
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}

function failed(reason: string): Refusal {
  return new Refusal(502, 'FOREIGN_SERVER_FAILED', {
    en: `The other server did not give the file (${reason}).`,
    zh: `无法从对方服务器获取文件（${reason}）`,
  })
}
