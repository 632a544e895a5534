/*
 * Keeps settings as text, one row per key: writing replaces the row's value, and reading a key
 * without a row gives the fallback.
 */
import type { Database } from '../types'

export function readSetting(db: Database, key: string, fallback = ''): string {
  const value = db.prepare('SELECT value FROM settings WHERE key = ?').pluck().get(key) as string | undefined
  return value ?? fallback
}

export function writeSetting(db: Database, key: string, value: string): void {
  db.prepare(
    'INSERT INTO settings (key, value) VALUES (?, ?) ON CONFLICT (key) DO UPDATE SET value = excluded.value',
  ).run(key, value)
}
