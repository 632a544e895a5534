/*
 * Binds a component to one line object, obtained on the first render, and returns its text with a
 * setter that stays the same.
 */
import { useState } from 'react'
import { useValue } from '@/lib/value'
import { typedLine } from '../offline/typedLines'

/** A new task that is still being typed. */
export function useTypedLine() {
  const [line] = useState(() => typedLine())
  const [setTyped] = useState(() => (next: string | ((text: string) => string)) => {
    line.set(typeof next === 'string' ? next : next(line.get()))
  })
  return [useValue(line), setTyped] as const
}
