/*
 * Shows the tools for a table cell, as a floating bar or, if `isPhone` is set, as a bottom sheet.
 * Both layouts are drawn from the same lists of actions and hand the chosen one to `run` in
 * TableCellMenu, which either runs it as a chain of editor commands or opens the resize dialog.
 * The dialog's state is kept beside the menu, so the dialog outlives the menu that opened it.
 * Actions on the cell's text, such as copying it or calling a phone number, don't pass through
 * `run`.
 */
import type { ChainedCommands, Command, Editor } from '@tiptap/core'
import { Selection } from '@tiptap/pm/state'
import {
  BetweenHorizontalEnd,
  BetweenHorizontalStart,
  BetweenVerticalEnd,
  BetweenVerticalStart,
  Copy,
  type LucideIcon,
  MessageSquare,
  PanelLeft,
  PanelTop,
  Phone,
  Scaling,
  TableCellsMerge,
  TableCellsSplit,
  Trash2,
} from 'lucide-react'
import { Fragment, type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { type TextIn, t } from '@/i18n'
import { copyTextToClipboard } from '@/platform/clipboard'
import { showConfirmDialog, toast } from '@/shell/feedback'
import { useRichTextEditor } from '../editorContext'
import { isEditorWritable } from '../isEditorWritable'
import { BottomSheet } from '../ui/BottomSheet'
import { FloatingBar } from '../ui/FloatingBar'
import { ToolbarButton, ToolbarDivider } from '../ui/ToolbarButton'
import type { SelectionMenu } from '../ui/trackBubbleMenus'
import { useEditorSelector } from '../ui/useEditorSelector'
import { cellToolsWidth, findPhoneInCell } from './phoneInCell'
import { TableResizeDialog } from './TableResizeDialog'
import { losesText, readTableSize, resizeTable, type TableSize } from './tableSize'
import '../texts'

/**
 * The table variant of the selection menus. It carries the cell's text and serves as the position
 * of the floating bar.
 */
type CellMenu = Extract<SelectionMenu, { kind: 'table' }>

interface CellAction {
  /** The label is the text `tiptap.<name>`. */
  name: TextIn<'tiptap'>
  icon: LucideIcon
  /**
   * A function adds its commands to the chain and returns it. Resizing can't be written that way,
   * because a size must be asked for first.
   */
  run: ((chain: ChainedCommands) => ChainedCommands) | 'resize'
  isEnabled?(editor: Editor): boolean
  danger?: boolean
  /** Shown only in the phone's sheet, which has more space. */
  isSheetOnly?: boolean
}

/** Otherwise the next letter would replace the text of the selected cells. */
const moveCaretToEnd: Command = ({ tr }) => {
  // The bias -1 searches backwards first, so the caret goes behind the last text before the end of
  // the selection.
  tr.setSelection(Selection.near(tr.selection.$to, -1))
  return true
}

/**
 * The toolbar shows the groups in this order with a divider after each; the sheet opens one of
 * them at a time as a panel.
 */
const groups: Record<'row' | 'col' | 'more', readonly CellAction[]> = {
  row: [
    { name: 'addRowBefore', icon: BetweenHorizontalEnd, run: (chain) => chain.addRowBefore() },
    { name: 'addRowAfter', icon: BetweenHorizontalStart, run: (chain) => chain.addRowAfter() },
    { name: 'deleteRow', icon: Trash2, run: (chain) => chain.deleteRow(), danger: true },
  ],
  col: [
    { name: 'addColumnBefore', icon: BetweenVerticalEnd, run: (chain) => chain.addColumnBefore() },
    { name: 'addColumnAfter', icon: BetweenVerticalStart, run: (chain) => chain.addColumnAfter() },
    { name: 'deleteColumn', icon: Trash2, run: (chain) => chain.deleteColumn(), danger: true },
  ],
  more: [
    {
      name: 'mergeCells',
      icon: TableCellsMerge,
      // Both commands share one chain and so one transaction: there is no moment in which the
      // merged cell is still selected as a whole.
      run: (chain) => chain.mergeCells().command(moveCaretToEnd),
      // can() tries the command without applying it, so the entry is disabled while the selected
      // cells can't be merged.
      isEnabled: (editor) => editor.can().mergeCells(),
    },
    {
      name: 'splitCell',
      icon: TableCellsSplit,
      run: (chain) => chain.splitCell(),
      isEnabled: (editor) => editor.can().splitCell(),
    },
    { name: 'toggleHeaderRow', icon: PanelTop, run: (chain) => chain.toggleHeaderRow() },
    { name: 'toggleHeaderColumn', icon: PanelLeft, run: (chain) => chain.toggleHeaderColumn(), isSheetOnly: true },
    { name: 'resizeTable', icon: Scaling, run: 'resize' },
  ],
}

/**
 * Kept out of `groups` because the toolbar puts it behind the last divider and the sheet below a
 * separator in the "more" panel.
 */
const deleteTable: CellAction = {
  name: 'deleteTable',
  icon: Trash2,
  run: (chain) => chain.deleteTable(),
  danger: true,
}

/**
 * Names of texts below `tiptap.`. Without `as const` they would be plain strings, which the typed
 * text keys don't accept.
 */
const panelLabels = { row: 'sheetRow', col: 'sheetCol', more: 'sheetMore' } as const

/**
 * Has to stay mounted while `menu` is null: choosing "resize" calls onClose, and the dialog then
 * lives on in the state of this component.
 */
export function TableCellMenu({ menu, onClose }: { menu: CellMenu | null; onClose(): void }) {
  const { editor, isPhone } = useRichTextEditor()
  const [resizeDialogSize, setResizeDialogSize] = useState<TableSize | null>(null)

  const run = (action: CellAction) => {
    if (action.run !== 'resize') {
      // focus() belongs to the same chain, so typing can go on in the table after a click on a
      // button.
      action.run(editor.chain().focus()).run()
      return
    }
    // Becomes the starting values of the dialog; null would leave it closed.
    setResizeDialogSize(readTableSize(editor.state))
    onClose()
  }

  const resize = async (rows: number, cols: number) => {
    // Closes the dialog before the warning about lost text can appear.
    setResizeDialogSize(null)
    const size = { rows, cols }
    // The question is asked only if the new size would remove text; otherwise the right side is
    // never evaluated.
    const isConfirmed = !losesText(editor.state, size) || (await showConfirmDialog(createRemovalWarning(size)))
    // The dialog that opened the question is closed, so the focus isn't restored automatically.
    editor.commands.focus()
    // The document or the right to edit may change while the question is open. That is why
    // writability is tested after the wait, and why the transaction is made from the state of this
    // moment, not from an earlier one.
    if (!isConfirmed || !isEditorWritable(editor)) return
    const transaction = resizeTable(editor.state, size)
    if (transaction) editor.view.dispatch(transaction)
  }
  return (
    <>
      {menu && (isPhone ? <CellSheet menu={menu} onRun={run} /> : <CellToolbar menu={menu} onRun={run} />)}
      {resizeDialogSize && (
        <TableResizeDialog
          initialRows={resizeDialogSize.rows}
          initialCols={resizeDialogSize.cols}
          onCancel={() => setResizeDialogSize(null)}
          onConfirm={resize}
        />
      )}
    </>
  )
}

/**
 * Uses the imported `t`, as a hook can't be called outside a component. The new numbers of rows
 * and columns are passed to the description.
 */
function createRemovalWarning(size: TableSize) {
  return {
    title: t('editor.resizeLosesTitle'),
    description: t('editor.resizeLosesText', { ...size }),
    confirmText: t('editor.resizeLosesConfirm'),
    danger: true,
  }
}

interface CellToolsProps {
  menu: CellMenu
  onRun(action: CellAction): void
}

/**
 * Actions on the cell's text appear here only if it contains a phone number. Copying the plain
 * text is offered in the sheet alone.
 */
function CellToolbar({ menu, onRun }: CellToolsProps) {
  const { t } = useTranslation()
  const { phone, actions } = useCellTextActions(menu.cellText)
  return (
    <FloatingBar position={menu} assumedWidth={cellToolsWidth(menu.cellText)} label={t('editor.tableTools')}>
      {phone && (
        <>
          {actions.map(({ name, icon: Icon, run }) => (
            <ToolbarButton key={name} title={t(`tiptap.${name}`)} onClick={run}>
              <Icon />
            </ToolbarButton>
          ))}
          <ToolbarDivider />
        </>
      )}
      {Object.entries(groups).map(([name, group]) => (
        <Fragment key={name}>
          {group
            .filter(({ isSheetOnly }) => !isSheetOnly)
            .map((action) => (
              <CellToolbarButton key={action.name} action={action} onRun={onRun} />
            ))}
          <ToolbarDivider />
        </Fragment>
      ))}
      <CellToolbarButton action={deleteTable} onRun={onRun} />
    </FloatingBar>
  )
}

interface CellTextAction {
  name: TextIn<'tiptap'>
  icon: LucideIcon
  run(): void
}

/**
 * Returns three actions on the number if the text contains one, otherwise a single action that
 * copies the whole text. The list is therefore never empty.
 */
function useCellTextActions(text: string): { phone: string | null; actions: CellTextAction[] } {
  const { t } = useTranslation()
  const phone = findPhoneInCell(text)
  const copy = async (value: string) => {
    // A falsy result counts as failure, so the user is told about both outcomes.
    if (await copyTextToClipboard(value)) toast.success(t('tiptap.cellCopied'))
    else toast.error(t('common.copyFailed'))
  }

  // Makes a click handler for one address. The page is sent to a `tel:` or `sms:` address, which
  // the system passes to the app in charge of calls or messages.
  const open = (address: string) => () => {
    location.href = address
  }

  if (!phone) return { phone, actions: [{ name: 'cellCopyText', icon: Copy, run: () => void copy(text) }] }
  return {
    phone,
    actions: [
      { name: 'cellCopyPhone', icon: Copy, run: () => void copy(phone) },
      { name: 'cellCallPhone', icon: Phone, run: open(`tel:${phone}`) },
      { name: 'cellSmsPhone', icon: MessageSquare, run: open(`sms:${phone}`) },
    ],
  }
}

/**
 * useIsEnabled is a hook, so each action gets a component of its own instead of a hook call inside
 * the loops of CellToolbar.
 */
function CellToolbarButton({ action, onRun }: { action: CellAction; onRun(action: CellAction): void }) {
  const { t } = useTranslation()
  const { name, icon: Icon, danger } = action
  return (
    <ToolbarButton
      title={t(`tiptap.${name}`)}
      danger={danger}
      disabled={!useIsEnabled(action)}
      onClick={() => onRun(action)}
    >
      <Icon />
    </ToolbarButton>
  )
}

/**
 * An action without `isEnabled` yields no result and counts as enabled. With `||` instead of `??`,
 * a result of false would be lost.
 */
const useIsEnabled = ({ isEnabled }: CellAction) => useEditorSelector(isEnabled) ?? true

function CellSheet({ menu, onRun }: CellToolsProps) {
  const { t } = useTranslation()
  const { actions } = useCellTextActions(menu.cellText)
  // Name of the open panel, or null. A second press on the same button closes it, and a press on
  // another one switches over.
  const [panel, setPanel] = useState<keyof typeof groups | null>(null)
  return (
    <BottomSheet>
      {panel && (
        <div className="ui-panel ui-menu absolute right-2 bottom-full left-2 mb-2 max-w-none! animate-rise-in">
          {groups[panel].map((action) => (
            <SheetEntry key={action.name} action={action} onRun={onRun} onDone={() => setPanel(null)} />
          ))}
          {panel === 'more' && (
            <>
              <hr className="ui-separator" />
              <SheetEntry action={deleteTable} onRun={onRun} onDone={() => setPanel(null)} />
            </>
          )}
        </div>
      )}
      <div className="flex gap-1">
        {actions.map(({ name, icon: Icon, run }) => (
          <SheetButton key={name} onClick={run}>
            <Icon className="size-4" />
            {t(`tiptap.${name}`)}
          </SheetButton>
        ))}
      </div>
      <div className="flex gap-1">
        {(['row', 'col', 'more'] as const).map((name) => (
          <SheetButton
            key={name}
            open={panel === name}
            onClick={() => setPanel((before) => (before === name ? null : name))}
          >
            {name === 'more' && '⋯ '}
            {t(`tiptap.${panelLabels[name]}`)}
          </SheetButton>
        ))}
      </div>
    </BottomSheet>
  )
}

/**
 * Buttons that open nothing leave out `open`; React then writes no aria-expanded, and the styles
 * for the open state don't apply.
 */
function SheetButton({ open, onClick, children }: { open?: boolean; onClick(): void; children: ReactNode }) {
  return (
    <button
      type="button"
      aria-expanded={open}
      onClick={onClick}
      className="flex h-10 flex-1 items-center justify-center gap-1.5 rounded-button text-md text-secondary active:bg-hover aria-expanded:bg-active aria-expanded:text-accent-strong"
    >
      {children}
    </button>
  )
}

interface SheetEntryProps {
  action: CellAction
  onRun(action: CellAction): void
  onDone(): void
}

/**
 * Has its own component for the same reason as CellToolbarButton: one hook call for each action.
 */
function SheetEntry({ action, onRun, onDone }: SheetEntryProps) {
  const { t } = useTranslation()
  const { name, icon: Icon, danger } = action
  return (
    <button
      type="button"
      disabled={!useIsEnabled(action)}
      data-danger={danger}
      onClick={() => {
        // The action runs first, then the panel closes. The sheet itself remains as long as `menu`
        // is set, ready for the next action.
        onRun(action)
        onDone()
      }}
      className="ui-menu-item"
    >
      <Icon />
      {t(`tiptap.${name}`)}
    </button>
  )
}
