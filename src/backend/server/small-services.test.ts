/*
 * Tests small server services one at a time, with a fresh test back end wherever a database, an
 * event emitter or the tool listener is needed. The usual course is to emit events or call the
 * service, then compare the recorded calls with an exact list or count. Counts are often
 * cumulative within a test, so a step added in the middle shifts the numbers after it. Where a
 * service returns a stop function, a last event after stopping shows that it no longer listens.
 */
import { once } from 'node:events'
import { request, type IncomingMessage } from 'node:http'
import { expect, test, vi } from 'vitest'
import type { LogMessage } from '#backend/foundation/logging/log.ts'
import { initCrashReporter } from '#backend/foundation/crash-privacy/crash-reporter.ts'
import {
  createActiveOrganizationService,
  parseWhoami,
  providerListCacheKey,
  whoamiCacheKey,
} from './accounts/active-organisation.ts'
import { collectUsageCounts } from './accounts/usage-counts.ts'
import { adapterPlatformHooks, dataFolderHookTargets } from './agents/hook-targets.ts'
import { createProviderWarningsBridge } from './providers/observed-warnings.ts'
import { watchRepoConnections } from './providers/repo-connections.ts'
import { createIssueWriteRefresher, createPullRequestWriteRefresher } from './providers/write-refreshers.ts'
import { reportLoggedError } from './reports/error-log-hook.ts'
import type { Telemetry } from './services.ts'
import { createSocketLinkHolders } from './sockets/link-holders.ts'
import { openTestBackend } from './testing/test-backend.ts'
import { announceApprovalIndicators } from './watchers/approval-announcer.ts'
import { createCommandRunTelemetry } from './watchers/command-runs.ts'
import { sweepReviewItemAttachments } from './watchers/review-item-sweep.ts'

test('a session is announced again only when what it waits for is another', () => {
  const { root, lines } = openTestBackend()
  // Read by the announcer as its starting state: `s1` already waits for `a1`, so that wait is not
  // news.
  const awaited = new Map([['s1', 'a1']])
  const announce = vi.fn<(...args: unknown[]) => void>()
  const stop = announceApprovalIndicators(
    root.events,
    { awaitingSessions: () => awaited, awaitingApprovalOf: (id) => awaited.get(id) },
    announce,
    root.logger,
  )
  // The events carry the approval id `a`, which matches nothing in the map. What counts is
  // therefore the answer of `awaitingApprovalOf`, not the event's own id.
  const change = (...ids: string[]) =>
    root.events.emit('approvals-changed', {
      changes: ids.map((requesterSessionId) => ({ requesterSessionId, approvalId: 'a', status: 'pending' as const })),
    })
  // Neither has changed: `s1` still waits for `a1`, and `s2` still waits for nothing.
  change('s1', 's2')
  expect(announce).not.toHaveBeenCalled()
  awaited.delete('s1')
  awaited.set('s2', 'a2')
  // Fails for the first announcement alone, to show that one bad session doesn't keep the next
  // from being announced.
  announce.mockImplementationOnce(() => {
    throw new Error('no such session')
  })
  // `s1` went from `a1` to nothing and `s2` from nothing to `a2`. The repeated `s1` must not lead
  // to a second call, even though its first one threw.
  change('s1', 's1', 's2', 's1')
  expect(announce.mock.calls).toEqual([['s1'], ['s2']])
  expect(lines).toMatchObject([{ message: 'approval indicator not announced', fields: { sessionId: 's1' } }])
  stop()
  // This would be a change for `s2`, from `a2` to nothing, so the unchanged count proves that the
  // listener is gone.
  awaited.clear()
  change('s2')
  expect(announce).toHaveBeenCalledTimes(2)
})

test('review comments are swept at the start and whenever sessions change, until the database closes', async () => {
  const { root } = openTestBackend()
  // Calls `isLive` as the real sweep would, so the look-up behind it runs against the database too
  // and not just the call count is tested.
  const sweepRetiredAttachments = vi.fn<(isLive: (id: string) => boolean) => void>((isLive) => void isLive('gone'))
  const stop = sweepReviewItemAttachments(root.events, root.db, { sweepRetiredAttachments }, root.logger)
  root.events.emit('sessions-changed', [])
  root.events.emit('archived-sessions-changed', {})
  // One sweep at the start and one for each of the two events.
  expect(sweepRetiredAttachments).toHaveBeenCalledTimes(3)
  // The events outlive the database here, and a sweep after closing would have nothing to read
  // from.
  root.db.close()
  root.events.emit('sessions-changed', [])
  expect(sweepRetiredAttachments).toHaveBeenCalledTimes(3)
  stop()
})

