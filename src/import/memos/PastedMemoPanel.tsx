/*
 * Renders the import panel for notes pasted as JSON, for two services that differ in their texts,
 * help and API call. The pasted text goes through `parse` into a list of memos, the user narrows
 * that list down to a set of keys, and `run` sends the chosen memos to the server. One `state`
 * value decides what is visible: the paste field while idle or failed, and the memo list once
 * there are memos and the state isn't idle. After a failed import both show, so the user can try
 * again or paste something else. The help has a button that copies the console script whose output
 * belongs in the field.
 */
import { Check, Copy, RotateCcw } from 'lucide-react'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { api } from '@/api'
import { messageOf } from '@/lib/errors'
import { useCopy } from '@/platform/useCopy'
import { Button } from '@/ui/Button'
import { Field } from '@/ui/Field'
import { IconButton } from '@/ui/IconButton'
import { Textarea } from '@/ui/Textarea'
import { HelpBox, HelpLink, HelpSteps } from '../HelpBox'
import { ImportPanel, ImportStatusLine, useEndNotification, useReloadNotes } from '../importPanelParts'
import { confirmBeforeUnload } from '../importRun'
import { MemoChoice } from '../MemoChoice'
import { extractionScript, type MemoService, type PastedMemo, parseMemos } from './pastedMemos'
import '../texts'

export const OppoCloudImportPanel = () => <PastedMemoPanel service="oppoCloud" />

export const ICloudImportPanel = () => <PastedMemoPanel service="iCloud" />

/** Imports notes that a console script has copied from the website of their service. */
function PastedMemoPanel({ service }: { service: MemoService }) {
  const { t } = useTranslation()
  const reload = useReloadNotes()
  const notifyEnd = useEndNotification()
  const [pasted, setPasted] = useState('')
  const [state, setState] = useState<'idle' | 'parsed' | 'importing' | 'done' | 'failed'>('idle')
  const [message, setMessage] = useState('')
  const [memos, setMemos] = useState<readonly PastedMemo[]>([])
  const [selected, setSelected] = useState<ReadonlySet<string>>(new Set())
  // Empty while no notebook is chosen. `run` turns that into undefined, which the choice presents
  // as creating a notebook automatically.
  const [notebookId, setNotebookId] = useState('')
  const isImporting = state === 'importing'

  // Changes state and message together, so no message stays behind from an earlier state. `next`
  // is passed to the notification, since `state` keeps its old value until the next render.
  const showStatus = (next: typeof state, text: string) => {
    setState(next)
    setMessage(text)
    notifyEnd(next, text)
  }

  const parse = () => {
    if (!pasted.trim()) {
      showStatus('failed', t(`${service}.jsonRequired`))
      return
    }
    // There are two ways to fail: `parseMemos` returns null for valid JSON that isn't a filled
    // list, such as `{}` or `[]`, and throws for broken JSON or an entry that it can't read, such
    // as `[null]`.
    try {
      const found = parseMemos(pasted.trim(), t(`${service}.untitled`))
      if (!found) {
        showStatus('failed', t(`${service}.invalidData`))
        return
      }
      setMemos(found)
      setSelected(new Set(found.map(({ key }) => key)))
      showStatus('parsed', t(`${service}.parseSuccess`, { count: found.length }))
    } catch {
      showStatus('failed', t(`${service}.parseError`))
    }
  }

  // Returning to `idle` brings the paste field back. The old selection can stay, since the next
  // successful `parse` replaces it.
  const reset = () => {
    setPasted('')
    setMemos([])
    showStatus('idle', '')
  }

  const run = async () => {
    // Filters the list instead of going through the set, so memos are sent in the order of the
    // list, whatever the order in which they were selected.
    const chosen = memos.filter(({ key }) => selected.has(key))
    showStatus('importing', t(`${service}.importing`, { count: chosen.length }))
    try {
      const target = notebookId || undefined
      // For iCloud all fields but the local `key` are sent. The OPPO call gets just four named
      // fields, so folder and the separate dates are left out. The page asks before it is closed
      // while either call runs.
      const { success, count } = await confirmBeforeUnload(() =>
        service === 'iCloud'
          ? api.icloudImport(
              chosen.map(({ key: _, ...memo }) => memo),
              target,
            )
          : api.oppoCloudImport(
              chosen.map(({ id, title, content, date }) => ({ id, title, content, date })),
              target,
            ),
      )
      // A failure can come as a value or as an exception. Here the list and the selection stay as
      // they are, so the same memos can be sent again.
      if (!success) {
        showStatus('failed', t(`${service}.importFailed`))
        return
      }
      // Importing again would create duplicates.
      setSelected(new Set())
      showStatus('done', t(`${service}.importSuccess`, { count }))
      await reload()
    } catch (error) {
      showStatus('failed', messageOf(error, t(`${service}.importFailed`)))
    }
  }

  // Also decides where a failure message goes: beneath the paste field if there are no memos,
  // otherwise beneath the list, so it never appears twice.
  const hasMemoList = state !== 'idle' && memos.length > 0
  return (
    <ImportPanel title={t(`${service}.title`)} text={t(`${service}.description`)}>
      {(state === 'idle' || state === 'failed') && (
        <>
          <Help service={service} />
          <Field label={t(`${service}.jsonLabel`)}>
            {(id) => (
              <Textarea
                id={id}
                rows={4}
                spellCheck={false}
                placeholder={t(`${service}.jsonPlaceholder`)}
                value={pasted}
                onChange={(event) => {
                  setPasted(event.target.value)
                  // Typing after a failure clears the message. It also hides the list of an
                  // earlier `parse`, though `memos` still holds it, because `hasMemoList` needs a
                  // state other than `idle`.
                  if (state === 'failed') showStatus('idle', '')
                }}
                className="font-mono text-sm"
              />
            )}
          </Field>
          {state === 'failed' && !hasMemoList && <ImportStatusLine text={message} failed />}
          <Button variant="outline" disabled={!pasted.trim()} onClick={parse} className="self-start">
            {t(`${service}.parseButton`)}
          </Button>
        </>
      )}
      {hasMemoList && (
        <>
          <MemoChoice
            memos={service === 'iCloud' ? memos : memos.map((memo) => ({ ...memo, folder: '' }))}
            selected={selected}
            onSelect={setSelected}
            notebookId={notebookId}
            onNotebookChange={setNotebookId}
            newLabel={t(`${service}.autoCreateNotebook`)}
            disabled={isImporting}
            actions={
              <IconButton label={t('common.reset')} disabled={isImporting} onClick={reset}>
                <RotateCcw />
              </IconButton>
            }
          />
          {message && (
            <ImportStatusLine text={message} busy={isImporting} done={state === 'done'} failed={state === 'failed'} />
          )}
          <Button
            busy={isImporting}
            disabled={isImporting || selected.size === 0}
            onClick={() => void run()}
            className="self-start"
          >
            {t(isImporting ? `${service}.importing` : `${service}.importButton`, { count: selected.size })}
          </Button>
        </>
      )}
    </ImportPanel>
  )
}

