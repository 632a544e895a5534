/*
 * Checks, with browser storage and a stubbed server call, that the words of an account that is
 * gone reach the next user while those of an existing account stay put. One pass covers a failed
 * first attempt, the retry and the empty state afterwards.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { api } from '@/api'
import { startI18n } from '@/i18n'
import { enqueueOfflineWrite, loadOfflineQueue, saveDraft } from '@/offline'
import * as feedback from '@/shell/feedback'
import { findLeftWords, offerLeftWords } from './goneAccounts'

startI18n()

const noteId = '0a1b2c3d-1111-4222-8333-444455556666'
const text = { content: 'Two jars of *plums*', contentText: 'Two jars of plums', title: 'Cellar' }
/**
 * Builds a token whose middle part is base64 JSON with the user's id, without padding; the parts
 * around it are fillers.
 */
const signIn = (userId: string) =>
  localStorage.setItem('sorna-token', `x.${btoa(JSON.stringify({ userId })).replaceAll('=', '')}.x`)

beforeEach(() => {
  localStorage.clear()
  sessionStorage.clear()
})

it('whoever signs in on a device gets the words of an account that is gone, once, and none of one that is there', async () => {
  // Each account leaves two texts of different origin, a draft and a queued new note.
  for (const userId of ['young', 'old']) {
    signIn(userId)
    saveDraft({ ...text, noteId, editorMode: 'md', baseVersion: 1, savedAt: Date.now() })
    const body = { title: 'Shed', content: userId, contentText: userId, contentFormat: 'markdown' }
    enqueueOfflineWrite({ type: 'createNote', noteId: `${userId}1`, url: '/notes', method: 'POST', body })
  }
  signIn('next')
  const left = await findLeftWords(async (ids) => {
    expect(ids.sort()).toEqual(['old', 'young'])
    return ['young']
  })
  const found = left.flatMap(({ texts }) => texts.map(({ title, contentText }) => `${title}: ${contentText}`))
  expect(found.sort()).toEqual(['Cellar: Two jars of plums', 'Shed: young'])

  vi.spyOn(feedback, 'showChoiceDialog').mockResolvedValue('keep')
  // Just the first call fails, which ends that round after one attempt. The second round makes
  // both notes, so there are three calls in total.
  const make = vi.spyOn(api, 'createNoteConfirmed').mockRejectedValueOnce(new Error('away'))
  await offerLeftWords(left)
  make.mockResolvedValue({} as never)
  await offerLeftWords(await findLeftWords(async () => ['young']))
  const made = make.mock.calls.map(([note]) => note)
  // The note that failed is the same one when it is made again.
  expect(made.map(({ id }) => id)).toEqual([made[0]?.id, made[0]?.id, made[2]?.id])
  expect(made).toContainEqual(expect.objectContaining({ ...text, contentFormat: 'markdown', workspaceId: null }))
  expect(await findLeftWords(async () => ['young'])).toEqual([])
  // The account that still exists keeps its queued note.
  signIn('old')
  expect(loadOfflineQueue()).toHaveLength(1)
})
