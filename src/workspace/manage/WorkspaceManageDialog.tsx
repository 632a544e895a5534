import { CloudOff } from 'lucide-react'
import { useState } from 'react'
import { useInlineTexts } from '@/i18n/inlineTexts'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { EmptyState } from '@/ui/EmptyState'
import { IconText } from '@/ui/IconText'
import { Spinner } from '@/ui/Spinner'
import { TabPanel, Tabs } from '@/ui/Tabs'
import { managesWorkspace } from '../roles'
import { DEFAULT_WORKSPACE_ICON } from '../workspaceChange'
import { FeatureList } from './FeatureList'
import { InviteList } from './InviteList'
import { MemberList } from './MemberList'
import { texts } from './texts'
import { useWorkspaceDetails } from './useWorkspaceDetails'

interface WorkspaceManageDialogProps {
  workspaceId: string
  onClose(): void
}

/** Members, invite codes and modules of one workspace. */
export function WorkspaceManageDialog({ workspaceId, onClose }: WorkspaceManageDialogProps) {
  const { text } = useInlineTexts(texts)
  const { details, isLoading, load, setFeatures } = useWorkspaceDetails(workspaceId, text('loadFailed'))
  const [tab, setTab] = useState('members')
  const workspace = details?.workspace
  const isManager = workspace !== undefined && managesWorkspace(workspace.role)
  const panel = 'overflow-y-auto overscroll-contain px-5 py-4'

  const name = workspace ? (
    <IconText text={`${workspace.icon || DEFAULT_WORKSPACE_ICON} ${workspace.name}`} />
  ) : (
    text('workspace')
  )

  return (
    <Dialog open size="lg" onOpenChange={(open) => !open && onClose()} title={name} titleHidden className="md:h-[80vh]">
      <header className="flex shrink-0 items-center gap-2 px-5 pt-4 pb-2">
        <span aria-hidden className="min-w-0 flex-1 truncate font-semibold text-lg tracking-tight">
          {name}
        </span>
        <Button variant="ghost" onClick={onClose}>
          {text('close')}
        </Button>
      </header>
      {details ? (
        <Tabs
          value={isManager ? tab : 'members'}
          onValueChange={setTab}
          label={text('workspace')}
          className="min-h-0 flex-1"
          tabs={[
            { value: 'members', label: `${text('members')} (${details.members.length})` },
            ...(isManager
              ? [
                  { value: 'invites', label: `${text('invites')} (${details.invites?.length ?? 0})` },
                  { value: 'features', label: text('features') },
                ]
              : []),
          ]}
        >
          <TabPanel value="members" className={panel}>
            <MemberList workspaceId={workspaceId} members={details.members} isManager={isManager} onChanged={load} />
          </TabPanel>
          <TabPanel value="invites" className={panel}>
            <InviteList workspaceId={workspaceId} invites={details.invites} onChanged={load} onRetry={load} />
          </TabPanel>
          <TabPanel value="features" className={panel}>
            <FeatureList
              workspaceId={workspaceId}
              features={details.features}
              isOwner={workspace?.role === 'owner'}
              setFeatures={setFeatures}
              onRetry={load}
            />
          </TabPanel>
        </Tabs>
      ) : (
        <div className="grid min-h-48 flex-1 place-items-center text-tertiary">
          {isLoading ? (
            <Spinner label={text('loading')} className="size-5" />
          ) : (
            <EmptyState
              failed
              icon={<CloudOff />}
              title={text('loadFailed')}
              action={<Button onClick={load}>{text('retry')}</Button>}
            />
          )}
        </div>
      )}
    </Dialog>
  )
}
