/*
 * Lets a user accept an invitation to a notebook. The token is first exchanged for the invitation,
 * which is shown with a button; pressing it joins with the same token and then leaves for the
 * start of the app. A user who isn't signed in, or whose session the server refuses at either
 * step, gets a card leading to the login page, with this page as the way back.
 */
import { type ReactNode, useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import type { NotebookShareInfo } from '@/api/routes/sharing'
import { messageOf, statusOf } from '@/lib/errors'
import { toast } from '@/shell/feedback'
import { hasStoredToken, navigateToAppPath } from '@/shell/paths'
import { openJoinedNotebookOnReload } from '@/shell/startupView'
import { Button } from '@/ui/Button'
import { IconText } from '@/ui/IconText'
import { Spinner } from '@/ui/Spinner'
import './texts'

/**
 * One value for the whole page, so that an invitation and a failure can't be shown together.
 */
type State = 'loading' | 'signed-out' | { failure: string } | { invitation: NotebookShareInfo }

export function NotebookShareJoinPage({ token }: { token: string }) {
  const { t } = useTranslation()
  const [state, setState] = useState<State>('loading')
  const [isJoining, setJoining] = useState(false)

  // biome-ignore lint/correctness/useExhaustiveDependencies: changing the language must not reload the invitation
  useEffect(() => {
    // Without a stored token no request is sent, and signing in is offered at once.
    if (!hasStoredToken()) {
      setState('signed-out')
      return
    }
    // Keeps a late answer for a previous token from replacing the invitation for the present one,
    // which `join` would then not match.
    let isCurrent = true
    // Needed when the token changes: the earlier card must not stay while the next invitation
    // loads.
    setState('loading')
    api.getNotebookShareInfo(token).then(
      (invitation) => isCurrent && setState({ invitation }),
      (error) => {
        if (!isCurrent) return
        setState(isSignedOut(error) ? 'signed-out' : { failure: messageOf(error, t('joinNotebook.loadFailed')) })
      },
    )
    return () => {
      isCurrent = false
    }
  }, [token])

  const join = async ({ name, icon, role }: NotebookShareInfo) => {
    setJoining(true)
    try {
      const { notebookId } = await api.joinNotebookShareLink(token)
      // Has to come before the navigation below. Without a `notebookId` it is skipped, but joining
      // still counts as successful. Name, icon and role are those of the invitation on screen;
      // "editor" gives `canCreate: true`.
      if (notebookId) openJoinedNotebookOnReload({ id: notebookId, name, icon, canCreate: role === 'editor' })
      toast.success(t('joinNotebook.joined'))
      navigateToAppPath('/')
    } catch (error) {
      // Any other failure leaves the invitation on screen, so the user can try again.
      if (isSignedOut(error)) setState('signed-out')
      else toast.error(messageOf(error, t('joinNotebook.joinFailed')))
    }
    setJoining(false)
  }

  if (state === 'loading') {
    return (
      <Card caption={t('joinNotebook.caption')}>
        <p role="status" className="flex items-center gap-2 text-tertiary">
          <Spinner className="size-4" />
          {t('joinNotebook.loading')}
        </p>
      </Card>
    )
  }
  if (state === 'signed-out') {
    // Encoded to stay a single query value: for the token abc it is `%2Fnotebook-share%2Fabc`.
    const returnPath = encodeURIComponent(`/notebook-share/${token}`)
    return (
      <Card
        caption={t('joinNotebook.caption')}
        title={t('joinNotebook.signInTitle')}
        text={t('joinNotebook.signInText')}
      >
        <Button size="lg" onClick={() => navigateToAppPath(`/login?redirect=${returnPath}`)} className="w-full">
          {t('joinNotebook.signIn')}
        </Button>
      </Card>
    )
  }
  // Must follow the two checks above: `in` throws on a string, and here only the object states are
  // left.
  if ('failure' in state) {
    return <Card caption={t('joinNotebook.caption')} title={t('joinNotebook.unavailable')} text={state.failure} />
  }

  // An empty display name falls back to the username, and a role other than "editor" is offered as
  // viewer.
  const { name, icon, ownerDisplayName, ownerUsername, role } = state.invitation
  const text = t('joinNotebook.offer', {
    owner: ownerDisplayName || ownerUsername,
    role: t(role === 'editor' ? 'joinNotebook.editor' : 'joinNotebook.viewer'),
  })
  return (
    <Card caption={t('joinNotebook.caption')} title={<IconText text={`${icon || '📒'} ${name}`} />} text={text}>
      <Button size="lg" busy={isJoining} onClick={() => void join(state.invitation)} className="w-full">
        {t(isJoining ? 'joinNotebook.joining' : 'joinNotebook.join')}
      </Button>
    </Card>
  )
}

const isSignedOut = (error: unknown) => statusOf(error) === 401

/**
 * The frame shared by all states. While loading there is no title, and a failure has no button, so
 * everything but the caption is optional.
 */
interface CardProps {
  caption: string
  title?: ReactNode
  text?: string
  children?: ReactNode
}

function Card({ caption, title, text, children }: CardProps) {
  return (
    <main className="grid h-dvh place-items-center overflow-y-auto bg-surface p-5 text-base">
      <section className="w-full max-w-[360px] rounded-window border border-line bg-bg p-6">
        <p className="mb-3 font-semibold text-sm text-tertiary">{caption}</p>
        {title && <h1 className="break-words font-semibold text-xl tracking-tight">{title}</h1>}
        {text && <p className="mt-1.5 mb-5 text-secondary last:mb-0">{text}</p>}
        {children}
      </section>
    </main>
  )
}
