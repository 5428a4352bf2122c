/*
 * Pins down how metadata, tool inputs and usage reports of several agents are read into common
 * shapes, and what a person is then offered: accounts to go on with and permission buttons. Much
 * of it is tables whose rows pair an input with its expected reading, so a new format mostly needs
 * a new row. Fixtures such as `readings`, `accounts` and `usual` are shared between the tests of a
 * group and must stay unchanged by them. `toEqual` treats a member that is undefined like one that
 * is absent, so these checks don't tell the two apart.
 */
import { describe, expect, test } from 'vitest'
import type { PermissionOption } from '#common/session/acp.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { accountSwitchChoices, type AgentAccount } from './account-switch.ts'
import { parsePublishAction } from './artifact-input.ts'
import { slimClaudeToolResponse } from './claude-tool-response.ts'
import { permissionOptionChoice, similarInSession, type PermissionLabels } from './permission-choices.ts'
import { readRetryMeta } from './retry-notice.ts'
import { readSubagentThreadLink, readToolCallMeta } from './tool-call-meta.ts'
import { fileEditOfToolInput, planTextOfToolCall } from './tool-input.ts'
import { mergeUsageSnapshots, usageSnapshotFromWindows, type UsageSnapshot, type UsageWindow } from './usage.ts'

describe('metadata of agents', () => {
  const textContent = [{ type: 'content' as const, content: { type: 'text' as const, text: 'from content' } }]

  // A plan in the input counts even if the call failed. The row with an empty plan and a failed
  // status gets null although it has content; only the call without either takes its text from
  // there.
  test.each([
    [{ rawInput: { plan: 'the plan' }, status: 'failed' as const }, 'the plan'],
    [{ rawInput: { plan: '' }, status: 'failed' as const, content: textContent }, null],
    [{ rawInput: null, content: textContent }, 'from content'],
    [{}, null],
  ])('plan of %o', (call, expected) => {
    expect(planTextOfToolCall(call)).toBe(expected)
  })

  // `content` decides for a write, even when it is empty and an `old_string` stands beside it. A
  // replacement needs a non-empty `old_string` and a `new_string`, which may be empty to delete
  // text. A path that is no string gives way to `path`, and 'yes' doesn't count as `replaceAll`.
  test.each([
    [{ file_path: 'a', old_string: 'x' }, null],
    [{ file_path: 'a', old_string: '', new_string: 'y' }, null],
    [
      { file_path: 'a', content: '', old_string: 'x' },
      { kind: 'write', filePath: 'a', content: '' },
    ],
    [
      { file_path: 1, path: 'b', old_string: 'x', new_string: '', replace_all: 'yes' },
      { kind: 'replace', filePath: 'b', oldString: 'x', newString: '', replaceAll: false },
    ],
    [{ content: 'x' }, null],
  ])('file edit of %o', (input, expected) => {
    expect(fileEditOfToolInput(input)).toEqual(expected)
  })

  // `{ retrying: null }` differs from undefined: the first is a notice that no retry is under way,
  // the second no notice at all. Times come out in milliseconds, so one second past 1970 becomes
  // 1000, and line breaks in a message become spaces. 'constructor' is a name that plain objects
  // inherit, so looking up its kind must not find that member.
  test.each([
    [{ 'opencode/retry': null }, { retrying: null }],
    [
      { 'opencode/retry': { attempt: 2, nextRetryAt: 9000, error: { status: 529, message: ' too\nbusy ' } } },
      { retrying: { kind: 'overloaded', status: 529, attempt: 2, nextRetryAt: 9000, message: 'too busy' } },
    ],
    [
      { orvane: { retry: { errorStatus: 429, attempt: 1, nextRetryAt: '1970-01-01T00:00:01Z', message: 'x' } } },
      { retrying: { kind: 'rate_limited', status: 429, attempt: 1, nextRetryAt: 1000 } },
    ],
    [
      {
        codex: { error: { willRetry: true, codexErrorInfo: { responseStreamDisconnected: { httpStatusCode: 502 } } } },
      },
      { retrying: { kind: 'server_error' } },
    ],
    [
      { codex: { error: { willRetry: true, codexErrorInfo: 'constructor', message: 'm' } } },
      { retrying: { message: 'm' } },
    ],
    [{ codex: { error: { message: 'final' } } }, undefined],
    [null, undefined],
  ])('retry notice of %o', (meta, expected) => {
    expect(readRetryMeta(meta)).toEqual(expected)
  })

  test('marks of a tool call count once they say whose it is', () => {
    // `cancellable` alone is not enough here; the same mark is read below, once `subagent` stands
    // beside it. There the empty `failure` and the `addressable` that is 1 instead of true are
    // dropped.
    expect(readToolCallMeta({ orvane: { standard: true, cancellable: false } })).toBeUndefined()
    expect(readToolCallMeta({ orvane: { subagent: true, cancellable: false, failure: '', addressable: 1 } })).toEqual({
      subagent: true,
      cancellable: false,
    })
  })

  // The link is read from the metadata or, when that has none, from the raw input. An interrupted
  // thread has also ended. An unknown activity yields no link, even though thread and path are
  // given.
  test.each([
    [
      { _meta: { codex: { subagent: { threadId: 't', path: 'p', activity: 'interrupted' } } } },
      { threadId: 't', path: 'p', ended: true, interrupted: true },
    ],
    [
      { _meta: {}, rawInput: { agentThreadId: 't', agentPath: 'p', activityKind: 'started' } },
      { threadId: 't', path: 'p', ended: false },
    ],
    [{ rawInput: { agentThreadId: 't', agentPath: 'p', activityKind: 'dreaming' } }, undefined],
  ])('thread of %o', (call, expected) => {
    expect(readSubagentThreadLink(call)).toEqual(expected)
  })

  // A missing action means 'publish', but one outside the known list is 'unknown'. `path` names an
  // asset only when deleting. `asset: true` is applied last and overrides the action: 'pin' with
  // two ids becomes 'publish' with a count of 2, and without a list the count is 1.
  test.each([
    [undefined, { action: 'publish' }],
    [{ action: 'constructor', url: '' }, { action: 'unknown' }],
    [
      { action: 'delete', path: 'a1', file_path: 'f' },
      { action: 'delete', filePath: 'f', assetId: 'a1' },
    ],
    [
      { action: 'pin', asset: true, asset_ids: [1, 2] },
      { action: 'publish', assetCount: 2 },
    ],
    [{ asset: true }, { action: 'publish', assetCount: 1 }],
  ])('publish action of %o', (input, expected) => {
    expect(parsePublishAction(input)).toEqual(expected)
  })

  // Builds the input as well as the expected update. The neighbour `other` shows that slimming
  // leaves the rest of the metadata alone.
  const claudeUpdate = (claudeCode: object): SessionUpdate => ({
    type: 'session_update',
    update: { sessionUpdate: 'tool_call_update', toolCallId: 'c', _meta: { other: 1, claudeCode } },
  })

  // What a tool returned is cut down to the ids of tasks: `taskId` stays when there is no
  // `backgroundTaskId`. A response with neither goes entirely, except that of 'Artifact', whose
  // `url` is still there for `readArtifactCall` to find.
  test.each([
    [{ toolName: 'Read', toolResponse: { file: 'long' } }, { toolName: 'Read' }],
    [
      { toolName: 'Bash', toolResponse: { stdout: 'long', backgroundTaskId: 'b1', taskId: 't' } },
      { toolName: 'Bash', toolResponse: { backgroundTaskId: 'b1' } },
    ],
    [{ toolResponse: { taskId: 't1', more: 1 } }, { toolResponse: { taskId: 't1' } }],
    [
      { toolName: 'Artifact', toolResponse: { url: 'u' } },
      { toolName: 'Artifact', toolResponse: { url: 'u' } },
    ],
  ])('stored response of %o', (claudeCode, expected) => {
    expect(slimClaudeToolResponse(claudeUpdate(claudeCode))).toEqual(claudeUpdate(expected))
  })
})

