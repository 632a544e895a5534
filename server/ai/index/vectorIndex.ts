import type { AiReliableStatus } from '@/api/records'
import type { Access, Space } from '../../access'
import type { Database } from '../../db'
import type { Secrets } from '../../secrets'
import { createConfiguration } from '../configuration'

/** A note whose meaning is near to the question's, with its nearest pieces. */
export interface NearNote {
  noteId: string
  hashes: string[]
}

export type VectorIndex = ReturnType<typeof createVectorIndex>

export function createVectorIndex({ db, access, secrets }: { db: Database; access: Access; secrets: Secrets }) {
  let made: ReturnType<typeof createConfiguration> | undefined
  const configuration = () => {
    made ??= createConfiguration(db, secrets)
    return made
  }

  async function search(
    _user: { id: string },
    _space: Space,
    _question: string,
    _notes: { where: string; values: string[] },
    _signal?: AbortSignal,
  ): Promise<NearNote[]> {
    return []
  }

  async function status(user: { id: string }, space: Space, _isChinese: boolean): Promise<AiReliableStatus> {
    const settings = configuration().settingsOf(user.id)
    const active = configuration().activeProfile(user.id)
    const { where, values } = access.listed(user, space, 'read')
    const totalNotes = db
      .prepare(`SELECT COUNT(*) FROM notes WHERE ${where} AND isTrashed = 0`)
      .pluck()
      .get(...values) as number
    return {
      enabled: settings.isEnabled === 1,
      provider: active?.provider ?? '',
      model: active?.model ?? '',
      embeddingModel: settings.embeddingModel,
      embedding: { source: configuration().sourceOf(settings), profileId: settings.embeddingProfileId, error: '' },
      index: {
        configured: false,
        vectorAvailable: false,
        vectorDimension: 0,
        pending: 0,
        processing: 0,
        failed: 0,
        stale: false,
        lastIndexedAt: null,
        indexedNotes: totalNotes,
        totalNotes,
        indexedAttachments: 0,
        totalAttachments: 0,
      },
    }
  }

  return { search, status, wake() {}, async rebuild(_user: { id: string }, _space: Space) {}, async close() {} }
}
