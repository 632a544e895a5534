/*
 * Returns the bytes that unprivileged processes can still write to a folder's file system.
 */
import { statfsSync } from 'node:fs'

export function freeBytes(folder: string): number {
  const { bavail, bsize } = statfsSync(folder)
  return bavail * bsize
}