describe('plan usage', () => {
  const now = 1_000_000_000
  // Reset times are in seconds here while `now` is in milliseconds. At `now`, the first window has
  // a minute left, the second was reset a minute ago, and the third has a name that stands for no
  // known window.
  const readings = [
    { window: 'seven_day', usedPercentage: 140, resetsAt: now / 1000 + 60 },
    { window: 'five_hour', usedPercentage: 12.5, resetsAt: now / 1000 - 60 },
    { window: 'someday', usedPercentage: 1, resetsAt: null },
  ]

  test('a window that has been reset since is left out, and nothing left is no snapshot', () => {
    // 140 percent is capped at 100, and the reset time returns in milliseconds: 1,000,060 seconds
    // become `now + 60_000`.
    expect(usageSnapshotFromWindows('codex', readings, 7, now)).toEqual({
      adapterId: 'codex',
      fetchedAt: 7,
      windows: [{ kind: '7d', usedPct: 100, resetAt: now + 60_000, durationMs: 604_800_000 }],
    })
    // Without a time to compare with, nothing counts as reset, though both times lie in 1970. The
    // shorter window comes first, whatever the order of the readings.
    expect(usageSnapshotFromWindows('codex', readings)?.windows.map(({ kind }) => kind)).toEqual(['5h', '7d'])
    expect(usageSnapshotFromWindows('codex', readings.slice(1), 7, now)).toBeUndefined()
    expect(
      usageSnapshotFromWindows('codex', [{ window: 'five_hour', usedPercentage: 3, resetsAt: null }])?.windows,
    ).toEqual([{ kind: '5h', usedPct: 3, resetAt: null }])
  })

  const snapshot = (
    fetchedAt: number,
    ...windows: [kind: string, usedPct: number, label?: string][]
  ): UsageSnapshot => ({
    adapterId: 'claude-code',
    fetchedAt,
    windows: windows.map(([kind, usedPct, label]): UsageWindow => ({
      kind,
      usedPct,
      resetAt: null,
      ...(label && { label }),
    })),
  })
  // Two windows share the kind '7d' and differ only by label, so a merge that matched by kind
  // alone would lose one.
  const fetched = { ...snapshot(100, ['5h', 1], ['7d', 2], ['7d', 3, 'Opus']), usedCredits: 8 }

  // Windows are written as kind, percentage and `@` with the time of their own reading, left blank
  // where they have none. In the first row the session from 200 replaces '5h', and the others keep
  // 100. In the third, the older session adds only '7d', and the snapshot takes its time, 0.
  test.each([
    [
      'a newer session wins its window',
      fetched,
      snapshot(200, ['5h', 9]),
      'merged',
      200,
      '5h 9 @200, 7d 2 @100, 7d 3 @100',
    ],
    [
      'an older session adds nothing that is known',
      fetched,
      snapshot(50, ['5h', 9]),
      'fetched',
      100,
      '5h 1 @, 7d 2 @, 7d 3 @',
    ],
    [
      'an older session fills a gap',
      snapshot(100, ['5h', 1]),
      snapshot(0, ['5h', 9], ['7d', 8]),
      'merged',
      0,
      '5h 1 @100, 7d 8 @',
    ],
    ['a session alone stands', null, snapshot(50, ['5h', 9]), 'session', 50, '5h 9 @'],
    ['a fetched one alone stands', fetched, null, 'fetched', 100, '5h 1 @, 7d 2 @, 7d 3 @'],
  ])('%s', (_name, known, session, source, fetchedAt, windows) => {
    const merged = mergeUsageSnapshots(known, session)!
    expect(merged).toMatchObject({ source, snapshot: { fetchedAt } })
    expect(
      merged.snapshot.windows.map(({ kind, usedPct, readAt }) => `${kind} ${usedPct} @${readAt ?? ''}`).join(', '),
    ).toBe(windows)
    // Credits come from the fetched snapshot and survive a merge with a session, which reports
    // none.
    expect(merged.snapshot.usedCredits).toBe(known === fetched ? 8 : undefined)
  })

  test('a window keeps the time of its own reading, however often sessions report others', () => {
    const once = mergeUsageSnapshots(fetched, snapshot(200, ['5h', 9]))!.snapshot
    // The first merge dates the snapshot 200 but its '7d' windows 100. Merging again must keep
    // that 100, or old readings would pass for newer ones.
    const twice = mergeUsageSnapshots(once, snapshot(300, ['5h', 10]))!.snapshot
    expect(twice.windows.map(({ readAt }) => readAt)).toEqual([300, 100, 100])
  })
})

