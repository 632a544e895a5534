import { Check, X } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isComposing } from '@/lib/isComposing'
import { ErrorLine } from '@/ui/Field'
import { IconButton } from '@/ui/IconButton'
import { Input } from '@/ui/Input'
import { useFieldLayer } from '@/ui/layers'
import { focusOrigin, giveFocusBack, giveFocusBackSoon } from '@/ui/returnFocus'
import { Spinner } from '@/ui/Spinner'
import { indentOf, NodeIcon } from './TreeRow'
import type { TreeActions } from './useTreeActions'
import type { TreeVariant } from './useTreeNodes'
import type { NewNodeEntry } from './withoutServer'

interface NewNodeRowProps {
  entry: NewNodeEntry
  level: number
  /** Without the room that a chevron takes. */
  isBare?: boolean
  variant: TreeVariant
  actions: TreeActions
}

/** The field that names a new node, where the node will stand. */
export function NewNodeRow({ entry, level, isBare = false, variant, actions }: NewNodeRowProps) {
  const { t } = useTranslation()
  const input = useRef<HTMLInputElement>(null)
  const { parentId, kind, title, isSaving, error } = entry

  // biome-ignore lint/correctness/useExhaustiveDependencies: another kind or place is another new node
  useEffect(() => {
    input.current?.focus({ preventScroll: true })
    input.current?.scrollIntoView({ block: 'nearest' })
    input.current?.select()
  }, [parentId, kind])

  useEffect(() => {
    if (error) input.current?.focus()
  }, [error])

  const [origin] = useState(focusOrigin)
  const cancel = () => {
    actions.cancelCreate()
    giveFocusBackSoon(origin)
  }
  const naming = useFieldLayer(true, () => isSaving || cancel())
  const submit = async () => {
    const tree = input.current?.closest('[data-swipe-blocker="knowledge-tree-scroll"]')
    const folder = await actions.submitCreate(entry)
    const row = folder && tree?.querySelector<HTMLElement>(`[data-knowledge-tree-node-id="${CSS.escape(folder.id)}"]`)
    if (row) giveFocusBack(row)
  }
  return (
    <div
      data-knowledge-tree-inline-create
      style={{ paddingLeft: isBare ? 8 : `calc(${indentOf(level, variant)} + ${variant === 'desktop' ? 24 : 32}px)` }}
      className="relative flex h-7 items-center gap-1.5 pr-1 pointer-coarse:h-[38px]"
    >
      <NodeIcon node={{ nodeType: kind, icon: '' }} />
      {isSaving ? (
        <>
          <span className="min-w-0 flex-1 truncate text-secondary">{title}</span>
          <Spinner label={t('tree.create.onItsWay')} className="mr-1.5 size-3.5 text-tertiary" />
        </>
      ) : (
        <>
          <Input
            ref={input}
            value={title}
            aria-label={t('tree.create.nameLabel')}
            aria-invalid={error !== null}
            onChange={(event) => actions.changeNewNode(event.target.value)}
            onKeyDown={(event) => {
              event.stopPropagation()
              if (event.key === 'Enter' && !isComposing(event.nativeEvent)) void submit()
            }}
            {...naming}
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
          <IconButton
            label={t('tree.create.cancel')}
            onMouseDown={(event) => event.preventDefault()}
            onClick={cancel}
            className="size-[22px]"
          >
            <X className="size-3.5" />
          </IconButton>
        </>
      )}
      {error && (
        <div className="ui-panel absolute inset-x-1 top-full z-10 mt-0.5">
          <ErrorLine text={error} />
        </div>
      )}
    </div>
  )
}
