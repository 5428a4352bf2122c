/*
 * Checks the logic behind the remote settings without rendering anything: the reducer and form
 * helpers of the wizard, what a cleanup may do, how a probe of sessions is shown and how a run of
 * the wizard is summed up. Small builders keep the cases short. Most tables give only what differs
 * from a baseline, which the test body then fills in.
 */
import { expect, test } from 'vitest'
import { computeCleanupGating, type CleanupFacts, type CleanupGating } from './removal/cleanup-gating.ts'
import { describeProbeSessions } from './host/probe-sessions.ts'
import { describeRun, outcomeOfLeaving } from '../uncalled/wizard-settlement.ts'
import {
  addHostWizardReducer,
  findFormProblem,
  splitAddress,
  startWizard,
  toConnectionConfig,
  type AddHostWizardState,
  type HostForm,
  type WizardAction,
} from './wizard/wizard-state.ts'

/**
 * Runs the actions in order through the reducer and returns the last state, so a test reads as a
 * sequence of what the person did.
 */
const act = (state: AddHostWizardState, ...actions: WizardAction[]) => actions.reduce(addHostWizardReducer, state)
/**
 * Builds an edit of the identity step. The names after the patch are those that other hosts
 * already have, and leaving them out means that none is taken.
 */
const identity = (patch: Partial<HostForm>, ...takenNames: string[]): WizardAction => ({
  type: 'update-identity',
  patch,
  takenNames,
})

test('the name follows the host until the person types one', () => {
  // The host gives the name 'box', which is taken, so the wizard has to move on to 'box 2'.
  const followed = act(startWizard('w'), identity({ host: 'box' }, 'box'))
  expect(followed.current.form.name).toBe('box 2')
  // The suggestion is made anew from the new host. 'attic' is free, so no number is added.
  expect(act(followed, identity({ host: 'attic' }, 'box')).current.form.name).toBe('attic')
  // Once 'Mine' was typed, a change of the host must leave the name alone.
  const own = act(followed, identity({ name: 'Mine' }), identity({ host: 'attic' }))
  expect(own.current.form).toMatchObject({ host: 'attic', name: 'Mine' })
})

test('only the steps that show a field change it', () => {
  const { form } = startWizard('w').current
  const auth = { mode: 'password', password: 'x' } as const
  // Goes straight to the fingerprint step, which shows neither the identity nor the sign-in
  // fields.
  const shown = act(startWizard('w'), { type: 'goto', next: { step: 'fingerprint', form, auth } })
  // toBe asks for the very same object, so an ignored action must return the old state and not an
  // equal copy.
  expect(act(shown, identity({ host: 'box' }))).toBe(shown)
  expect(act(shown, { type: 'update-auth', patch: { mode: 'key' } })).toBe(shown)
  expect(act(shown, { type: 'reset', id: 'next' })).toEqual(startWizard('next'))
})

// The last row has several colons and none of them starts a port. Splitting at the last colon
// would break such an address.
test.each([
  ['ada@box:2222', { host: 'box', user: 'ada', port: '2222' }],
  ['box', { host: 'box', user: '', port: '' }],
  ['fe80::1%eth0', { host: 'fe80::1%eth0', user: '', port: '' }],
])('the address %s is taken apart as ssh would', (host, expected) => {
  // The name starts out equal to the whole typed text, as it does while it follows the host. It
  // has to shrink along with it, from 'ada@box:2222' to 'box'.
  const form = splitAddress({ host, name: host, user: '', port: '' })
  expect(form).toEqual({ ...expected, name: expected.host })
  expect(findFormProblem(form)).toBeNull()
})

// A host or user that begins with a dash would be read by ssh as an option, so both are refused.
// 70000 lies above 65535, the highest port.
test.each([
  [{ host: ' ' }, 'host'],
  [{ host: '-oProxyCommand=x' }, 'host'],
  [{ user: '-x' }, 'user'],
  [{ port: '70000' }, 'port'],
  [{ port: 'ssh' }, 'port'],
])('%j is refused at its own field', (patch, field) => {
  // Each patch spoils one field of a form that is fine otherwise, so the reported field can only
  // come from that patch.
  expect(findFormProblem({ host: 'box', user: '', port: '', ...patch })?.field).toBe(field)
})

// Also covers the tidying: ' box ' loses its spaces, the empty name becomes the host, and the port
// '22' becomes a number. toEqual fails on an additional field that has a value, so a password that
// slipped through would show.
test('a host keeps no password', () => {
  const form = { host: ' box ', name: '', user: 'ada', port: '22' }
  const auth = { mode: 'password', password: 'secret', identityFile: '' } as const
  expect(toConnectionConfig({ id: 'w', form, auth, knownHostsPath: '/known' })).toEqual({
    id: 'w',
    name: 'box',
    type: 'ssh',
    sshHost: 'box',
    sshUser: 'ada',
    sshPort: 22,
    knownHostsPath: '/known',
  })
})