test('each command of a run is counted, and what was skipped once', async () => {
  const { root } = openTestBackend()
  const track = vi.fn<Telemetry['track']>()
  // Knows `c1` alone, with a placeholder in its text; the second result below has no command to
  // look up.
  const db = { readRepoCommands: async () => new Map([['c1', 'cd {{worktree}}']]) }
  createCommandRunTelemetry({ events: root.events, db, telemetry: { track } })
  const results = [
    { commandId: 'c1', outcome: 'ok', exitCode: 0, durationMs: 5 },
    { commandId: 'unknown', outcome: 'failed', exitCode: 1 },
  ]
  root.events.emit('commands-executed', { repoId: 'r1', invocation: 'manual', results, skipped: 2 })
  // The command texts are read through a promise, so tracking happens after `emit` has returned.
  await vi.waitFor(() => expect(track).toHaveBeenCalledTimes(2))
  // The two skipped commands are reported on the last result, 0 and then 2, so that summing over
  // the events gives 2 and not 4. Missing values come out as null, and an unknown command counts
  // as having no placeholders.
  expect(track.mock.calls.map(([, data]) => data)).toMatchObject([
    { taskId: null, outcome: 'ok', durationMs: 5, usesPlaceholders: true, skipped: 0 },
    { outcome: 'failed', durationMs: null, usesPlaceholders: false, skipped: 2 },
  ])
})

test('only changes that can move a remote to another connection drop the cached connections', () => {
  const { events } = openTestBackend().root
  const invalidate = vi.fn<(...args: unknown[]) => void>()
  const stop = watchRepoConnections(events, invalidate)
  // Edits in the working tree and changes to projects leave the remotes as they were.
  events.emit('git-changed', { repoPath: '/r', scopes: ['working-tree'] })
  events.emit('catalog-changed', { projects: [] })
  expect(invalidate).not.toHaveBeenCalled()
  // Two scopes in one event still make one invalidation, so the three events give three calls.
  events.emit('git-changed', { repoPath: '/r', scopes: ['refs', 'config'] })
  events.emit('catalog-changed', { repos: [] })
  events.emit('auth-changed', {})
  expect(invalidate).toHaveBeenCalledTimes(3)
  stop()
  events.emit('auth-changed', {})
  expect(invalidate).toHaveBeenCalledTimes(3)
})

test('a write to GitHub is announced even when what it changes here fails', () => {
  const { events } = openTestBackend().root
  const heard: unknown[] = []
  for (const name of [
    'github-pull-request-written',
    'github-issue-written',
    'github-enterprise-issues-changed',
  ] as const) {
    events.on(name, (payload) => heard.push([name, payload]))
  }
  // Stands in for the local snapshot update that goes wrong after the provider has already
  // accepted the write.
  const fail = () => {
    throw new Error('snapshot failed')
  }
  const links = {
    applyGitHubPullRequestWrite: fail,
    afterLinksMerged: vi.fn<(...args: unknown[]) => void>(),
    applyGitHubIssueWrite: vi.fn<(...args: unknown[]) => void>(),
    applyGitHubIssueIdentityDeletion: vi.fn<(...args: unknown[]) => void>(),
  }
  const reads = {
    dropPullRequestReadsAfterWrite: vi.fn<(...args: unknown[]) => void>(),
    dropIssueReadsAfterWrite: vi.fn<(...args: unknown[]) => void>(),
  }
  const pullRequests = createPullRequestWriteRefresher({ reads, links, events })
  const issues = createIssueWriteRefresher({ reads, links, events })
  const [at, moved] = [
    { owner: 'o', repo: 'r', number: 1 },
    { owner: 'o', repo: 'old', number: 9 },
  ]
  const issue = { ...at, nodeId: 'n2' }

  // The error still reaches the caller, but the list below shows that the event went out as well.
  expect(() => pullRequests.refresh({ pullRequest: at, status: 'merged' }, {})).toThrow('snapshot failed')
  // Without a coordinate the failing snapshot update isn't reached, so nothing throws, and the
  // event is announced with an empty payload.
  pullRequests.refresh({ status: 'merged' }, {})
  // The issue moved from `old#9` to `r#1`, so the event names the former place as `previous`.
  issues.refresh(issue, { ...moved, expectedNodeId: 'n1' }, false, false, {})
  // The third argument comes out as `deleted`. With a domain, the write is announced through the
  // enterprise event instead.
  issues.refresh(issue, { ...at, expectedNodeId: 'n2' }, true, false, { domain: 'git.example' })
  // With the fourth argument set as well, the event names the node ids and leaves out owner,
  // repository and number.
  issues.refresh(issue, { ...at, expectedNodeId: 'n1' }, true, true, {})
  expect(heard).toEqual([
    ['github-pull-request-written', { coordinate: at }],
    ['github-pull-request-written', {}],
    ['github-issue-written', { ...issue, expectedNodeId: 'n1', deleted: false, previous: moved }],
    ['github-enterprise-issues-changed', { domain: 'git.example', issue: { ...issue, deleted: true } }],
    ['github-issue-written', { nodeId: 'n2', expectedNodeId: 'n1', deleted: true }],
  ])
})

