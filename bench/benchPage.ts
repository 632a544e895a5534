import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { extname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { type Browser, chromium, type Page } from 'playwright-core'
import { build } from 'vite'
import { findChromium } from '../scripts/chromium.mjs'
import { startTestServer } from '../server/tests/testServer'

/** Builds the client, or a page of this folder as the client is built, into a folder that whoever asked removes. */
async function buildPages(page = '../index.html'): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'sorna-bench-'))
  await build({
    configFile: fileURLToPath(new URL('../vite.config.ts', import.meta.url)),
    root: fileURLToPath(new URL('..', import.meta.url)),
    logLevel: 'warn',
    build: {
      outDir: folder,
      emptyOutDir: true,
      chunkSizeWarningLimit: 5000,
      rollupOptions: { input: fileURLToPath(new URL(page, import.meta.url)) },
    },
  })
  return folder
}

/** On a busy machine, a long note may take minutes: that is no reason to give up. */
export async function openBenchTab(browser: Browser): Promise<Page> {
  const page = await browser.newPage({ viewport: { width: 1200, height: 800 } })
  page.setDefaultTimeout(180_000)
  return page
}

/** Hands `measure` a browser and the address of a page of this folder. */
export async function withBenchPage<T>(
  page: string,
  measure: (browser: Browser, address: string) => Promise<T>,
): Promise<T> {
  const folder = await buildPages(page)
  const server = createServer(async ({ url = '/' }, response) => {
    const path = new URL(url, 'http://localhost').pathname
    const types: Record<string, string> = { '.html': 'text/html', '.js': 'text/javascript', '.css': 'text/css' }
    const file = await readFile(join(folder, path)).catch(() => null)
    response.writeHead(file ? 200 : 404, { 'Content-Type': types[extname(path)] ?? 'application/octet-stream' })
    response.end(file)
  }).listen(0)
  const browser = await chromium.launch({ executablePath: findChromium(), timeout: 180_000 })
  try {
    return await measure(browser, `http://localhost:${(server.address() as AddressInfo).port}/bench/${page}`)
  } finally {
    await browser.close()
    server.close()
    await rm(folder, { recursive: true })
  }
}

/** Hands `measure` a browser and the built client, or a page of this folder, for a server of its own. */
export async function withClient<T>(
  page: string | undefined,
  measure: (browser: Browser, clientFolder: string) => Promise<T>,
): Promise<T> {
  const clientFolder = await buildPages(page)
  const browser = await chromium.launch({ executablePath: findChromium(), timeout: 180_000 })
  try {
    return await measure(browser, clientFolder)
  } finally {
    await browser.close()
    await rm(clientFolder, { recursive: true })
  }
}

/** Hands `measure` a browser and our own server, with an empty data folder, which serves the client or a page of this folder. */
export function withServer<T>(
  page: string | undefined,
  measure: (browser: Browser, server: Awaited<ReturnType<typeof startTestServer>>) => Promise<T>,
): Promise<T> {
  return withClient(page, async (browser, clientFolder) => {
    const server = await startTestServer({ clientFolder })
    try {
      return await measure(browser, server)
    } finally {
      await server.close()
    }
  })
}
