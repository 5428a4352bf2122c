/*
 * Turns the difference between a dictated text and the text that was sent into correction pairs,
 * and pairs that recur into vocabulary entries. Finding pairs keeps no state. The learner holds
 * the corrections seen once in memory and reads and writes the store only for those that are
 * confirmed.
 */
import type { HeardAndWritten } from '../dictation/dictation-ledger.ts'
import { acceptCorrection } from './accept-correction.ts'
import { alignTokens, splitEditRegions } from './edit-regions.ts'
import { createPendingConfirmations, type Observation } from './pending-confirmations.ts'
import { joinKeys, tokenizeForLearning } from './tokens.ts'
import { keyOfHeard, keyOfTerm, normalizeTerm, recordConfirmations, type Vocabulary } from './vocabulary.ts'

/** Longer texts were read out or pasted, and comparing them would take long. */
const maxTokens = { heard: 400, written: 5000 }

/** Finds the words that the person corrected in dictated texts before sending them. */
export function heardVersusWritten(dictated: readonly string[], text: string): HeardAndWritten[] {
  const written = tokenizeForLearning(text)
  if (written.length > maxTokens.written) return []
  const found = new Map<string, HeardAndWritten>()
  for (const entry of dictated) {
    const heard = tokenizeForLearning(entry)
    // Equal keys mean that at most case, punctuation or spacing was changed, so there is no word
    // to learn.
    if (heard.length > maxTokens.heard || joinKeys(heard) === joinKeys(written)) continue
    for (const region of splitEditRegions(heard, written, alignTokens(heard, written))) {
      const correction = acceptCorrection(region)
      // Equal corrections from several entries must collapse into one, or `learn` would take the
      // second for a repetition and confirm it at once.
      if (correction) found.set(JSON.stringify(correction), correction)
    }
  }
  return [...found.values()]
}

export interface VocabularyStore {
  read: () => Promise<Vocabulary>
  write: (vocabulary: Vocabulary) => Promise<unknown>
  now: () => number
  /** Called with new phrases that the person can approve. */
  onSuggested: (terms: readonly string[]) => void
}

/** Learns from corrections. A correction that is made a second time becomes a suggestion. */
export function createVocabularyLearner({ read, write, now, onSuggested }: VocabularyStore) {
  const pending = createPendingConfirmations()
  return {
    forgetTerm: (key: string) => pending.forgetTerm(key),
    clear: () => pending.clear(),
    async learn(pairs: readonly HeardAndWritten[]): Promise<void> {
      // `confirm` changes the pending set as it answers, so it has to run exactly once for each
      // pair.
      const confirmed = pairs.map(toObservation).filter((observation) => pending.confirm(observation))
      if (confirmed.length === 0) return
      // Taken before the read, so that a `clear` or `forgetTerm` during the wait is noticed and
      // nothing is written.
      const generation = pending.generation()
      const known = await read()
      if (generation !== pending.generation()) return
      const next = recordConfirmations(known, confirmed, now())
      // `recordConfirmations` hands back the same map when it kept no observation, so comparing
      // identity is enough.
      if (next === known) return
      await write(next)
      // Later confirmations find the pair in `known` already and don't announce it again.
      const isNew = ({ key, heardKey }: Observation) =>
        next.get(key)?.pairs.some((pair) => pair.heardKey === heardKey && pair.status === 'suggested') &&
        !known.get(key)?.pairs.some((pair) => pair.heardKey === heardKey)
      const terms = new Set(confirmed.filter(isNew).map(({ key }) => next.get(key)!.term))
      if (terms.size > 0) onSuggested([...terms])
    },
  }
}

const toObservation = ({ heard, written }: HeardAndWritten): Observation => ({
  key: keyOfTerm(written),
  term: normalizeTerm(written),
  heard: normalizeTerm(heard),
  heardKey: keyOfHeard(heard),
})
