/*
 * Checks the text that is copied into a report, line by line, for a release, another channel, a
 * development instance and a remote window, and then when the channel is named. Each case lays its
 * differences over the same base facts.
 */
import { expect, test } from 'vitest'
import { buildAboutDetails, type AboutInfo } from './about-details.ts'

const system = { platform: 'linux', osVersion: '6.1', arch: 'x64', node: '24.1', browser: '140.0', v8: '14.0' }
const info: AboutInfo = { version: '1.2.0', channel: 'production', binding: 'local', now: new Date(2027, 0, 1) }

// The commit is cut to its first seven characters, a remote window has no build line though it has
// a label, and a platform without a known name appears as it was given.
test.each([
  ['a release', {}, 'Orvane 1.2.0'],
  ['another channel', { channel: 'beta' }, 'Orvane 1.2.0 (beta)'],
  [
    'a development instance',
    { system, devInstance: { label: 'cart', commit: '0123456789' } },
    'Orvane 1.2.0\nBuild: cart · 0123456\nOS: Linux 6.1 x64\nRuntime: Node.js 24.1 · Chromium 140.0 · V8 14.0',
  ],
  [
    'a window on another machine',
    { binding: 'remote', devInstance: { label: 'cart' }, system: { ...system, platform: 'haiku' } },
    'Orvane 1.2.0 on remote host\nLocal shell: haiku 6.1 x64\nLocal runtime: Node.js 24.1 · Chromium 140.0 · V8 14.0',
  ],
] as const)('the facts of %s', (_, more, expected) => {
  expect(buildAboutDetails({ ...info, ...more }).details).toBe(expected)
})

test('a checkout names its channel, whichever it is', () => {
  expect(buildAboutDetails({ ...info, fromCheckout: true }).channel).toBe('production')
  expect(buildAboutDetails(info).channel).toBe(null)
})
