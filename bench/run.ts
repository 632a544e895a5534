import { readdir } from 'node:fs/promises'
import { fileURLToPath } from 'node:url'

/** One measurement beside its bare twin, taken in the same run. */
export interface BenchRow {
  name: string
  ours: number
  /** What the bare twin needs, or 1 where the goal is a plain figure. */
  bare: number
  /** The highest ratio we allow ourselves. */
  goal: number
  unit: string
}

const figure = (value: number): string => (value >= 100 ? value.toFixed(0) : value.toPrecision(3))

const only = process.argv[2]
const folder = fileURLToPath(new URL('.', import.meta.url))
const files = (await readdir(folder)).filter((name) => name.endsWith('.bench.ts') && (!only || name.includes(only)))

for (const file of files.sort()) {
  const bench = (await import(`./${file}`)) as { rows(): Promise<BenchRow[]> }
  for (const row of await bench.rows()) print(row)
}

process.exit()

function print({ name, ours, bare, goal, unit }: BenchRow): void {
  const ratio = ours / bare
  const counterpart = bare === 1 ? '' : ` beside ${figure(bare)} ${unit}: ${ratio.toFixed(2)} times`
  console.log(`${ratio <= goal ? '✓' : '✗'} ${name}: ${figure(ours)} ${unit}${counterpart} (goal: at most ${goal})`)
}
