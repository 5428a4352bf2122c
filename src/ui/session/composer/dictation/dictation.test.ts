/*
 * Checks the logic behind dictation without a page: the ledger of dictated phrases, the steps that
 * follow from a dictated text, the place where spoken words go, and the engines on offer. The
 * tests for steps and engines each start from a complete base value, `result` or `setup`, and
 * override just the fields that matter to a case.
 */
import { expect, test } from 'vitest'
import { createDictationLedger, type DictationOutcome } from '#ui/voice/dictation/dictation-ledger.ts'
import { voiceEngineOffers, type VoiceSetupState } from '#ui/voice/dictation/engine-offers.ts'
import { insertSpoken, planComposerCommand, type DictationResult } from './plan-command.ts'

/**
 * `next` is the whole draft after the insertion. Here it equals the phrase, as if the draft had
 * been empty.
 */
const append = (inserted: string): DictationOutcome => ({ kind: 'append', inserted, next: inserted })
const replace = (replaced: string, inserted: string): DictationOutcome => ({
  ...append(inserted),
  kind: 'replace',
  replaced,
})

/** Answers what the ledger holds. */
const createTestLedger = () => createDictationLedger((dictated) => dictated.map((heard) => ({ heard, written: '' })))

// A replaced text may span several records: 'two three' removes both phrases, and 'new' takes
// their place. 'other' matches no phrase, so 'new' is simply added.
test.each([
  { name: 'two phrases', replaced: 'two three', left: ['one', 'new'] },
  { name: 'the last phrase', replaced: 'three', left: ['one', 'two', 'new'] },
  { name: 'nothing recent', replaced: 'other', left: ['one', 'two', 'three', 'new'] },
])('a replacement of $name', ({ replaced, left }) => {
  const ledger = createTestLedger()
  for (const phrase of ['one', 'two', 'three']) ledger.record(append(phrase))
  ledger.record(replace(replaced, 'new'))
  expect(ledger.analyze('').map(({ heard }) => heard)).toEqual(left)
})

test('the ledger keeps the last twenty phrases, and each is learned from once', () => {
  const ledger = createTestLedger()
  // The 21st phrase pushes out '1', which leaves '2' to '21'. The blank phrase after the loop must
  // not count, or '2' would be gone as well.
  for (let phrase = 1; phrase <= 21; phrase++) ledger.record(append(`${phrase}`))
  ledger.record(append(' '))
  // Both are prepared before either is accepted, so they cover the same phrases. The first
  // `accept` uses them up, and the second gets none.
  const [first, second] = [ledger.prepare(''), ledger.prepare('')]
  expect(first.accept().map(({ heard }) => heard)).toEqual(Array.from({ length: 20 }, (_, place) => `${place + 2}`))
  expect(second.accept()).toEqual([])
  expect(ledger.isEmpty()).toBe(true)
})

/**
 * A finished dictation with everything permitted, which gives the longest plan for a text: change,
 * record, submit.
 */
const result: DictationResult = {
  outcome: append('text'),
  keepDraft: false,
  streaming: false,
  learn: true,
  submitOnStop: true,
  canAutoSubmit: true,
}
// While `streaming`, a text is never submitted, but a spoken 'send' is carried out and ends the
// stream first. `keepDraft` turns 'send' and 'clear' into no steps at all.
test.each<{ name: string; given: Partial<DictationResult>; steps: string[] }>([
  { name: 'a text', given: {}, steps: ['change', 'record', 'submit'] },
  { name: 'a text while more is heard', given: { streaming: true }, steps: ['change', 'record'] },
  { name: 'a text that stays', given: { keepDraft: true, learn: false }, steps: ['change'] },
  { name: 'send', given: { command: 'send', streaming: true }, steps: ['cancel-stream', 'command'] },
  { name: 'send while the draft stays', given: { command: 'send', keepDraft: true }, steps: [] },
  { name: 'clear while the draft stays', given: { command: 'clear', keepDraft: true }, steps: [] },
])('what follows from $name', ({ given, steps }) => {
  expect(planComposerCommand({ ...result, ...given }).map(({ kind }) => kind)).toEqual(steps)
})

// For 'In th' and 'In the', the old draft ends at 5 and the rest, 'e', continues a word. The place
// moves back to 3, the start of that word, which gives 'In spoken the'. A draft that no longer
// begins with the old text gets the words at its end, as does a missing `spokenInto`.
test.each([
  { name: 'an empty prompt', spokenInto: '', now: '', next: 'spoken' },
  { name: 'a text', spokenInto: 'First,', now: 'First,', next: 'First, spoken' },
  { name: 'a text that is typed on', spokenInto: 'First,', now: 'First, and th', next: 'First, spoken and th' },
  { name: 'the first words that are typed', spokenInto: '', now: 'and th', next: 'spoken and th' },
  { name: 'a text whose last word was being typed', spokenInto: 'In th', now: 'In the', next: 'In spoken the' },
  { name: 'a text that was changed', spokenInto: 'First,', now: 'Now, ', next: 'Now, spoken' },
  { name: 'a text while more is heard', spokenInto: undefined, now: 'First, and', next: 'First, and spoken' },
])('spoken words go into $name', ({ spokenInto, now, next }) => {
  expect(insertSpoken('spoken', now, spokenInto)).toBe(next)
})

const setup: VoiceSetupState = {
  gpuAdapter: 'fast',
  sizes: { parakeet: '600 MB', whisper: '80 MB' },
  parakeet: { applies: true, status: 'absent', download: null, busy: false },
  qwen: { available: true, statuses: { 'qwen3-asr-0.6b': 'absent' }, download: null, busy: false, suited: null },
  whisper: { setup: null, installedModel: null, unreadable: false, automatic: false },
}

test('engines that can be set up, the recommended one first', () => {
  // Writes each offer as a short string: '!' marks the recommended engine, ' off' one that can't
  // be chosen.
  const offersOf = (state: Partial<VoiceSetupState>, recommended: Parameters<typeof voiceEngineOffers>[1] = null) =>
    voiceEngineOffers({ ...setup, ...state }, recommended).map(
      ({ engine, recommended: isFirst, disabled }) => `${engine}${isFirst ? '!' : ''}${disabled ? ' off' : ''}`,
    )
  expect(offersOf({}, 'qwen3-asr-1.7b')).toEqual(['qwen3-asr-0.6b!', 'parakeet', 'whisper'])
  // Without a usable GPU, whisper comes first and is marked although nothing was recommended. An
  // explicit recommendation outranks that, as the next line shows.
  expect(offersOf({ gpuAdapter: 'unsupported' })).toEqual(['whisper!', 'parakeet', 'qwen3-asr-0.6b'])
  expect(offersOf({ gpuAdapter: 'unsupported' }, 'parakeet')[0]).toBe('parakeet!')
  const ready = { ...setup.qwen, statuses: { 'qwen3-asr-1.7b': 'ready' } }
  const installing = { ...setup.whisper, setup: { op: 'install', phase: 'downloading', percent: 4 } as const }
  // An engine with a ready model is no longer offered, while one that is being installed stays in
  // the list, disabled.
  expect(offersOf({ qwen: ready, whisper: installing })).toEqual(['parakeet', 'whisper off'])
})
