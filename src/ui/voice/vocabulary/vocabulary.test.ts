/*
 * Exercises the path from dictated text to vocabulary: splitting into words, aligning, remembering
 * a correction once, recording it the second time, and cleaning what was stored. The pure
 * functions are called with fixed times, and the learner gets a store that lives in a variable, so
 * no test needs a page or real storage.
 */
import { expect, test } from 'vitest'
import { alignTokens, editDistance } from './edit-regions.ts'
import { hashText } from './hash-text.ts'
import { createVocabularyLearner, heardVersusWritten } from './learner.ts'
import { createPendingConfirmations } from './pending-confirmations.ts'
import { tokenizeForLearning } from './tokens.ts'
import {
  addTerm,
  approvePairs,
  dismissPairs,
  keyOfTerm,
  listLearnedTerms,
  readStoredTerm,
  recordConfirmations,
  type Vocabulary,
} from './vocabulary.ts'

// The last hyphen is dropped because a sign joins only with a word character on both sides. “Then”
// starts a sentence because the text between it and the word before contains a full stop.
test('linked words are one, and quotes and brackets belong to none', () => {
  const tokens = tokenizeForLearning('Fix “use-state” in (src/app.ts). Then it’s done-')
  expect(tokens.map(({ text }) => text)).toEqual(['Fix', 'use-state', 'in', 'src/app.ts', 'Then', 'it’s', 'done'])
  expect(tokens.filter(({ sentenceStart }) => sentenceStart).map(({ text }) => text)).toEqual(['Fix', 'Then'])
})

test('known values of the distance and of the key', () => {
  // Two letters are replaced (k by s, e by i) and a g is added.
  expect(editDistance('kitten', 'sitting')).toBe(3)
  expect(editDistance('', 'four')).toBe(4)
  // Terms are stored under this hash, and `readStoredTerm` drops an entry whose key doesn't match,
  // so a changed hash would lose stored words.
  expect(hashText('a')).toBe((7929297801672961).toString(36))
  expect(hashText('b')).toBe((8684336938537663).toString(36))
  expect(alignTokens(tokenizeForLearning('one two'), tokenizeForLearning('three four'))).toEqual([])
})

// Rows without a fourth element expect nothing. In the second row “fails” is the only anchor, so
// the window before it is “why kubectl”; “kubectl” alone fits best, with 5 edits in 10 characters.
// Capital letters end at the comparison of keys, and “nothing in common” has no anchor. The other
// rows without a pair do yield a region, which `acceptCorrection` turns down.
test.each([
  ['a misheard word', 'deploy it with cube cuddle today', 'deploy it with kubectl today', ['cube cuddle', 'kubectl']],
  ['beside words that were typed', 'cube cuddle fails', 'Please look why kubectl fails', ['cube cuddle', 'kubectl']],
  ['at the end', 'store it in post grass', 'store it in Postgres, please', ['post grass', 'Postgres']],
  ['another word', 'delete the old branch', 'delete the new branch'],
  ['an inflection', 'run the test now', 'run the tests now'],
  ['other numbers', 'wait 30 seconds', 'wait 31 seconds'],
  ['capital letters', 'open github now', 'open GitHub now'],
  ['nothing in common', 'good morning', 'Refactor the parser'],
])('what is learned from %s', (_what, heard, written, pair?: string[]) => {
  expect(heardVersusWritten([heard], written)).toEqual(pair ? [{ heard: pair[0], written: pair[1] }] : [])
})

test('a correction counts when it is made twice, and then must be made twice again', () => {
  const pending = createPendingConfirmations(2)
  const seen = (key: string, heardKey = 'cube') => pending.confirm({ key, term: key, heard: heardKey, heardKey })
  // A confirmed correction is taken out of the pending set, so the third call starts over.
  expect([seen('a'), seen('a'), seen('a'), seen('a')]).toEqual([false, true, false, true])
  // The phrase now stands for another term.
  expect([seen('a'), seen('b'), seen('a')]).toEqual([false, false, false])
  // Only “a” is pending before this line. With room for two, “d” pushes it out as the oldest, so
  // it counts as new again.
  expect([seen('c', '1'), seen('d', '2'), seen('a')]).toEqual([false, false, false])
})

const observe = (term: string, heard: string) => ({ key: keyOfTerm(term), term, heard, heardKey: heard })
const none: Vocabulary = new Map()

