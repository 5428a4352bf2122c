import { isRecord } from '#common/json/read.ts'
import { soundsAlike } from './accept-correction.ts'
import { hashText } from './hash-text.ts'
import type { Observation } from './pending-confirmations.ts'
import { comparisonKey } from './tokens.ts'

const pairStates = ['suggested', 'approved', 'dismissed'] as const

export interface HeardPair {
  heard: string
  /** The comparison key of the misheard phrase. No two terms have the same. */
  heardKey: string
  /** How often the person made this correction; at least 2. */
  confirmations: number
  lastConfirmedAt: number
  status: (typeof pairStates)[number]
}

export interface VocabularyTerm {
  /** The term as it is to be written. */
  term: string
  /** The person added it by hand. */
  manual: boolean
  updatedAt: number
  pairs: readonly HeardPair[]
}

export type Vocabulary = ReadonlyMap<string, VocabularyTerm>

const maxTerms = 200
const maxPairs = 12

export const normalizeTerm = (term: string): string => term.normalize('NFC').replace(/\s+/g, ' ').trim()
export const keyOfTerm = (term: string): string => hashText(comparisonKey(normalizeTerm(term)))
export const keyOfHeard = (heard: string): string => comparisonKey(normalizeTerm(heard))

/** Whether the person has added or approved the term, so that another spelling can't replace it. */
const isEstablished = ({ manual, pairs }: VocabularyTerm): boolean =>
  manual || pairs.some(({ status }) => status === 'approved')

/** Sorts approved pairs first, then those that were confirmed most often. */
const orderPairs = (pairs: readonly HeardPair[]): HeardPair[] =>
  pairs
    .toSorted(
      (one, other) =>
        Number(other.status === 'approved') - Number(one.status === 'approved') ||
        other.confirmations - one.confirmations ||
        other.lastConfirmedAt - one.lastConfirmedAt,
    )
    .slice(0, maxPairs)

/**
 * Removes misheard phrases from every term except their new `owner`, because a phrase belongs to one term. Pairs that
 * the person dismissed stay dismissed.
 */
function claimHeard(terms: Map<string, VocabularyTerm>, owner: string, heardKeys: ReadonlySet<string>): void {
  for (const [key, entry] of terms) {
    if (key === owner) continue
    const pairs = entry.pairs.filter(({ heardKey, status }) => status === 'dismissed' || !heardKeys.has(heardKey))
    if (pairs.length < entry.pairs.length) terms.set(key, { ...entry, pairs })
  }
}

/** Adds corrections that the person has made twice. */
export function recordConfirmations(
  vocabulary: Vocabulary,
  observations: readonly Observation[],
  now: number,
): Vocabulary {
  const meant = observations.flatMap((observation) => {
    const known = vocabulary.get(observation.key)
    const term = known && isEstablished(known) ? known.term : observation.term
    return term === observation.term || soundsAlike(observation.heard, term) ? [{ ...observation, term }] : []
  })
  if (meant.length === 0) return vocabulary
  const terms = new Map(vocabulary)
  const added = new Set<string>()
  for (const { key, term, heard, heardKey } of meant) {
    claimHeard(terms, key, new Set([heardKey]))
    const entry = terms.get(key)
    if (!entry) added.add(key)
    const { confirmations = 1, status = 'suggested' } = entry?.pairs.find((pair) => pair.heardKey === heardKey) ?? {}
    const pair: HeardPair = { heard, heardKey, confirmations: confirmations + 1, lastConfirmedAt: now, status }
    const others = entry?.pairs.filter((each) => each.heardKey !== heardKey) ?? []
    terms.set(key, { term, manual: entry?.manual ?? false, updatedAt: now, pairs: orderPairs([pair, ...others]) })
  }
  prune(terms, added, true)
  return terms
}

/** Drops the oldest terms above the limit. Terms that were just added go last. */
function prune(terms: Map<string, VocabularyTerm>, added: ReadonlySet<string>, protectsEstablished: boolean): void {
  const excess = terms.size - maxTerms
  if (excess <= 0) return
  const rankOf = (entry: VocabularyTerm) => (entry.manual ? 2 : isEstablished(entry) ? 1 : 0)
  const candidates = [...terms]
    .filter(([key, entry]) => !added.has(key) && !(protectsEstablished && isEstablished(entry)))
    .toSorted(([, one], [, other]) => rankOf(one) - rankOf(other) || one.updatedAt - other.updatedAt)
    .map(([key]) => key)
  for (const key of [...candidates, ...added].slice(0, excess)) terms.delete(key)
}

