/*
 * Mounts a page of samples on which the components of the kit can be seen and tried in their
 * variants. `KitPage` lays out one section per group of components, and each section keeps its own
 * small state, so nothing is loaded or saved by the samples themselves. Dialogs and toasts are
 * opened by function calls from event handlers, while their hosts are mounted once around the
 * page. The sample texts are literals, so a change of language shows only in texts that the
 * components translate themselves.
 */
import clsx from 'clsx'
import '@/allTexts'
import {
  Copy,
  FileText,
  FolderInput,
  Inbox,
  Lock,
  Menu as MenuIcon,
  Pencil,
  Pin,
  Plus,
  RefreshCw,
  Search,
  Settings,
  Share2,
  Star,
  Trash2,
  WifiOff,
} from 'lucide-react'
import { type ReactNode, StrictMode, useRef, useState } from 'react'
import { createRoot } from 'react-dom/client'
import { changeLanguage, resolvedLanguage, startI18n } from '@/i18n'
import { DialogHost, showChoiceDialog, showConfirmDialog, showPromptDialog, ToastStack, toast } from '@/shell/feedback'
import { ThemeProvider } from '@/shell/theme'
import { SkinPicker } from '@/shell/theme/SkinPicker'
import { ThemeToggle } from '@/shell/theme/ThemeToggle'
import { Badge } from '@/ui/Badge'
import { Button } from '@/ui/Button'
import { Checkbox } from '@/ui/Checkbox'
import { ChoiceCards } from '@/ui/ChoiceCards'
import { ContextMenu, type ContextMenuItem } from '@/ui/ContextMenu'
import { Dialog } from '@/ui/Dialog'
import { DialogActions } from '@/ui/DialogActions'
import { EmojiPicker } from '@/ui/EmojiPicker'
import { EmptyState } from '@/ui/EmptyState'
import { ErrorLine, WarningLine } from '@/ui/Field'
import { IconButton } from '@/ui/IconButton'
import { Input } from '@/ui/Input'
import {
  Menu,
  MenuCheckItem,
  MenuItem,
  MenuLabel,
  MenuRadioGroup,
  MenuRadioItem,
  MenuSeparator,
  MenuSub,
} from '@/ui/Menu'
import { PasswordInput } from '@/ui/PasswordInput'
import { Popover } from '@/ui/Popover'
import { ProgressBar } from '@/ui/ProgressBar'
import { Radio } from '@/ui/Radio'
import { ScrollArea } from '@/ui/ScrollArea'
import { SegmentedChoice } from '@/ui/SegmentedChoice'
import { Select } from '@/ui/Select'
import { Skeleton } from '@/ui/Skeleton'
import { Spinner, WaitingLine } from '@/ui/Spinner'
import { Switch } from '@/ui/Switch'
import { TabPanel, Tabs } from '@/ui/Tabs'
import { Textarea } from '@/ui/Textarea'
import { TooltipProvider } from '@/ui/Tooltip'
import '@/ui/styles.css'

/* Shows all components of the kit: `npm run dev`, then /kit.html. Not part of the build. */

startI18n()
const root = document.getElementById('root')
// Without a `root` element nothing is rendered, and no error is thrown.
if (root) {
  // `render` only schedules the first render, so the rest of the module runs before `KitPage`
  // does. That matters because `noteMenu` and `dialogExamples` are constants declared further
  // down: a synchronous render here would read them before they have a value and throw. The
  // function components are hoisted and don't have this problem.
  createRoot(root).render(
    <StrictMode>
      <ThemeProvider>
        <TooltipProvider>
          <DialogHost>
            <KitPage />
          </DialogHost>
          <ToastStack />
        </TooltipProvider>
      </ThemeProvider>
    </StrictMode>,
  )
}

/**
 * Covers the kinds of entry a context menu can hold: plain, disabled, dangerous, with a submenu,
 * and separators. Separators carry an id and an empty label as well, and their ids are numbered to
 * stay distinct. The id of a chosen entry is what `onAction` receives, so the sample can show it
 * in a toast.
 */
