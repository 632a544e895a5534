import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { promisify } from 'node:util'
import { brotliCompress } from 'node:zlib'
import tailwindcss from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import { defineConfig, type Plugin, type Rolldown } from 'vite'
import packageInfo from './package.json' with { type: 'json' }

const serverPort = process.env.SORNA_PORT ?? '3001'
const { homepage = '' } = packageInfo as { homepage?: string }

export default defineConfig({
  // The page is also opened from files and below path prefixes, so its own addresses are relative.
  base: './',
  plugins: [react(), tailwindcss(), packedStart()],
  define: {
    'import.meta.env.SORNA_HOMEPAGE': JSON.stringify(homepage),
    // What share links begin with while the server names nothing.
    'import.meta.env.SORNA_PUBLIC_ORIGIN': JSON.stringify(process.env.SORNA_PUBLIC_ORIGIN ?? ''),
    // Hosts at which guests would meet a sign-in page of somebody else: a domain, and a part of a host's name.
    'import.meta.env.SORNA_GATEWAY_DOMAIN': JSON.stringify(process.env.SORNA_GATEWAY_DOMAIN ?? ''),
    'import.meta.env.SORNA_GATEWAY_NAME': JSON.stringify(process.env.SORNA_GATEWAY_NAME ?? ''),
    // The remote access of a NAS, which the desktop shell signs in to: its domain, and that of its containers.
    'import.meta.env.SORNA_NAS_DOMAIN': JSON.stringify(process.env.SORNA_NAS_DOMAIN ?? ''),
    'import.meta.env.SORNA_NAS_CONTAINER_DOMAIN': JSON.stringify(process.env.SORNA_NAS_CONTAINER_DOMAIN ?? ''),
  },
  resolve: {
    alias: {
      '@': fileURLToPath(new URL('./src', import.meta.url)),
      i18next: fileURLToPath(new URL('./src/i18n/selectorKeys.ts', import.meta.url)),
    },
  },
  build: {
    target: 'es2022',
    chunkSizeWarningLimit: 1200,
    rolldownOptions: {
      output: {
        codeSplitting: {
          groups: [
            { name: startChunk(), debugName: 'start', priority: 1 },
            // Opening a note would otherwise request forty of them one by one.
            { name: 'icons', test: /\/lucide-react\/dist\/esm\/icons\// },
          ],
        },
      },
    },
  },
  server: {
    port: 5173,
    proxy: {
      '/api': `http://127.0.0.1:${serverPort}`,
      '/ws': { target: `ws://127.0.0.1:${serverPort}`, ws: true },
    },
  },
})

/** What the page needs from the start travels in one file: a hundred small ones are a fifth larger, and come later. */
function startChunk(): Rolldown.CodeSplittingNameFunction {
  /** They import everything that their package has, whoever needs it. */
  const indexes = /node_modules\/(?:radix-ui\/dist\/index|lucide-react\/dist\/esm\/(?:lucide-react|icons\/index))/
  const known = new Map<string, boolean>()
  return (id, modules) => {
    const importers = new Set([id])
    let isAtStart = known.get(id)
    if (isAtStart === undefined) {
      for (const importer of importers) {
        const info = modules.getModuleInfo(importer)
        isAtStart = known.get(importer) ?? info?.isEntry ?? false
        if (isAtStart) break
        if (!indexes.test(importer)) for (const next of info?.importers ?? []) importers.add(next)
      }
      for (const one of isAtStart ? [id] : importers) known.set(one, isAtStart === true)
    }
    return isAtStart ? 'start' : null
  }
}

/**
 * What everybody waits for lies packed beside itself, as tightly as can be: that takes seconds, which a server that is
 * asked for it hasn't got.
 */
function packedStart(): Plugin {
  return {
    name: 'packed-start',
    apply: 'build',
    async writeBundle({ dir = '' }, bundle) {
      const awaited = Object.keys(bundle).filter((name) => /^assets\/(?:start|en|zh-CN)-[^/]+\.(?:js|css)$/.test(name))
      await Promise.all(
        awaited.map(async (name) => {
          const path = join(dir, name)
          await writeFile(`${path}.br`, await promisify(brotliCompress)(await readFile(path)))
        }),
      )
    },
  }
}
