/*
 * Renders the name field for a folder or note that is being created. Title, saving state and error
 * come from the entry, and changes go back through the tree actions; the row itself only keeps
 * focus and timing. While saving, plain text replaces the field, and after an error the field
 * returns with the message below it. Cancelling returns the focus to where it was before, and
 * creating a folder moves it to the new row.
 */
import { Check, X } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isComposing } from '@/lib/isComposing'
import { ErrorLine } from '@/ui/Field'
import { IconButton } from '@/ui/IconButton'
import { Input } from '@/ui/Input'
import { useFieldLayer } from '@/ui/layers'
import { captureFocus, returnFocus, returnFocusSoon } from '@/ui/returnFocus'
import { Spinner } from '@/ui/Spinner'
import { indentOf, NodeIcon } from './TreeRow'
import type { TreeActions } from './useTreeActions'
import type { TreeVariant } from './useTreeNodes'
import type { NewNodeEntry } from './withoutServer'

interface NewNodeRowProps {
  entry: NewNodeEntry
  level: number
  isWithoutChevron?: boolean
  variant: TreeVariant
  actions: TreeActions
}

/** Milliseconds until the row says that it is waiting for the server. */
const slowSavingDelay = 2000
/**
 * Matches elements that the user may be typing in, so an error doesn't take the focus from them.
 */
const textFieldSelector = 'input, textarea, [contenteditable="true"]'

export function NewNodeRow({ entry, level, isWithoutChevron = false, variant, actions }: NewNodeRowProps) {
  const { t } = useTranslation()
  const row = useRef<HTMLDivElement>(null)
  const input = useRef<HTMLInputElement>(null)
  const { id, kind, title, isSaving, error } = entry

  useEffect(() => {
    // The browser's own scrolling on focus is turned off; the next line moves the row only as far
    // as needed. Selecting the text lets typing replace a given title.
    input.current?.focus({ preventScroll: true })
    input.current?.scrollIntoView({ block: 'nearest' })
    input.current?.select()
  }, [])

  // The field was removed during saving and is new after a failure, so it has lost the focus and
  // must get it again.
  useEffect(() => {
    if (!error) return
    const { activeElement } = document
    row.current?.scrollIntoView({ block: 'nearest' })
    // If the user is already typing elsewhere, the focus stays there. The name field of another new node stays in view.
    if (!activeElement?.matches(textFieldSelector)) input.current?.focus({ preventScroll: true })
    else activeElement.closest('[data-knowledge-tree-inline-create]')?.scrollIntoView({ block: 'nearest' })
  }, [error])

  const [isSlow, setSlow] = useState(false)
  useEffect(() => {
    if (!isSaving) return
    const timer = setTimeout(() => setSlow(true), slowSavingDelay)
    // Runs when saving ends or the row disappears. A save shorter than 2000 ms never shows the
    // notice, and a retry starts the wait afresh.
    return () => {
      clearTimeout(timer)
      setSlow(false)
    }
  }, [isSaving])

  // Captured in the first render, before the effect above moves the focus into the field.
  const [previousFocus] = useState(captureFocus)
  const cancel = () => {
    actions.cancelCreate(id)
    returnFocusSoon(previousFocus)
  }
  // While saving, a request to close the field does nothing. The cancel button is the way out, and
  // it appears only once saving is slow.
  const fieldProps = useFieldLayer(true, () => isSaving || cancel())
  const submit = async () => {
    // Looked up before the wait, because the field is replaced during saving and can't lead to the
    // tree afterwards.
    const tree = input.current?.closest('[data-swipe-blocker="knowledge-tree-scroll"]')
    const folder = await actions.submitCreate(entry)
    // Escaping keeps special characters in the id from breaking the selector. Without a returned
    // folder or a rendered row, the focus is left alone.
    const createdRow =
      folder && tree?.querySelector<HTMLElement>(`[data-knowledge-tree-node-id="${CSS.escape(folder.id)}"]`)
    if (createdRow) returnFocus(createdRow)
  }
  const cancelButton = (
    <IconButton
      label={t('tree.create.cancel')}
      onMouseDown={(event) => event.preventDefault()}
      onClick={cancel}
      className="size-[22px]"
    >
      <X className="size-3.5" />
    </IconButton>
  )
  // An expression for `calc`, so it can be extended below. With a chevron column, it adds 24px on
  // the desktop and 32px on phones to the indentation of the level.
  const indentation = isWithoutChevron ? '8px' : `${indentOf(level, variant)} + ${variant === 'desktop' ? 24 : 32}px`
  return (
    <div ref={row} data-knowledge-tree-inline-create>
      <div
        style={{ paddingLeft: `calc(${indentation})` }}
        className="flex h-7 items-center gap-1.5 pr-1 pointer-coarse:h-[38px]"
      >
        <NodeIcon node={{ nodeType: kind, icon: '' }} />
        {isSaving ? (
          <>
            <span className="min-w-0 flex-1 truncate text-secondary">{title}</span>
            <Spinner label={t('tree.create.onItsWay')} className="mr-1.5 size-3.5 text-tertiary" />
            {isSlow && cancelButton}
          </>
        ) : (
          <>
            <Input
              ref={input}
              value={title}
              aria-label={t('tree.create.nameLabel')}
              aria-invalid={error !== null}
              onChange={(event) => actions.changeNewNode(id, event.target.value)}
              onKeyDown={(event) => {
                // Typed keys must not reach the handlers of the tree around the field, where they
                // could move the selection.
                event.stopPropagation()
                // Enter that confirms a composed character, as in Japanese input, belongs to the
                // input method and must not submit the name.
                if (event.key !== 'Enter' || isComposing(event.nativeEvent)) return
                // The focus moves to the text of a new note, where the key would begin a line.
                event.preventDefault()
                void submit()
              }}
              {...fieldProps}
              className="h-[25px] min-w-0 flex-1 px-1.5 pointer-coarse:h-9"
            />
            <IconButton
              label={t('tree.create.confirm')}
              onMouseDown={(event) => event.preventDefault()}
              onClick={submit}
              className="-mr-1 size-[22px]"
            >
              <Check className="size-3.5" />
            </IconButton>
            {cancelButton}
          </>
        )}
      </div>
      {isSlow && (
        <p
          role="status"
          className="mb-1 truncate text-sm text-tertiary"
          style={{ paddingLeft: `calc(${indentation} + 22px)` }}
        >
          {t('tree.create.waiting')}
        </p>
      )}
      {error && <ErrorLine text={error} className="mx-1 mt-0.5 mb-1.5" />}
    </div>
  )
}
