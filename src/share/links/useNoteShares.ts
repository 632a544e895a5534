import { useCallback, useEffect, useRef, useState } from 'react'
import { api } from '@/api'
import type { NoteShare, SharePermission } from '@/api/routes/sharing'
import { t } from '@/i18n'
import { messageOf, statusOf } from '@/lib/errors'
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
  /** The form as it was filled in. */
  const [filled, setFilled] = useState(emptyForm)
  const [ask] = useState(latest)
  const applied = useRef('')

  const edit = useCallback((link: NoteShare) => {
    setForm(formOf(link))
    setFilled(formOf(link))
  }, [])

  const load = useCallback(async () => {
    const isLatest = ask()
    setLoading(true)
    try {
      const answer = await api.getSharesByNote(noteId)
      if (!isLatest()) return
      setLinks(answer)
      const wanted = `${noteId} ${initialShareId}`
      if (!initialShareId || applied.current === wanted) return
      applied.current = wanted
      const initial = answer.find(({ id }) => id === initialShareId)
      if (initial) edit(initial)
      else toast.warning(t('shareLinks.gone'))
    } catch (error) {
      if (isLatest()) toast.error(messageOf(error, t('shareLinks.loadFailed')))
    } finally {
      if (isLatest()) setLoading(false)
    }
  }, [ask, noteId, initialShareId, edit])

  useEffect(() => {
    void load()
    return () => void ask()
  }, [load, ask])

  /** `gone`: a link that was deleted, here or elsewhere. Its settings can't be saved any more. */
  const reload = (gone?: string) => {
    if (gone) setForm((before) => (before.editingId === gone ? emptyForm : before))
    announce('sorna:note-shares-changed')
    void load()
  }

  const save = async () => {
    if (isSaving) return
    const settings = settingsOf(form)
    const { permission, expiresAt, maxViews } = settings
    if (maxViews !== null && !(Number.isSafeInteger(maxViews) && maxViews >= 1)) {
      toast.error(t('shareLinks.badCap'))
      return
    }
    setSaving(true)
    const { editingId } = form
    const password = form.password.trim()
    const withPassword = password && { password }
    try {
      if (editingId) {
        const { isActive } = await api.updateShare(editingId, { ...settings, ...withPassword }, settingsOf(filled))
        const isShownOn = links.some((link) => link.id === editingId && link.isActive)
        if (isShownOn && !isActive) toast.warning(t('shareLinks.staysOff'))
        else toast.success(t('shareLinks.settingsSaved'))
      } else {
        const limits = { ...(expiresAt && { expiresAt }), ...(maxViews !== null && { maxViews }) }
        await api.createShare({ noteId, permission, ...withPassword, ...limits })
        toast.success(t(publicOrigin.requiresAnonymousCheck ? 'shareLinks.createdCheck' : 'shareLinks.created'))
      }
      setForm(emptyForm)
      reload()
    } catch (error) {
      toast.error(messageOf(error, t('shareLinks.saveFailed')))
      if (editingId && statusOf(error) === 404) reload(editingId)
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
      reload(action === 'delete' ? link.id : undefined)
    } catch (error) {
      toast.error(messageOf(error, t('shareLinks.actionFailed')))
      if (statusOf(error) === 404) reload(link.id)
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

function formOf({ id: editingId, permission, expiresAt, maxViews }: NoteShare): ShareForm {
  const cap = maxViews ? String(maxViews) : ''
  return { editingId, permission, password: '', expiry: toShareLinkExpiryInput(expiresAt), cap }
}

/** As they are sent; never the password. */
function settingsOf({ permission, expiry, cap }: ShareForm) {
  const maxViews = cap.trim() ? Number(cap.trim()) : null
  return { permission, expiresAt: fromShareLinkExpiryInput(expiry), maxViews }
}
