/*
 * Draws the import sources as groups of toggle buttons and, below them, the panel of the pressed
 * one. The choice lives in state and in local storage, so it is restored on the next visit. A
 * source with its own panel gets no target, so it is shown just when the target is the current
 * space; otherwise OtherSpaceNotice offers to switch there. The two file-based sources receive the
 * target and can import into another space.
 */
import clsx from 'clsx'
import { useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Badge } from '@/ui/Badge'
import { Button } from '@/ui/Button'
import { switchWorkspace, useCurrentWorkspace } from '@/workspace/workspaces'
import type { ScopeTarget } from '../dataScope'
import { Notice } from '../parts'
import { FileImportPanel } from './FileImportPanel'
import {
  IMPORT_METHOD_GROUPS,
  type ImportMethodId,
  importMethods,
  loadImportMethod,
  saveImportMethod,
} from './importMethods'
import '../texts'

/**
 * Each value is the start of three text keys: 'importMethodUrl' is the name, with Tag added it is
 * the badge, and with Desc the description. A new source needs all three texts.
 */
const titles = {
  siyuan: 'importMethodSiyuan',
  obsidian: 'importMethodObsidian',
  youdao: 'importMethodYoudao',
  'wechat-favorites': 'importMethodWechatFavorites',
  'mobile-memo': 'importMethodMobileMemo',
  url: 'importMethodUrl',
  generic: 'importMethodGeneric',
  sorna: 'importMethodSorna',
} as const

/**
 * Ends of the group heading keys, such as dataManager.importGroupMigration for 'migration'.
 */
const groups = { migration: 'Migration', general: 'General', restore: 'Restore' } as const

/** Lets the user choose the source of the notes, and shows its import panel. */
export function ImportHub({ target }: { target: ScopeTarget }) {
  const { t } = useTranslation()
  // Passed as a function, so storage is read on the first render only.
  const [method, setMethod] = useState(loadImportMethod)
  // Panel is undefined for 'siyuan' and 'generic', which leads to FileImportPanel below. Both
  // branches use the method as key, so a change of source mounts a fresh panel instead of carrying
  // over picked files and format.
  const { Panel } = importMethods[method]
  // Comes from a hook so that a switch of space redraws the hub and replaces the notice with the
  // panel.
  const currentSpaceId = useCurrentWorkspace()
  const panel = useRef<HTMLDivElement>(null)

  // The scroll waits for the next frame, when the new panel has normally been rendered and has its
  // own height. 'nearest' leaves the page still if the panel is already in view. The optional call
  // covers environments without scrollIntoView, such as jsdom.
  const choose = (next: ImportMethodId) => {
    setMethod(next)
    saveImportMethod(next)
    // The panel is below the list of sources.
    requestAnimationFrame(() => panel.current?.scrollIntoView?.({ block: 'nearest' }))
  }
  return (
    <>
      <h4 className="font-semibold">{t('dataManager.importNotes')}</h4>
      {target.isImportOff && (
        <div className="mt-3">
          <Notice message={{ kind: 'error', text: t('dataManager.scope.personalImportDisabled') }} />
        </div>
      )}
      <h5 className="mt-2 font-medium">{t('dataManager.importHubTitle')}</h5>
      <p className="mt-0.5 text-sm text-tertiary">{t('dataManager.importHubDescription')}</p>
      {IMPORT_METHOD_GROUPS.map((group) => (
        <section key={group.id} aria-labelledby={`import-group-${group.id}`} className="mt-4">
          <h5 id={`import-group-${group.id}`} className="font-medium text-secondary text-sm">
            {t(`dataManager.importGroup${groups[group.id]}`)}
          </h5>
          <div className="mt-1.5 grid gap-2 sm:grid-cols-2 lg:grid-cols-3">
            {group.methods.map((id) => (
              <button
                key={id}
                type="button"
                aria-pressed={id === method}
                disabled={target.isImportOff}
                onClick={() => choose(id)}
                className={clsx(
                  'flex min-w-0 items-center gap-2.5 rounded-card border border-line px-3 py-2 text-left hover:bg-hover disabled:opacity-50',
                  'aria-pressed:border-accent aria-pressed:bg-active [&>svg]:size-4 [&>svg]:shrink-0 [&>svg]:text-tertiary',
                )}
              >
                {importMethods[id].icon}
                <span className="min-w-0 flex-1">
                  <span className="flex flex-wrap items-center gap-x-1.5">
                    <span className="font-medium">{t(`dataManager.${titles[id]}`)}</span>
                    <Badge>{t(`dataManager.${titles[id]}Tag`)}</Badge>
                  </span>
                  <span className="line-clamp-3 text-sm text-tertiary">{t(`dataManager.${titles[id]}Desc`)}</span>
                </span>
              </button>
            ))}
          </div>
        </section>
      ))}
      <div ref={panel} className="mt-5 border-line border-t pt-5">
        {Panel
          ? !target.isImportOff &&
            (target.workspaceId === currentSpaceId ? <Panel key={method} /> : <OtherSpaceNotice target={target} />)
          : (method === 'siyuan' || method === 'generic') && (
              <FileImportPanel key={method} method={method} target={target} />
            )}
      </div>
    </>
  )
}

/** Explains that these imports always go to the current space, if another one is selected. */
function OtherSpaceNotice({ target: { workspaceId, name } }: { target: ScopeTarget }) {
  const { t } = useTranslation()
  // With an empty id there is no space to switch to, so nothing is offered.
  if (!workspaceId) return null
  return (
    <div className="flex flex-col items-start gap-3">
      <Notice
        message={{
          kind: 'info',
          text: t('importHub.otherSpaceOpen', { name }),
        }}
      />
      <Button variant="outline" onClick={() => switchWorkspace(workspaceId)}>
        {t('importHub.open', { name })}
      </Button>
    </div>
  )
}
