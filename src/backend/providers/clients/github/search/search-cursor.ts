import { createHash } from 'node:crypto'
import { z } from 'zod'
import { parseJson } from '#common/json/read.ts'
import { ForeignCursorError } from '#backend/providers/clients/facade/search-cursors.ts'

const position = z.object({
  after: z.string().optional(),
  /** A qualifier that narrows the search to results beyond the most that GitHub serves for one search. */
  slide: z
    .string()
    .regex(/^(created|updated):[<>]=[\dT:Z-]+$/)
    .optional(),
  /** How many results with this qualifier were read. */
  read: z.number(),
})

const cursorShape = z.object({
  key: z.string(),
  page: z.number(),
  /** The positions of the queries. One that isn't named here has no more results. */
  aliases: z.record(z.string(), position),
  /** The ids of delivered rows with the same time as the last one, which can be found once more. */
  seen: z.array(z.string()),
})

export type AliasPosition = z.infer<typeof position>
export type SearchCursor = z.infer<typeof cursorShape>

/** Identifies a search by its queries without their time bounds, which a caller may compute anew for each page. */
export const searchKeyOf = (queries: readonly string[]): string =>
  createHash('sha256')
    .update(queries.join('\n').replace(/(created|updated):>=\S+/g, ''))
    .digest('base64url')
    .slice(0, 12)

export function parseSlidesFromCursor(text: string | undefined, key: string, label: string): SearchCursor | undefined {
  if (!text || text === '{}') return undefined
  const cursor = cursorShape.safeParse(parseJson(text)).data
  if (cursor?.key !== key) throw new ForeignCursorError(label)
  return cursor
}

/**
 * Adds the slide to a query. GitHub doesn't combine two conditions on one date, so a lower bound and the slide become
 * one qualifier.
 */
export function applySlide(query: string, slide: string | undefined): string {
  const [, field, comparison, time] = /^(\w+):([<>])=(.+)$/.exec(slide ?? '') ?? []
  if (!slide || !field) return query
  const lowerBound = new RegExp(`(?<=^| )${field}:>=(\\d\\S+)(?=(?:[^"]*"[^"]*")*[^"]*$)`)
  if (!lowerBound.test(query)) return `${query} ${slide}`
  return query.replace(lowerBound, (_, from: string) => (comparison === '<' ? `${field}:${from}..${time}` : slide))
}