test('a phrase belongs to one term, unless it was dismissed there', () => {
  const first = recordConfirmations(none, [observe('Postgres', 'post grass')], 1)
  // A new pair starts at 2, since it is recorded only when made twice; this call raises it to 3.
  const again = recordConfirmations(first, [observe('Postgres', 'post grass')], 2)
  expect(again.get(keyOfTerm('Postgres'))?.pairs).toMatchObject([{ confirmations: 3, status: 'suggested' }])

  // The two spellings have different keys. Postgres loses its only pair and stays in the map
  // without one, so the list leaves it out.
  const moved = recordConfirmations(again, [observe('PostGrass', 'post grass')], 3)
  expect(listLearnedTerms(moved).map(({ term }) => term)).toEqual(['PostGrass'])

  const dismissed = dismissPairs(again, keyOfTerm('Postgres'), new Set(['post grass']), 3)
  // A dismissed pair isn't taken from its old term, so the record of the dismissal survives while
  // the phrase serves another term.
  const kept = recordConfirmations(dismissed, [observe('PostGrass', 'post grass')], 4)
  expect(kept.get(keyOfTerm('Postgres'))?.pairs).toHaveLength(1)
  expect(listLearnedTerms(kept).map(({ term }) => term)).toEqual(['PostGrass'])
})

test('a full vocabulary gives up its oldest ordinary term, and never one that the person stands behind', () => {
  const names = Array.from({ length: 200 }, (_, index) => `term${index}`)
  const fill = (isApproved: boolean) =>
    names.reduce<Vocabulary>((known, name, now) => {
      // The index serves as the time, which makes `term0` the oldest.
      const next = recordConfirmations(known, [observe(name, `${name}x`)], now)
      return isApproved ? approvePairs(next, keyOfTerm(name), new Set([`${name}x`]), now) : next
    }, none)
  const grown = recordConfirmations(fill(false), [observe('newest', 'newist')], 500)
  expect([grown.size, grown.has(keyOfTerm('term0')), grown.has(keyOfTerm('newest'))]).toEqual([200, false, true])
  // With every older term approved, the only one left to drop is the newcomer itself.
  const full = recordConfirmations(fill(true), [observe('newest', 'newist')], 500)
  expect([full.size, full.has(keyOfTerm('term0')), full.has(keyOfTerm('newest'))]).toEqual([200, true, false])
  // A word added by hand may displace even approved terms, because `addTerm` prunes without
  // protecting them.
  expect(addTerm(fill(true), 'mine', 500).has(keyOfTerm('mine'))).toBe(true)
})

test('a stored term is cleaned, or dropped', () => {
  const pair = { heard: 'post grass', heardKey: 'post grass', confirmations: 2, lastConfirmedAt: 1, status: 'approved' }
  const stored = { term: 'Postgres', manual: false, updatedAt: 1, pairs: [pair] }
  const key = keyOfTerm('Postgres')
  expect(readStoredTerm(key, stored)).toEqual({ entry: stored, changed: false })
  expect(readStoredTerm('other', stored)).toBeUndefined()
  // A pair needs at least 2 confirmations, and a term that is neither manual nor has a pair left
  // is dropped.
  expect(readStoredTerm(key, { ...stored, pairs: [{ ...pair, confirmations: 1 }] })).toBeUndefined()
  // The heard key is derived anew from “elephant”, so it can't match the stored one, and the entry
  // has to be written again.
  expect(readStoredTerm(key, { ...stored, pairs: [pair, { ...pair, heard: 'elephant' }] })?.changed).toBe(true)
})

test('the learner suggests a term once, and drops what was under way when it was cleared', async () => {
  let stored = none
  const suggested: string[] = []
  const learner = createVocabularyLearner({
    read: async () => stored,
    write: async (next) => void (stored = next),
    now: () => 1,
    onSuggested: (terms) => suggested.push(...terms),
  })
  const pairs = [{ heard: 'cube cuddle', written: 'kubectl' }]
  // The first and third rounds are only remembered. The second records the pair and suggests it;
  // the fourth merely raises its count.
  for (let time = 0; time < 4; time++) await learner.learn(pairs)
  expect(suggested).toEqual(['kubectl'])
  expect(listLearnedTerms(stored)).toMatchObject([{ term: 'kubectl', heard: ['cube cuddle'] }])

  stored = none
  await learner.learn(pairs)
  // Not awaited: the call runs up to its read, having noted the generation, and `clear` then
  // raises that number before the read resolves.
  const late = learner.learn(pairs)
  learner.clear()
  await late
  expect(stored).toBe(none)

  // Whoever deletes a word has thought better of what they corrected once, too.
  await learner.learn(pairs)
  learner.forgetTerm(keyOfTerm('kubectl'))
  // Counts as the first time again, because `forgetTerm` dropped the pending correction; the call
  // after it is the second.
  await learner.learn(pairs)
  expect(stored).toBe(none)
  await learner.learn(pairs)
  expect(stored.size).toBe(1)
})
