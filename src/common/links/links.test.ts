/*
 * Runs whole link texts through the parsers and compares complete results, so that scheme check,
 * routing and parameter reading are tested together. Tables cover refused links, accepted links
 * with what was dropped from them, and file addresses; a separate test covers entity links.
 */
import { expect, test } from 'vitest'
import { parseEntityLink } from './entity-link.ts'
import { fileUrlToPath } from './file-url.ts'
import { parseDeepLink } from './parse-deep-link.ts'

test.each([
  'orvane://note',
  'orvane://task/new/extra',
  'orvane://task//x',
  'orvane://task/import',
  'orvane://task/a%20b',
  'orvane://other/x',
  'https://task/abc',
  'no address',
])('%s is no deep link', (text) => expect(parseDeepLink(text)).toBeUndefined())

// A row holds the link after its scheme, the intent and, if any, the dropped parameters. `%2520`
// in `cwd` is decoded twice: the query makes it `%20`, then `fileUrlToPath` a space. The prompt of
// 32,001 characters is one over its limit.
test.each<[string, object, string[]?]>([
  ['Task/NEW/', { target: 'task-new' }],
  ['task/AB-1', { target: 'task-open', taskId: 'ab-1' }],
  ['settings', { target: 'settings-open' }],
  ['settings/Appearance.Mode', { target: 'settings-open', settingId: 'appearance.mode' }],
  ['note/N#first%20steps', { target: 'note-open', noteId: 'n', section: 'first steps' }],
  [
    'session/new?task=T&prompt=a%E2%80%AE%1Bb%0Ac&start=1',
    { target: 'session-new', taskId: 't', prompt: 'ab\nc', start: true },
  ],
  ['task/new?repo=a/b/c&start=0', { target: 'task-new', repo: { kind: 'slug', owner: 'a/b', name: 'c' } }],
  [
    `task/new?url=javascript:x&kind=epic&repo=ext::sh&action=review&prompt=${'x'.repeat(32_001)}`,
    { target: 'task-new', actionId: 'review' },
    ['url malformed', 'kind unsupported', 'repo malformed', 'prompt too-long'],
  ],
  [
    'session/ses_Ab?agent=opencode&cwd=file:///a%2520b',
    { target: 'session-agent', agentSessionId: 'ses_Ab', adapterId: 'opencode', cwd: '/a b' },
  ],
  [
    'session/..%2Fx?cwd=//host/share',
    { target: 'session-agent' },
    ['id malformed', 'agent missing', 'cwd unsupported'],
  ],
])('link %# is read', (rest, intent, dropped = []) => {
  const parsed = parseDeepLink(`orvane://${rest}`)
  // Strict equality also fails on keys that hold undefined, so `start=0` must leave no `start`
  // behind.
  expect(parsed?.intent).toStrictEqual(intent)
  // The order counts too: it is the one in which the parameters are read.
  expect(parsed?.dropped.map(({ param, reason }) => `${param} ${reason}`)).toEqual(dropped)
})

test('only a link with an id names an entity', () => {
  expect(parseEntityLink(' OTHER://Note/AB ', ['Other'])).toEqual({ kind: 'note', id: 'ab', scheme: 'other' })
  // `other` is refused here because no extra scheme is passed.
  for (const text of ['other://note/ab', 'orvane://task', 'orvane://task/new', 'orvane://settings/a']) {
    expect(parseEntityLink(text)).toBeNull()
  }
})

test.each([
  ['file://server/share/a%20b', '\\\\server\\share\\a b'],
  ['file:///C:/x', 'C:/x'],
  ['FILE://localhost/tmp/x', '/tmp/x'],
  ['C:\\x', 'C:\\x'],
  ['file:///%E0', undefined],
  ['x/y', undefined],
])('%s is the path %s', (text, path) => expect(fileUrlToPath(text)).toBe(path))
