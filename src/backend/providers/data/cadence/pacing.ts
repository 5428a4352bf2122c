import type { ProviderId } from '#common/providers/provider-ids.ts'

/** Bitbucket allows about a thousand requests an hour, and one list takes a request for each workspace and repository. */
const pacingIntervalsMs: Partial<Record<ProviderId, number>> = { bitbucket: 10 * 60_000 }

export const isPaced = (providerId: ProviderId): boolean => providerId in pacingIntervalsMs

export const isDueAt = (providerId: ProviderId, lastReadAt: number | undefined, now: number): boolean =>
  lastReadAt === undefined || now < lastReadAt || now - lastReadAt >= (pacingIntervalsMs[providerId] ?? 0)
