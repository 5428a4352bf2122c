/*
 * Checks the panel's rules as a table: each row lays a few inputs over the idle ones and names the
 * part of the result that matters.
 */
import { expect, test } from 'vitest'
import { checkPanelState } from './check-panel-state.ts'

type Inputs = Parameters<typeof checkPanelState>[0]
const idle: Inputs = {
  trial: null,
  error: null,
  model: 'ready',
  isReplyPlaying: false,
  isStartBlocked: false,
  canSpeak: true,
}

// Rows that combine two inputs pin down an order: a running trial beats a model that isn't ready,
// a finished one beats a playing reply, and a failure beats a finished one.
test.each<[string, Partial<Inputs>, object]>([
  ['at rest', {}, { detail: null, dictationAction: 'try', dictationDisabled: false, replyAction: 'play' }],
  ['without a model', { model: 'missing' }, { dictationDisabled: true, needsModel: true }],
  ['while it starts', { trial: 'loading', model: 'other' }, { dictationAction: 'cancel', dictationDisabled: false }],
  ['at its end', { trial: 'finishing' }, { dictationAction: 'stop', dictationDisabled: false, dictationBusy: true }],
  ['afterwards', { trial: 'done', isReplyPlaying: true }, { detail: 'done', dictationAction: 'again' }],
  ['after a failure', { trial: 'done', error: 'failed' }, { detail: 'failed', dictationAction: 'try' }],
  ['in silence', { canSpeak: false }, { replyDisabled: true }],
])('what can be tried %s', (_when, given, expected) => {
  expect(checkPanelState({ ...idle, ...given })).toMatchObject(expected)
})