const noteMenu: ContextMenuItem[] = [
  { id: 'rename', label: '重命名', icon: <Pencil /> },
  { id: 'separator-1', label: '', separator: true },
  { id: 'pin', label: '置顶', icon: <Pin /> },
  { id: 'favorite', label: '收藏', icon: <Star /> },
  { id: 'move', label: '移动到…', icon: <FolderInput />, disabled: true },
  {
    id: 'export',
    label: '导出',
    icon: <Share2 />,
    children: [
      { id: 'markdown', label: 'Markdown', icon: <FileText /> },
      { id: 'pdf', label: 'PDF', icon: <FileText /> },
    ],
  },
  { id: 'separator-2', label: '', separator: true },
  { id: 'trash', label: '移到回收站', icon: <Trash2 />, danger: true },
]

function KitPage() {
  // The resolved language only sets the first value. Afterwards this state follows the Select, not
  // the i18n module, so a language changed elsewhere would not show up here.
  const [language, setLanguage] = useState(resolvedLanguage)
  return (
    <div className="mx-auto max-w-6xl p-4 md:p-8">
      <header className="mb-6 flex flex-wrap items-center gap-3">
        <h1 className="flex-1 font-bold text-2xl tracking-tight">The kit</h1>
        <Select
          aria-label="Language"
          value={language}
          options={[
            { value: 'zh-CN', label: '简体中文' },
            { value: 'en', label: 'English' },
          ]}
          onValueChange={(next) => {
            // The Select is controlled, so its own state must change along with the language, or
            // it would keep showing the old choice. It does so at once, without waiting for
            // `changeLanguage` to finish.
            setLanguage(next)
            void changeLanguage(next)
          }}
          className="w-32"
        />
        <ThemeToggle />
      </header>
      <div className="grid gap-x-8 gap-y-7 md:grid-cols-2">
        <Buttons />
        <Fields />
        <Menus />
        <Dialogs />
        <Rows />
        <States />
        <Section title="Tabs">
          <TabsSample />
        </Section>
        <Section title="Skin">
          <SkinPicker />
        </Section>
        <Colors />
      </div>
    </div>
  )
}

/**
 * A captioned cell of the page's grid. Grid items don't shrink below the width of their content by
 * default; `min-w-0` lifts that limit, so that long rows are truncated instead of widening the
 * column.
 */
function Section({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="min-w-0">
      <h2 className="ui-caption mb-2.5 border-line border-b pb-1.5">{title}</h2>
      {children}
    </section>
  )
}

function Buttons() {
  // Starts as true so that the pressed look is visible on load. The pin button is the one control
  // in this section that reacts to a click; the others only show a look.
  const [isPressed, setPressed] = useState(true)
  return (
    <Section title="Button, IconButton, Badge">
      <Line>
        <Button>保存</Button>
        <Button variant="outline">取消</Button>
        <Button variant="ghost" icon={<Plus />}>
          新建笔记
        </Button>
        <Button variant="destructive">删除</Button>
      </Line>
      <Line>
        <Button size="sm">Small</Button>
        <Button size="lg" variant="outline" icon={<RefreshCw />}>
          Large
        </Button>
        <Button busy>Saving</Button>
        <Button disabled>Disabled</Button>
        <Button variant="outline" disabled>
          Disabled
        </Button>
      </Line>
      <Line>
        <IconButton label="搜索">
          <Search />
        </IconButton>
        <IconButton label="置顶" pressed={isPressed} onClick={() => setPressed(!isPressed)}>
          <Pin />
        </IconButton>
        <IconButton label="删除" danger>
          <Trash2 />
        </IconButton>
        <IconButton label="锁定" disabled>
          <Lock />
        </IconButton>
        <IconButton label="设置" size="md">
          <Settings />
        </IconButton>
        <IconButton label="菜单" size="lg">
          <MenuIcon />
        </IconButton>
        <Badge>RT</Badge>
        <Badge tone="accent">12</Badge>
        <Badge tone="success">已同步</Badge>
        <Badge tone="warning">未同步</Badge>
        <Badge tone="danger">冲突</Badge>
      </Line>
    </Section>
  )
}

