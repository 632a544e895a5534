import { t } from '@/i18n'
import { isRecord } from '@/lib/isRecord'
import { randomUuid } from '@/lib/randomUuid'
import { callServer, isAbort } from '../callServer'
import type { ContentFormat } from '../records'
import { route } from '../routeHelpers'
import { getBaseUrl } from '../serverAddress'
import '../texts'

/* Saves only the changed blocks of a note, relative to a version that client and server know. */

export interface BlockPatchRequest {
  expectedNoteVersion: number
  /** Idempotency key: repeated requests are applied once. */
  operationId: string
  /** Operations on Markdown (`src/content/markdownBlocks.ts`) or rich text (`src/content/richTextPatch/`). */
  operations: readonly object[]
}

export interface BlockPatchResult {
  version: number
  content: string
  contentText: string
  title?: string
  contentFormat?: ContentFormat
  notebookId?: string | null
  updatedAt: string
}

const patchTimeout = 30_000
const timeoutCode = 'BLOCK_PATCH_TIMEOUT'

/** Error codes after which the whole note can still be saved. */
const fallbackCodes = new Set([
  // Saving the whole note resolves the conflict, or keeps a copy if the note is read-only or deleted.
  'VERSION_CONFLICT',
  'FORBIDDEN',
  'NOT_FOUND',
  'BLOCK_FORMAT_UNSUPPORTED',
  'INVALID_BLOCK_PATCH',
  'INVALID_PATCH',
  'INVALID_BLOCK_ID',
  'INVALID_BLOCK_NODE',
  'BLOCK_ID_CONFLICT',
  'BLOCK_NOT_FOUND',
  'BLOCK_MOVE_SELF',
  'BLOCK_MOVE_PARENT_MISMATCH',
  'LIST_MOVE_INVALID',
  'LIST_STRUCTURE_INVALID',
  'INVALID_TIPTAP_DOCUMENT',
  'INVALID_MARKDOWN_PATCH',
  'INVALID_MARKDOWN_DOCUMENT',
  'UNSAFE_MARKDOWN_BOUNDARY',
])

export const createBlockPatchOperationId = () => `block-patch-${randomUuid()}`

/** No response or a timeout: the same request can be repeated. */
export const isRetryableBlockPatchError = (error: unknown) => isBlockPatchTimeout(error) || error instanceof TypeError

export const isBlockPatchTimeout = (error: unknown) => error instanceof BlockPatchError && error.code === timeoutCode

class BlockPatchError extends Error {
  constructor(
    message: string,
    readonly code?: string,
    readonly status?: number,
  ) {
    super(message)
    this.name = 'BlockPatchError'
  }
}

export function isBlockPatchFallbackError(error: unknown): boolean {
  return error instanceof BlockPatchError && error.code !== undefined && fallbackCodes.has(error.code)
}

export async function postBlockPatch(noteId: string, request: BlockPatchRequest): Promise<BlockPatchResult> {
  const call = {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(request),
    timeout: patchTimeout,
    isStoredLocally: true,
  }
  try {
    return await callServer(getBaseUrl() + route`/blocks/${noteId}/patch`, call, async (response) => {
      const body = await readRecord(response)
      if (!response.ok) throw errorFrom(response.status, body)
      // A captive portal returns a web page.
      if (typeof body.version !== 'number' || typeof body.content !== 'string') {
        throw new TypeError('Not from the server')
      }
      return body as unknown as BlockPatchResult
    })
  } catch (error) {
    throw isAbort(error) ? new BlockPatchError(t('markdown.blockSaveTimeout'), timeoutCode) : error
  }
}

async function readRecord(response: Response): Promise<Record<string, unknown>> {
  try {
    const body: unknown = JSON.parse(await response.text())
    return isRecord(body) ? body : {}
  } catch (error) {
    if (isAbort(error)) throw error
    return {}
  }
}

function errorFrom(status: number, { error, code }: Record<string, unknown>): BlockPatchError {
  return new BlockPatchError(
    typeof error === 'string' ? error : `HTTP ${status}`,
    typeof code === 'string' ? code : undefined,
    status,
  )
}
