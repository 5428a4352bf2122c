import { z } from 'zod'
import { recordOf } from '#common/json/read.ts'
import type { ObservedSettings } from '#common/session/observed-settings.ts'
import type {
  ExternalTranscripts,
  FeedObservation,
  TranscriptFold,
} from '#backend/agents/adapters/members/transcripts.ts'
import type { RecordNotes } from '#backend/agents/conversations/told-record.ts'
import { PromptCacheFold } from './prompt-cache-fold.ts'
import { SpendFold } from './spend-fold.ts'

const amount = z.number().min(0)
const observedSchema = z.object({
  modelId: z.string().optional(),
  modeId: z.string().optional(),
  effortId: z.string().optional(),
  collaborationModeId: z.string().optional(),
  contextWindow: z.object({ usedTokens: amount, sizeTokens: amount, usedPercentage: amount }).optional(),
  cost: z.object({ amount, currency: z.string() }).optional(),
  rateLimits: z
    .array(z.object({ window: z.string(), usedPercentage: z.number(), resetsAt: z.number().nullable() }))
    .optional(),
  rateLimitsObservedAt: amount.optional(),
  settingsObservedAt: amount.optional(),
})

/** Reads an observation that comes back from storage: all of it, or null. */
export const parseObservedSettings = (value: unknown): ObservedSettings | null =>
  observedSchema.safeParse(value).data ?? null

const continuationSchema = z.object({
  pending: z.string().nullable(),
  reported: z.string().nullable(),
  baseline: z.int().min(0),
})

export interface ContinuationFold {
  /** The id under which the conversation goes on. */
  pending: string | null
  reported: string | null
  /** The offset before which continuations are history. Undefined until the file was first looked at. */
  baseline: number | undefined
}

/** All that is made of a transcript's records beside its updates. A fold is absent when the agent has nothing for it. */
export class TranscriptFolds {
  readonly #rules: ExternalTranscripts
  title: TranscriptFold<string | null> | undefined
  promptCache: PromptCacheFold | undefined
  spend: SpendFold | undefined
  observed: FeedObservation = {}
  /** The observations since they were last taken. */
  news: FeedObservation | undefined
  readonly touchedPaths = new Set<string>()
  continuation: ContinuationFold
  /** How far a restored title fold has seen the file: records before this place aren't given to it again. */
  titlePrefixEnd = 0

  constructor(rules: ExternalTranscripts, baseline: number | undefined) {
    this.#rules = rules
    this.title = rules.title?.create()
    this.promptCache = rules.observePromptCache && new PromptCacheFold()
    this.spend = rules.observeSpend && new SpendFold()
    this.continuation = { pending: null, reported: null, baseline }
  }

  /** Restores the folds. Null unless every part that the agent uses can be read. */
  static fromState(rules: ExternalTranscripts, value: unknown): TranscriptFolds | null {
    const state = recordOf(value)
    if (state?.v !== 1) return null
    const isSameObserver = state.observationVersion === (rules.observationVersion ?? 0)
    const title = rules.title?.fromState(state.title)
    const promptCache = rules.observePromptCache && PromptCacheFold.fromState(state.fold)
    const spend = rules.observeSpend && SpendFold.fromState(state.spend)
    const observed = rules.observe && (isSameObserver ? parseObservedSettings(state.observation) : null)
    const continuation = rules.continuation && (continuationSchema.safeParse(state.continuation).data ?? null)
    if (title === null || promptCache === null || spend === null || observed === null || continuation === null)
      return null
    const folds = Object.assign(new TranscriptFolds(rules, 0), { title, promptCache, spend })
    // The session that this feed reports to may not have heard of it.
    if (continuation) folds.continuation = { ...continuation, reported: null }
    if (observed && Object.keys(observed).length > 0) folds.observe(observed)
    return folds
  }

  /** Gives each fold what the record at this place tells. */
  accept({ titled, continuation: next, observed, touchedPaths = [], promptCache, spent }: RecordNotes, place: number) {
    const { title, continuation } = this
    if (titled !== undefined && place >= this.titlePrefixEnd && !title?.complete?.()) title?.accept(titled)
    if (next !== undefined && place >= (continuation.baseline ?? Infinity)) continuation.pending = next
    if (observed) this.observe(observed)
    for (const path of touchedPaths) this.touchedPaths.add(path)
    if (promptCache) this.promptCache?.accept(promptCache)
    if (spent) this.spend?.apply(spent)
  }

  observe(observation: FeedObservation): void {
    Object.assign(this.observed, observation)
    this.news = Object.assign(this.news ?? {}, observation)
  }

  toState() {
    const rules = this.#rules
    return {
      v: 1,
      fold: this.promptCache?.toState() ?? null,
      spend: this.spend?.toState() ?? null,
      observation: rules.observe ? { ...this.observed } : null,
      observationVersion: rules.observationVersion ?? 0,
      title: this.title?.toState() ?? null,
      continuation: rules.continuation ? { ...this.continuation } : null,
    }
  }
}