/**
 * Puts samples side by side and wraps them on narrow screens. The bottom margin separates
 * consecutive lines, so callers need no spacing of their own.
 */
function Line({ children }: { children: ReactNode }) {
  return <div className="mb-2.5 flex flex-wrap items-center gap-2">{children}</div>
}

function Fields() {
  // Shared by the first checkbox, the first switch and both radios, which makes it easy to see
  // that they follow their props. Choosing 移走 sets it to false, which clears the checkbox and the
  // switch too; ticking the checkbox moves the radios back to 保留.
  const [isChecked, setChecked] = useState(true)
  // The empty string is the value of a real option here, the default font, and not a sign that
  // nothing is chosen. The sample thus shows that Select has to tell an empty value from a missing
  // one.
  const [font, setFont] = useState('')
  // One value drives the cards and all three looks of SegmentedChoice, so a click on one moves the
  // others. The union type lets `setFormat` be passed on directly and makes the compiler reject an
  // option that is neither `png` nor `jpg`.
  const [format, setFormat] = useState<'png' | 'jpg'>('png')
  return (
    <Section title="Input, Textarea, Select, Checkbox, Switch, Radio, ChoiceCards, SegmentedChoice">
      <div className="grid gap-2.5">
        <Input placeholder="输入笔记标题" aria-label="title" />
        <Input aria-invalid defaultValue="a/b" aria-label="invalid" />
        <Input disabled defaultValue="Disabled" aria-label="disabled" />
        <PasswordInput defaultValue="secret" aria-label="password" />
        <Textarea placeholder="写点什么…" aria-label="text" />
        <Select
          aria-label="Font"
          value={font}
          options={[
            { value: '', label: 'Inter (默认)' },
            { value: 'serif', label: '衬线体' },
            { value: 'gone', label: 'Not available', disabled: true },
          ]}
          onValueChange={setFont}
        />
      </div>
      <div className="mt-3 flex flex-wrap items-center gap-5">
        <Checkbox label="显示更新时间" checked={isChecked} onCheckedChange={setChecked} />
        <Checkbox label="部分" checked="indeterminate" />
        <Checkbox label="Off" checked={false} />
        <Switch aria-label="sample" checked={isChecked} onCheckedChange={setChecked} />
        <Switch aria-label="disabled" checked={false} disabled />
      </div>
      <div className="mt-3 grid gap-2.5">
        <Radio name="kept" checked={isChecked} onChoose={() => setChecked(true)} label="保留" hint="副本留在原处" />
        <Radio name="kept" checked={!isChecked} onChoose={() => setChecked(false)} label="移走" />
        <ChoiceCards
          label="格式"
          value={format}
          onChange={setFormat}
          cards={[
            { value: 'png', label: 'PNG', hint: '清晰' },
            { value: 'jpg', label: 'JPG' },
          ]}
        />
        {(['framed', 'raised', 'plain'] as const).map((look) => (
          <SegmentedChoice
            key={look}
            look={look}
            label="格式"
            value={format}
            onChange={setFormat}
            options={[
              { value: 'png', label: 'PNG' },
              { value: 'jpg', label: 'JPG' },
            ]}
          />
        ))}
      </div>
    </Section>
  )
}

/**
 * Shows three ways to open something: by a trigger element, as Menu and Popover do, by a position
 * on the screen, as ContextMenu does, and by the button of `EmojiSample`. Sorting and the check
 * item keep their state here, outside the menu, so the choices are still there when it is opened
 * again.
 */