function Help({ service }: { service: MemoService }) {
  const { t } = useTranslation()
  // React needs the key, since the button is placed in an array with the words of its step.
  const copy = <CopyScript key="copy" service={service} />
  return (
    <HelpBox title={t(`${service}.howToExport`)}>
      {service === 'iCloud' ? (
        <>
          <HelpSteps
            title={t('iCloud.method1Title')}
            steps={[t('iCloud.method1Step1'), t('iCloud.method1Step2'), t('iCloud.method1Step3')]}
          />
          <HelpSteps
            title={t('iCloud.method2Title')}
            steps={[
              t('iCloud.method2Step1'),
              t('iCloud.method2Step2'),
              [t('iCloud.method2Step3'), ' ', copy],
              t('iCloud.method2Step4'),
              t('iCloud.method2Step5'),
            ]}
          />
          <HelpLink href="https://www.icloud.com/notes">{t('iCloud.openICloud')}</HelpLink>
          <p>{t('iCloud.tip')}</p>
        </>
      ) : (
        <>
          <HelpSteps
            title={t('oppoCloud.helpTitle')}
            steps={[
              t('oppoCloud.helpStep1'),
              t('oppoCloud.helpStep2'),
              [t('oppoCloud.helpStep3'), ' ', copy],
              t('oppoCloud.helpStep4'),
              t('oppoCloud.helpStep5'),
            ]}
          />
          <HelpLink href="https://cloud.oppo.com">{t('oppoCloud.openOppoCloud')}</HelpLink>
        </>
      )}
    </HelpBox>
  )
}

function CopyScript({ service }: { service: MemoService }) {
  const { t } = useTranslation()
  const { isCopied, copy } = useCopy()
  return (
    <Button
      size="sm"
      variant="outline"
      icon={isCopied ? <Check /> : <Copy />}
      onClick={() => void copy(extractionScript(service))}
    >
      {t(isCopied ? `${service}.copied` : `${service}.copyScript`)}
    </Button>
  )
}
