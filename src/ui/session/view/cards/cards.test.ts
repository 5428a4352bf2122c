/*
 * Checks the rules that choose a session's status card, badge, sentence, buttons and failure texts
 * by calling plain functions, without rendering anything. The tables hand over only the fields
 * that matter, and `factsOf` and `failed` fill in a session whose process has ended and whose verb
 * is `restart`. Cards and sentences are compared by key, so rewording a message doesn't break
 * those rows, while the last test reads the English text. Rows that set several facts at once pin
 * down which of them wins.
 */
import { expect, test } from 'vitest'
import type { SessionRecord } from '#common/session/record.ts'
import { translateToEnglish as t } from '#contract/messages/translator.ts'
import { sessionCardActions, sessionCardBadge, sessionCardSentence, type SessionCardFacts } from './card-facts.ts'
import { knownFailureOf } from './known-failure.ts'
import { modelUnavailableText } from './model-unavailable.ts'
import { sessionStatusCard } from './status-card.ts'

/**
 * Used in the rows where a retry or a running turn has to win over an error, so no expected key
 * comes from it.
 */
const lastError = { code: 'overloaded', message: 'Try later' }
const turnRetry = { phase: 'pending', attempt: 1, maxAttempts: 3, nextRetryAt: '' } as const

// In these keys `s` is the session's id. The number at the end is `lastStateChangeAt`, or 0 for a
// record without one, as in `err:s:Odd:5` and `dormant:s:0`. The message `Odd` stands in the key
// because the error's code is empty.
test.each<{ name: string; session: Partial<SessionRecord>; key: string | undefined }>([
  {
    name: 'a retry hides the error of a running turn',
    session: { state: 'running', retrying: {}, lastError },
    key: 'retrying:s',
  },
  { name: 'a running turn has nothing else to tell', session: { state: 'running', lastError }, key: undefined },
  { name: 'a planned retry hides the error', session: { state: 'errored', turnRetry, lastError }, key: 'turnRetry:s' },
  {
    name: 'errors without a code differ by what they say',
    session: { state: 'disconnected', lastError: { code: '', message: 'Odd' }, lastStateChangeAt: 5 },
    key: 'err:s:Odd:5',
  },
  { name: 'without an error a session merely rests', session: { state: 'disconnected' }, key: 'dormant:s:0' },
  {
    name: 'a turn that met a limit',
    session: { state: 'idle', lastStopReason: 'max_tokens' },
    key: 'sr:s:max_tokens:0',
  },
  { name: 'a turn that ended well', session: { state: 'idle', lastStopReason: 'end_turn' }, key: undefined },
])('$name', ({ session, key }) => {
  expect(sessionStatusCard({ id: 's', ...session } as SessionRecord)?.key).toBe(key)
})

const factsOf = (more: Partial<SessionCardFacts>): SessionCardFacts => ({
  state: 'process-ended',
  verb: 'restart',
  ...more,
})
/**
 * `more` is spread after `lastError`, so a row can replace the whole error, as the
 * `orbiter_start_failed` row does to add its cause.
 */
const failed = (code: string, more: Partial<SessionCardFacts> = {}) =>
  factsOf({ lastError: { code, message: '' }, ...more })

test('a folder that Orvane removed is no failure', () => {
  const facts = failed('worktree_missing')
  expect(sessionCardBadge(facts, 'process-ended')).toMatchObject({ tone: 'danger', dot: 'solid' })
  // The fourth argument only has to be truthy, so an empty object is enough to stand for a removed
  // folder.
  expect(sessionCardBadge(facts, 'process-ended', false, {})).toMatchObject({ tone: 'neutral', dot: 'hollow' })
  // The badge follows the state passed as an argument: `facts` itself still says `process-ended`.
  expect(sessionCardBadge(facts, 'dormant')).toBeNull()
})

