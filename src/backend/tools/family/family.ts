/*
 * Answers who belongs to a session's family and what an adoption or a release would change. Both
 * answers come from reachFamily: resolveFamily runs it once and adds the caller's direct
 * relatives, while previewFamilyChange runs it with and without the change and compares the tasks.
 * The port binds these to the tables and passes adoptions on to them. Nothing is kept between
 * calls, so an answer follows the tables as they are at that moment.
 */
import type { FamilyAdoption, FamilyNode } from '#backend/storage/tables/families.ts'
import {
  familyKey,
  reachFamily,
  type FamilyChange,
  type FamilyReach,
  type FamilyTables,
  type FamilyVia,
} from './family-graph.ts'

export interface ResolvedFamily extends FamilyReach {
  callerSessionId: string
  callerTaskId: string | null
  /** The session that started the caller. */
  parentSessionId: string | null
  childSessionIds: string[]
}

/** What adopting or releasing a task would change, by the ids of the tasks. */
export interface FamilyPreview {
  adopterGains: string[]
  adopterLoses: string[]
  targetGains: string[]
  targetLoses: string[]
  /** The member through which a released task stays in the family all the same. */
  staysVia: FamilyVia | null
  /** Equal for equal effects. An approval holds only while the effects are those that the person approved. */
  fingerprint: string
}

export interface FamilyPort {
  resolve(callerSessionId: string): ResolvedFamily
  preview(adopter: FamilyNode, taskId: string, adopt: boolean): FamilyPreview
  adoptionBetween(adopter: FamilyNode, taskId: string): FamilyAdoption | undefined
  adopt(adopter: FamilyNode, taskId: string, bySessionId: string | null): FamilyAdoption
  drop(adoptionId: string): boolean
}

export const createFamilyPort = (db: FamilyTables): FamilyPort => ({
  resolve: (callerSessionId) => resolveFamily(db, callerSessionId),
  preview: (adopter, taskId, adopt) => previewFamilyChange(db, adopter, taskId, adopt),
  adoptionBetween: (adopter, taskId) => db.familyAdoptions.between(adopter, taskId),
  adopt: (adopter, taskId, bySessionId) => db.familyAdoptions.add(adopter, taskId, bySessionId),
  drop: (adoptionId) => db.familyAdoptions.remove(adoptionId),
})

const taskOf = (db: FamilyTables, { kind, id }: FamilyNode) =>
  kind === 'task' ? id : (db.getSessionMetadata(id)?.taskId ?? null)

/** The nodes from which a family is followed: a session sets out together with its task. */
function startsOf(db: FamilyTables, node: FamilyNode): FamilyNode[] {
  // The session's task is a start of its own, so it costs no step and gets no entry in `via`.
  const taskId = node.kind === 'session' ? taskOf(db, node) : null
  return taskId ? [node, { kind: 'task', id: taskId }] : [node]
}

function resolveFamily(db: FamilyTables, callerSessionId: string): ResolvedFamily {
  const caller: FamilyNode = { kind: 'session', id: callerSessionId }
  // One list serves both directions: a record created by the other side points to a parent, one
  // created by the caller to a child. A record without a creator, such as a fork, is neither. Of
  // several parents the last in the list is taken.
  const links = db.sessionRelationships.listFor(callerSessionId)
  return {
    callerSessionId,
    callerTaskId: taskOf(db, caller),
    ...reachFamily(db, startsOf(db, caller)),
    parentSessionId: links.findLast(({ record, otherId }) => record.creatorId === otherId)?.otherId ?? null,
    childSessionIds: links.filter(({ record }) => record.creatorId === callerSessionId).map(({ otherId }) => otherId),
  }
}

function previewFamilyChange(db: FamilyTables, adopter: FamilyNode, taskId: string, adopt: boolean): FamilyPreview {
  const target: FamilyNode = { kind: 'task', id: taskId }
  // The two tasks concerned are left out of the gains and losses, which name only what comes along
  // with them. An adopter without a task adds null, which matches no id.
  const excluded = new Set([taskId, taskOf(db, adopter)])
  const adoption = adopt ? undefined : db.familyAdoptions.between(adopter, taskId)
  // Stays undefined when a release finds no adoption. Then before and after are the same, and the
  // lists are empty.
  const change: FamilyChange | undefined = adopt
    ? { addAdoption: { adopter, taskId } }
    : adoption && { dropAdoptionId: adoption.id }

  function effectOn(node: FamilyNode) {
    const before = reachFamily(db, startsOf(db, node))
    const after = change ? reachFamily(db, startsOf(db, node), change) : before
    // Sorted, because the lists go into the fingerprint and the order in which nodes are reached
    // must not change it.
    const only = (one: FamilyReach, other: FamilyReach) =>
      [...one.taskIds.difference(other.taskIds).difference(excluded)].sort()
    return { after, gains: adopt ? only(after, before) : [], loses: adopt ? [] : only(before, after) }
  }

  const { after, gains: adopterGains, loses: adopterLoses } = effectOn(adopter)
  // An adoption by a session gives the task no edge back, so the target's own reach stays as it
  // was.
  const { gains: targetGains, loses: targetLoses } =
    adopter.kind === 'task' && change ? effectOn(target) : { gains: [], loses: [] }
  // Looked up in the reach after the release: null means that the task really leaves.
  const staysVia = (!adopt && after.via.get(familyKey(target))) || null
  // Only the kind of edge goes in, not the member it starts from, so another route of the same
  // kind leaves the fingerprint equal.
  const fingerprint = JSON.stringify([adopterGains, adopterLoses, targetGains, targetLoses, staysVia?.edge ?? null])
  return { adopterGains, adopterLoses, targetGains, targetLoses, staysVia, fingerprint }
}
