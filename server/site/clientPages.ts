import { createHash } from 'node:crypto'
import { readFile, stat } from 'node:fs/promises'
import { extname, join } from 'node:path'
import { promisify } from 'node:util'
import { brotliCompress, constants, gzip } from 'node:zlib'
import fastifyStatic from '@fastify/static'
import type { FastifyInstance } from 'fastify'
import { normalizeLineEndings } from '@/lib/normalizeLineEndings'
import { unknownRoute } from '../refusal'

const compressible: Record<string, string> = {
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.wasm': 'application/wasm',
}

/** The smaller one first; browsers offer it where nobody on the way could choke on it. */
const codings = ['br', 'gzip'] as const

/** Any tighter, the page's code would take half a minute of the threads that all answers wait for, and hardly shrink. */
const packers = {
  br: (content: Buffer) => promisify(brotliCompress)(content, { params: { [constants.BROTLI_PARAM_QUALITY]: 5 } }),
  gzip: (content: Buffer) => promisify(gzip)(content),
}

const packed = new Map<string, Buffer>()

/**
 * The built client answers every address that no route knows. Its page asks for assets relative to its own address, so
 * `/notebook-share/assets/x.js` is `/assets/x.js`.
 */
export function installClientPages(app: FastifyInstance, folder: string): void {
  app.register(fastifyStatic, { serve: false })
  app.setNotFoundHandler(async (request, reply) => {
    if (request.method !== 'GET' && request.method !== 'HEAD') unknownRoute()
    const [path = ''] = request.url.split('?')
    const { home, file } = await findInBuilds(folder, path)
    if (file && file !== 'index.html') {
      const isHashed = file.startsWith('assets/')
      reply.header('Cache-Control', isHashed ? 'public, max-age=31536000, immutable' : 'public, max-age=3600')
      const type = isHashed && compressible[extname(file)]
      const accepted = request.headers['accept-encoding'] ?? ''
      const coding = codings.find((one) => new RegExp(`\\b${one}\\b`).test(accepted))
      if (type && coding) {
        return reply
          .headers({ 'Content-Type': type, 'Content-Encoding': coding, Vary: 'Origin, Accept-Encoding' })
          .send(await compressed(join(home, file), coding))
      }
      // The same for whoever asks: without the server, exports find the fonts that the page has loaded.
      if (isHashed) reply.header('Access-Control-Allow-Origin', '*').removeHeader('Vary')
      return reply.sendFile(file, home, { cacheControl: false })
    }
    // An old page asks for assets that an update has removed: the host page would be no answer.
    if (path.includes('/assets/')) unknownRoute()
    const page = await readFile(join(folder, 'index.html'), 'utf8').catch(() => undefined) // not built
    if (page === undefined) {
      return reply
        .status(503)
        .type('text/plain')
        .send('The application is not built yet. Start the server with: npm start')
    }
    return reply
      .headers({
        'Cache-Control': 'no-cache',
        'Content-Security-Policy': policyFor(page),
      })
      .type('text/html; charset=utf-8')
      .send(page)
  })
}

/** The file name of the page's main script, which changes with every build; nothing before the first one. */
export async function readBuildId(folder: string): Promise<string | undefined> {
  const page = await readFile(join(folder, 'index.html'), 'utf8').catch(() => '')
  // Before it may stand what scripts have in common, which builds share.
  const main = page.match(/<script\b[^>]*\btype="module"[^>]*\bsrc=[^>]*>/g)?.at(-1) ?? ''
  return /\bsrc="(?:[^"]*\/)?([^"/?#]+)/.exec(main)?.[1]
}

/**
 * The page's own policy has to serve shells, too. From here only scripts of this server run, and those that stand in the
 * page as it was built: whatever else finds its way into the page stays dead.
 */
function policyFor(page: string): string {
  // Browsers read every line end as "\n".
  const inline = [...normalizeLineEndings(page).matchAll(/<script>(.*?)<\/script>/gs)].map(
    ([, script = '']) => `'sha256-${createHash('sha256').update(script).digest('base64')}'`,
  )
  return [
    ["script-src 'self' 'wasm-unsafe-eval'", ...inline].join(' '),
    "worker-src 'self' blob:",
    "frame-ancestors 'self'",
  ].join('; ')
}

/** Hashed files never change, so each is compressed once. Those that everybody waits for the build has packed ahead. */
async function compressed(path: string, coding: (typeof codings)[number]): Promise<Buffer> {
  const key = `${coding} ${path}`
  const ahead = `${path}.br`
  const content =
    packed.get(key) ??
    (coding === 'br' && (await isFile(ahead)) ? await readFile(ahead) : await packers[coding](await readFile(path)))
  packed.set(key, content)
  return content
}

/** A page that stayed open during an update goes on with the code of its own build, which `npm start` keeps. */
async function findInBuilds(folder: string, path: string): Promise<{ home: string; file: string | undefined }> {
  const file = await findFile(folder, path)
  if (file || !path.includes('/assets/')) return { home: folder, file }
  const home = join(folder, 'before')
  return { home, file: await findFile(home, path) }
}

/** The longest end of the path that names a file. */
async function findFile(folder: string, path: string): Promise<string | undefined> {
  const parts = path.split('/').filter(Boolean)
  if (parts.length > 12 || parts.some((part) => !/^[\w.-]+$/.test(part) || part.startsWith('.'))) return undefined
  for (let start = 0; start < parts.length; start += 1) {
    const name = parts.slice(start).join('/')
    if (await isFile(join(folder, name))) return name
  }
  return undefined
}

async function isFile(path: string): Promise<boolean> {
  return stat(path).then(
    (found) => found.isFile(),
    () => false, // there is none
  )
}
