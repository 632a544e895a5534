/*
 * Lets the user find and choose one person, and has two faces: a search field with a list while
 * value is null, and a box with the chosen name otherwise. The parent owns value, while the query
 * and the open state live here and useUserSearch supplies the results and the highlighted index.
 * The focus stays in the field throughout, so arrows and Enter are handled there and the list only
 * mirrors the highlight. Clicks and Enter both end in pick.
 */
import clsx from 'clsx'
import { Search, X } from 'lucide-react'
import { type KeyboardEvent, useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isComposing } from '@/lib/isComposing'
import { IconButton } from '@/ui/IconButton'
import { Input } from '@/ui/Input'
import { useLayer } from '@/ui/layers'
import { Spinner } from '@/ui/Spinner'
import { UserAvatar } from './UserAvatar'
import { type Person, userDisplayName } from './userDisplayName'
import { useUserSearch } from './useUserSearch'
import './texts'

interface UserPickerProps {
  value: Person | null
  /**
   * Gets null when the choice is cleared. The parent must pass the new value back, or the picker
   * keeps its present face.
   */
  onChange(user: Person | null): void
  /** Users that can't be picked, with the reason. Pass a stable map: a new one starts a new search. */
  disabledUserLabels?: ReadonlyMap<string, string>
  placeholder?: string
  autoFocus?: boolean
  /**
   * Prefix of the list and option ids. Two pickers on one page need different ones, or their aria
   * references would collide.
   */
  idPrefix?: string
}

/** Milliseconds after the field has lost the focus, so that a click on an entry still arrives. */
const closeDelay = 120
/**
 * Shared by all pickers without the prop. A new Map in the parameter default would differ on each
 * render and restart the search.
 */
const noUsers: ReadonlyMap<string, string> = new Map()

/** A search field for users of the server. */
export function UserPicker({
  value,
  onChange,
  disabledUserLabels = noUsers,
  placeholder,
  autoFocus = false,
  idPrefix = 'user-picker',
}: UserPickerProps) {
  const { t } = useTranslation()
  const [query, setQuery] = useState('')
  const [isOpen, setOpen] = useState(false)
  // A request to focus the field that waits until the field exists. With autoFocus and a value
  // already set, it stays pending until the value is cleared.
  const shouldFocus = useRef(autoFocus)
  const input = useRef<HTMLInputElement>(null)
  const closeTimer = useRef<ReturnType<typeof setTimeout>>(undefined)
  // A chosen value ends the search even if isOpen is still true.
  const isSearching = isOpen && !value
  const search = useUserSearch(query, isSearching, disabledUserLabels)
  const { results, isLoading, error, activeIndex } = search
  const optionId = (user: Person) => `${idPrefix}-option-${user.id}`
  const activeUser = activeIndex === undefined ? undefined : results[activeIndex]

  useLayer(isSearching, () => setOpen(false))
  // Stops a pending close from running after the picker is gone.
  useEffect(() => () => clearTimeout(closeTimer.current), [])
  useEffect(() => {
    if (value || !shouldFocus.current) return
    // Used up once, so that a later change of value from outside doesn't take the focus.
    shouldFocus.current = false
    input.current?.focus()
  }, [value])

  const pick = (user: Person | undefined) => {
    // Enter and clicks both pass through here, so this one check keeps disabled users from being
    // picked. Enter without a highlighted user arrives as undefined and does nothing.
    if (!user || disabledUserLabels.get(user.id)) return
    setOpen(false)
    onChange(user)
  }

  const clearChoice = () => {
    // The field isn't rendered while a user is chosen, so it can't be focused yet. The effect on
    // value does it once the field is back.
    shouldFocus.current = true
    setQuery('')
    setOpen(true)
    onChange(null)
  }

  const onKeyDown = (event: KeyboardEvent) => {
    // ArrowDown gives 1, ArrowUp gives -1, and other keys, Enter included, give undefined.
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key] as 1 | -1 | undefined
    // An Enter that confirms text in an input method must not pick a user.
    if ((!step && event.key !== 'Enter') || isComposing(event.nativeEvent)) return
    // Keeps Enter from submitting a surrounding form and the arrows from moving the cursor in the
    // text. This holds for Enter with a closed list too.
    event.preventDefault()
    event.stopPropagation()
    if (step) {
      setOpen(true)
      search.move(step)
    } else if (isOpen) pick(activeUser)
  }

  if (value) {
    const name = userDisplayName(value)
    return (
      <div className="ui-field flex items-center gap-2 pr-1">
        <UserAvatar name={name} avatarUrl={value.avatarUrl} className="size-5" />
        <span className="min-w-0 flex-1 truncate">
          <span className="font-medium">{name}</span>
          {value.displayName && <span className="ml-1.5 text-tertiary">@{value.username}</span>}
        </span>
        <IconButton label={t('userPicker.clearChoice', { name })} onClick={clearChoice}>
          <X />
        </IconButton>
      </div>
    )
  }
  // Pressing the mouse on the list or the clear button has its default prevented, so the field
  // keeps the focus and doesn't blur. In the list, only null means no error: an empty error string
  // still shows an alert, with the general failure text.
  return (
    <div className="relative">
      <Search className="pointer-events-none absolute top-1/2 left-2.5 size-3.5 -translate-y-1/2 text-faint" />
      <Input
        ref={input}
        role="combobox"
        autoComplete="off"
        aria-label={placeholder ?? t('userPicker.placeholder')}
        aria-expanded={isOpen}
        aria-controls={`${idPrefix}-options`}
        aria-autocomplete="list"
        aria-activedescendant={isOpen && activeUser ? optionId(activeUser) : undefined}
        placeholder={placeholder ?? t('userPicker.placeholder')}
        value={query}
        onChange={(event) => {
          setQuery(event.target.value)
          // Typing reopens a list that was closed while the field kept the focus.
          setOpen(true)
        }}
        onFocus={() => {
          // Without this, returning to the field within the delay would let the old timer close
          // the list again.
          clearTimeout(closeTimer.current)
          setOpen(true)
        }}
        onBlur={() => {
          closeTimer.current = setTimeout(() => setOpen(false), closeDelay)
        }}
        onKeyDown={onKeyDown}
        className="pr-9 pl-8"
      />
      {isLoading ? (
        <Spinner className="absolute top-1/2 right-2.5 size-3.5 -translate-y-1/2 text-tertiary" />
      ) : (
        query && (
          <IconButton
            label={t('userPicker.clearSearch')}
            onMouseDown={(event) => event.preventDefault()}
            onClick={() => setQuery('')}
            className="absolute top-1/2 right-1 -translate-y-1/2"
          >
            <X />
          </IconButton>
        )
      )}
      {isOpen && (
        <div
          id={`${idPrefix}-options`}
          role="listbox"
          aria-label={t('userPicker.placeholder')}
          aria-busy={isLoading}
          onMouseDown={(event) => event.preventDefault()}
          className="ui-panel absolute inset-x-0 top-full z-10 mt-1 max-h-60 overflow-y-auto p-1"
        >
          {results.length === 0 && (
            <p role={error === null ? 'status' : 'alert'} className="flex items-center gap-2 px-2 py-2 text-tertiary">
              {isLoading && <Spinner className="size-3.5" />}
              {isLoading
                ? t('userPicker.loading')
                : error === null
                  ? t('userPicker.none')
                  : error || t('userPicker.failed')}
            </p>
          )}
          {results.map((user, index) => (
            <Option
              key={user.id}
              id={optionId(user)}
              user={user}
              isActive={index === activeIndex}
              disabledReason={disabledUserLabels.get(user.id)}
              chooseLabel={t('userPicker.choose')}
              onHighlight={() => search.highlight(index)}
              onPick={() => pick(user)}
            />
          ))}
        </div>
      )}
    </div>
  )
}

