/*
 * Feeds raw values to `parsePageOperation` and typed text to `parseTypedUrl`, one table row per
 * case. The first table pairs each bad operation with a part of the sentence it is refused with,
 * the second pairs good operations with their normal form. The last table covers addresses as
 * people type them, with undefined for a refusal.
 */
import { expect, test } from 'vitest'
import { parsePageOperation, parseTypedUrl } from './parse-operation.ts'

/**
 * A change that passes with nothing overridden, so a refusal can only come from the field that the
 * case puts in.
 */
const set = (viewport: object) => ({
  kind: 'viewport',
  change: { type: 'set', viewport: { width: 400, height: 400, deviceScaleFactor: 0, mobile: false, ...viewport } },
})

test.each([
  [null, 'The operation is missing.'],
  [{ kind: 'open' }, 'Unknown page operation.'],
  [{ kind: 'navigate', url: 'https://a.test', action: 'back' }, 'not both or neither'],
  ...[
    ' JavaScript:alert(1)',
    'java\nscript:1',
    'data:text/html,x',
    'file:///etc/hosts',
    'view-source:http://a',
    'about:gpu',
  ].map((url) => [{ kind: 'navigate', url }, 'Only http, https and about:blank']),
  [{ kind: 'act', action: { type: 'click', ref: 'e1 >> body' } }, 'A ref looks like e12.'],
  [{ kind: 'act', action: { type: 'hover' } }, 'browser_act hover needs ref'],
  [{ kind: 'act', action: { type: 'press', key: 'hello there' } }, 'browser_act press needs key'],
  [{ kind: 'wait-for', condition: {} }, 'at least one of'],
  [{ kind: 'wait-for', condition: { text: '' } }, 'non-empty strings'],
  [set({ width: 0 }), 'whole pixels from 200 to 4096'],
  [set({ height: 400.5 }), 'whole pixels'],
  [set({ deviceScaleFactor: Number.NaN }), 'The device scale factor'],
] as [unknown, string][])('%j is refused', (operation, sentence) => {
  // Matching a part of the sentence also shows which check refused, not merely that one did.
  expect(parsePageOperation(operation)).toMatchObject({ error: { message: expect.stringContaining(sentence) } })
})

test.each([
  [
    { kind: 'navigate', url: 'localhost:3000/a' },
    { url: 'http://localhost:3000/a', action: null },
  ],
  [
    { kind: 'navigate', action: 'reload' },
    { url: null, action: 'reload' },
  ],
  [
    { kind: 'act', action: { type: 'click', ref: 'f1e2', clickCount: 1 }, timeoutMs: 1e9 },
    { action: { type: 'click', ref: 'f1e2' }, timeoutMs: 30_000 },
  ],
  [
    { kind: 'act', action: { type: 'scroll', deltaX: 5 } },
    { action: { type: 'scroll', deltaX: 5, deltaY: 0 }, timeoutMs: 5_000 },
  ],
])('%j is accepted', (operation, fields) => {
  // An extra field would fail `toEqual`, so this also proves that a click count of 1 is dropped
  // and that navigate carries no timeout. The timeout of 1e9 comes back cut to 30,000.
  expect(parsePageOperation(operation)).toEqual({ ok: true, value: { kind: operation.kind, ...fields } })
})

test.each([
  ['shop.test', 'http://shop.test/'],
  ['192.168.1.5:5173/cart', 'http://192.168.1.5:5173/cart'],
  ['buildbox:8080', 'http://buildbox:8080/'],
  ['https://shop.test', 'https://shop.test/'],
  ['javascript:alert(1)', undefined],
  ['a hat', undefined],
])('whoever types %s comes to %s', (typed, url) => {
  const parsed = parseTypedUrl(typed)
  expect(parsed.ok ? parsed.value : undefined).toBe(url)
})
