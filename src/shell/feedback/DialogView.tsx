/*
 * Renders one dialog request as a Radix modal with a title, an optional text and the controls of
 * its kind: confirm, prompt or choice. Answers leave through `onConfirm` and `onCancel`, and the
 * view never closes itself: the host sets `open` to false, and `onClosed` follows when Radix
 * releases the focus. The local state is the typed text and its error. Enter, the form's submit
 * and the confirm button share one function, so a prompt's text is checked on each of these ways.
 */
import { TriangleAlert, X } from 'lucide-react'
import { Dialog as Radix } from 'radix-ui'
import { type KeyboardEvent, useId, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isComposing } from '@/lib/isComposing'
import { Button } from '@/ui/Button'
import { ErrorLine } from '@/ui/Field'
import { focusField } from '@/ui/focusField'
import { IconButton } from '@/ui/IconButton'
import { Input } from '@/ui/Input'
import { useLayer } from '@/ui/layers'
import type { DialogRequest } from './dialogs'

interface DialogViewProps {
  request: DialogRequest
  open: boolean
  isTop: boolean
  onCancel(): void
  /**
   * Without a value, the host takes the call as a plain yes. An empty prompt still passes '',
   * which the host keeps apart from a missing value.
   */
  onConfirm(value?: string): void
  onReady(): void
  /** Called after the dialog was removed, to restore the focus. */
  onClosed(): void
}

/**
 * Milliseconds from opening until the focus moves from the panel to the field or button. The tests
 * wait 50 ms for it, so raise both together.
 */
const focusDelay = 30