function Menus() {
  const [sort, setSort] = useState('manual')
  const [showsTimes, setShowsTimes] = useState(true)
  // Holds both whether the context menu is open and where: undefined means closed. The menu then
  // gets 0 for both coordinates, which doesn't matter while `open` is false. The same value
  // switches the full-screen layer below from `hidden` to `fixed`, so it catches a press outside
  // the menu but covers nothing while the menu is closed.
  const [position, setPosition] = useState<{ x: number; y: number }>()
  const menuRef = useRef<HTMLDivElement>(null)
  return (
    <Section title="Menu, Popover, ContextMenu">
      <Line>
        <Menu trigger={<Button variant="outline">Menu</Button>}>
          <MenuItem icon={<Pencil />} shortcut="F2" onSelect={() => void showPromptDialog({ title: '重命名笔记' })}>
            重命名
          </MenuItem>
          <MenuItem icon={<Copy />} disabled>
            复制
          </MenuItem>
          <MenuSub icon={<Share2 />} label="导出">
            <MenuItem>Markdown</MenuItem>
            <MenuItem>PDF</MenuItem>
          </MenuSub>
          <MenuSeparator />
          <MenuLabel>排序方式</MenuLabel>
          <MenuRadioGroup value={sort} onValueChange={setSort}>
            <MenuRadioItem value="manual">手动排序</MenuRadioItem>
            <MenuRadioItem value="recent">最近更新</MenuRadioItem>
          </MenuRadioGroup>
          <MenuSeparator />
          <MenuCheckItem checked={showsTimes} onCheckedChange={setShowsTimes}>
            显示更新时间
          </MenuCheckItem>
          <MenuItem danger icon={<Trash2 />}>
            移到回收站
          </MenuItem>
        </Menu>
        <Popover label="Popover" trigger={<Button variant="outline">Popover</Button>} className="w-64">
          <p className="mb-2 text-secondary">标签颜色</p>
          <Input aria-label="colour" placeholder="#58a6ff" />
        </Popover>
        <EmojiSample />
      </Line>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: a place to press with the other mouse button */}
      <div
        onContextMenu={(event) => {
          // Keeps the browser's own context menu from appearing on top of this one.
          event.preventDefault()
          // Client coordinates are relative to the window, not to the scrolled page. A pointer at
          // 300, 200 opens the menu with `x` 300 and `y` 200, however far the page is scrolled.
          setPosition({ x: event.clientX, y: event.clientY })
        }}
        className="grid h-16 place-items-center rounded-card border border-line border-dashed text-sm text-tertiary"
      >
        right-click here
      </div>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: stands in for the shell's hook */}
      <div onMouseDown={() => setPosition(undefined)} className={position ? 'fixed inset-0 z-drawer' : 'hidden'} />
      <ContextMenu
        open={position !== undefined}
        x={position?.x ?? 0}
        y={position?.y ?? 0}
        items={noteMenu}
        menuRef={menuRef}
        header="离线优先的设计"
        onAction={(id) => {
          // `open` depends on the position alone, so choosing an entry closes the menu only
          // because it is cleared here.
          setPosition(undefined)
          toast.info(id)
        }}
      />
    </Section>
  )
}

/**
 * The picker is mounted only while there is a position, so each opening starts with a fresh
 * picker. The chosen icon is kept outside it and shown on the button. Choosing an icon doesn't
 * clear the position here; that is left to the picker's `onClose`.
 */
function EmojiSample() {
  const [icon, setIcon] = useState('📁')
  const [position, setPosition] = useState<{ top: number; left: number }>()
  return (
    <>
      <Button
        variant="outline"
        onClick={(event) => {
          // Measured on the button itself rather than on `event.target`, which may be an element
          // inside it. The result is a snapshot: it isn't measured again when the page scrolls or
          // the window changes its size.
          const { bottom, left } = event.currentTarget.getBoundingClientRect()
          // Leaves a gap of 4 pixels below the button: with its bottom edge at 100 and its left
          // edge at 40, the picker gets `top` 104 and `left` 40.
          setPosition({ top: bottom + 4, left })
        }}
      >
        {icon} EmojiPicker
      </Button>
      {position && (
        <EmojiPicker currentIcon={icon} position={position} onSelect={setIcon} onClose={() => setPosition(undefined)} />
      )}
    </>
  )
}