// The order of the checks matters here: an archived home comes first, then the organisation's
// block, then the error. In the last row, code `x` has no sentence of its own, so `hostCode`
// decides, and that sentence carries no key.
test.each([
  {
    name: 'the cause of a failed host',
    facts: failed('orbiter_start_failed', {
      lastError: { code: 'orbiter_start_failed', message: '', orbiter: { cause: 'blocked' } },
    }),
    key: 'agent.error.orbiterBlocked',
  },
  {
    name: 'an agent outside of the sandbox',
    facts: failed('previous_process_running', { hostBridgedStop: true }),
    key: 'agent.error.previousProcessRunningHost',
  },
  {
    name: 'a removed home comes before everything',
    facts: failed('auth_failed', { restoresArchivedHome: true, homeKind: 'folder' }),
    key: 'session.card.sentence.archivedFolderRemoved',
  },
  {
    name: 'an organisation comes before a failure',
    facts: failed('auth_failed', { launchBlocked: true }),
    key: 'agent.error.blockedByOrg',
  },
  {
    name: 'a model that is missing',
    facts: factsOf({ lastError: { code: 'x', message: '', hostCode: 'model_unavailable' } }),
    key: undefined,
  },
])('$name decides the sentence', ({ facts, key }) => {
  expect(sessionCardSentence(facts)?.key).toBe(key)
})

// A known `hostCode` decides before the message is read, so `context_limit` is enough beside the
// message `No`. `auth_failed` already names its failure, so its message is ignored even though the
// wording would match.
test.each([
  { code: 'program_error', message: 'API Error: Prompt is too long', known: 'contextFull' },
  { code: 'program_error', message: 'Your input exceeds the context window of this model.', known: 'contextFull' },
  { code: 'program_error', hostCode: 'context_limit', message: 'No', known: 'contextFull' },
  { code: 'program_error', message: 'Selected model is at capacity. Try another.', known: 'modelCapacity' },
  { code: 'program_error', message: 'This appears to violate our Usage Policy', known: 'policyRefused' },
  { code: 'program_error', message: 'The context was lost', known: undefined },
  { code: 'auth_failed', message: 'Prompt is too long', known: undefined },
])('"$message" with $code is known as $known', ({ known, ...error }) => {
  expect(knownFailureOf(error)).toBe(known)
})

test('a session that merely rests needs no sentence', () => {
  expect(sessionCardSentence(factsOf({ state: 'dormant', verb: 'resume' }))).toBeNull()
})

// A block is checked first, then an unconfirmed stop, then the recovery. For the lost
// conversation, `resumesReclaimedHome` removes the second button; without it the result would be
// `recover`, `start-new`.
test.each<{ name: string; facts: SessionCardFacts; actions: string[] }>([
  {
    name: 'a blocked import',
    facts: factsOf({ launchBlocked: true, unconfirmedImport: true, verb: 'delete' }),
    actions: ['discard'],
  },
  { name: 'a blocked session', facts: factsOf({ launchBlocked: true }), actions: ['archive'] },
  { name: 'an unconfirmed stop', facts: factsOf({ hostBridgedStop: true }), actions: ['resume-anyway'] },
  { name: 'nothing to recover', facts: factsOf({ recoveryAction: 'none' }), actions: ['restart'] },
  {
    name: 'a sign-in, which may have happened elsewhere',
    facts: factsOf({ recoveryAction: 'sign-in' }),
    actions: ['recover', 'restart'],
  },
  { name: 'another recovery', facts: factsOf({ recoveryAction: 'remake-folder' }), actions: ['recover'] },
  {
    name: 'a recovery that can be left out',
    facts: factsOf({ recoveryAction: 'remake-folder', offersResumeAnyway: true }),
    actions: ['resume-anyway', 'recover'],
  },
  {
    name: 'a lost conversation in a worktree that is gone',
    facts: factsOf({ recoveryAction: 'remake-folder', verb: 'start-new', resumesReclaimedHome: true }),
    actions: ['recover'],
  },
  {
    name: 'a session to put away',
    facts: factsOf({ state: 'dormant', verb: 'archive' }),
    actions: ['start-new', 'archive'],
  },
])('$name offers $actions', ({ facts, actions }) => {
  // The order of the ids counts, since it is the order of the buttons; the variants aren't
  // compared.
  expect(sessionCardActions(facts).map(({ id }) => id)).toEqual(actions)
})

test('a missing model names the variables that lead there', () => {
  const detail = { source: 'environment', kind: 'gateway', target: 'proxy.example', variable: 'BASE' } as const
  expect(modelUnavailableText(t, detail, 'One')).toContain('Remove BASE from your shell profile')
  // `removeVariables` replaces `variable` in the advice, so BASE isn't in the list; without it,
  // the list is just BASE.
  expect(modelUnavailableText(t, { ...detail, removeVariables: ['A', 'B', 'C'] }, 'One')).toContain(
    'Remove A, B, and C from',
  )
  expect(modelUnavailableText(t, undefined, 'One')).toContain('Pick another model.')
})
