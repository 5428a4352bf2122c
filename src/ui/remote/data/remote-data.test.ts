/*
 * Checks the data behind the remote views without rendering any: how failures are sorted and
 * worded, which connect state wins, how progress is read, how a noticed value lives and dies, and
 * what a cleanup toast says. Most cases call plain functions with the English translator. The
 * noticed value gets a hand-made source, whose answers and notices the test sets off one by one.
 */
import { expect, test, vi } from 'vitest'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import { translateToEnglish as t } from '#contract/messages/translator.ts'
import { unknownRemains } from '#common/remote/cleanup-report.ts'
import { cleanupReportToast } from './cleanup-report-toast.ts'
import { isGivenUp, isSshNetworkFailure, presentConnectFailure, sshPromptFailureMessage } from './connect-failures.ts'
import { deriveWindowConnectState, type ConnectRequestRecord } from './connect-state.ts'
import { createNoticedValue } from './noticed-value.ts'
import { toProgressRecord } from './window-values.ts'

const attic: ConnectionConfig = { id: 'c1', name: 'Attic', type: 'ssh', sshHost: 'attic' }
const debian: ConnectionConfig = { id: 'c2', name: 'Work', type: 'wsl', wslDistro: 'Debian' }

// The pattern wants spaces between its words and `connect` right behind a port, so the underscored
// text and the forwarded port don't match. A missing message and null are read as an empty text.
test.each([
  ['ssh: connect to host attic port 22: Connection refused', true],
  [{ message: 'ssh: Could not resolve hostname attic' }, true],
  [new Error('connect to attic: Connection timed out'), true],
  ['connection_timed_out', false],
  ['port 22: forwarded', false],
  [{ message: undefined }, false],
  [null, false],
])('%j is a failure of the network: %s', (failure, expected) => expect(isSshNetworkFailure(failure)).toBe(expected))

test('the first code that a text holds names the question that was not answered', () => {
  // The order is that of the list of codes, not of the text: `SSH_PASSWORD_CHANGE` stands second
  // here and still wins.
  expect(sshPromptFailureMessage('SSH_AUTH_NEEDED after SSH_PASSWORD_CHANGE', 'Attic', t)).toMatch(/^Attic wants a new/)
  expect(sshPromptFailureMessage('SSH_AUTH_NEEDED: no password', undefined, t)).toMatch(/^This machine asks/)
  expect(sshPromptFailureMessage('Connection refused', 'Attic', t)).toBeNull()
})

test.each([
  ['Linux', 'no password'],
  ['Win32', 'ssh-add'],
])('on %s, who is refused hears what Orvane can do there', (platform, advice) => {
  // `using` puts the real platform back when the test ends, so the next row starts clean.
  using _platform = vi.spyOn(navigator, 'platform', 'get').mockReturnValue(platform)
  const { detail } = presentConnectFailure(attic, 'me@attic: Permission denied (publickey,password).', t)
  expect(detail).toContain(advice)
})

const request = (of: Partial<ConnectRequestRecord>): ConnectRequestRecord => ({
  status: 'success',
  config: attic,
  submittedAt: 1,
  error: null,
  ...of,
})
/**
 * `of` is spread last, so a row can set another time or connection for its failure.
 */
const failed = (message: string, of: Partial<ConnectRequestRecord> = {}) =>
  request({ status: 'error', error: new Error(message), ...of })
/**
 * Not for the window itself, which is why the pending row below expects no progress, even though
 * the desktop reports an upload.
 */
const progress = { configId: 'c9', progress: { stage: 'uploading' }, ownWindow: false } as const
const byDesktop = { state: 'connecting', config: null, configId: 'c9', initiatedHere: false, forThisWindow: false }

// The row about forwarded ports also holds `Connection refused`. Its text starts with `The`, which
// is tested before the network patterns, so it is kept as the detail.
test.each<[string, ConnectRequestRecord[], typeof progress | null, object]>([
  ['nothing goes on', [], null, { state: 'idle' }],
  ['the desktop connects a window', [], progress, { ...byDesktop, progress: { stage: 'uploading' } }],
  [
    'a request of the page counts more than a later failure',
    [request({ status: 'pending' }), failed('no', { submittedAt: 9 })],
    progress,
    { state: 'connecting', configId: 'c1', progress: null, initiatedHere: true, forThisWindow: true },
  ],
  ['of two at the same time the later one counts', [failed('no'), request({})], null, { state: 'idle' }],
  ['a connect that was given up says nothing', [failed('This operation was aborted')], null, { state: 'idle' }],
  [
    'a question says by itself what happened',
    [failed('SSH_PROMPT_TIMEOUT: nobody')],
    null,
    { state: 'error', headline: t('remote.sshPrompt.timedOut'), detail: undefined, config: attic, at: 1 },
  ],
  [
    'what Orvane says by itself stays',
    [failed('The SSH server refuses to forward ports: Connection refused')],
    null,
    { state: 'error', detail: 'The SSH server refuses to forward ports: Connection refused' },
  ],
  [
    'a distribution that is gone is called by its own name',
    [failed('There is no distribution with the supplied name.', { config: debian })],
    null,
    {
      state: 'error',
      headline: 'Unable to connect to Work',
      detail: 'There is no WSL distribution Debian on this computer any more.',
      config: debian,
      at: 1,
    },
  ],
])('%s', (_name, requests, record, expected) => {
  // Compares only the keys that a row names, so a row may leave out the config or the headline.
  expect(deriveWindowConnectState(requests, record, t)).toMatchObject(expected)
})

