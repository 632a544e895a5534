import { formatBytes } from '@/lib/formatBytes'
import { readZipEntries, type ZipEntry } from '@/lib/readZipEntries'

export interface DocxArchiveStats {
  originalBytes: number
  entryCount: number
  uncompressedBytes: number
  xmlBytes: number
  imageCount: number
  largestImageBytes: number
}

type ArchiveLimitCode =
  | 'TOO_MANY_ENTRIES'
  | 'UNCOMPRESSED_TOO_LARGE'
  | 'XML_TOO_LARGE'
  | 'TOO_MANY_IMAGES'
  | 'IMAGE_TOO_LARGE'
  | 'EXPANSION_RATIO_TOO_HIGH'

export interface BrokenLimit {
  code: ArchiveLimitCode
  /** Formatted for the user. */
  value: string
  limit: string
}

const MiB = 2 ** 20

/** Limits for previewing and importing Word documents. Values equal to the limit are accepted. */
export const WORD_IMPORT_LIMITS = {
  maxFileBytes: 50 * MiB,
  maxEntries: 5000,
  maxUncompressedBytes: 300 * MiB,
  maxXmlBytes: 80 * MiB,
  maxImageCount: 500,
  maxSingleImageBytes: 30 * MiB,
  /** Maximum ratio of the unpacked size to the file size. */
  maxExpansionRatio: 120,
  maxHtmlChars: 24 * MiB,
  maxContentChars: 32 * MiB,
  maxPlainTextChars: 8 * MiB,
}

/** "1.5 KB", "300 MB" */
export function formatWordImportSize(bytes: number | undefined): string {
  return formatBytes(bytes, { wholeFrom: 100, largestUnit: 'GB' })
}

export class UnsafeDocxError extends Error {
  constructor(
    readonly broken: BrokenLimit,
    readonly archiveStats: DocxArchiveStats,
  ) {
    super(broken.code)
  }
}

interface DocxArchive {
  entries: Map<string, ZipEntry>
  stats: DocxArchiveStats
}

/** Opens the file without unpacking it. Throws if a limit is exceeded. Entries can't unpack to more than declared. */
export function openDocxArchive(bytes: Uint8Array): DocxArchive {
  const entries = readZipEntries(bytes)
  const { stats, broken } = archivePreflight([...entries.values()], bytes.length)
  if (broken) throw new UnsafeDocxError(broken, stats)
  return { entries, stats }
}

function archivePreflight(
  entries: readonly Pick<ZipEntry, 'path' | 'size'>[],
  originalBytes: number,
): { stats: DocxArchiveStats; broken?: BrokenLimit } {
  const sum = (some: typeof entries) => some.reduce((total, { size }) => total + size, 0)
  const images = entries.filter(({ path }) => /^word\/media\//i.test(path))
  const stats = {
    originalBytes,
    entryCount: entries.length,
    uncompressedBytes: sum(entries),
    xmlBytes: sum(entries.filter(({ path }) => /\.xml$/i.test(path))),
    imageCount: images.length,
    largestImageBytes: images.reduce((largest, { size }) => Math.max(largest, size), 0),
  }
  const ratio = stats.uncompressedBytes / Math.max(1, originalBytes)
  const count = String
  const size = formatWordImportSize
  const limits = WORD_IMPORT_LIMITS
  const rules: [ArchiveLimitCode, number, number, (value: number) => string][] = [
    ['TOO_MANY_ENTRIES', stats.entryCount, limits.maxEntries, count],
    ['UNCOMPRESSED_TOO_LARGE', stats.uncompressedBytes, limits.maxUncompressedBytes, size],
    ['XML_TOO_LARGE', stats.xmlBytes, limits.maxXmlBytes, size],
    ['TOO_MANY_IMAGES', stats.imageCount, limits.maxImageCount, count],
    ['IMAGE_TOO_LARGE', stats.largestImageBytes, limits.maxSingleImageBytes, size],
    ['EXPANSION_RATIO_TOO_HIGH', ratio, limits.maxExpansionRatio, (value) => value.toFixed(1)],
  ]
  const first = rules.find(([, value, limit]) => value > limit)
  if (!first) return { stats }
  const [code, value, limit, format] = first
  return { stats, broken: { code, value: format(value), limit: format(limit) } }
}