describe('accounts to go on with', () => {
  // Signed in and with shared history by default, so that each fact given below is the only reason
  // for a different state.
  const account = (id: string, facts: Partial<AgentAccount> = {}): AgentAccount => ({
    id,
    baseAdapterId: 'codex',
    isCli: false,
    label: id,
    login: `${id}@x`,
    historyMode: 'shared',
    ...facts,
  })
  // The program's own account has the id null and is eligible despite its isolated history. The
  // order matters: a test below picks accounts by index.
  const accounts = [
    account('own', { isCli: true, historyMode: 'isolated' }),
    account('work'),
    account('out', { signedOut: true }),
    account('apart', { historyMode: 'isolated' }),
    account('other', { baseAdapterId: 'pi' }),
  ]
  const request = {
    session: { adapterId: 'codex', accountId: null },
    adapter: { supportsMultiAccount: true },
    accounts,
  }

  test('each account of the agent says what choosing it would mean', () => {
    // 'out' has place 0 and the program's own account place 1. 'work' and 'apart' aren't named, so
    // both get place 2 and stay as listed. The account of 'pi' is filtered out before.
    const states = accountSwitchChoices({ ...request, order: ['out', null] })?.map(({ accountId, state }) => [
      accountId,
      state,
    ])
    expect(states).toEqual([
      ['out', 'no-login'],
      [null, 'current'],
      ['work', 'available'],
      ['apart', 'ineligible'],
    ])
  })

  // Each change replaces a whole member of the request. The first two leave a single account that
  // can be chosen, and fewer than two are no choice. The others stop earlier, at the session or
  // the adapter.
  test.each([
    ['only the current one can be chosen', { accounts: [accounts[0]!, accounts[3]!] }],
    ['the rest is not selectable', { selectable: () => false }],
    ['the session keeps a history of its own', { session: { adapterId: 'codex', accountId: 'apart' } }],
    ['the session runs elsewhere', { session: { ...request.session, external: true } }],
    ['the agent has one account', { adapter: {} }],
  ])('nothing is offered when %s', (_name, change) => {
    expect(accountSwitchChoices({ ...request, ...change })).toBeNull()
  })
})

