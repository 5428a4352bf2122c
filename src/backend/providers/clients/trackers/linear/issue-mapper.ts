/*
 * Turns Linear's GraphQL nodes into the provider records that the rest of the program shares. The
 * full issue record takes in the change fields, which are made by a function of their own, so that
 * a smaller read can yield the same values. Missing optional values mostly become null, but for
 * synchronisation null and undefined differ: one means none, the other not known.
 */
import { carryReadProvenance } from '#common/providers/models/read-provenance.ts'
import type {
  ProviderAccountRecord,
  ProviderIssueRecord,
  ProviderIssueState,
  ProviderIssueSync,
} from '#common/providers/provider-records.ts'
import { isPositiveInteger } from '#backend/providers/clients/core/paging.ts'
import { requireDate } from '../dates.ts'
import type { LinearEtagNode, LinearIssueNode, LinearState, LinearSync, LinearTeam, LinearUser } from './queries.ts'

export interface LinearIssueRecord extends ProviderIssueRecord {
  team?: LinearTeam
}

/** The types of closed states. A team names its states freely, but their types are Linear's. */
export const closedStateTypes = ['completed', 'canceled', 'duplicate']

/**
 * Fields that this mapping doesn't take from the node, such as labels and comment count, are
 * filled with null or an empty list. An issue has at most one assignee here, which becomes a list
 * of one or none.
 */
export function toLinearIssueRecord(node: LinearIssueNode): LinearIssueRecord {
  const { team, project, projectMilestone: milestone } = node
  const record: LinearIssueRecord = {
    id: node.id,
    number: node.identifier,
    title: node.title,
    url: node.url,
    description: node.description ?? null,
    createdDate: requireDate(node.createdAt),
    ...toLinearChangeFields(node),
    author: node.creator && toLinearAccount(node.creator),
    assignees: node.assignee ? [toLinearAccount(node.assignee)] : [],
    commentCount: null,
    upvoteCount: null,
    labels: [],
    type: null,
    repository: null,
    project: project ? { id: project.id, name: project.name, key: null, namespace: null, resourceId: null } : undefined,
    team: team ? { id: team.id, key: team.key, name: team.name } : undefined,
    milestone: milestone && {
      id: milestone.id,
      title: milestone.name,
      dueDate: milestone.targetDate ? new Date(milestone.targetDate) : null,
    },
  }
  return carryReadProvenance(record, node)
}

/**
 * The fields by which changes are noticed. The full read has the same ones, so that both agree about an unchanged
 * issue.
 */
export function toLinearChangeFields(node: LinearEtagNode) {
  return {
    updatedDate: requireDate(node.updatedAt),
    closedDate: node.archivedAt ? requireDate(node.archivedAt) : null,
    state: node.state && toLinearState(node.state),
    // Null is Linear's word for "synced with nothing"; only a missing field is unknown.
    syncedWith: toLinearSyncs(node.syncedWith === null ? [] : node.syncedWith),
  }
}

export function toLinearAccount({ id, name, displayName, email, avatarUrl, url }: LinearUser): ProviderAccountRecord {
  return { id, name, username: displayName, email: email ?? null, avatarUrl: avatarUrl ?? null, url: url ?? null }
}

function toLinearState({ id, name, color, type }: LinearState): ProviderIssueState {
  return {
    id,
    name,
    color,
    category: closedStateTypes.includes(type) ? 'DONE' : type === 'started' ? 'IN_PROGRESS' : 'TO_DO',
  }
}

/**
 * Undefined passes through as undefined, so "not known" doesn't turn into an empty list.
 */
function toLinearSyncs(syncs: readonly LinearSync[] | undefined): ProviderIssueSync[] | undefined {
  return syncs?.flatMap(({ id, service, metadata }): ProviderIssueSync[] => {
    // Syncs with other services, and those without an id, are left out.
    if (service !== 'github' || !id) return []
    const { owner, repo, number } = metadata ?? {}
    // The three parts count only together. If the owner is missing or the number is 0, all three
    // become null, but the entry stays, so the issue still shows as synchronised.
    const issue = owner && repo && isPositiveInteger(number) ? { owner, repo, number } : undefined
    return [{ service, id, ...(issue ?? { owner: null, repo: null, number: null }) }]
  })
}
