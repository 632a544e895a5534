import { type ReactNode, useEffect, useState } from 'react'
import { api } from '@/api'
import { ApiError } from '@/api/request'
import type { NotebookShareInfo } from '@/api/routes/sharing'
import { useInlineTexts } from '@/i18n/inlineTexts'
import { messageOf } from '@/notes/commands/writeNotes'
import { toast } from '@/shell/feedback'
import { hasStoredToken, navigateToAppPath } from '@/shell/paths'
import { keepShownAtStart } from '@/shell/shownAtStart'
import { Button } from '@/ui/Button'
import { IconText } from '@/ui/IconText'
import { Spinner } from '@/ui/Spinner'

const texts = {
  caption: ['共享笔记本', 'Shared notebook'],
  loading: ['正在加载...', 'Loading…'],
  signInTitle: ['登录后加入共享笔记本', 'Sign in to join the shared notebook'],
  signInText: ['这个链接会把笔记本加入到你的账号中。', 'This link adds the notebook to your account.'],
  signIn: ['去登录', 'Sign in'],
  unavailable: ['链接不可用', 'This link is not available'],
  loadFailed: ['分享链接不可用', 'The link is not available'],
  offer: ['{owner} 分享给你，权限为{role}。', '{owner} shares it with you. {role}.'],
  editor: ['可编辑', 'You can edit it'],
  viewer: ['只读', 'You can read it'],
  join: ['加入笔记本', 'Join the notebook'],
  joining: ['正在加入...', 'Joining…'],
  joined: ['已加入共享笔记本', 'You have joined the shared notebook'],
  joinFailed: ['加入失败', 'Joining failed'],
} as const

const isSignedOut = (error: unknown) => error instanceof ApiError && error.status === 401

type State = 'loading' | 'signed-out' | { failure: string } | { offer: NotebookShareInfo }

/** What the invitation to a notebook leads to. Joining takes an account. */
export function NotebookShareJoinPage({ token }: { token: string }) {
  const { text } = useInlineTexts(texts)
  const [state, setState] = useState<State>('loading')
  const [isJoining, setJoining] = useState(false)

  // biome-ignore lint/correctness/useExhaustiveDependencies: another language is no reason to ask again
  useEffect(() => {
    if (!hasStoredToken()) {
      setState('signed-out')
      return
    }
    let isCurrent = true
    setState('loading')
    api.getNotebookShareInfo(token).then(
      (offer) => isCurrent && setState({ offer }),
      (error) => {
        if (!isCurrent) return
        setState(isSignedOut(error) ? 'signed-out' : { failure: messageOf(error) || text('loadFailed') })
      },
    )
    return () => {
      isCurrent = false
    }
  }, [token])

  async function join({ name, icon, role }: NotebookShareInfo) {
    setJoining(true)
    try {
      const { notebookId } = await api.joinNotebookShareLink(token)
      if (notebookId) {
        keepShownAtStart({ notebook: { id: notebookId, name, icon, canCreate: role === 'editor' } })
      }
      toast.success(text('joined'))
      navigateToAppPath('/')
    } catch (error) {
      if (isSignedOut(error)) setState('signed-out')
      else toast.error(messageOf(error) || text('joinFailed'))
    }
    setJoining(false)
  }

  if (state === 'loading') {
    return (
      <Card caption={text('caption')}>
        <p role="status" className="flex items-center gap-2 text-tertiary">
          <Spinner className="size-4" />
          {text('loading')}
        </p>
      </Card>
    )
  }
  if (state === 'signed-out') {
    const back = encodeURIComponent(`/notebook-share/${token}`)
    return (
      <Card caption={text('caption')} title={text('signInTitle')} about={text('signInText')}>
        <Button size="lg" className="w-full" onClick={() => navigateToAppPath(`/login?redirect=${back}`)}>
          {text('signIn')}
        </Button>
      </Card>
    )
  }
  if ('failure' in state) return <Card caption={text('caption')} title={text('unavailable')} about={state.failure} />

  const { name, icon, ownerDisplayName, ownerUsername, role } = state.offer
  const about = text('offer')
    .replace('{owner}', () => ownerDisplayName || ownerUsername)
    .replace('{role}', text(role === 'editor' ? 'editor' : 'viewer'))
  return (
    <Card caption={text('caption')} title={<IconText text={`${icon || '📒'} ${name}`} />} about={about}>
      <Button size="lg" className="w-full" busy={isJoining} onClick={() => void join(state.offer)}>
        {text(isJoining ? 'joining' : 'join')}
      </Button>
    </Card>
  )
}

interface CardProps {
  caption: string
  title?: ReactNode
  about?: string
  children?: ReactNode
}

function Card({ caption, title, about, children }: CardProps) {
  return (
    <main className="grid h-dvh place-items-center overflow-y-auto bg-surface p-5 text-base">
      <section className="w-full max-w-[360px] rounded-window border border-line bg-bg p-6">
        <p className="mb-3 font-semibold text-sm text-tertiary">{caption}</p>
        {title && <h1 className="break-words font-semibold text-xl tracking-tight">{title}</h1>}
        {about && <p className="mt-1.5 mb-5 text-secondary last:mb-0">{about}</p>}
        {children}
      </section>
    </main>
  )
}
