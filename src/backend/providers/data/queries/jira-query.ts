/*
 * Reads one page of Jira issues for a query and finds out who has changed an issue since a given
 * time. Each found issue carries a function that asks for its change author later, through the
 * same request, so a search alone costs one request a page. Cloud and server differ in path and
 * paging, which the caller sees only as a cursor string to hand back.
 */
import { z } from 'zod'
import type { ApiRequest } from '../comments/api-requests.ts'
import { toChangeAuthor, type ChangeAuthor } from './change-author.ts'
import type { ItemPage } from './item-search.ts'

interface JiraSite {
  request: ApiRequest
  webUrl: string
  isCloud: boolean
}

/**
 * Serves both kinds of site, so `nextPageToken` and `total` may each be absent. The dates are
 * coerced, and one that can't be read fails the whole page.
 */
const searchAnswer = z.object({
  issues: z.array(
    z.object({ key: z.string(), fields: z.object({ created: z.coerce.date(), updated: z.coerce.date() }) }),
  ),
  nextPageToken: z.string().nullish(),
  total: z.number().optional(),
})

/** A person in Jira, whom the cloud knows by `accountId` and a server by `name`. */
const person = z
  .object({ accountId: z.string().optional(), name: z.string().optional() })
  .nullish()
  .transform((user) => user?.accountId ?? user?.name)
const changesAnswer = z.object({
  changelog: z.object({ histories: z.array(z.object({ created: z.string(), author: person })) }).optional(),
})
const commentsAnswer = z.object({
  comments: z.array(
    z.object({ created: z.string(), updated: z.string().optional(), author: person, updateAuthor: person }),
  ),
})

/** Removes ORDER BY from a query. Quoted texts are skipped, since one may hold the same words. */
const withoutOrder = (jql: string) =>
  jql.replace(/("(?:\\.|[^"\\])*"|'(?:\\.|[^'\\])*')|\border\s+by\b.*$/gis, (_, quoted?: string) => quoted ?? '').trim()

export async function searchJiraPage(site: JiraSite, text: string, cursor?: string): Promise<ItemPage> {
  const { request, webUrl, isCloud } = site
  const query = new URLSearchParams({
    jql: `${withoutOrder(text)} ORDER BY updated DESC`,
    fields: 'created,updated',
    maxResults: '100',
    ...(cursor && { [isCloud ? 'nextPageToken' : 'startAt']: cursor }),
  })
  const { json } = await request(`${isCloud ? '/search/jql' : '/search'}?${query}`)
  const { issues, nextPageToken, total = 0 } = searchAnswer.parse(json)
  // The server's cursor is an offset. With a total of 250, cursor '100' and 100 issues give '200';
  // the last 50 then reach 250 and end the paging. On the cloud this number goes unused.
  const read = Number(cursor ?? 0) + issues.length
  return {
    next: (isCloud ? nextPageToken : read < total && String(read)) || undefined,
    items: issues.map(({ key, fields }) => ({
      kind: 'issue',
      ref: key,
      url: `${webUrl}/browse/${encodeURIComponent(key)}`,
      createdAt: fields.created.toISOString(),
      changedAt: fields.updated.toISOString(),
      findChangeAuthor: (since) => findChangeAuthor(request, key, since),
    })),
  }
}

async function findChangeAuthor(request: ApiRequest, key: string, since: string): Promise<ChangeAuthor> {
  const read = async <Answer>(answer: z.ZodType<Answer>, path: string) => answer.parse((await request(path)).json)
  const issue = `/issue/${encodeURIComponent(key)}`
  const [me, { changelog }, { comments }] = await Promise.all([
    read(person, '/myself'),
    read(changesAnswer, `${issue}?fields=updated&expand=changelog`),
    read(commentsAnswer, `${issue}/comment?orderBy=-created&startAt=0&maxResults=100`),
  ])
  // An edited comment counts by its last edit and editor, so an old comment that was edited after
  // `since` is a change too. A change at exactly `since` is left out.
  const changes = [
    ...(changelog?.histories ?? []).map(({ created, author }) => ({ at: created, by: author })),
    ...comments.map((each) => ({ at: each.updated ?? each.created, by: each.updateAuthor ?? each.author })),
  ].filter(({ at }) => Date.parse(at) > Date.parse(since))
  const authors = changes.map(({ by }) => by)
  return toChangeAuthor(authors, me)
}