/**
 * The keys become the labels of the buttons in `Dialogs`. The values are functions, so a question
 * is asked on each click and not when the module loads. Answers are ignored, since the samples
 * have nothing to rename or delete.
 */
const dialogExamples = {
  Confirm: () => showConfirmDialog({ title: '恢复这个版本？', description: '当前内容会先存为新版本。' }),
  Danger: () => showConfirmDialog({ title: '永久删除 3 篇笔记？', description: '此操作无法撤销。', danger: true }),
  Prompt: () => showPromptDialog({ title: '重命名笔记', defaultValue: '路线图' }),
  Choice: () =>
    showChoiceDialog({ title: '服务器上有更新的版本', choices: [{ value: 'mine', label: '保留我的版本' }] }),
}

/**
 * The dialog and the questions are opened in different ways: the dialog is controlled by state in
 * this component, the questions by a function call. The confirm button in the footer asks a
 * question without closing the dialog, so the two can be seen stacked.
 */
function Dialogs() {
  // Holds the size of the open dialog, or undefined when it is closed, so one dialog serves three
  // buttons. `onOpenChange` can ignore its argument: opening happens through the buttons alone, so
  // any change reported by the dialog means closing.
  const [open, setOpen] = useState<'sm' | 'md' | 'lg'>()
  return (
    <Section title="Dialog, questions, toasts">
      <Line>
        {(['sm', 'md', 'lg'] as const).map((size) => (
          <Button key={size} variant="outline" onClick={() => setOpen(size)}>
            Dialog {size}
          </Button>
        ))}
        <Dialog
          open={open !== undefined}
          onOpenChange={() => setOpen(undefined)}
          size={open}
          title="移动笔记"
          description="选择笔记要放进的文件夹。"
          footer={
            <DialogActions
              onCancel={() => setOpen(undefined)}
              onClick={() => void showConfirmDialog({ title: '移动到“产品”？' })}
            >
              移动
            </DialogActions>
          }
        >
          <div className="grid gap-3">
            <Input aria-label="filter" placeholder="筛选文件夹…" />
            <Select
              aria-label="space"
              value="a"
              options={[{ value: 'a', label: '我的笔记' }]}
              onValueChange={() => {}}
            />
          </div>
        </Dialog>
      </Line>
      <Line>
        {Object.entries(dialogExamples).map(([name, show]) => (
          <Button key={name} variant="outline" onClick={() => void show()}>
            {name}
          </Button>
        ))}
      </Line>
      <Line>
        {(['success', 'error', 'warning', 'info'] as const).map((kind) => (
          <Button
            key={kind}
            variant="ghost"
            onClick={() => toast[kind]('保存失败：服务器没有回应。内容已保留在本机。')}
          >
            {kind}
          </Button>
        ))}
      </Line>
    </Section>
  )
}

/**
 * Shows the row style with one current row, the second, inside a scroll area of fixed height. The
 * names serve as React keys and so must differ from each other.
 */
function Rows() {
  // Mixes Chinese and Latin names to show both scripts in one list. The numbers beside them are
  // the index times 7, so they run from 0 to 49 and show how one and two digits line up.
  const rows = ['离线优先的设计', '第四季度回顾', 'Release checklist', '设计系统', '阅读笔记', '家庭', '旅行', '随手记']
  return (
    <Section title="ui-row, ScrollArea">
      <ScrollArea className="h-40 rounded-card bg-sidebar p-2">
        {rows.map((row, index) => (
          <button key={row} type="button" aria-current={index === 1} className="ui-row">
            <FileText className="size-3.5 text-faint" />
            <span className="min-w-0 flex-1 truncate">{row}</span>
            <span className="text-quaternary text-xs tabular-nums">{index * 7}</span>
          </button>
        ))}
      </ScrollArea>
    </Section>
  )
}