test('what reads of providers warn of is kept by kind, until the provider is disconnected', () => {
  const { events } = openTestBackend().root
  const heard = vi.fn<(payload: unknown) => void>()
  events.on('provider-warnings-observed', heard)
  let observe: (kind: string, providerId: string | undefined, warnings: { providerId: string }[]) => void = () => {}
  const bridge = createProviderWarningsBridge({
    events,
    provider: {
      getTodoReadHealth: () => ({ signIn: { gitlab: 'ok' } }),
      onProviderWarningsObserved(listener) {
        // Hands the bridge's listener to the test, which then plays the provider by calling
        // `observe`. Unsubscribing puts a function without effect in its place.
        observe = listener
        return () => (observe = () => {})
      },
      // Clearing comes back as an observation with no warnings for that provider, so the bridge
      // hears of it by its usual path.
      clearPullRequestWarnings: (providerId) => observe('pull-requests', providerId, []),
    },
  })
  const [github, gitlab] = [{ providerId: 'github' }, { providerId: 'gitlab' }]

  observe('pull-requests', undefined, [github])
  observe('pull-requests', 'gitlab', [gitlab])
  observe('pull-requests', 'github', [github])
  // No visible issues have been reported yet, so there is nothing of that kind to restate.
  events.emit('provider-visibility-changed', { allVisibleDropToken: 1 })
  bridge.emitObserved('all-visible-issues', [github])
  events.emit('provider-visibility-changed', {})
  // Three reads and one direct report make four, which leaves none for the two visibility changes.
  expect(heard).toHaveBeenCalledTimes(4)
  // A new token makes the bridge repeat what it holds for the visible issues, now marked with
  // `readToken: 2`.
  events.emit('provider-visibility-changed', { allVisibleDropToken: 2 })
  const restated = { source: 'all-visible-issues', warnings: [github], signIn: { gitlab: 'ok' }, readToken: 2 }
  expect(heard).toHaveBeenLastCalledWith(restated)

  bridge.clearForProvider('github')
  const sources = [
    { source: 'pull-requests', warnings: [gitlab] },
    { source: 'all-visible-issues', warnings: [] },
  ]
  // GitHub's warnings are gone from both kinds while GitLab's stay. A kind that has been emptied
  // remains listed with no warnings.
  expect(bridge.list()).toEqual({ sources, warnings: [gitlab] })
  expect(heard).toHaveBeenCalledTimes(7)
  bridge.dispose()
  events.emit('provider-visibility-changed', { allVisibleDropToken: 3 })
  expect(heard).toHaveBeenCalledTimes(7)
})

