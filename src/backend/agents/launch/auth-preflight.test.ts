/*
 * Tests how the sign-in check before a launch remembers, shares and forgets its answers. Each test
 * opens a fresh preflight over a fake clock, program and agent check, then changes the shared
 * `state` or the mock between calls. A result of true means that the agent was asked, and false
 * that it wasn't.
 */
import { expect, test, vi } from 'vitest'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { createAuthPreflight, type PreflightOptions } from './auth-preflight.ts'
import { AgentNotInstalledError } from './launch-errors.ts'

/**
 * Must equal the cache lifetime in auth-preflight.ts, which is not exported.
 */
const lifetimeMs = 3_600_000

function openPreflight() {
  const state = { now: 0, identity: 'v1', isInstalled: true, isShellRead: false }
  const checkAuthenticated = vi.fn<NonNullable<AgentAdapter['checkAuthenticated']>>(async () => true)
  const adapter: AgentAdapter = { id: 'codex', name: 'Codex', command: 'codex', args: [], checkAuthenticated }
  const preflight = createAuthPreflight({
    now: () => state.now,
    programs: {
      ready: async () => void (state.isShellRead = true),
      stamp: () => ({ path: '/codex', identity: state.identity }),
      searchedFolders: () => ['/bin'],
    },
    launchCommands: {
      buildLaunchCommand() {
        // Also throws while the shell is unread, so every check that gets past here shows that
        // `ready` was awaited before the launch command was built.
        if (!state.isInstalled || !state.isShellRead) throw new AgentNotInstalledError('codex', 'Codex', 'gone')
        return null
      },
      // Passes on only the account's own variables, so that a test can compare exactly what
      // reaches the agent's check.
      buildAgentEnv: (_adapter, _launch, account) => ({ ...account?.extraEnv }),
    },
  })
  const { logger, lines } = createRecordingLogger()
  const check = (options?: PreflightOptions, checked = adapter) =>
    preflight.preflightAdapterAuth(checked, () => [{ id: 'key', name: 'Key' }], logger, options)
  return { preflight, state, adapter, checkAuthenticated, check, lines }
}

test('a passed check holds for an hour, for this program and this account', async () => {
  const { check, state, checkAuthenticated, preflight } = openPreflight()
  expect(await check({ extraEnv: { HOME: '/a' } })).toBe(true)
  expect(checkAuthenticated).toHaveBeenCalledWith({ HOME: '/a' }, { accountId: null })
  expect(await check()).toBe(false)
  expect(await check({ cacheKey: 'other account' })).toBe(true)
  // The bypass asks again although the entry is fresh, and records the new answer at time 0, to
  // expire at 3,600,000.
  expect(await check({ bypassCache: true })).toBe(true)
  // At 3,600,001 the entry is past its expiry. The next check passes and records a new one under
  // v1, which the change to v2 then makes useless although it is still fresh.
  state.now = lifetimeMs + 1
  expect(preflight.cachedPreflightStamp('codex')).toBeUndefined()
  expect(await check()).toBe(true)
  state.identity = 'v2'
  expect(await check()).toBe(true)
  expect(await check()).toBe(false)
})

test('starts at the same time make one check, and each hears of a sign-out', async () => {
  const { check, checkAuthenticated } = openPreflight()
  checkAuthenticated.mockResolvedValue(false)
  // The second call finds the first one's check in progress and awaits the same promise. Each
  // builds its own error, so the refusal of the first doesn't show in the second.
  const [first, second] = await Promise.allSettled([check({ refusal: 'Log in.' }), check()])
  expect(checkAuthenticated).toHaveBeenCalledOnce()
  expect(first).toMatchObject({
    reason: { message: 'Codex requires authentication: Log in.', authMethods: [{ id: 'key' }] },
  })
  expect(second).toMatchObject({ reason: { message: 'Codex requires authentication.' } })
  // The signed-out answer was not kept, so this call asks again. An error of the check itself
  // passes through unchanged and isn't turned into a demand to sign in.
  checkAuthenticated.mockRejectedValueOnce(new Error('offline'))
  await expect(check()).rejects.toThrow('offline')
})

test('a check that was under way when the account signed out is not remembered', async () => {
  const { check, checkAuthenticated, preflight } = openPreflight()
  const running = Promise.withResolvers<boolean>()
  checkAuthenticated.mockReturnValueOnce(running.promise)
  const early = check()
  // The check begins only after `ready` has resolved. Invalidating sooner would find no running
  // check to take out, and the test would prove nothing.
  await vi.waitFor(() => expect(checkAuthenticated).toHaveBeenCalled())
  preflight.invalidatePreflight('codex')
  checkAuthenticated.mockResolvedValueOnce(false)
  await expect(check()).rejects.toThrow('requires authentication')
  // The early check still answers its own caller, but its entry is no longer in the running map,
  // so its late true is not recorded.
  running.resolve(true)
  await early
  expect(preflight.cachedPreflightStamp('codex')).toBeUndefined()
})

test('an agent without a check is never started, and a missing program is told with where it was looked for', async () => {
  const { check, adapter, state, lines } = openPreflight()
  expect(await check({}, { ...adapter, checkAuthenticated: undefined })).toBe(false)
  state.isInstalled = false
  await expect(check()).rejects.toThrow('gone')
  // The warning is logged before the error is thrown on. The partial match leaves out platform and
  // architecture, which differ between machines.
  expect(lines.at(-1)).toMatchObject({
    message: 'adapter-bin-resolution-failed',
    fields: { probes: ['/bin'], error: 'gone' },
  })
})
