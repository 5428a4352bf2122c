/*
 * Pins how values from outside become typed records: the guards answer true or false, while the
 * parsers drop, shorten or refuse what doesn't fit. The fixtures `model`, `benchmark` and
 * `automation` are valid, and most cases in the first table spread one and change a single field,
 * so a refusal has one cause. That table calls the guards while it is being built, so a guard that
 * throws stops the file from loading instead of failing one case.
 */
import { describe, expect, test } from 'vitest'
import { parseAgentAuthMethod } from './agent-auth-method.ts'
import { isAttachmentUpload } from './attachment-upload.ts'
import { decodeHex, parseConnectionTarget } from './connection-target.ts'
import { parseLaunchFailureRecord } from './launch-failure.ts'
import { parseOrgAgentPolicy } from './org-agent-policy.ts'
import { isSessionOrigin } from './session-origin.ts'
import { isVoiceBenchmarkRecord, isVoiceModelRecord, type FindSpeechModel } from './speech-model.ts'

/**
 * A catalogue of one model that offers only `q8`. `fp32` is a known precision and passes the
 * schema, so that case is refused by the `availableDtypes` check alone.
 */
const speechModelById: FindSpeechModel = (id) =>
  id === 'hub/tiny' ? { size: 'tiny', revision: 'r2', availableDtypes: ['q8'] } : undefined
const model = { modelId: 'hub/tiny', size: 'tiny', revision: 'r2', downloadedAt: 1, bytes: null, dtype: 'q8' }
/**
 * A null `tinyMsPerSecondOfAudio` is valid only beside `wasm`. Changing just `backend` to `webgpu`
 * leaves each field valid by itself and breaks the rule that joins the two.
 */
const benchmark = {
  fingerprint: { vendor: 'v', architecture: 'a', device: 'd' },
  backend: 'wasm',
  dtype: 'q8',
  tinyMsPerSecondOfAudio: null,
  benchmarkedAt: 1,
  candidates: [{ dtype: 'q8', backend: 'wasm', msPerSecondOfAudio: 20 }],
}
/**
 * 2048 characters is the longest item allowed, so the case with 2049 tests the other side of the
 * limit.
 */
const automation = { kind: 'automation', runId: 'r', phase: 'first', sourceKind: 'issue', item: 'x'.repeat(2048) }

test.each([
  ['a model as the catalogue has it', isVoiceModelRecord(model, speechModelById), true],
  ['a model of an older revision', isVoiceModelRecord({ ...model, revision: 'r1' }, speechModelById), false],
  ['a model that the catalogue lacks', isVoiceModelRecord({ ...model, modelId: 'x' }, speechModelById), false],
  ['a precision that the model has not', isVoiceModelRecord({ ...model, dtype: 'fp32' }, speechModelById), false],
  ['a benchmark without a graphics processor', isVoiceBenchmarkRecord(benchmark), true],
  ['a graphics benchmark without its figure', isVoiceBenchmarkRecord({ ...benchmark, backend: 'webgpu' }), false],
  [
    'seventeen candidates',
    isVoiceBenchmarkRecord({ ...benchmark, candidates: Array(17).fill(benchmark.candidates[0]) }),
    false,
  ],
  ['an automation with a long item', isSessionOrigin(automation), true],
  ['an automation with too long an item', isSessionOrigin({ ...automation, item: 'x'.repeat(2049) }), false],
  [
    'an automation in a worktree that starts nowhere',
    isSessionOrigin({ ...automation, workspace: { kind: 'worktree' } }),
    false,
  ],
  [
    'a session with an unknown role',
    isSessionOrigin({ kind: 'session', sessionId: 's', via: 'session_send', role: 'boss' }),
    false,
  ],
  ['no origin', isSessionOrigin(null), false],
  [
    'an upload for a task that it does not name',
    isAttachmentUpload({ target: { kind: 'task' }, name: 'a', mimeType: 'b' }),
    false,
  ],
  ['a staged upload', isAttachmentUpload({ target: { kind: 'staging' }, name: 'a', mimeType: 'b' }), true],
])('%s: accepted %s', (_name, accepted, expected) => {
  expect(accepted).toBe(expected)
})

test('a policy takes only true for true and drops rules without a switch', () => {
  // The text 'true' isn't the boolean, so enforcement stays off. `pi` has no `enabled` and `grok`
  // is no record, so both rules vanish, and `codex` loses its `note` because only `enabled` is
  // copied.
  const policy = parseOrgAgentPolicy({
    enforceAgents: 'true',
    agents: { codex: { enabled: false, note: 'x' }, pi: {}, grok: null },
    blockCustomAgents: true,
    maxPermissionLevel: 'edit',
  })
  expect(policy).toEqual({
    enforceAgents: false,
    agents: { codex: { enabled: false } },
    blockCustomAgents: true,
    maxPermissionLevel: 'edit',
  })
  // A value that is no record gives null, not a policy filled with defaults.
  expect(parseOrgAgentPolicy([])).toBeNull()
})

