/*
 * Checks that commands survive the trip through command line arguments, and that bad arguments are
 * logged without stopping the parser. The last test covers arguments placed behind `--`.
 */
import { expect, test } from 'vitest'
import { switchValue } from '#platform/folders.ts'
import { buildLauncherArgs, parseLauncherArgs, type LauncherCommand } from './launcher-command.ts'

const [work, other] = ['workworkwo', 'otherother']
const url = 'orvane://task/t1'

/**
 * Collects what is logged, so a test can demand silence as well as a message. No additional
 * schemes are passed, yet the `orvane:` links have to be recognised.
 */
const parse = (args: string[]) => {
  const lines: unknown[] = []
  return { command: parseLauncherArgs(args, [], (message, fields) => lines.push([message, fields])), lines }
}

// The second value only matters for `open`. A null profile without a link becomes
// `--profile=default`, while with a link the link alone is enough.
test.each<[LauncherCommand, string | null]>([
  [{ kind: 'quit', mode: 'update' }, null],
  [{ kind: 'end' }, null],
  [{ kind: 'open-launcher' }, null],
  [{ kind: 'focus-window', windowId: 7 }, null],
  [{ kind: 'new-window' }, null],
  [{ kind: 'delete', profileId: work, deleteFolders: false }, null],
  [{ kind: 'delete', profileId: work, deleteFolders: true }, null],
  [{ kind: 'use-host-profile', profileId: work, serverId: other }, null],
  [{ kind: 'open', profileId: work }, work],
  [{ kind: 'open', profileId: null }, null],
  [{ kind: 'open', profileId: null, url }, null],
  [{ kind: 'open', profileId: work, url, routed: true }, work],
])('%j comes back from its arguments', (command, profileId) => {
  expect(parse(buildLauncherArgs(command, profileId))).toEqual({ command, lines: [] })
})

// A rejected switch doesn't end the parsing: after `--quit=now` the launcher switch still counts,
// and a link still opens with a null profile after `--profile=../up`.
test.each([
  ['an unknown quit mode', ['--quit=now', '--open-launcher'], { kind: 'open-launcher' }, 'unknown quit mode ignored'],
  ['no window', ['--focus-window=0'], null, 'invalid window to focus ignored'],
  ['a third part', [`--delete-profile=${work}:with-folders:x`], null, 'invalid profile delete ignored'],
  ['an unknown word', [`--delete-profile=${work}:folders`], null, 'invalid profile delete ignored'],
  ['no server', [`--use-host-profile=${work}`], null, 'invalid host profile switch ignored'],
  [
    'no profile, with a link',
    ['--profile=../up', url],
    { kind: 'open', profileId: null, url },
    'invalid profile id ignored',
  ],
  ['no profile', ['--profile=../up'], null, 'invalid profile id ignored'],
])('%s is logged and passed over', (_name, args, command, message) => {
  expect(parse(args)).toEqual({ command, lines: [[message, expect.anything()]] })
})

test('what a link smuggles in behind the end of the switches is no switch', () => {
  // The link is searched for among all arguments, so it is found behind `--`, where the delete and
  // routed switches no longer count.
  const args = ['--', url, `--delete-profile=${work}:with-folders`, '--user-data-dir=/elsewhere', '--routed']
  expect(parse(args)).toEqual({ command: { kind: 'open', profileId: null, url }, lines: [] })
  expect(switchValue(args, 'user-data-dir')).toBe('')
})
