/*
 * Loads one workspace through useWorkspaceDetails and spreads it over tabs. The hook owns the
 * data; the lists get them as props and report back through showRole, setFeatures and load. Owners
 * and admins see the tabs for invites and features, others just the members. Before the first data
 * arrive there is a spinner, or a failure state with a retry button.
 */
import { CloudOff } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '@/ui/Button'
import { Dialog } from '@/ui/Dialog'
import { EmptyState } from '@/ui/EmptyState'
import { IconText } from '@/ui/IconText'
import { Spinner } from '@/ui/Spinner'
import { TabPanel, Tabs } from '@/ui/Tabs'
import { managesWorkspace } from '../roles'
import { DEFAULT_WORKSPACE_ICON } from '../workspaceLabels'
import { FeatureList } from './FeatureList'
import { InviteList } from './InviteList'
import { MemberList } from './MemberList'
import { useWorkspaceDetails } from './useWorkspaceDetails'
import './texts'

/** Members, invite codes and modules of one workspace. */
export function WorkspaceManageDialog({ workspaceId, onClose }: { workspaceId: string; onClose(): void }) {
  const { t } = useTranslation()
  // load also serves the tabs as onChanged and onRetry. isLoading counts below only while details
  // is null, so a reload keeps the lists on screen instead of putting the spinner in their place.
  const { details, isLoading, load, setFeatures, showRole } = useWorkspaceDetails(
    workspaceId,
    t('workspaceManage.loadFailed'),
  )
  // The tab last chosen, which may be one that the user's role no longer offers.
  const [tab, setTab] = useState('members')
  const workspace = details?.workspace
  // False until the workspace is loaded, then taken from the newest data. An admin who becomes an
  // editor while on 'invites' loses that tab at the reload, and the dialog falls back to 'members'
  // although tab still holds 'invites'.
  const isManager = workspace !== undefined && managesWorkspace(workspace.role)
  // Each panel scrolls by itself, and overscroll-contain keeps that scrolling from passing on to
  // what lies behind.
  const panel = 'overflow-y-auto overscroll-contain px-5 py-4'

  // A general word stands in until the workspace is known, so that the dialog has a title from the
  // start.
  const name = workspace ? (
    <IconText text={`${workspace.icon || DEFAULT_WORKSPACE_ICON} ${workspace.name}`} />
  ) : (
    t('workspaceManage.workspace')
  )
  // The name is used twice: as the dialog's hidden title for screen readers, and in the header,
  // which is aria-hidden so that it is not read out again. If the invites are null, their tab
  // counts 0 and its panel shows the failure. isOwner is stricter than isManager: an admin can
  // open the features but not switch them.
  return (
    <Dialog open size="lg" onOpenChange={onClose} title={name} isTitleHidden className="md:h-[80vh]">
      <header className="flex shrink-0 items-center gap-2 px-5 pt-4 pb-2">
        <span aria-hidden className="min-w-0 flex-1 truncate font-semibold text-lg tracking-tight">
          {name}
        </span>
        <Button variant="ghost" onClick={onClose}>
          {t('common.close')}
        </Button>
      </header>
      {details ? (
        <Tabs
          value={isManager ? tab : 'members'}
          onValueChange={setTab}
          label={t('workspaceManage.workspace')}
          tabs={[
            { value: 'members', label: `${t('workspaceManage.members')} (${details.members.length})` },
            ...(isManager
              ? [
                  { value: 'invites', label: `${t('workspaceManage.invites')} (${details.invites?.length ?? 0})` },
                  { value: 'features', label: t('workspaceManage.features') },
                ]
              : []),
          ]}
          className="min-h-0 flex-1"
        >
          <TabPanel value="members" className={panel}>
            <MemberList
              workspaceId={workspaceId}
              members={details.members}
              isManager={isManager}
              showRole={showRole}
              onChanged={load}
            />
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
            <Spinner label={t('workspaceManage.loading')} className="size-5" />
          ) : (
            <EmptyState
              failed
              icon={<CloudOff />}
              title={t('workspaceManage.loadFailed')}
              action={<Button onClick={load}>{t('workspaceManage.retry')}</Button>}
            />
          )}
        </div>
      )}
    </Dialog>
  )
}
