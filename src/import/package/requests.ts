import type {
  PackageImportPreview,
  PackageImportStrategy,
  PackagePermissionInspection,
} from '@/api/routes/packageImports'
import { createDialogQueue } from '@/lib/dialogQueue'
import { announce } from '@/lib/events'
import { writeLocalStorage } from '@/lib/localStorage'

export interface PackageReview {
  fileName: string
  targetLabel: string
  preview: PackageImportPreview
  initialStrategy?: PackageImportStrategy
  /** Another plan for the same file. */
  loadPreview?(strategy: PackageImportStrategy): Promise<PackageImportPreview>
}

export type PackageReviewDecision =
  | { accepted: false }
  /** `plan`: what the import would do by this strategy. */
  | { accepted: true; strategy: PackageImportStrategy; plan: PackageImportPreview }

export interface PermissionMappingAnswer {
  applyPermissions: boolean
  /** Source user id → account of this server. */
  permissionMappings: Record<string, string>
}

const lastBatchKey = 'sorna-last-roundtrip-import-batch'
/** What people decide before a package is imported. `PackageImportHost` draws the questions. */
export const packageReviews = createDialogQueue<PackageReview, PackageReviewDecision>()
export const permissionQuestions = createDialogQueue<PackagePermissionInspection, PermissionMappingAnswer>()

export function enqueuePackageReview(
  preview: PackageImportPreview,
  options: Omit<PackageReview, 'preview'>,
): Promise<PackageReviewDecision> {
  return packageReviews.ask({ preview, ...options })
}

/** Packages without members ask nothing. */
export async function requestPermissionMapping(
  inspection: PackagePermissionInspection | undefined,
): Promise<PermissionMappingAnswer> {
  if (inspection?.included !== true) return { applyPermissions: false, permissionMappings: {} }
  return permissionQuestions.ask(inspection)
}

/** The history opens on what was just imported. */
export function notifyImportCompleted(batchId: string): void {
  if (!batchId) return
  writeLocalStorage(lastBatchKey, batchId)
  announce('sorna:roundtrip-import-completed', { batchId })
}

/** Without an id on the batch looked at last, else on the newest. */
export function openImportHistory(batchId?: string): void {
  announce('sorna:open-roundtrip-import-history', { batchId })
}