export function DialogView({ request, open, isTop, onCancel, onConfirm, onReady, onClosed }: DialogViewProps) {
  const { t } = useTranslation()
  const { kind, options } = request
  const { title, description, danger = false } = options
  // The default is read on mount only. The host keys each view by its request's id, so one prompt
  // doesn't inherit the text of another.
  const [value, setValue] = useState(kind === 'prompt' ? (request.options.defaultValue ?? '') : '')
  const [error, setError] = useState('')
  const errorId = useId()
  // Goes to the prompt's field, the cancel button, the confirm button or a default choice, hence
  // the combined type.
  const initialFocusRef = useRef<HTMLInputElement & HTMLButtonElement>(null)

  // `Radix.Root` gets `open` without a change handler, so Radix can't close the dialog on Escape
  // by itself. Cancelling by that key relies on this layer.
  useLayer(open, onCancel)

  const confirm = () => {
    if (kind !== 'prompt') {
      onConfirm()
      return
    }
    // Blank text is refused before `validate` sees it: '  ' trims to '' and gives the "required"
    // message. With `allowEmpty`, it goes to `validate` like other text.
    const message =
      !request.options.allowEmpty && !value.trim() ? t('feedback.required') : request.options.validate?.(value)
    // null, undefined and '' from `validate` all mean valid. The text is passed on as typed, with
    // its outer spaces.
    if (message) setError(message)
    else onConfirm(value)
  }

  const onKeyDown = (event: KeyboardEvent) => {
    // An Enter that only accepts an IME candidate must not answer the dialog.
    if (event.key !== 'Enter' || isComposing(event.nativeEvent)) return
    // The key that opened the dialog may still be held.
    if (event.repeat) return event.preventDefault()
    // Leaves the key to the browser, which clicks the focused button: a choice, or Cancel if the
    // question is dangerous. A dangerous prompt goes on, since its focus starts in the field.
    if (kind === 'choice' || (danger && kind !== 'prompt')) return
    // Enter on Cancel or the X must click that button rather than confirm.
    if (event.target instanceof Element && event.target.closest('[data-dialog-cancel]')) return
    // Keeps the browser from also clicking the focused button or submitting the form, which would
    // confirm twice.
    event.preventDefault()
    confirm()
  }

  // Dangerous confirms and choices start on Cancel, so a hasty Enter changes nothing.
  const isCancelFocused = danger && kind !== 'prompt'
  return (
    <Radix.Root open={open}>
      <Radix.Portal>
        <Radix.Overlay
          onMouseDown={(event) => {
            // The panel lies inside the overlay, so its mouse events bubble up to here. Since the
            // press counts and not the click, selecting text from the panel out to the backdrop
            // doesn't cancel.
            if (event.target !== event.currentTarget) return
            // The click must not take the focus from the text again.
            event.preventDefault()
            // false for dialogs below another one, and also during the closing animation, as the
            // host counts open requests only.
            if (isTop) onCancel()
          }}
          className="fixed inset-0 z-question flex animate-fade-in items-center justify-center bg-black/50 p-4 data-[state=closed]:animate-fade-out"
        >
          <Radix.Content
            aria-modal="true"
            {...(description ? {} : { 'aria-describedby': undefined })}
            onKeyDown={onKeyDown}
            onOpenAutoFocus={(event) => {
              // Radix would focus the first control, which is the X. The panel takes the focus at
              // once instead, and the intended control follows after the delay.
              event.preventDefault()
              if (event.currentTarget instanceof HTMLElement) event.currentTarget.focus()
              // The host holds back the next queued dialog until this call.
              onReady()
              setTimeout(() => initialFocusRef.current && focusField(initialFocusRef.current), focusDelay)
            }}
            onCloseAutoFocus={(event) => {
              // Stops Radix from restoring the focus its own way, since the host knows which
              // element had it when the dialog was requested.
              event.preventDefault()
              onClosed()
            }}
            className="ui-panel relative max-h-full w-full max-w-md animate-rise-in overflow-y-auto data-[state=closed]:animate-sink-out"
          >
            <div className="absolute top-2.5 right-2.5">
              <IconButton
                label={options.cancelText ?? t('feedback.close')}
                title=""
                data-dialog-cancel
                onClick={onCancel}
              >
                <X />
              </IconButton>
            </div>
            <div className="flex gap-3.5 p-5">
              {danger && (
                <span className="grid size-9 shrink-0 place-items-center rounded-full bg-danger-muted text-danger">
                  <TriangleAlert className="size-[18px]" />
                </span>
              )}
              <div className="min-w-0 flex-1">
                <Radix.Title className="break-words pr-7 font-semibold text-lg tracking-tight">{title}</Radix.Title>
                {description && (
                  <Radix.Description asChild>
                    <div className="mt-1.5 space-y-2 break-words text-secondary leading-normal">
                      {description.split(/\n{2,}/).map((paragraph, index) => (
                        // biome-ignore lint/suspicious/noArrayIndexKey: paragraphs never move
                        <p key={index} className="whitespace-pre-line">
                          {paragraph}
                        </p>
                      ))}
                    </div>
                  </Radix.Description>
                )}
                {kind === 'prompt' && (
                  // A form of its own, so that password managers don't fill the username into a field of the page.
                  <form
                    noValidate
                    onSubmit={(event) => {
                      // Prevents a page load. `onKeyDown` usually handles Enter first and
                      // suppresses this event, but any other submit gets the same check.
                      event.preventDefault()
                      confirm()
                    }}
                  >
                    <Input
                      ref={initialFocusRef}
                      type={request.options.type ?? 'text'}
                      placeholder={request.options.placeholder}
                      aria-label={title}
                      aria-invalid={error ? true : undefined}
                      aria-describedby={error ? errorId : undefined}
                      value={value}
                      onChange={(event) => {
                        setValue(event.target.value)
                        // The error belongs to the old text. The new text is checked at the next
                        // attempt to confirm, not while typing.
                        setError('')
                      }}
                      className="mt-3"
                    />
                    <ErrorLine id={errorId} text={error} className="mt-1.5" />
                  </form>
                )}
              </div>
            </div>
            <footer className="flex flex-wrap justify-end gap-2 px-5 pb-4">
              <Button
                ref={isCancelFocused ? initialFocusRef : undefined}
                variant="ghost"
                data-dialog-cancel
                onClick={onCancel}
              >
                {options.cancelText ?? t('feedback.cancel')}
              </Button>
              {kind === 'choice' ? (
                request.options.choices.map(({ value, label, variant = 'default' }) => (
                  <Button
                    key={value}
                    ref={variant === 'default' && !danger ? initialFocusRef : undefined}
                    variant={variant}
                    onClick={() => onConfirm(value)}
                  >
                    {label}
                  </Button>
                ))
              ) : (
                <Button
                  ref={kind === 'confirm' && !isCancelFocused ? initialFocusRef : undefined}
                  variant={danger ? 'destructive' : 'default'}
                  onClick={confirm}
                >
                  {options.confirmText ?? t('feedback.confirm')}
                </Button>
              )}
            </footer>
          </Radix.Content>
        </Radix.Overlay>
      </Radix.Portal>
    </Radix.Root>
  )
}