test('a dismissed question and a cancelled connect are no failures, an aborted connection is one', () => {
  const given = ['the sign-in was cancelled', 'Operation cancelled', 'Aborted', 'Software caused connection abort']
  // `Aborted` counts only as the whole text, so the connection abort, which merely contains such a
  // word, stays a failure.
  expect(given.map(isGivenUp)).toEqual([true, true, true, false])
  // The phrase stands on the second line, and the pattern doesn't reach past a line break.
  expect(isGivenUp('The server did not start. Its log ends with:\nThis operation was aborted')).toBe(false)
})

test('progress in another form is none', () => {
  expect(toProgressRecord({ configId: 'c', progress: { stage: 'dreaming' } })).toBeNull()
  // A byte count that is no number is dropped while the stage is kept. Without `ownWindow` the
  // progress counts as this window's, and without an id the id is empty.
  expect(toProgressRecord({ progress: { stage: 'uploading', bytesDone: 'many' }, windowId: 3 })).toEqual({
    configId: '',
    progress: { stage: 'uploading' },
    ownWindow: true,
  })
})

test('a value of the desktop: what it tells counts more than what was asked, and the last reader forgets all', async () => {
  // Holds one entry for each read, so its length tells how often the source was asked.
  const answers: PromiseWithResolvers<number>[] = []
  const notices = new Set<(value: number) => void>()
  const value = createNoticedValue<number>({
    initial: 0,
    label: 'reading',
    open: () => ({
      read() {
        const answer = Promise.withResolvers<number>()
        answers.push(answer)
        return answer.promise
      },
      listen(listener) {
        notices.add(listener)
        return () => void notices.delete(listener)
      },
    }),
  })
  const heard = vi.fn<() => void>()
  // The same function is subscribed twice: both count as listeners, but only the first opens the
  // source.
  const [first, second] = [value.subscribe(heard), value.subscribe(heard)]
  notices.forEach((tell) => tell(1))
  // Comes after the notice has set 1, so the 2 is dropped.
  answers[0]!.resolve(2)
  await answers[0]!.promise
  // Two calls are one notice heard by two subscriptions; the late answer added none.
  expect([value.read(), heard.mock.calls.length]).toEqual([1, 2])
  first()
  // Leaving twice counts once. Otherwise the second listener would lose the source here.
  first()
  expect(notices.size).toBe(1)
  second()
  expect([value.read(), notices.size]).toEqual([0, 0])
  const again = value.subscribe(heard)
  // The value was forgotten with its last listener, so a new one asks again.
  expect(answers).toHaveLength(2)
  // A failed read settles on the initial value and still tells the listener, which makes the third
  // call.
  answers[1]!.reject(new Error('no'))
  await vi.waitFor(() => expect(heard).toHaveBeenCalledTimes(3))
  again()
})

test('what is left on a host is told for long enough to do it by hand', () => {
  const done = { status: 'ok' } as const
  const remains = { server: 'gone', data: 'gone', processes: 'gone', key: 'gone' } as const
  const report = { isRemoved: true, authorizedKeys: done, remains }
  // With all parts gone and no warning there is no message, no copy button and no duration.
  expect(cleanupReportToast(attic, report, t)).toEqual({ variant: 'success', title: 'Attic was removed' })
  // Whatever the steps have reported, what is there is named.
  const left = { ...report, remains: { ...remains, server: 'there', processes: 'unknown' } } as const
  expect(cleanupReportToast(attic, left, t)).toMatchObject({
    variant: 'warning',
    message: 'The server is still installed there.\nAgents or terminals may still run there.',
  })
  // When every part is unknown, a single sentence replaces the one for each part.
  expect(cleanupReportToast(attic, { ...report, remains: unknownRemains }, t).message).toContain('did not answer')
})
