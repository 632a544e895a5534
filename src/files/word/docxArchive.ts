/*
 * Reads the entry list of a Word file and rejects archives that would be too costly to unpack.
 * `openDocxArchive` passes the listed sizes to `archivePreflight`, which compares them with
 * `WORD_IMPORT_LIMITS` and returns the statistics with the first limit exceeded, if any. That
 * result becomes either an `UnsafeDocxError` or the entries for the caller to unpack.
 */
import { formatBytes } from '@/lib/formatBytes'
import { readZipEntries, type ZipEntry } from '@/lib/readZipEntries'

export interface DocxArchiveStats {
  originalBytes: number
  entryCount: number
  /**
   * Sum of the sizes in the entry list, known before anything is unpacked.
   */
  uncompressedBytes: number
  /**
   * Counts paths ending in `.xml` only, so `.rels` files are not included.
   */
  xmlBytes: number
  /**
   * Counts everything below `word/media/`, whatever its format.
   */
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

export interface ExceededLimit {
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
    readonly exceededLimit: ExceededLimit,
    readonly archiveStats: DocxArchiveStats,
  ) {
    // The message is just the code. Texts for the user can be built from `exceededLimit`.
    super(exceededLimit.code)
  }
}

interface DocxArchive {
  entries: Map<string, ZipEntry>
  stats: DocxArchiveStats
}

/** Opens the file without unpacking it. Throws if a limit is exceeded. Entries can't unpack to more than declared. */
export function openDocxArchive(bytes: Uint8Array): DocxArchive {
  const entries = readZipEntries(bytes)
  const { stats, exceededLimit } = archivePreflight([...entries.values()], bytes.length)
  // Throwing here means that callers never receive the entries of an archive over a limit.
  if (exceededLimit) throw new UnsafeDocxError(exceededLimit, stats)
  return { entries, stats }
}

function archivePreflight(
  entries: readonly Pick<ZipEntry, 'path' | 'size'>[],
  originalBytes: number,
): { stats: DocxArchiveStats; exceededLimit?: ExceededLimit } {
  const sum = (subset: typeof entries) => subset.reduce((total, { size }) => total + size, 0)
  const images = entries.filter(({ path }) => /^word\/media\//i.test(path))
  const stats = {
    originalBytes,
    entryCount: entries.length,
    uncompressedBytes: sum(entries),
    xmlBytes: sum(entries.filter(({ path }) => /\.xml$/i.test(path))),
    imageCount: images.length,
    largestImageBytes: images.reduce((largest, { size }) => Math.max(largest, size), 0),
  }
  // Catches small files that unpack to far more: 1 MiB growing to 130 MiB stays below the total
  // limit but exceeds the ratio of 120. The minimum of 1 avoids dividing by zero.
  const ratio = stats.uncompressedBytes / Math.max(1, originalBytes)
  const count = String
  const size = formatWordImportSize
  const limits = WORD_IMPORT_LIMITS
  // The order matters, because only the first exceeded limit is reported. Each rule brings the
  // format for both its value and its limit.
  const rules: [ArchiveLimitCode, number, number, (value: number) => string][] = [
    ['TOO_MANY_ENTRIES', stats.entryCount, limits.maxEntries, count],
    ['UNCOMPRESSED_TOO_LARGE', stats.uncompressedBytes, limits.maxUncompressedBytes, size],
    ['XML_TOO_LARGE', stats.xmlBytes, limits.maxXmlBytes, size],
    ['TOO_MANY_IMAGES', stats.imageCount, limits.maxImageCount, count],
    ['IMAGE_TOO_LARGE', stats.largestImageBytes, limits.maxSingleImageBytes, size],
    ['EXPANSION_RATIO_TOO_HIGH', ratio, limits.maxExpansionRatio, (value) => value.toFixed(1)],
  ]
  const exceeded = rules.find(([, value, limit]) => value > limit)
  if (!exceeded) return { stats }
  const [code, value, limit, format] = exceeded
  return { stats, exceededLimit: { code, value: format(value), limit: format(limit) } }
}
