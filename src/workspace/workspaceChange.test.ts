/*
 * Checks that a form sends only the fields that differ from the workspace it was filled from.
 */
import { expect, it } from 'vitest'
import { formOf, workspaceChange } from './workspaceChange'

/**
 * Has neither a description nor an icon of its own, so the form starts with '' and the default
 * icon; the first case changes just the spaces around the name and sends nothing.
 */
const garden = { id: '1', name: 'Garden', role: 'owner' as const, memberCount: 1, icon: '' }

it.each([
  [{ name: ' Garden ', description: '', icon: '🏢' }, {}],
  [{ name: 'Garden', description: 'Beds ', icon: '🏢' }, { description: 'Beds ' }],
  [
    { name: 'Yard', description: '', icon: '🌱' },
    { name: 'Yard', icon: '🌱' },
  ],
])('sends of %j only what has changed', (form, change) => {
  expect(workspaceChange(formOf(garden), form)).toEqual(change)
})
