import { parseJson, recordOf } from '#common/json/read.ts'

export interface PullRequestActivityCursor {
  /** The time from which items are read, in whole seconds. */
  t: string
  /** The ids of items at or after `t` that were delivered already. */
  ids: string[]
}

export function parsePullRequestActivityCursor(text: string): PullRequestActivityCursor | undefined {
  if (!/^[\w-]+$/.test(text)) return undefined
  const { v, t, ids } = recordOf(parseJson(Buffer.from(text, 'base64url').toString())) ?? {}
  if (v !== 1 || typeof t !== 'string' || Number.isNaN(Date.parse(t))) return undefined
  return Array.isArray(ids) && ids.every((id) => typeof id === 'string') ? { t, ids } : undefined
}

export const formatActivityCursor = ({ t, ids }: PullRequestActivityCursor): string =>
  Buffer.from(JSON.stringify({ v: 1, t, ids })).toString('base64url')

export const secondOf = (time: string): number => Math.floor(Date.parse(time) / 1000)

export const cursorAt = (second: number, ids: Iterable<string>): PullRequestActivityCursor => ({
  t: new Date(second * 1000).toISOString().replace('.000Z', 'Z'),
  ids: [...new Set(ids)],
})
