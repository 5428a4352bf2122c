import { z } from 'zod'
import { providerIds } from '#common/providers/provider-ids.ts'
import { pullRequestRelationshipNames } from '#common/providers/read-requests.ts'
import { issueStateFilters } from '#common/providers/search-criteria.ts'
import { flag, id, optional, optionalText } from '../checked.ts'

export const providerId = z.enum(providerIds)

const issueState = optional(z.enum(issueStateFilters))
const pullRequestState = z.enum(['open', 'closed', 'merged', 'all'])
const visibility = optional(z.enum(['mine', 'repository']))
const texts = optional(z.array(z.string()))
const time = optional(z.union([z.iso.date(), z.iso.datetime({ offset: true })]))
const yesOrNo = optional(z.boolean())
const place = { org: optionalText, repo: optionalText, project: optionalText }

export const paging = z.object({
  page: optional(z.int().transform((page) => Math.max(page, 1))),
  cursor: optionalText,
  forceSync: flag,
})

const filter = optional(z.object({ providerId, ...place, linearProjectIds: texts, installation: optionalText }))

export const issueList = paging.extend({ filter, includeAllAssignees: flag, state: issueState })
export const pullRequestList = paging.extend({ filter, state: optional(pullRequestState), visibility })

const sharedCriteria = { text: optionalText, updatedAfter: time, createdAfter: time, includeArchived: yesOrNo }

export const issueCriteria = z.object({
  ...sharedCriteria,
  relationships: optional(z.array(z.enum(['assigned', 'authored', 'mentioned', 'any-assignee', 'unassigned']))),
  state: issueState,
  labels: texts,
  milestone: optionalText,
  withoutLinkedPullRequest: yesOrNo,
})

export const pullRequestCriteria = z.object({
  ...sharedCriteria,
  relationships: optional(z.array(z.enum(pullRequestRelationshipNames))),
  states: optional(z.array(pullRequestState)),
  draft: yesOrNo,
})

const repository = z.object({
  owner: optionalText,
  namespace: optionalText,
  name: z.string(),
  installation: optionalText,
})
const scope = { repos: optional(z.array(repository)), org: optionalText, installation: optionalText }

export const search = <Criteria extends z.ZodType>(criteria: Criteria) =>
  paging.extend({
    request: z.object({ providerId, ...scope, criteria: optional(criteria) }),
    itemsPerPage: optional(z.int().positive()),
    readId: optionalText,
  })

export const count = <Criteria extends z.ZodType>(criteria: Criteria) =>
  z.object({ providerId, scopes: z.array(z.object({ key: z.string(), ...scope, criteria: optional(criteria) })) })

export const issueLookup = z.object({ providerId, identifier: id, ...place, host: optionalText, state: issueState })
export const pullRequestLookup = z.object({
  providerId,
  url: id,
  ...place,
  state: optional(pullRequestState),
  visibility,
})
