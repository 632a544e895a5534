import { useCallback, useEffect, useRef, useState } from 'react'
import { api } from '@/api'
import type { NoteShare, SharePermission } from '@/api/routes/sharing'
import { t } from '@/i18n'
import { messageOf } from '@/lib/errors'
import { announce } from '@/lib/events'
import { latest } from '@/lib/latest'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { changeLink, type ShareAction } from './changeLink'
import { fromShareLinkExpiryInput, toShareLinkExpiryInput } from './records'
import { usePublicOrigin } from './usePublicOrigin'
import './texts'

interface ShareForm {
  /** null: a new link. */
  editingId: string | null
  permission: SharePermission
  password: string
  /** Local date and time. */
  expiry: string
  cap: string
}

export type NoteShares = ReturnType<typeof useNoteShares>

const emptyForm: ShareForm = { editingId: null, permission: 'view', password: '', expiry: '', cap: '' }

/** The links of one note, the form that makes and changes them, and what one does with each. */
export function useNoteShares(noteId: string, initialShareId: string | undefined) {
  const { publicOrigin } = usePublicOrigin()
  const [links, setLinks] = useState<readonly NoteShare[]>([])
  const [isLoading, setLoading] = useState(true)
  const [isSaving, setSaving] = useState(false)
  const [form, setForm] = useState(emptyForm)
  const [ask] = useState(latest)
  const applied = useRef('')

  const edit = useCallback(({ id: editingId, permission, expiresAt, maxViews }: NoteShare) => {
    const cap = maxViews ? String(maxViews) : ''
    setForm({ editingId, permission, password: '', expiry: toShareLinkExpiryInput(expiresAt), cap })
  }, [])

  const load = useCallback(async () => {
    const isLatest = ask()
    setLoading(true)
    try {
      const answer = await api.getSharesByNote(noteId)
      if (!isLatest()) return
      setLinks(answer)
      const wanted = `${noteId} ${initialShareId}`
      const initial = applied.current === wanted ? undefined : answer.find(({ id }) => id === initialShareId)
      if (initial) {
        applied.current = wanted
        edit(initial)
      }
    } catch (error) {
      if (isLatest()) toast.error(messageOf(error, t('shareLinks.loadFailed')))
    }
    if (isLatest()) setLoading(false)
  }, [ask, noteId, initialShareId, edit])

  useEffect(() => {
    void load()
    return () => void ask()
  }, [load, ask])

  const save = async () => {
    if (isSaving) return
    const cap = form.cap.trim() ? Number(form.cap.trim()) : null
    if (cap !== null && !(Number.isSafeInteger(cap) && cap >= 1)) {
      toast.error(t('shareLinks.badCap'))
      return
    }
    setSaving(true)
    const { editingId, permission } = form
    const expiresAt = fromShareLinkExpiryInput(form.expiry)
    const password = form.password.trim()
    const withPassword = password && { password }
    try {
      if (editingId) {
        await api.updateShare(editingId, { permission, expiresAt, maxViews: cap, ...withPassword }, 'not yet')
        toast.success(t('shareLinks.settingsSaved'))
      } else {
        const limits = { ...(expiresAt && { expiresAt }), ...(cap !== null && { maxViews: cap }) }
        await api.createShare({ noteId, permission, ...withPassword, ...limits })
        toast.success(t(publicOrigin.requiresAnonymousCheck ? 'shareLinks.createdCheck' : 'shareLinks.created'))
      }
      setForm(emptyForm)
      announce('sorna:note-shares-changed')
      void load()
    } catch (error) {
      toast.error(messageOf(error, t('shareLinks.saveFailed')))
    }
    setSaving(false)
  }

  const act = async (link: NoteShare, action: ShareAction) => {
    const actions = {
      switch: { done: link.isActive ? 'switchedOff' : 'switchedOn', question: undefined },
      reset: { done: 'resetDone', question: ['resetTitle', 'resetText'] },
      rotate: { done: 'rotated', question: ['rotateTitle', 'rotateText'] },
      delete: { done: 'deleted', question: ['deleteTitle', 'deleteText'] },
    } as const
    const { done, question } = actions[action]
    if (question) {
      const isAgreed = await showConfirmDialog({
        title: t(`shareLinks.${question[0]}`),
        description: t(`shareLinks.${question[1]}`),
        danger: action === 'delete',
      })
      if (!isAgreed) return
    }
    try {
      await changeLink(link, action)
      toast.success(t(`shareLinks.${done}`))
      // Its settings can't be saved any more.
      if (action === 'delete' && form.editingId === link.id) setForm(emptyForm)
      announce('sorna:note-shares-changed')
      void load()
    } catch (error) {
      toast.error(messageOf(error, t('shareLinks.actionFailed')))
    }
  }

  return {
    links,
    isLoading,
    isSaving,
    form,
    change: (fields: Partial<ShareForm>) => setForm((before) => ({ ...before, ...fields })),
    cancelEditing: () => setForm(emptyForm),
    load,
    edit,
    save,
    act,
  }
}
