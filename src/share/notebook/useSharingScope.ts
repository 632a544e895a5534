import { useEffect, useState } from 'react'
import { api } from '@/api'
import {
  type ManagedPublicationComment,
  type NotebookPublication,
  type PublicationMode,
  type PublicationPermission,
  publicationApi,
} from '@/api/routes/publication'
import type { NotebookShareLink, NotebookShareLinkChange } from '@/api/routes/sharing'
import { useInlineTexts } from '@/i18n/inlineTexts'
import { messageOf } from '@/notes/commands/writeNotes'
import { toast } from '@/shell/feedback'
import { fromShareLinkExpiryInput, toShareLinkExpiryInput } from '../links/records'
import { isFlagSet } from './records'
import { scopeTexts } from './texts'
import type { NotebookRole, NotebookSharing } from './useNotebookSharing'

export interface InviteForm {
  role: NotebookRole
  /** Empty: as many as come. */
  most: string
  /** Local date and time. */
  expiry: string
}

export interface PublicForm {
  accessMode: PublicationMode
  permission: PublicationPermission
  secret: string
  expiry: string
  allowDownload: boolean
  allowComment: boolean
  allowEdit: boolean
  allowReshare: boolean
}

const firstInvite: InviteForm = { role: 'viewer', most: '', expiry: '' }
const firstPublic: PublicForm = {
  accessMode: 'link',
  permission: 'read',
  secret: '',
  expiry: '',
  allowDownload: true,
  allowComment: false,
  allowEdit: false,
  allowReshare: false,
}

const noComments: readonly ManagedPublicationComment[] = []

export type SharingScope = ReturnType<typeof useSharingScope>

/** How far a notebook is open: the invitation, the publication, and what guests said. Lives as long as the dialog. */
export function useSharingScope(notebookId: string, sharing: NotebookSharing) {
  const { text } = useInlineTexts(scopeTexts)
  const { invitation, publication, isBusy, setBusy, agreeTo, load, setInvitation, setPublication } = sharing
  const [invite, setInvite] = useState(firstInvite)
  const [open, setOpen] = useState(firstPublic)
  const [comments, setComments] = useState(noComments)
  const isPublic = isFlagSet(publication?.isActive)

  useEffect(() => {
    if (invitation) setInvite(inviteFormOf(invitation))
  }, [invitation])
  useEffect(() => {
    if (publication) setOpen(publicFormOf(publication))
  }, [publication])

  /** `isLong`: the dialog's long actions wait for one another. */
  async function run(work: () => Promise<unknown>, done: string, failed: string, isLong = true) {
    if (isLong && isBusy) return
    if (isLong) setBusy(true)
    try {
      await work()
      if (done) toast.success(done)
    } catch (error) {
      toast.error(messageOf(error) || failed)
    } finally {
      if (isLong) setBusy(false)
    }
  }

  async function refreshComments() {
    if (!isPublic) return setComments(noComments)
    try {
      setComments(await publicationApi.getManagedComments(notebookId))
    } catch (error) {
      toast.error(messageOf(error) || text('commentsFailed'))
    }
  }

  const judge = (work: () => Promise<unknown>) => run(() => work().finally(refreshComments), '', text('failed'), false)

  const changeInvite = (change: NotebookShareLinkChange, done: string) =>
    run(async () => setInvitation(await api.updateNotebookShareLink(notebookId, change)), done, text('failed'), false)

  return {
    invite,
    open,
    isPublic,
    isBusy,
    comments,
    refreshComments,
    writeInvite: (fields: Partial<InviteForm>) => setInvite((form) => ({ ...form, ...fields })),
    writeOpen: (fields: Partial<PublicForm>) => setOpen((form) => ({ ...form, ...fields })),

    async closeAll() {
      if (!(await agreeTo({ title: text('privateQuestion'), description: text('privateWarning') }))) return
      await run(
        async () => {
          try {
            if (invitation) await api.deleteNotebookShareLink(notebookId)
            if (isPublic) await publicationApi.revokePublication(notebookId)
            setComments(noComments)
          } finally {
            await load()
          }
        },
        text('privateDone'),
        text('privateFailed'),
      )
    },

    async saveInvite() {
      const most = invite.most.trim() ? Number(invite.most.trim()) : null
      if (most !== null && !(Number.isSafeInteger(most) && most >= 1)) return toast.error(text('badMost'))
      const settings = { role: invite.role, maxUses: most, expiresAt: fromShareLinkExpiryInput(invite.expiry) }
      const save = invitation ? api.updateNotebookShareLink : api.createNotebookShareLink
      const done = text(invitation ? 'inviteSaved' : 'inviteOpened')
      await run(async () => setInvitation(await save(notebookId, settings)), done, text('inviteFailed'))
    },

    resetJoins: () => changeInvite({ resetUses: true }, text('resetDone')),

    async rotateInvite() {
      if (!(await agreeTo({ title: text('rotateTitle'), description: text('rotateText') }))) return
      await changeInvite({ rotateToken: true }, text('rotated'))
    },

    async closeInvite() {
      if (!(await agreeTo({ title: text('closeTitle'), description: text('closeText'), danger: true }))) return
      const close = async () => {
        await api.deleteNotebookShareLink(notebookId)
        await load()
      }
      await run(close, text('inviteClosed'), text('failed'), false)
    },

    async savePublication() {
      const { secret: typed, expiry, ...settings } = open
      const secret = typed.trim()
      const needsSecret = settings.accessMode === 'code' || settings.accessMode === 'password'
      if (needsSecret && !secret && !isFlagSet(publication?.hasSecret)) return toast.error(text('needsSecret'))
      const sent = { ...settings, expiresAt: fromShareLinkExpiryInput(expiry), ...(secret && { secret }) }
      const save = async () => setPublication(await publicationApi.savePublication(notebookId, sent))
      await run(save, text('publicSaved'), text('publicFailed'))
    },

    async closePublication() {
      const question = { title: text('closePublicTitle'), description: text('closePublicText'), danger: true }
      if (!(await agreeTo(question))) return
      const close = async () => {
        await publicationApi.revokePublication(notebookId)
        setComments(noComments)
        await load()
      }
      await run(close, text('publicClosed'), text('failed'), false)
    },

    judgeComment: (id: string, change: { isHidden: boolean } | { isResolved: boolean }) =>
      judge(() => publicationApi.moderateComment(notebookId, id, change)),

    async deleteComment(id: string) {
      if (!(await agreeTo({ title: text('removeTitle'), description: text('removeText'), danger: true }))) return
      await judge(() => publicationApi.deleteManagedComment(notebookId, id))
    },
  }
}

function inviteFormOf({ role, maxUses, expiresAt }: NotebookShareLink): InviteForm {
  return {
    role: role === 'editor' ? 'editor' : 'viewer',
    most: maxUses ? String(maxUses) : '',
    expiry: toShareLinkExpiryInput(expiresAt),
  }
}

function publicFormOf({ accessMode, permission, expiresAt, ...flags }: NotebookPublication): PublicForm {
  return {
    accessMode,
    permission,
    secret: '',
    expiry: toShareLinkExpiryInput(expiresAt),
    allowDownload: isFlagSet(flags.allowDownload),
    allowComment: isFlagSet(flags.allowComment),
    allowEdit: isFlagSet(flags.allowEdit),
    allowReshare: isFlagSet(flags.allowReshare),
  }
}
