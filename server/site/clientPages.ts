import { createHash } from 'node:crypto'
import { readFile, stat } from 'node:fs/promises'
import { extname, join } from 'node:path'
import { promisify } from 'node:util'
import { brotliCompress, constants, gzip } from 'node:zlib'
import fastifyStatic from '@fastify/static'
import type { FastifyInstance } from 'fastify'
import { normalizeLineEndings } from '@/lib/normalizeLineEndings'
import { throwUnknownRoute } from '../httpError'

const compressible: Record<string, string> = {
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.wasm': 'application/wasm',
}

/** In order of preference. Browsers accept "br" only over HTTPS. */
const encodings = ['br', 'gzip'] as const

/** Brotli quality 5: higher levels take half a minute for the client's code and hardly save anything. */
const compressors = {
  br: (content: Buffer) => promisify(brotliCompress)(content, { params: { [constants.BROTLI_PARAM_QUALITY]: 5 } }),
  gzip: (content: Buffer) => promisify(gzip)(content),
}

const compressedFiles = new Map<string, Buffer>()

/** The page loads assets relative to its own URL, so `/notebook-share/assets/x.js` has to give `/assets/x.js`. */
export function installClientPages(app: FastifyInstance, folder: string): void {
  app.register(fastifyStatic, { serve: false })
  app.setNotFoundHandler(async (request, reply) => {
    if (request.method !== 'GET' && request.method !== 'HEAD') throwUnknownRoute()
    const [path = ''] = request.url.split('?')
    const { buildFolder, file } = await findInBuilds(folder, path)
    if (file && file !== 'index.html') {
      const isHashed = file.startsWith('assets/')
      reply.header('Cache-Control', isHashed ? 'public, max-age=31536000, immutable' : 'public, max-age=3600')
      const type = isHashed && compressible[extname(file)]
      const accepted = request.headers['accept-encoding'] ?? ''
      const encoding = encodings.find((one) => new RegExp(`\\b${one}\\b`).test(accepted))
      if (type && encoding) {
        return reply
          .headers({ 'Content-Type': type, 'Content-Encoding': encoding, Vary: 'Origin, Accept-Encoding' })
          .send(await readCompressed(join(buildFolder, file), encoding))
      }
      // Independent of the origin, so that offline exports find fonts in the browser's cache.
      if (isHashed) reply.header('Access-Control-Allow-Origin', '*').removeHeader('Vary')
      return reply.sendFile(file, buildFolder, { cacheControl: false })
    }
    // Assets of an older build that no longer exist: 404 instead of the host page.
    if (path.includes('/assets/')) throwUnknownRoute()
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

/** The file name of the main script, which changes with every build. undefined: not built yet. */
export async function readBuildId(folder: string): Promise<string | undefined> {
  const page = await readFile(join(folder, 'index.html'), 'utf8').catch(() => '')
  // The last module script is the main one. Shared chunks may come before it.
  const main = page.match(/<script\b[^>]*\btype="module"[^>]*\bsrc=[^>]*>/g)?.at(-1) ?? ''
  return /\bsrc="(?:[^"]*\/)?([^"/?#]+)/.exec(main)?.[1]
}

/** Only scripts of this server and the page's inline ones run. The policy in the page is weaker, for the shells. */
function policyFor(page: string): string {
  // Browsers hash scripts with normalized line endings.
  const inline = [...normalizeLineEndings(page).matchAll(/<script>(.*?)<\/script>/gs)].map(
    ([, script = '']) => `'sha256-${createHash('sha256').update(script).digest('base64')}'`,
  )
  return [
    ["script-src 'self' 'wasm-unsafe-eval'", ...inline].join(' '),
    "worker-src 'self' blob:",
    "frame-ancestors 'self'",
  ].join('; ')
}

/** Compresses each file once, since hashed assets never change. The build has compressed those of the first load. */
async function readCompressed(path: string, encoding: (typeof encodings)[number]): Promise<Buffer> {
  const key = `${encoding} ${path}`
  const precompressedPath = `${path}.br`
  const content =
    compressedFiles.get(key) ??
    (encoding === 'br' && (await isFile(precompressedPath))
      ? await readFile(precompressedPath)
      : await compressors[encoding](await readFile(path)))
  compressedFiles.set(key, content)
  return content
}

/** Pages opened before an update still load assets of the previous build, which `npm start` keeps in `before/`. */
async function findInBuilds(folder: string, path: string): Promise<{ buildFolder: string; file: string | undefined }> {
  const file = await findFile(folder, path)
  if (file || !path.includes('/assets/')) return { buildFolder: folder, file }
  const buildFolder = join(folder, 'before')
  return { buildFolder, file: await findFile(buildFolder, path) }
}

/** The longest suffix of the path that is a file. */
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