const idle = { agentSessions: [], connectedClients: [] }
/**
 * One connected client is enough to count as in use, even with no agent sessions.
 */
const busy = { ...idle, connectedClients: [{ id: 'c', label: '' }] }
/**
 * The text matters: isSshAuthFailure looks for 'permission denied (' in any case, and this line
 * has to match it.
 */
const refused = 'me@box: Permission denied (publickey,password).'
const toggles = {
  knownHosts: true,
  localKey: true,
  remoteAuthorizedKeys: true,
  remoteUninstall: true,
  forceRemoteUninstall: false,
}

// Each row holds a title, the facts that differ from an idle host, the gating fields expected, and
// whether the key on the host and the server there are to be removed.
test.each<[string, Partial<CleanupFacts>, Partial<CleanupGating>, boolean, boolean]>([
  ['an idle host is cleaned up', {}, {}, true, true],
  [
    'nothing is sent while the host is asked',
    { usageProbe: { isFetching: true, data: undefined } },
    { remoteCleanupProbing: true },
    false,
    false,
  ],
  [
    'what somebody wants is sent also for a server in use',
    { usageProbe: { isFetching: false, data: { usage: busy } } },
    { daemonInUse: true },
    true,
    true,
  ],
  [
    'one that gives no answer counts as used',
    { usageProbe: { isFetching: false, data: { usage: null, isUnanswered: true } } },
    { daemonInUse: true },
    true,
    true,
  ],
  [
    'an unreachable host blocks what happens there',
    {
      usageProbe: {
        isFetching: false,
        data: { usage: null, warning: 'connect to host x port 22: Connection refused' },
      },
    },
    { remoteCleanupBlocked: true },
    false,
    false,
  ],
  [
    'a refused sign-in waits for a password',
    { keyPreview: { isFetching: false, data: { warning: refused } } },
    { remoteCleanupGated: true },
    false,
    false,
  ],
  [
    'a new password lifts that',
    { keyPreview: { isFetching: false, data: { warning: refused } }, typedPassword: 'new', checkedPassword: 'old' },
    { remoteCleanupGated: false, sshAuthFailed: true },
    true,
    true,
  ],
  [
    'the same one does not',
    { keyPreview: { isFetching: false, data: { warning: refused } }, typedPassword: 'old', checkedPassword: 'old' },
    { remoteCleanupGated: true },
    false,
    false,
  ],
])('%s', (_name, facts, expected, removesKey, uninstalls) => {
  // The baseline is an idle host that has answered both questions. The spread replaces whole
  // probes, so a row that sets usageProbe must give both isFetching and data.
  const gating = computeCleanupGating({
    usageProbe: { isFetching: false, data: { usage: idle } },
    keyPreview: { isFetching: false, data: {} },
    typedPassword: '',
    checkedPassword: null,
    toggles,
    ...facts,
  })
  // toMatchObject compares just the fields listed, so a row names only the flags it is about. The
  // two local choices must stay true even when the host is blocked.
  expect(gating).toMatchObject({
    ...expected,
    // What is on this computer goes in any case.
    options: { knownHosts: true, localKey: true, remoteAuthorizedKeys: removesKey, remoteUninstall: uninstalls },
  })
})

// The rows follow the order of the checks. An error with an empty message falls back to the
// generic text, and a warning beside usable data is kept with the result.
test.each([
  [{ isRequested: false }, { state: 'idle' }],
  [{ error: new Error('') }, { state: 'failed', message: 'generic' }],
  [{}, { state: 'loading' }],
  [{ data: { usage: null, warning: 'why' } }, { state: 'failed', message: 'why' }],
  [{ data: { usage: idle, warning: 'old' } }, { state: 'empty', warning: 'old' }],
])('what a probe of sessions %j shows', (query, expected) => {
  // By default the probe was requested and has neither error nor data, which is why the empty row
  // {} means loading.
  const probe = { isRequested: true, error: null, data: undefined, ...query }
  expect(describeProbeSessions(probe, 'generic')).toEqual(expected)
})

// Leaving counts as failed when the last step was the error step. A run that was never touched
// gives null.
test('a wizard that nobody touched is not reported', () => {
  expect(outcomeOfLeaving({ touched: false, lastStep: 'identity' })).toBeNull()
  expect(outcomeOfLeaving({ touched: true, lastStep: 'error' })).toBe('failed')
  const run = { lastStep: 'done', authMode: 'password', keyInstalled: true, touched: true } as const
  // The steps visited are part of the input, and this run went through testing and ended at done,
  // which is told as a success.
  expect(describeRun({ ...run, visited: new Set(['testing', 'done']) })).toEqual({
    kind: 'ssh',
    lastStep: 'done',
    authMethod: 'password',
    keyInstalled: true,
    testOutcome: 'success',
  })
})