/** Approves suggested phrases: from now on they are written as the term. */
export function approvePairs(
  vocabulary: Vocabulary,
  key: string,
  heardKeys: ReadonlySet<string>,
  now: number,
): Vocabulary {
  const entry = vocabulary.get(key)
  const chosen = entry?.pairs.filter(({ heardKey }) => heardKeys.has(heardKey)) ?? []
  if (!entry || chosen.length === 0) return vocabulary
  const terms = new Map(vocabulary)
  claimHeard(terms, key, new Set(chosen.map(({ heardKey }) => heardKey)))
  const others = entry.pairs.filter((pair) => !chosen.includes(pair))
  const approved = chosen.map((pair): HeardPair => ({ ...pair, status: 'approved' }))
  terms.set(key, { ...entry, updatedAt: now, pairs: orderPairs([...approved, ...others]) })
  return terms
}

/** Dismisses suggested phrases. They stay in the record, so that they are never suggested again. */
export function dismissPairs(
  vocabulary: Vocabulary,
  key: string,
  heardKeys: ReadonlySet<string>,
  now: number,
): Vocabulary {
  const entry = vocabulary.get(key)
  if (!entry?.pairs.some(({ heardKey }) => heardKeys.has(heardKey))) return vocabulary
  const pairs = entry.pairs.map((pair): HeardPair =>
    heardKeys.has(pair.heardKey) ? { ...pair, status: 'dismissed' } : pair,
  )
  return new Map(vocabulary).set(key, { ...entry, updatedAt: now, pairs: orderPairs(pairs) })
}

/** Adds a word that the person typed into their vocabulary. */
export function addTerm(vocabulary: Vocabulary, given: string, now: number): Vocabulary {
  const term = normalizeTerm(given)
  if (term === '') return vocabulary
  const key = keyOfTerm(term)
  const terms = new Map(vocabulary).set(key, {
    term,
    manual: true,
    updatedAt: now,
    pairs: vocabulary.get(key)?.pairs ?? [],
  })
  prune(terms, new Set([key]), false)
  return terms
}

/** Removes a term with all phrases that were learned for it. */
export function removeTerm(vocabulary: Vocabulary, key: string): Vocabulary {
  const terms = new Map(vocabulary)
  return terms.delete(key) ? terms : vocabulary
}

export interface LearnedTerm {
  key: string
  term: string
  heard: readonly string[]
  heardKeys: readonly string[]
}

/** The terms that have misheard phrases, the latest first. */
export function listLearnedTerms(vocabulary: Vocabulary): LearnedTerm[] {
  return [...vocabulary]
    .map(([key, { term, pairs }]) => ({ key, term, pairs: pairs.filter(({ status }) => status !== 'dismissed') }))
    .filter(({ pairs }) => pairs.length > 0)
    .toSorted((one, other) => latest(other.pairs) - latest(one.pairs))
    .map(({ key, term, pairs }) => ({
      key,
      term,
      heard: pairs.map(({ heard }) => heard),
      heardKeys: pairs.map(({ heardKey }) => heardKey),
    }))
}

const latest = (pairs: readonly HeardPair[]) => Math.max(...pairs.map(({ lastConfirmedAt }) => lastConfirmedAt))

/** Parses one stored term. `changed` is true when the stored form had to be cleaned and should be written again. */
export function readStoredTerm(key: string, value: unknown): { entry: VocabularyTerm; changed: boolean } | undefined {
  if (!isRecord(value)) return undefined
  const { term: storedTerm, manual, updatedAt, pairs: storedPairs } = value
  if (typeof storedTerm !== 'string' || typeof manual !== 'boolean' || typeof updatedAt !== 'number') return undefined
  if (!Array.isArray(storedPairs)) return undefined
  const term = normalizeTerm(storedTerm)
  if (term === '' || keyOfTerm(term) !== key) return undefined

  const merged = new Map<string, HeardPair>()
  for (const pair of storedPairs.map(readPair)) {
    if (!pair || pair.confirmations < 2 || !soundsAlike(pair.heard, term)) continue
    const known = merged.get(pair.heardKey)
    merged.set(pair.heardKey, known && known.confirmations >= pair.confirmations ? known : pair)
  }
  const pairs = orderPairs([...merged.values()])
  if (!manual && pairs.length === 0) return undefined
  const isSame = (pair: HeardPair) =>
    storedPairs.some(
      (stored) =>
        isRecord(stored) &&
        stored.heard === pair.heard &&
        stored.heardKey === pair.heardKey &&
        stored.status === pair.status,
    )
  const changed = term !== storedTerm || pairs.length !== storedPairs.length || !pairs.every(isSame)
  return { entry: { term, manual, updatedAt, pairs }, changed }
}

function readPair(value: unknown): HeardPair | undefined {
  if (!isRecord(value) || typeof value.heard !== 'string') return undefined
  const { confirmations, lastConfirmedAt } = value
  const status = pairStates.find((known) => known === value.status)
  const heard = normalizeTerm(value.heard)
  if (!status || heard === '' || !Number.isInteger(confirmations) || typeof lastConfirmedAt !== 'number')
    return undefined
  return { heard, heardKey: keyOfHeard(heard), confirmations: Number(confirmations), lastConfirmedAt, status }
}
