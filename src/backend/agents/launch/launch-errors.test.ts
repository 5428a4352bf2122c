/*
 * Checks what becomes of a launch that fails or is refused: the code and message kept with the
 * session, the sign-in details sent to a page, the recognition of sign-in failures in an agent's
 * errors, and the refusal of a terminal start that can't honour its mode. Errors of the
 * LaunchFailure family bring their own code, while other values are classified by their shape and
 * cause. The tables therefore pair similar errors that must end differently.
 */
import { expect, test, vi } from 'vitest'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { explainUnsaved } from '#backend/storage/storage-failures.ts'
import { OrbiterHostError, type OrbiterHostErrorCode } from '#backend/terminals/orbiter-host/errors.ts'
import { OrbiterPeerGoneError, OrbiterSpawnError } from '#backend/terminals/orbiter-link/errors.ts'
import { isAuthFailure } from './auth-failure.ts'
import { toLaunchErrorWire } from './launch-error-wire.ts'
import {
  AdapterAuthRequiredError,
  AdapterLaunchError,
  AgentNotInstalledError,
  LaunchConversationMissingError,
  LaunchRuntimeUnsupportedError,
  PreviousProcessRunningError,
  SessionAccountUnknownError,
  TerminalStopUnconfirmedError,
  WorktreePathMissingError,
} from './launch-errors.ts'
import { assertTerminalModeSupported } from './terminal-mode.ts'

/**
 * Has the shape of the error Node gives when a spawn fails. The syscall matters: ENOENT from a
 * spawn means a missing program, while ENOENT from 'open' is an ordinary spawn_failed.
 */
const spawnError = (code: string) => Object.assign(new Error(`spawn x ${code}`), { code, syscall: 'spawn x' })
/**
 * The cause can change the outcome: 'spawn-failed' caused by ENOENT becomes binary_missing, but
 * 'startup-failed' with an ENOENT cause stays orbiter_start_failed.
 */
const hostError = (code: OrbiterHostErrorCode, cause?: Error) => new OrbiterHostError(code, code, { cause })

test.each([
  [new SessionAccountUnknownError(), { code: 'account_unknown' }],
  [new SessionAccountUnknownError('not_recorded'), { code: 'conversation_store_unrecorded' }],
  [
    new PreviousProcessRunningError('Codex'),
    {
      code: 'previous_process_running',
      message: 'Another Codex is still running this conversation. Close it, then try again.',
    },
  ],
  [
    new PreviousProcessRunningError('Codex', 7),
    { message: 'Another Codex is still running this conversation. Close it, then try again. Process ID: 7.' },
  ],
  [new PreviousProcessRunningError('Codex', 7, { hostBridged: true }), { hostBridged: true }],
  [new TerminalStopUnconfirmedError('Codex', new Error('why')), { code: 'terminal_stop_unconfirmed' }],
  [new WorktreePathMissingError('/w', 'w', 'r'), { code: 'worktree_missing' }],
  [new LaunchConversationMissingError('Gone.'), { code: 'resume_not_found', message: 'Gone.' }],
  [new LaunchRuntimeUnsupportedError('Too old.'), { code: 'incompatible_runtime', message: 'Too old.' }],
  [new AdapterLaunchError('No such model.', 'launch_refused'), { code: 'spawn_failed', message: 'No such model.' }],
  [new AdapterAuthRequiredError('codex', 'Codex', []), { code: 'auth_failed' }],
  [new AgentNotInstalledError('codex', 'Codex', 'Not here.'), { code: 'binary_missing' }],
  [spawnError('ENOENT'), { code: 'binary_missing' }],
  [spawnError('EMFILE'), { code: 'spawn_failed' }],
  [new OrbiterSpawnError('not ours to run', 'EACCES'), { code: 'binary_missing' }],
  [Object.assign(new Error('no file'), { code: 'ENOENT', syscall: 'open' }), { code: 'spawn_failed' }],
  [new OrbiterPeerGoneError('gone'), { code: 'session_link_lost' }],
  [new OrbiterSpawnError('no more processes', 'EAGAIN'), { code: 'orbiter_start_failed' }],
  [hostError('spawn-failed', new OrbiterSpawnError('no such file', 'ENOENT')), { code: 'binary_missing' }],
  [
    hostError('startup-failed', spawnError('ENOENT')),
    { code: 'orbiter_start_failed', orbiter: { stage: 'orbiter-spawn', code: 'startup-failed' } },
  ],
  // The full disk of SQLite, under the sentence that a request gets.
  [
    explainUnsaved(Object.assign(new Error('database or disk is full'), { errcode: 13 })),
    { code: 'orbiter_start_failed', orbiter: { cause: 'disk-full' } },
  ],
  [hostError('orbiter-identity-unknown'), { code: 'orbiter_identity_unknown' }],
  ['just a text', { code: 'spawn_failed', message: 'just a text' }],
  [undefined, { code: 'spawn_failed' }],
])('%s is kept with the session as %o', (error, expected) => {
  // The match is partial, so a row names just the fields it is about. Plain text and undefined
  // must also give a result, because this conversion may not throw while a failure is being
  // stored.
  expect(toLaunchErrorWire(error)).toMatchObject(expected)
})

