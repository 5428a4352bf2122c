import { normalizeUsedPercentage, planWindowMs, type UsageSnapshot, type UsageWindow } from '#common/agents/usage.ts'
import { finiteNumberOf, recordOf, recordsOf, textOf, type JsonRecord } from '#common/json/read.ts'

/** Turns the answers of the quota service into usage. Each window counts for some models only, and so has a label. */

const longestLabel = 64
const trimmed = (value: unknown) => textOf(value)?.trim() || undefined

export function readCredits(answer: JsonRecord): Pick<UsageSnapshot, 'usedCredits' | 'planBalance'> | undefined {
  const monthly = finiteNumberOf(recordOf(answer.planInfo)?.monthlyPromptCredits) ?? 0
  const remaining = finiteNumberOf(answer.availablePromptCredits) ?? -1
  if (monthly <= 0 || remaining < 0) return undefined
  return {
    usedCredits: Math.max(0, monthly - remaining),
    planBalance: { planName: null, remaining, includedPerCycle: monthly, unit: 'credits' },
  }
}

/** How much of a bucket is used. Undefined when it gives no fraction, or when its window is over. */
function useOf({ remainingFraction, resetTime }: JsonRecord, now: number) {
  const [fraction, resetAt] = [finiteNumberOf(remainingFraction), Date.parse(textOf(resetTime) ?? '')]
  return fraction !== undefined && resetAt > now
    ? { usedPct: normalizeUsedPercentage((1 - fraction) * 100), resetAt }
    : undefined
}

function spanOf(window: unknown): { kind: string; durationMs: number | null; name?: string } {
  if (window === '5h') return { kind: '5h', durationMs: planWindowMs['5h'], name: '5-hour' }
  return window === 'weekly'
    ? { kind: '7d', durationMs: planWindowMs['7d'], name: 'Weekly' }
    : { kind: 'cycle', durationMs: null }
}

export function readModelQuotas(models: unknown, now: number): UsageWindow[] {
  return Object.entries(recordOf(models) ?? {}).flatMap(([key, value]) => {
    const model = recordOf(value) ?? {}
    const name = trimmed(model.displayName ?? key)
    // The service leaves out a fraction of 0.
    const [cycle, weekly] = [model.quotaInfo, model.weeklyQuotaInfo].map((quota) =>
      useOf({ remainingFraction: 0, ...recordOf(quota) }, now),
    )
    if (!name) return []
    const label = name.slice(0, longestLabel)
    const weeklyLabel = cycle ? `${name.slice(0, 55)} · Weekly` : label
    return [
      ...(cycle ? [{ kind: 'cycle', label, ...cycle, durationMs: null }] : []),
      ...(weekly ? [{ kind: '7d', label: weeklyLabel, ...weekly, durationMs: planWindowMs['7d'] }] : []),
    ]
  })
}

/** The usage windows of all groups. Where several buckets have the same key, the most used one counts. */
export function readGroupedBuckets(answer: JsonRecord, now: number): UsageWindow[] {
  const windows = new Map<string, UsageWindow>()
  for (const group of recordsOf(answer.groups)) {
    for (const bucket of recordsOf(group.buckets)) {
      const use = !bucket.disabled && useOf(bucket, now)
      if (!use) continue
      const { name = trimmed(bucket.displayName) ?? 'Limit', ...span } = spanOf(bucket.window)
      const prefix = trimmed(group.displayName) ?? trimmed(bucket.bucketId) ?? 'Models'
      const key = trimmed(bucket.bucketId) ?? `${prefix}\0${name}`
      if (use.usedPct > (windows.get(key)?.usedPct ?? -1))
        windows.set(key, { ...span, label: `${prefix} · ${name}`.slice(0, 128), ...use })
    }
  }
  return [...windows.values()]
}

export function readModelBuckets(answer: JsonRecord, now: number): UsageWindow[] {
  const usable = recordsOf(answer.buckets).filter(
    (one) => textOf(one.modelId) && finiteNumberOf(one.remainingFraction) !== undefined,
  )
  const byKey = Map.groupBy(usable, ({ modelId, window }) => `${modelId as string}\0${textOf(window) ?? ''}`)
  const kept = [...byKey.values()].flatMap((buckets) => {
    const lowest = buckets.reduce((low, one) =>
      Number(one.remainingFraction) < Number(low.remainingFraction) ? one : low,
    )
    const [use, window] = [useOf(lowest, now), textOf(lowest.window)]
    const span = window
      ? { name: window.slice(0, 16), ...spanOf(window) }
      : { kind: '7d', durationMs: null, name: 'Weekly' }
    return use ? { model: lowest.modelId as string, ...span, ...use } : []
  })
  return kept.map(({ model, name, ...window }) => {
    const suffix = kept.filter((other) => other.model === model).length > 1 ? ` · ${name}` : ''
    return { ...window, label: model.slice(0, longestLabel - suffix.length) + suffix }
  })
}
