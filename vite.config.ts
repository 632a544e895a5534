import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { promisify } from 'node:util'
import { brotliCompress } from 'node:zlib'
import tailwindcss from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import { defineConfig, type Plugin } from 'vite'
import packageInfo from './package.json' with { type: 'json' }
import { planChunks } from './scripts/planChunks.ts'

const serverPort = process.env.SORNA_PORT ?? '3001'
const iconPackage = /\/lucide-react\//
const { homepage = '' } = packageInfo as { homepage?: string }
/** Of shared modules, by id. */
let chunkNames: ReadonlyMap<string, string> = new Map()

export default defineConfig({
  // The page is also opened from files and below path prefixes, so its own addresses are relative.
  base: './',
  plugins: [react(), tailwindcss(), sharedChunks(), packedStart()],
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
            { name: 'start', tags: ['$initial'], priority: 1 },
            { name: 'icons', test: iconPackage },
            {
              name: (id) => chunkNames.get(id),
              debugName: 'shared',
              includeDependenciesRecursively: false,
            },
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

/** Plans the chunks of shared modules once all modules are known. */
function sharedChunks(): Plugin {
  return {
    name: 'shared-chunks',
    apply: 'build',
    buildEnd() {
      // Sorted, since the order in which modules load depends on the machine.
      const modules = [...this.getModuleIds()].sort().flatMap((id) => this.getModuleInfo(id) ?? [])
      const entry = modules.find(({ isEntry }) => isEntry)
      const others = modules.filter(({ id }) => !iconPackage.test(id))
      if (entry) chunkNames = planChunks(new Map(others.map((module) => [module.id, module])), entry.id)
    },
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
      const awaited = Object.keys(bundle).filter((name) => /^assets\/(?:index|en|zh-CN)-[^/]+\.(?:js|css)$/.test(name))
      await Promise.all(
        awaited.map(async (name) => {
          const path = join(dir, name)
          await writeFile(`${path}.br`, await promisify(brotliCompress)(await readFile(path)))
        }),
      )
    },
  }
}
