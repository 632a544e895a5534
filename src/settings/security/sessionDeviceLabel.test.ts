/*
 * Checks the labels for typical user agents. Several rows contain the marks of more than one
 * browser or system, so they fail if the patterns change their order.
 */
import { expect, it } from 'vitest'
import { sessionDeviceLabel } from './sessionDeviceLabel'

/**
 * Contains neither a browser mark nor a system name, so it can't influence the result.
 */
const webKit = 'AppleWebKit/537.36 (KHTML, like Gecko)'

it.each([
  [
    `Mozilla/5.0 (Windows NT 10.0) ${webKit} sorna-note/1.0 Chrome/150.0 DESKTOP/3 Safari/537.36`,
    'Sorna Note · Windows',
  ],
  [`Mozilla/5.0 (Linux; Android 16) ${webKit} Chrome/150.0 Mobile Safari/537.36`, 'Chrome · Android'],
  [`Mozilla/5.0 (Windows NT 10.0) ${webKit} Chrome/150.0 Safari/537.36 Edg/150.0`, 'Edge · Windows'],
  ['Mozilla/5.0 (iPhone; CPU iPhone OS 26_0 like Mac OS X) Version/26.0 Safari/604.1', 'Safari · iOS'],
  ['Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) Version/26.0 Safari/605.1.15', 'Safari · macOS'],
  [`curl/8.5 ${'x'.repeat(80)}`, `curl/8.5 ${'x'.repeat(51)}`],
])('%s', (userAgent, label) => expect(sessionDeviceLabel(userAgent)).toBe(label))
