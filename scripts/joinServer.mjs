// Reading the server's TypeScript module by module takes most of its start. Here it becomes one file beforehand: whoever
// starts it again, after a fault, has it back three times sooner.
import { mkdirSync, readdirSync, rmSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'

/** What Node is told to start the server of `root`, as it stands now. Its code lies beside this process, and goes with it. */
export async function serverArguments(root) {
  const place = join(root, '.cache/server')
  const folder = join(place, String(process.pid))
  const drop = () => rmSync(folder, { recursive: true, force: true })
  try {
    mkdirSync(place, { recursive: true })
    for (const name of readdirSync(place)) if (!isAlive(name)) rmSync(join(place, name), { recursive: true })
    drop()
    const program = await joinServer(root, folder)
    process.on('exit', drop)
    return ['--enable-source-maps', program]
  } catch {
    // Such as in a container, where nothing may be written: it starts all the same.
    return ['--import', 'tsx', 'server/main.ts']
  }
}

/** Into a folder from which the packages are found. Gives the program's path. */
export async function joinServer(root, folder) {
  const own = createRequire(join(root, 'package.json'))
  // The one that tsx brings, and reads each module with.
  const { build, stop } = createRequire(own.resolve('tsx'))('esbuild')
  try {
    await build({
      absWorkingDir: root,
      entryPoints: ['server/main.ts'],
      outdir: folder,
      outExtension: { '.js': '.mjs' },
      bundle: true,
      // What is loaded on first use stays so.
      splitting: true,
      format: 'esm',
      platform: 'node',
      target: `node${process.versions.node}`,
      packages: 'external',
      sourcemap: true,
      sourcesContent: false,
      logLevel: 'silent',
      plugins: [{ name: 'own-places', setup: keepPlaces }],
    })
  } finally {
    await stop()
  }
  return join(folder, 'main.mjs')
}

/** Modules find their threads beside themselves. */
function keepPlaces({ onLoad }) {
  onLoad({ filter: /[\\/]server[\\/].*\.ts$/ }, async ({ path }) => {
    const code = await readFile(path, 'utf8')
    return { loader: 'ts', contents: code.replaceAll('import.meta.url', JSON.stringify(pathToFileURL(path).href)) }
  })
}

function isAlive(id) {
  try {
    process.kill(Number(id), 0)
    return true
  } catch (error) {
    return error.code === 'EPERM'
  }
}
