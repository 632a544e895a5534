/*
 * Holds the table of import sources, their order on the page and the choices kept in local
 * storage. ImportHub draws its buttons from IMPORT_METHOD_GROUPS and looks up icon and panel in
 * importMethods. The load functions check what they read and fall back to a default, so callers
 * get a valid value even from an outdated or edited entry.
 */
import { Bookmark, Box, FileText, FolderOpen, Link, NotebookPen, PackageOpen, Smartphone } from 'lucide-react'
import type { ComponentType, ReactNode } from 'react'
import { UrlImportPanel } from '@/import/article/UrlImportPanel'
import { WechatFavoritesImportPanel } from '@/import/favorites/WechatFavoritesImportPanel'
import { MobileMemoPanel } from '@/import/memos/MobileMemoPanel'
import { ObsidianImportPanel } from '@/import/obsidian/ObsidianImportPanel'
import { YoudaoImportPanel } from '@/import/youdao/YoudaoImportPanel'
import { readLocalStorage, writeLocalStorage } from '@/lib/localStorage'
import { PackageRestoreCard } from './PackageRestoreCard'

/**
 * A new id also needs a place in IMPORT_METHOD_GROUPS. The compiler doesn't check that, and
 * without it the source has no button.
 */
export type ImportMethodId =
  'siyuan' | 'obsidian' | 'wechat-favorites' | 'youdao' | 'mobile-memo' | 'url' | 'generic' | 'sorna'

export type ImportFormat = 'markdown' | 'tiptap-json'

export const IMPORT_METHOD_GROUPS: readonly { id: 'migration' | 'general' | 'restore'; methods: ImportMethodId[] }[] = [
  { id: 'migration', methods: ['siyuan', 'obsidian', 'wechat-favorites', 'youdao', 'mobile-memo'] },
  { id: 'general', methods: ['generic', 'url'] },
  { id: 'restore', methods: ['sorna'] },
]

/** Sources without a panel of their own use `FileImportPanel`. */
export const importMethods: Record<ImportMethodId, { icon: ReactNode; Panel?: ComponentType }> = {
  siyuan: { icon: <Box /> },
  obsidian: { icon: <FolderOpen />, Panel: ObsidianImportPanel },
  'wechat-favorites': { icon: <Bookmark />, Panel: WechatFavoritesImportPanel },
  youdao: { icon: <NotebookPen />, Panel: YoudaoImportPanel },
  'mobile-memo': { icon: <Smartphone />, Panel: MobileMemoPanel },
  url: { icon: <Link />, Panel: UrlImportPanel },
  generic: { icon: <FileText /> },
  sorna: { icon: <PackageOpen />, Panel: PackageRestoreCard },
}

/**
 * Changing this key or those below would drop the choices that users have stored.
 */
const methodKey = 'sorna-data-manager-import-method'

const formatKeys = {
  siyuan: 'sorna-import-format:siyuan',
  generic: 'sorna-import-format:generic-markdown',
} as const

export function loadImportMethod(): ImportMethodId {
  const stored = readLocalStorage(methodKey)
  return isImportMethodId(stored) ? stored : 'generic'
}

/**
 * hasOwn rather than in, so that an inherited name such as 'toString' is refused.
 */
function isImportMethodId(value: unknown): value is ImportMethodId {
  return typeof value === 'string' && Object.hasOwn(importMethods, value)
}

export const saveImportMethod = (method: ImportMethodId) => writeLocalStorage(methodKey, method)

/**
 * Without a valid stored value, 'siyuan' starts with 'tiptap-json' and 'generic' with 'markdown'.
 */
export function loadImportFormatPref(method: keyof typeof formatKeys): ImportFormat {
  const stored = readLocalStorage(formatKeys[method])
  if (stored === 'markdown' || stored === 'tiptap-json') return stored
  return method === 'siyuan' ? 'tiptap-json' : 'markdown'
}

export function saveImportFormatPref(method: keyof typeof formatKeys, format: ImportFormat): boolean {
  return writeLocalStorage(formatKeys[method], format)
}