interface OptionProps {
  id: string
  user: Person
  isActive: boolean
  /**
   * A missing or empty reason means that the user can be picked.
   */
  disabledReason: string | undefined
  chooseLabel: string
  onHighlight(): void
  onPick(): void
}

/**
 * One row of the list. A disabled row doesn't react to the pointer, but its click handler stays
 * attached and relies on pick to ignore it.
 */
function Option({ id, user, isActive, disabledReason, chooseLabel, onHighlight, onPick }: OptionProps) {
  const name = userDisplayName(user)
  const element = useRef<HTMLDivElement>(null)
  useEffect(() => {
    // The focus never moves to the row, so the browser wouldn't scroll to it by itself. With
    // 'nearest', a row that is already in view stays where it is.
    if (isActive) element.current?.scrollIntoView({ block: 'nearest' })
  }, [isActive])
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the field handles the keys
    // biome-ignore lint/a11y/useFocusableInteractive: the field keeps the focus
    <div
      ref={element}
      id={id}
      role="option"
      aria-selected={isActive}
      aria-disabled={!!disabledReason}
      onPointerMove={disabledReason || isActive ? undefined : onHighlight}
      onClick={onPick}
      className={clsx(
        'flex items-center gap-2.5 rounded-button px-2 py-1.5',
        disabledReason ? 'cursor-not-allowed opacity-60' : 'cursor-pointer',
        isActive && 'bg-active',
      )}
    >
      <UserAvatar name={name} avatarUrl={user.avatarUrl} />
      <span className="min-w-0 flex-1">
        <span className="block truncate font-medium">{name}</span>
        <span className="block truncate text-sm text-tertiary">@{user.username}</span>
      </span>
      <span className={clsx('shrink-0 text-sm', disabledReason ? 'text-tertiary' : 'text-accent-strong')}>
        {disabledReason || chooseLabel}
      </span>
    </div>
  )
}