describe('permission buttons', () => {
  // The name serves as the id too, which is why whole button texts appear as ids below.
  const option = (kind: PermissionOption['kind'], name: string = kind): PermissionOption => ({
    optionId: name,
    kind,
    name,
  })
  const labels: PermissionLabels = {
    allow: 'Allow',
    allowSession: 'Session',
    allowSimilar: 'Similar',
    allowAlways: 'Always',
    reject: 'No',
    rejectAlways: 'Never',
  }
  const usual = [option('allow_once'), option('allow_always', 'Always allow `npm test:*`'), option('reject_once')]

  test('the choice for the session stands second and picks the single permission', () => {
    const picked: unknown[] = []
    const choices = permissionOptionChoice(usual, (...pick) => picked.push(pick), labels)
    expect(
      choices.map(({ id, label, rulePreview, decision, persistence }) => [
        id,
        label,
        rulePreview,
        decision,
        persistence,
      ]),
    ).toEqual([
      ['allow_once', 'Allow', undefined, 'allow', 'once'],
      ['allow_once::session', 'Session', undefined, 'allow', 'once'],
      ['Always allow `npm test:*`', 'Always', 'npm test:*', 'allow', 'always'],
      ['reject_once', 'No', undefined, 'reject', 'once'],
    ])
    // The choice for the session has no option of its own: it answers with the id of the single
    // permission and adds `cacheForSession`. A rejection passes the id alone.
    choices[1]!.onClick()
    choices[3]!.onClick()
    expect(picked).toEqual([['allow_once', { cacheForSession: true }], ['reject_once']])
  })

  test('the choice for the session names an MCP tool, of which it allows every use', () => {
    const toolCall = { name: 'mcp__shop-db__query', rawInput: { sql: 'SELECT 1' } }
    // The preview shows server and tool but not the SQL, since the permission isn't limited to
    // this query.
    const [, forSession] = permissionOptionChoice(usual, () => {}, labels, toolCall as { kind?: null })
    expect(forSession).toMatchObject({ label: 'Session', rulePreview: 'shop-db: query' })
  })

  // The label 'Always' replaces the agent's words, so the preview has to carry what they grant.
  // Wording that isn't recognised is shown whole, and a bare 'Always allow' has nothing to add.
  test.each([
    ["Yes, and don't ask again for git push * commands", 'git push * commands'],
    ['Yes, and allow access to etc/ and cat commands', 'access to etc/ and cat commands'],
    ['Yes, and trust this folder', 'Yes, and trust this folder'],
    ['Always allow', undefined],
  ])('the button for “%s” tells of all that it allows', (name, rulePreview) => {
    const [always] = permissionOptionChoice([option('allow_always', name)], () => {}, labels)
    expect([always!.label, always!.rulePreview]).toEqual(['Always', rulePreview])
  })

  // Names are joined in order, so an added choice for the session would show up as one more part.
  // Two lasting permissions keep their own words, as the label 'Always' on both would make them
  // look alike.
  test.each([
    ['without labels', usual, undefined, undefined, 'allow_once|Always allow|reject_once'],
    [
      'with a permission that ends with the session',
      [option('allow_once'), option('allow_always', similarInSession)],
      labels,
      undefined,
      'Allow|Similar',
    ],
    ['for leaving a mode', usual, labels, { kind: 'switch_mode' as const }, 'Allow|Always|No'],
    [
      'with two lasting permissions',
      [option('allow_once'), option('allow_always', 'Always allow a'), option('allow_always', 'For b')],
      labels,
      undefined,
      'Allow|Always allow|For b',
    ],
    [
      'beside one of the agent’s own, which keeps its words',
      [option('allow_once'), option('allow_always', 'Yes, allow all edits during this session')],
      labels,
      undefined,
      'Allow|Yes, allow all edits during this session',
    ],
    [
      'beside one that only its id calls so',
      [option('allow_once'), { ...option('allow_always', 'For these files'), optionId: 'allow_for_session' }],
      labels,
      undefined,
      'Allow|For these files',
    ],
  ])('none for the session %s', (_name, options, texts, toolCall, expected) => {
    const choices = permissionOptionChoice(options, () => {}, texts, toolCall)
    expect(choices.map(({ label }) => label).join('|')).toBe(expected)
  })
})