test('the organisation that was chosen counts while the account belongs to it', async () => {
  const { db, events } = openTestBackend().root
  const [own, other] = [
    { id: 'o1', name: 'Own' },
    { id: 'o2', name: 'Other', role: 'admin' },
  ]
  const whoami = {
    user: { id: 'u', email: 'ada@example.com', name: 'Ada' },
    organization: own,
    otherOrganizations: [other],
  }
  const service = createActiveOrganizationService({ db, events, whoami: async () => whoami })
  const announced = vi.fn<(...args: unknown[]) => void>()
  events.on('settings-changed', announced)

  // With nothing stored, the account's own organisation applies, and reading the stored choice
  // gives null.
  expect([await service.orgId(), service.readPersisted()]).toEqual(['o1', null])
  db.setSetting(whoamiCacheKey, JSON.stringify(whoami))
  // Settings hold JSON text, hence the inner quotes.
  db.setSetting('activeOrganizationId', '"o2"')
  expect([await service.read(), service.readPersisted()]).toEqual([other, other])
  // `o3` is none of the account's organisations, so it gives no scope instead of falling back to
  // another.
  expect([await service.resolveScope('o2'), await service.resolveScope('o3')]).toEqual([{ id: 'o2' }, null])
  expect(announced).not.toHaveBeenCalled()

  // The account has left `o2`, so the choice falls back to `o1`, and that is written to the
  // settings too: the first announcement.
  expect(service.currentFor({ ...whoami, otherOrganizations: [] })).toEqual(own)
  expect(db.getSetting('activeOrganizationId')).toBe('"o1"')
  service.clearPersistedAuthCaches()
  expect([db.getSetting('activeOrganizationId'), db.getSetting(whoamiCacheKey)]).toEqual(['""', 'null'])
  // Clearing again changes nothing and so isn't announced; the two announcements are the fallback
  // and the first clearing.
  service.clearPersistedAuthCaches()
  expect(announced).toHaveBeenCalledTimes(2)

  // A user name of the wrong type is tolerated, whereas the cases below reject the whole answer,
  // among them an organisation without a name.
  expect(parseWhoami({ ...whoami, user: { ...whoami.user, name: 1 } })?.user.name).toBe('')
  for (const broken of [
    { ...whoami, otherOrganizations: [other, { id: 'o4' }] },
    { ...whoami, organization: 'o1' },
    { ...whoami, user: { id: 'u' } },
    { ...whoami, otherOrganizations: undefined },
  ]) {
    expect(parseWhoami(broken)).toBeNull()
  }
})

test('a page holds links for as long as one of its sockets is open', () => {
  const router = {
    declare: vi.fn<() => string[]>(() => ['orvane://task/1']),
    receives: vi.fn<() => boolean>(() => true),
    release: vi.fn<(...args: unknown[]) => void>(),
  }
  const holders = createSocketLinkHolders(router)
  const [first, second] = [{}, {}]
  // Before any socket is connected there is nobody to hold links for, so the declaration is
  // refused without an error.
  expect(holders.declare('c1', {})).toEqual({ held: false, missed: [] })
  holders.connected('c1', first)
  holders.connected('c1', second)
  expect(holders.declare('c1', {})).toEqual({ held: true, missed: ['orvane://task/1'] })
  holders.disconnected('c1', first)
  // The same socket closing twice must count once. A plain counter would reach zero here and
  // release the links while `second` is still open.
  holders.disconnected('c1', first)
  expect(router.release).not.toHaveBeenCalled()
  holders.disconnected('c1', second)
  expect(router.release).toHaveBeenCalledWith('ws:c1')
})

test('what is logged as an error reaches the crash reporter, unless it is part of normal life', () => {
  const capture = vi.fn<(...args: unknown[]) => void>()
  initCrashReporter({
    client: { start() {}, capture },
    build: { dsn: 'https://key@crash.example/1', environment: 'test', version: '1' },
  })
  const log = (data: unknown[], level: LogMessage['level'] = 'error') =>
    reportLoggedError({ level, data, scope: 'git', date: new Date(), variables: { channel: '', version: '' } })
  // The extra property is there to show that an error's own fields are reported as well, under
  // `extra.error`.
  const err = Object.assign(new Error('broken'), { path: '/r' })
  log(['fetch failed', { err, repo: 'r1' }])
  log(['no error at hand'])
  // A blank message, a warning and a failed name look-up are each left out, so five logs make two
  // reports.
  log([' '])
  log(['only a warning'], 'warn')
  log(['offline', { err: Object.assign(new Error(), { code: 'ENOTFOUND' }) }])
  // A logged error is passed on itself, with the message beside it. Without one, an error is made
  // from the message, and the fingerprint groups it by scope and text.
  expect(capture.mock.calls).toEqual([
    [
      err,
      {
        tags: { source: 'logger', 'log.scope': 'git' },
        extra: { logMessage: 'fetch failed', repo: 'r1', error: { path: '/r' } },
      },
    ],
    [new Error('no error at hand'), expect.objectContaining({ fingerprint: ['logger', 'git', 'no error at hand'] })],
  ])
})

