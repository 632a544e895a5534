import { useCallback, useEffect, useRef, useState } from 'react'
import { api } from '@/api'
import type { NoteShare, SharePermission } from '@/api/routes/sharing'
import { t } from '@/i18n'
import { messageOf, statusOf } from '@/lib/errors'
import { announce } from '@/lib/events'
import { latest } from '@/lib/latest'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { type MergeableForm, mergePreferringTheirs, showTheirsOnConflict } from '../mergeableForm'
import { changeLink, type ShareAction } from './changeLink'
import { fromShareLinkExpiryInput, toShareLinkExpiryInput } from './records'
import { usePublicOrigin } from './usePublicOrigin'
import './texts'

interface ShareForm {
  /** null: a new link. */
  editingId: string | null
  permission: SharePermission
  password: string
  /** Which password was stored. */
  passwordMark: string
  /** Local date and time. */
  expiry: string
  cap: string
}

export type NoteShares = ReturnType<typeof useNoteShares>

const emptyForm: ShareForm = {
  editingId: null,
  permission: 'view',
  password: '',
  passwordMark: '',
  expiry: '',
  cap: '',
}
const emptied: MergeableForm<ShareForm> = { form: emptyForm, filled: emptyForm }
const groups = [['password', 'passwordMark']] as const

/** The links of one note, the form that makes and changes them, and what one does with each. */
export function useNoteShares(noteId: string, initialShareId: string | undefined) {
  const { publicOrigin } = usePublicOrigin()
  /** null: nothing is known of them yet. */
  const [links, setLinks] = useState<readonly NoteShare[] | null>(null)
  const [isLoading, setLoading] = useState(true)
  const [isSaving, setSaving] = useState(false)
  const [{ form, filled }, setFilled] = useState(emptied)
  const [ask] = useState(latest)
  const applied = useRef('')
  /** The links that were there before one was asked for whose answer got lost. */
  const before = useRef<ReadonlySet<string> | null>(null)

  const edit = useCallback((link: NoteShare) => {
    setFilled({ form: formOf(link), filled: formOf(link) })
  }, [])

  /** Gives the link that is there all the same, for which the form then stands. */
  const load = useCallback(async () => {
    const isLatest = ask()
    setLoading(true)
    try {
      const answer = await api.getSharesByNote(noteId)
      if (!isLatest()) return
      setLinks(answer)
      const made = answer.find(({ id }) => before.current?.has(id) === false)
      before.current = null
      if (made) setFilled((typed) => (typed.form.editingId ? typed : asFormOf(made, typed.form)))
      const wanted = `${noteId} ${initialShareId}`
      if (made || !initialShareId || applied.current === wanted) return made
      applied.current = wanted
      const initial = answer.find(({ id }) => id === initialShareId)
      if (initial) edit(initial)
      else toast.warning(t('shareLinks.gone'))
    } catch (error) {
      if (isLatest()) toast.error(messageOf(error, t('shareLinks.loadFailed')))
    } finally {
      if (isLatest()) setLoading(false)
    }
    return undefined
  }, [ask, noteId, initialShareId, edit])

  useEffect(() => {
    void load()
    return () => void ask()
  }, [load, ask])

  /** `gone`: a link that was deleted, here or elsewhere. Its settings can't be saved any more. */
  const reload = (gone?: string) => {
    if (gone) setFilled((before) => (before.form.editingId === gone ? emptied : before))
    announce('sorna:note-shares-changed')
    void load()
  }

  const showTheirs = async (id: string) => {
    const theirs = formOf(await api.getShare(id))
    setFilled((before) => (before.form.editingId === id ? mergePreferringTheirs(before, theirs, groups) : before))
    reload()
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
    // What was corrected since goes to the link that was made, rather than into a second one.
    const made = before.current ? await load() : undefined
    const { form: typed, filled: opened } = made ? asFormOf(made, form) : { form, filled }
    const { editingId } = typed
    const password = form.password.trim()
    const withPassword = password && { password }
    try {
      if (editingId) {
        const base = { ...settingsOf(opened), passwordMark: opened.passwordMark }
        const { isActive } = await showTheirsOnConflict(
          api.updateShare(editingId, { ...settings, ...withPassword }, base),
          () => showTheirs(editingId),
        )
        const isShownOn = links?.some((link) => link.id === editingId && link.isActive)
        if (isShownOn && !isActive) toast.warning(t('shareLinks.staysOff'))
        else toast.success(t('shareLinks.settingsSaved'))
      } else {
        const limits = { ...(expiresAt && { expiresAt }), ...(maxViews !== null && { maxViews }) }
        await api.createShare({ noteId, permission, ...withPassword, ...limits })
        toast.success(t(publicOrigin.requiresAnonymousCheck ? 'shareLinks.createdCheck' : 'shareLinks.created'))
      }
      setFilled(emptied)
      reload()
    } catch (error) {
      toast.error(messageOf(error, t('shareLinks.saveFailed')))
      if (editingId && statusOf(error) === 404) reload(editingId)
      // Without an answer, it may be there all the same.
      else if (!statusOf(error)) {
        if (!editingId && links) before.current = new Set(links.map(({ id }) => id))
        void load()
      }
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
      if (statusOf(error)) reload(statusOf(error) === 404 ? link.id : undefined)
    }
  }

  return {
    links,
    isLoading,
    isSaving,
    form,
    change: (fields: Partial<ShareForm>) => setFilled((before) => ({ ...before, form: { ...before.form, ...fields } })),
    cancelEditing: () => setFilled(emptied),
    load,
    edit,
    save,
    act,
  }
}

function formOf({ id: editingId, permission, passwordMark = '', expiresAt, maxViews }: NoteShare): ShareForm {
  const cap = maxViews ? String(maxViews) : ''
  return { editingId, permission, password: '', passwordMark, expiry: toShareLinkExpiryInput(expiresAt), cap }
}

/** For a link that exists by now, with what was typed for it. */
const asFormOf = (link: NoteShare, typed: ShareForm): MergeableForm<ShareForm> => ({
  form: { ...typed, editingId: link.id, passwordMark: link.passwordMark ?? '' },
  filled: formOf(link),
})

/** As they are sent; never the password. */
function settingsOf({ permission, expiry, cap }: ShareForm) {
  const maxViews = cap.trim() ? Number(cap.trim()) : null
  return { permission, expiresAt: fromShareLinkExpiryInput(expiry), maxViews }
}