/**
 * Puts the states of waiting, emptiness and failure next to each other. ProgressBar appears with a
 * value of 40, without a value, for work of unknown length, and at 100 in the danger colour.
 * Nothing here changes over time, so each state can be looked at for as long as needed.
 */
function States() {
  return (
    <Section title="EmptyState, Skeleton, Spinner, ProgressBar, ErrorLine">
      <div className="grid grid-cols-2 gap-3">
        <div className="rounded-card border border-line">
          <EmptyState
            icon={<Inbox />}
            title="暂无笔记"
            description="点击下方按钮创建你的第一篇笔记"
            action={
              <Button size="sm" icon={<Plus />}>
                新建笔记
              </Button>
            }
          />
        </div>
        <div className="rounded-card border border-line">
          <EmptyState
            failed
            icon={<WifiOff />}
            title="内容暂时没有加载出来"
            action={
              <Button size="sm" variant="outline">
                重试
              </Button>
            }
          />
          <div className="space-y-2 p-4">
            <Skeleton className="h-4 w-2/3" />
            <Skeleton />
            <Spinner label="加载中" className="size-5 text-accent" />
            <WaitingLine className="py-2">正在加载…</WaitingLine>
            <ProgressBar label="导入" value={40} />
            <ProgressBar label="准备" />
            <ProgressBar label="失败" value={100} className="text-danger" />
            <WarningLine>重命名后，旧链接会失效。</WarningLine>
            <ErrorLine text="密码不正确" />
          </div>
        </div>
      </div>
    </Section>
  )
}

/**
 * The values in `tabs` and those of the panels must match, as they are what links a tab to its
 * panel. A new tab therefore needs an entry in both lists, and the initial state has to be one of
 * them.
 */
function TabsSample() {
  const [tab, setTab] = useState('appearance')
  return (
    <Tabs
      label="Settings"
      orientation="vertical"
      value={tab}
      onValueChange={setTab}
      tabs={[
        { value: 'appearance', label: '外观', icon: <Star /> },
        { value: 'editor', label: '编辑器', icon: <Pencil /> },
        { value: 'about', label: '关于', icon: <FileText /> },
      ]}
      className="rounded-card border border-line"
    >
      {['appearance', 'editor', 'about'].map((value) => (
        <TabPanel key={value} value={value} className="p-4">
          {value}
        </TabPanel>
      ))}
    </Tabs>
  )
}

function Colors() {
  // Class names are written out in full because Tailwind finds them by scanning the source text.
  // Names put together from parts at run time would get no styles.
  const surfaces = ['bg-bg', 'bg-surface', 'bg-sidebar', 'bg-elevated']
  const texts = ['text-primary', 'text-secondary', 'text-tertiary', 'text-quaternary', 'text-accent-strong']
  // Listed after `texts` on each surface: four surfaces with nine colours each give 36 samples,
  // enough to compare the contrast of each pair. `slice(5)` cuts off `text-`, so `text-danger` is
  // shown as `danger`; an entry with another prefix would be cut in the wrong place.
  const accents = ['text-danger', 'text-warning', 'text-success', 'text-faint']
  return (
    <Section title="Colours">
      <div className="grid grid-cols-2 gap-2 sm:grid-cols-4">
        {surfaces.map((surface) => (
          <div key={surface} className={clsx(surface, 'rounded-card border border-line p-2.5 text-sm')}>
            <p className="mb-1 text-xs">{surface}</p>
            {[...texts, ...accents].map((text) => (
              <p key={text} className={text}>
                {text.slice(5)}
              </p>
            ))}
          </div>
        ))}
      </div>
    </Section>
  )
}