test('hooks go into the data folder of each agent that looks for them there', () => {
  const { folder } = openTestBackend()
  const hooks = (envVar: string, terminalsUseItInDefaultProfile?: boolean) => ({
    dataFolderHooks: { envVar, terminalsUseItInDefaultProfile, hooked: (path: string) => path.endsWith('ready') },
  })
  const adapters = [
    { id: 'plain', hooks: { platform: 'posix' } },
    { id: 'ready', qmClientId: 'ready-cli', ...hooks('READY_HOME', true) },
    { id: 'other', ...hooks('OTHER_HOME') },
    { id: 'nowhere', ...hooks('NOWHERE_HOME', true) },
  ]
  // Nothing can be created below `/dev/null`, which is not a folder, so `nowhere` is missing from
  // both results although its terminals use the hook.
  const folderOf = (id: string) => (id === 'nowhere' ? '/dev/null/x' : `${folder}/${id}`)
  const ready = { client: 'ready-cli', env: { READY_HOME: `${folder}/ready` }, force: false }
  // `ready` is named by its `qmClientId`. `other` has none and goes by its id, and it joins only
  // when the last argument is true, with `force` set.
  expect(dataFolderHookTargets(adapters, folderOf, false)).toEqual([ready])
  expect(dataFolderHookTargets(adapters, folderOf, true)).toEqual([
    ready,
    { client: 'other', env: { OTHER_HOME: `${folder}/other` }, force: true },
  ])
  expect(adapterPlatformHooks(adapters)).toEqual(['posix'])
})

test('usage counts tell what is connected only where a list is known', () => {
  const { db } = openTestBackend().root
  // A function, so that each call reads the settings as they are by then.
  const count = () => collectUsageCounts({ db, listSessions: () => [1, 2], installedDesktopApps: () => [] })
  // Null means that no provider list is known, which differs from a known list with nothing
  // connected.
  expect(count()).toMatchObject({ activeSessionCount: 2, customActionCount: 0, connectedIntegrations: null })
  const providers = [
    { id: 'github', connected: true, connections: [{}, {}] },
    { id: 'azure', connected: true },
    { id: 'x' },
  ]
  db.setSetting(providerListCacheKey, JSON.stringify(providers))
  db.setSetting('actions', JSON.stringify({ custom: [{}], overrides: { 'default-plan': {} } }))
  // `azure` is connected but lists no connections, so it counts as an integration with 0 of them;
  // `x` isn't connected, yet still appears with 0. The names come out sorted, not in stored order.
  expect(count()).toMatchObject({
    actionCount: 5,
    overriddenActionCount: 1,
    connectedIntegrations: ['azure', 'github'],
    integrationCount: 2,
    integrationConnections: { github: 2, azure: 0, x: 0 },
  })
})

test('workspace tools answer the agent that brings its token, for as long as it may', async () => {
  const { mcpListener } = openTestBackend().root
  const { port, stop } = await mcpListener.open('token-1', (_request, response) => response.end('tools'))
  // A second token shares the listener that is already open instead of taking another port.
  expect((await mcpListener.open('token-2', () => {})).port).toBe(port)
  // The `host` header is set apart from the address, so a request can reach the local port while
  // naming another host.
  const ask = async (token: string, path = '/mcp', host = `127.0.0.1:${port}`) => {
    const sent = request({ port, host: '127.0.0.1', path, headers: { host, authorization: `Bearer ${token}` } }).end()
    const [response] = (await once(sent, 'response')) as [IncomingMessage]
    // Drains the body, which nobody reads here; otherwise the response would stay paused and hold
    // its connection.
    response.resume()
    return response.statusCode
  }
  expect([await ask('token-1'), await ask('guess'), await ask('')]).toEqual([200, 401, 401])
  // A valid token isn't enough: a wrong path or a foreign host name gets 404.
  expect([await ask('token-1', '/'), await ask('token-1', '/mcp', 'evil.example:80')]).toEqual([404, 404])
  stop()
  // Stopping withdraws `token-1` alone. The answer is 401 and not a refused connection, as the
  // listener still runs with `token-2` open.
  expect(await ask('token-1')).toBe(401)
})
