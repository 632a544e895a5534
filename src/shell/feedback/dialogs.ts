/*
 * Turns questions to the user into promises. Each request carries its promise's `resolve` and goes
 * to the registered host, or waits in a queue if there is none. A host that registers in time
 * takes over the queue; otherwise the request's timer falls back to the browser's dialogs.
 * Cancelling resolves with false or null and doesn't reject.
 */
import type { ButtonVariant } from '@/ui/Button'

export interface DialogOptions {
  title: string
  /** A blank line separates paragraphs. */
  description?: string
  confirmText?: string
  cancelText?: string
  /**
   * Shows a warning icon. Confirms and choices then start with the focus on Cancel.
   */
  danger?: boolean
}

export interface PromptOptions extends DialogOptions {
  type?: string
  placeholder?: string
  defaultValue?: string
  /**
   * Without it, text of nothing but spaces is refused as well.
   */
  allowEmpty?: boolean
  /** Returns an error message for invalid text. */
  validate?(value: string): string | null | undefined
}

interface DialogChoice {
  value: string
  label: string
  variant?: Extract<ButtonVariant, 'default' | 'outline' | 'destructive'>
}

interface ChoiceOptions extends DialogOptions {
  choices: DialogChoice[]
}

/**
 * `kind` decides both the options and the type of the answer, so check it before calling
 * `resolve`.
 */
export type DialogRequest =
  | { kind: 'confirm'; options: DialogOptions; resolve(answer: boolean): void }
  | { kind: 'prompt'; options: PromptOptions; resolve(answer: string | null): void }
  | { kind: 'choice'; options: ChoiceOptions; resolve(answer: string | null): void }

interface RegisteredDialogHost {
  /**
   * Returns the id that `resolve` expects.
   */
  push(request: DialogRequest): number
  resolve(id: number, value: boolean | string | null): void
}

/** Milliseconds that a request waits for `DialogHost` before the browser's own dialog is used. */
const hostTimeout = 100
let host: RegisteredDialogHost | null = null
let waitingRequests: DialogRequest[] = []

/** false if cancelled. */
export function showConfirmDialog(options: DialogOptions): Promise<boolean> {
  return new Promise((resolve) => requestDialog({ kind: 'confirm', options, resolve }))
}

/** The text, not trimmed. null if cancelled. */
export function showPromptDialog(options: PromptOptions): Promise<string | null> {
  return new Promise((resolve) => requestDialog({ kind: 'prompt', options, resolve }))
}

/** The `value` of the chosen button. null if cancelled. */
export function showChoiceDialog(options: ChoiceOptions): Promise<string | null> {
  return new Promise((resolve) => requestDialog({ kind: 'choice', options, resolve }))
}

export function setDialogHost(next: RegisteredDialogHost | null): void {
  host = next
  if (!next) return
  // Emptied before the requests are pushed, so their timers find them gone and don't ask a second
  // time. The oldest is pushed first, which puts the latest on top.
  const requests = waitingRequests
  waitingRequests = []
  for (const request of requests) next.push(request)
}

function requestDialog(request: DialogRequest): void {
  if (host) {
    host.push(request)
    return
  }
  waitingRequests.push(request)
  setTimeout(() => {
    // A host has taken the request meanwhile.
    if (!waitingRequests.includes(request)) return
    waitingRequests = waitingRequests.filter((entry) => entry !== request)
    showBrowserDialog(request)
  }, hostTimeout)
}

function showBrowserDialog(request: DialogRequest): void {
  const { title, description } = request.options
  // A missing description leaves no trailing blank line.
  const message = [title, description].filter(Boolean).join('\n\n')
  // For a choice, OK stands for the first button's value, and Cancel or an empty list gives null.
  if (request.kind === 'prompt') request.resolve(window.prompt(message, request.options.defaultValue ?? ''))
  else if (request.kind === 'confirm') request.resolve(window.confirm(message))
  else request.resolve(window.confirm(message) ? (request.options.choices[0]?.value ?? null) : null)
}