test('a stored launch failure is cut to size and loses what nobody knows', () => {
  const stored = { stage: 'connect', code: 'c'.repeat(5000), platform: 'linux', arch: 'x64', appVersion: '1' }
  // An unknown `cause` and a `reason` of the wrong type are left out without losing the rest of
  // the record.
  const record = parseLaunchFailureRecord({
    ...stored,
    cause: 'ghosts',
    reason: 7,
    step: 'copy',
    stderrTail: `${'a'.repeat(4096)}end`,
  })
  expect(record).toMatchObject({ stage: 'connect', step: 'copy' })
  expect(record).not.toHaveProperty('cause')
  expect(record).not.toHaveProperty('reason')
  expect(record!.code.length).toBeLessThan(5000)
  // The input has 4096 + 3 = 4099 characters and 4093 + 3 = 4096 remain. The cut is made at the
  // front, because the last output of a failed program tells the most.
  expect(record!.stderrTail).toMatch(/^a{4093}end$/)
  // Without `arch` the whole record is refused, unlike the optional fields above.
  expect(parseLaunchFailureRecord({ ...stored, arch: undefined })).toBeUndefined()
})

test('a sign-in method keeps its list of variables only when there is something in it', () => {
  const method = { kind: 'cloud', label: 'L', endpoint: null, variable: 'KEY', source: 'environment' }
  // `toEqual` ignores properties that are undefined, so this holds whether the empty list is left
  // out or set to undefined.
  expect(parseAgentAuthMethod({ ...method, removeVariables: [] })).toEqual(method)
  expect(parseAgentAuthMethod({ ...method, removeVariables: ['A', 1] })).toEqual({ ...method, removeVariables: ['A'] })
  // Null in gives null, while a malformed method gives undefined, so callers can tell the two
  // apart. A null `endpoint` is valid; a missing one is not.
  expect(parseAgentAuthMethod(null)).toBeNull()
  expect(parseAgentAuthMethod({ ...method, endpoint: undefined })).toBeUndefined()
})

/**
 * Writes a host record as connection texts carry it: JSON as UTF-8 bytes, two hex digits for each.
 */
const hex = (value: unknown) => Buffer.from(JSON.stringify(value)).toString('hex')

describe('connection targets', () => {
  test.each([
    ['LOCAL', { kind: 'local' }],
    ['wsl Ubuntu', { kind: 'wsl', distro: 'Ubuntu' }],
    ['wsl+', { kind: 'unsupported', raw: 'wsl+' }],
    ['docker+x', { kind: 'unsupported', raw: 'docker+x' }],
    ['  ', { kind: 'unsupported', raw: '  ' }],
    ['box-7', { kind: 'id', id: 'box-7' }],
    ['SSH-Remote+ann@box:2222', { kind: 'ssh', user: 'ann', host: 'box', port: 2222 }],
    ['ssh-remote+ada@corp.com@box:22', { kind: 'ssh', user: 'ada@corp.com', host: 'box', port: 22 }],
    ['ssh-remote+[fd00::1]:22', { kind: 'ssh', host: 'fd00::1', port: 22 }],
    [`ssh-remote+${hex({ hostName: 'Box', user: 'ann' })}`, { kind: 'ssh', user: 'ann', host: 'Box' }],
  ])('%s', (text, expected) => {
    expect(parseConnectionTarget(text)).toEqual(expected)
  })

  // A leading dash is refused in a host, a user, a distro and a host name inside a hex record.
  // Port 70000 is here because it exceeds 65535.
  test.each([
    'ssh-remote+-oProxyCommand=touch',
    'ssh-remote+-l@box',
    'ssh-remote+box:70000',
    `ssh-remote+${hex({ hostName: '-oProxyCommand=x' })}`,
    'wsl+--exec',
  ])('%s could pass as an option and is refused', (text) => {
    expect(parseConnectionTarget(text)).toEqual({ kind: 'unsupported', raw: text })
  })

  // A port given as text and an empty user are dropped and the host survives, but a numeric port
  // of 0 refuses the record. `abc` has an odd number of digits, and `ff` is a byte that can't
  // occur in UTF-8.
  test.each([
    [hex({ hostName: 'box', port: 2222 }), { host: 'box', port: 2222 }],
    [hex({ hostName: 'box', port: '22', user: '' }).toUpperCase(), { host: 'box' }],
    ['abc', null],
    ['zz', null],
    ['ff', null],
    [hex({ hostName: '' }), null],
    [hex({ hostName: 'a b' }), null],
    [hex({ hostName: 'box', port: 0 }), null],
  ])('host record %s', (text, expected) => {
    expect(decodeHex(text)).toEqual(expected)
  })
})
