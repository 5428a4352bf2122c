/*
 * Turns transcript records into the events by which the use of the prompt cache can be followed:
 * starts of turns, requests with their token counts, and the settings of requests.
 * `promptCacheEventOf` sorts records by type and hands them to a builder, which returns undefined
 * when there is nothing to tell. `diffRequestSettings` then compares two sets of settings, which
 * are kept as plain strings for this.
 */
import { isText } from '#common/json/checks.ts'
import { finiteNumberOf, isRecord, listOf, recordOf, textOf, type JsonRecord } from '#common/json/read.ts'
import { withoutUndefined } from '#common/json/without-undefined.ts'
import type { PromptCacheEvent } from '#backend/agents/adapters/members/transcripts.ts'
import { blocksOf, contentOf, stableText, stringOf } from './records.ts'

/**
 * A missing, non-finite or negative count becomes 0, so that sums stay valid.
 */
export const tokensOf = (value: unknown) => Math.max(0, finiteNumberOf(value) ?? 0)

/** One answer is written as several records, which all carry this id. */
export const requestIdOf = (record: JsonRecord) => textOf(recordOf(record.message)?.id) ?? textOf(record.requestId)

export const inputTokensOf = (usage: JsonRecord) => ({
  input: tokensOf(usage.input_tokens),
  cacheRead: tokensOf(usage.cache_read_input_tokens),
  cacheWrite: tokensOf(usage.cache_creation_input_tokens),
})

export function promptCacheEventOf(record: unknown): PromptCacheEvent | undefined {
  // Records of sub-agents are left out.
  if (!isRecord(record) || record.isSidechain) return undefined
  switch (record.type) {
    case 'api-request':
      return requestSettingsOf(record.params)
    case 'system':
      return record.subtype === 'compact_boundary' ? { kind: 'turn-start', compaction: true } : undefined
    case 'user': {
      const content = contentOf(record)
      // Tool results are also stored as `user` records. A list that holds one starts no turn, nor
      // does an empty list.
      const isPrompt = isText(content) || (listOf(content).length > 0 && blocksOf(record, 'tool_result').length === 0)
      return isPrompt && !record.isMeta ? { kind: 'turn-start' } : undefined
    }
    case 'assistant':
      return requestOf(record)
    default:
      return undefined
  }
}

function requestOf(record: JsonRecord): PromptCacheEvent | undefined {
  const usage = recordOf(recordOf(record.message)?.usage)
  const id = requestIdOf(record)
  if (!usage || !id || !isText(record.timestamp)) return undefined
  const tokens = inputTokensOf(usage)
  // A record without any input tokens tells nothing about the cache.
  if (tokens.input + tokens.cacheRead + tokens.cacheWrite === 0) return undefined
  const written = recordOf(usage.cache_creation)
  // When both lifetimes were written, the shorter is the lifetime and the longer the maximum:
  // counts of 100 and 200 give 5 and 60 minutes. With the hour alone it is 60, without a maximum;
  // with neither, both fields are left out.
  const forMinutes = tokensOf(written?.ephemeral_5m_input_tokens) > 0
  const forAnHour = tokensOf(written?.ephemeral_1h_input_tokens) > 0
  return {
    kind: 'request',
    id,
    at: record.timestamp,
    ...tokens,
    ...((forMinutes || forAnHour) && { lifetimeMinutes: forMinutes ? 5 : 60 }),
    ...(forMinutes && forAnHour && { lifetimeMaxMinutes: 60 }),
  }
}

export function requestSettingsOf(params: unknown): PromptCacheEvent | undefined {
  if (!isRecord(params)) return undefined
  // Undefined must stay undefined here, as `stableText` would make it the text `null` and the
  // setting would seem present.
  const whole = (value: unknown) => (value === undefined ? undefined : stableText(value))
  // The betas are sorted, so that another order alone is no change.
  const settings = withoutUndefined({
    model: stringOf(params.model),
    betas: Array.isArray(params.betas) ? params.betas.filter(isText).toSorted().join(',') : undefined,
    thinking: whole(params.thinking),
    context_management: whole(params.context_management),
    effort: stringOf(recordOf(params.output_config)?.effort),
    max_tokens: finiteNumberOf(params.max_tokens)?.toString(),
  })
  return Object.keys(settings).length > 0 ? { kind: 'request-settings', settings } : undefined
}

/**
 * The settings of a request that changed. Of the list `betas`, `before` holds what was taken out and `after` what was
 * added.
 */
export function diffRequestSettings(earlier: Record<string, string>, later: Record<string, string>) {
  // Going from `a,b` to `b,c` gives `a` as `before` and `c` as `after`. The empty name is excluded
  // because splitting an empty list yields one.
  const onlyIn = (list: string, other: string) =>
    [...new Set(list.split(',')).difference(new Set(['', ...other.split(',')]))].join(',')
  return Object.keys({ ...earlier, ...later })
    .toSorted()
    .flatMap((name) => {
      // A setting that only one side has is compared with an empty text, and so shows up as added
      // or removed.
      const [before, after] = [earlier[name] ?? '', later[name] ?? '']
      if (before === after) return []
      if (name === 'betas') return { name, before: onlyIn(before, after), after: onlyIn(after, before) }
      return { name, before, after }
    })
}
