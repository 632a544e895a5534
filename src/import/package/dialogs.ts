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
  /** Loads the plan of another strategy for the same file. */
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
export const packageReviews = createDialogQueue<PackageReview, PackageReviewDecision>()
export const permissionQuestions = createDialogQueue<PackagePermissionInspection, PermissionMappingAnswer>()

export function enqueuePackageReview(
  preview: PackageImportPreview,
  options: Omit<PackageReview, 'preview'>,
): Promise<PackageReviewDecision> {
  return packageReviews.ask({ preview, ...options })
}

/** Resolves at once if the package has no members. */
export async function requestPermissionMapping(
  inspection: PackagePermissionInspection | undefined,
): Promise<PermissionMappingAnswer> {
  if (inspection?.included !== true) return { applyPermissions: false, permissionMappings: {} }
  return permissionQuestions.ask(inspection)
}

/** The history shows this batch when it is opened next. */
export function notifyImportCompleted(batchId: string): void {
  if (!batchId) return
  writeLocalStorage(lastBatchKey, batchId)
  announce('sorna:roundtrip-import-completed', { batchId })
}

/** Without an id, shows the last viewed batch, or the latest. */
export function openImportHistory(batchId?: string): void {
  announce('sorna:open-roundtrip-import-history', { batchId })
}
