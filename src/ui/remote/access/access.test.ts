/*
 * Checks two pure functions by tables: the name that a signed-in browser goes by, and the card
 * that a phone is offered for its state. Card rows state only what differs from `facts`.
 */
import { expect, test } from 'vitest'
import { translateToEnglish as t } from '#contract/messages/translator.ts'
import { browserName } from './browser-name.ts'
import { phoneCardBodyKey, phoneCardState } from './phone-card-state.ts'

const android =
  'Mozilla/5.0 (Linux; Android 15) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/140.0.0.0 Mobile Safari/537.36'
const iphone =
  'Mozilla/5.0 (iPhone; CPU iPhone OS 18_5 like Mac OS X) AppleWebKit/605.1.15 (KHTML, like Gecko) Version/18.5 Mobile/15E148 Safari/604.1'
const edge =
  'Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/140.0.0.0 Safari/537.36 Edg/140.0.0.0'

// Edge's user agent also names Chrome and Safari, so its row fails if the order of patterns
// changes. A label equal to the user agent is ignored, while "Desk" is kept.
test.each([
  [android, android, 'Chrome on Android'],
  [iphone, null, 'Safari on iPhone'],
  [edge, edge, 'Edge on Windows'],
  [edge, 'Desk', 'Desk'],
  ['curl/8.1', null, 'Unknown browser'],
  [null, null, 'Unknown browser'],
])('the browser %s with the label %s is called %s', (userAgent, label, name) =>
  expect(browserName({ userAgent, label }, t)).toBe(name),
)

const facts = { support: 'ready', isOn: false, hasFailed: false, isNew: false, installable: false } as const
// An explicit `isOn: undefined` overrides the `false` in `facts`. It leaves no card when support
// is `ready`, yet the install card still appears when support is `none`.
test.each<[Partial<Parameters<typeof phoneCardState>[0]>, string | undefined]>([
  [{}, 'phone.cards.notifications.body'],
  [{ isOn: undefined }, undefined],
  [{ support: 'install-steps' }, 'phone.cards.notifications.iosBody'],
  [{ hasFailed: true }, 'phone.cards.notifications.failed'],
  [{ isOn: true, isNew: true, installable: true }, 'phone.cards.on.bodyInstall'],
  [{ isOn: true }, undefined],
  [{ support: 'none', isOn: undefined, installable: true }, 'phone.cards.install.body'],
])('a phone with %j is offered %s', (given, body) => {
  const card = phoneCardState({ ...facts, ...given })
  expect(card ? phoneCardBodyKey(card) : undefined).toBe(body)
})