test('a page that must sign in is told how', () => {
  // The variable has just a name here. The wire form fills in the rest, and a variable that says
  // nothing about itself counts as secret and required.
  const methods = [{ id: 'key', name: 'API key', type: 'env_var', vars: [{ name: 'KEY' }] }]
  // The agent's own message shows up twice, after the colon in the sentence and alone in the data,
  // where a page can use it separately.
  expect(new AdapterAuthRequiredError('codex', 'Codex', methods, 'log in first').toWire()).toEqual({
    code: 'auth_failed',
    message: 'Codex requires authentication: log in first',
    data: {
      adapterId: 'codex',
      adapterName: 'Codex',
      agentMessage: 'log in first',
      authMethods: [
        {
          id: 'key',
          name: 'API key',
          description: null,
          type: 'env_var',
          link: null,
          vars: [{ name: 'KEY', label: null, description: null, secret: true, optional: false }],
        },
      ],
    },
  })
})

// The code -32000 is enough whatever the message says, whereas -32603 is the general internal
// error and needs further signs. Structured data outweighs wording: 'Unauthorized: 401' with
// status 500 is no sign-in failure. Words such as login in a file name, or sign-in in a sentence
// about access, don't count either.
test.each([
  [{ code: -32000, message: 'anything' }, true],
  [{ code: -32603, data: { errorKind: 'authentication_failed' } }, true],
  [{ code: -32603, message: 'Internal error', data: { details: 'Not logged in. Please run /login' } }, true],
  [new Error('401 Unauthorized'), true],
  ['Invalid API key', true],
  ['Your login has expired', true],
  ['You must log in with `agent login`', true],
  [{ code: -32603, message: 'The file login.ts was not found' }, false],
  ['The authenticated user lacks access to the sign-in page of the project', false],
  ['rate limited', false],
  [{ message: 'Unauthorized: 401', data: { status: 500 } }, false],
  [{ message: 'Internal error', data: { errorKind: 'server_error', details: 'fetch_page: unauthorized' } }, false],
  [{ message: 'Unauthorized', data: { status: 401 } }, true],
  [null, false],
])('%o as a sign-in failure: %s', (error, expected) => {
  expect(isAuthFailure(error)).toBe(expected)
})

test('a terminal agent never starts freer than its session allows', () => {
  const declared: AgentAdapter = {
    id: 'codex',
    name: 'Codex',
    command: 'codex',
    args: [],
    // Passing the mode on as an argument is what lets a terminal start be held to it.
    terminalModeArgs: (mode) => [mode],
    modeLevels: { launchAs: {}, modes: { plan: { rank: 0, level: 'plan' }, free: { rank: 4, level: 'full' } } },
  }
  // The same adapter as it looks when the installed version can't take a mode argument.
  const gated = { ...declared, terminalModeArgs: undefined }
  const forgetVersion = vi.fn<() => void>()
  // The declared adapter is passed along with the one in effect, which may have lost abilities.
  const launch = (modeId: string, adapter: AgentAdapter, version: string | null = '1.0') =>
    assertTerminalModeSupported(
      declared,
      { adapter, version, forgetVersion },
      { strategy: 'terminal', overrides: { modeId } },
    )
  // Both starts pass, for different reasons: 'plan' can be handed to the program, and 'free' has
  // level 'full', so nothing is lost when the mode can't be passed.
  launch('plan', declared)
  launch('free', gated)
  expect(forgetVersion).not.toHaveBeenCalled()
  expect(() => launch('plan', gated)).toThrow(
    `Codex 1.0 can't be started in the "plan" mode this session requires, and Orvane won't start it unrestricted.`,
  )
  // With a null version the sentence can't name a number and says that it could not be read.
  expect(() => launch('plan', gated, null)).toThrow("This Codex, whose version could not be read, can't be started")
  // Called once for each of the two refusals, and not for the starts that passed.
  expect(forgetVersion).toHaveBeenCalledTimes(2)
})
