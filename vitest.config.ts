import { readdirSync, readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { defineConfig } from 'vitest/config'
import { BaseSequencer, type TestSpecification } from 'vitest/node'

const alias = { '@': fileURLToPath(new URL('./src', import.meta.url)) }

/** A busy machine lets tests wait for long, the first of a file for its modules, too. */
const patience = { testTimeout: 60_000, hookTimeout: 60_000, expect: { poll: { timeout: 15_000 } } }

const client = {
  environment: './src/testEnvironment.ts',
  setupFiles: ['src/testSetup.ts'],
  // They look at the page while they load, and belong to it.
  server: { deps: { inline: [/@capacitor\/core/, /dompurify/, /i18next/] } },
  ...patience,
}

const server = { environment: 'node', setupFiles: ['server/tests/testSetup.ts'], ...patience }

/** Pages that a test opens or loads anew go on by themselves: such a file has a process of its own. */
const manyPages = readdirSync(fileURLToPath(new URL('./src', import.meta.url)), { recursive: true, encoding: 'utf8' })
  .filter((file) => /\.test\.tsx?$/.test(file))
  .map((file) => `src/${file.replaceAll('\\', '/')}`)
  .filter((file) => /\b(?:openPage|resetModules)\(/.test(readFileSync(new URL(file, import.meta.url), 'utf8')))

/** These replace modules, or change the process: each has one of its own. */
const alone = readdirSync(fileURLToPath(new URL('./server', import.meta.url)), { recursive: true, encoding: 'utf8' })
  .filter((file) => file.endsWith('.test.ts'))
  .map((file) => `server/${file.replaceAll('\\', '/')}`)
  .filter((file) =>
    /\bvi\.(?:mock|resetModules)\(|process\./.test(readFileSync(new URL(file, import.meta.url), 'utf8')),
  )

/** The longest first. Files share a process (`src/testPage.ts`) only while those of one project follow one another. */
class ProjectsInTurn extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const sorted = await super.sort(files)
    const turns = ['server', 'alone', 'pages', 'client', 'lib']
    return turns.flatMap((name) => sorted.filter(({ project }) => project.name === name))
  }
}

export default defineConfig({
  test: {
    sequence: { sequencer: ProjectsInTurn },
    projects: [
      {
        resolve: { alias },
        test: {
          name: 'client',
          isolate: false,
          include: ['src/**/*.test.{ts,tsx}'],
          exclude: ['src/lib/**', ...manyPages],
          ...client,
        },
      },
      {
        resolve: { alias },
        test: { name: 'pages', include: manyPages, ...client },
      },
      {
        resolve: { alias },
        test: { name: 'lib', environment: 'node', include: ['src/lib/**/*.test.ts'], ...patience },
      },
      {
        resolve: { alias },
        test: { name: 'server', isolate: false, include: ['server/**/*.test.ts'], exclude: alone, ...server },
      },
      {
        resolve: { alias },
        test: { name: 'alone', include: alone, ...server },
      },
    ],
  },
})
