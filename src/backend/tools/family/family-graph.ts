/*
 * Walks outward from some starting sessions and tasks, level by level, and collects the sessions
 * and tasks that their links lead to. For one node, familyEdges reads the neighbours from the
 * tables; reachFamily keeps the sets of ids, notes from where a new node was found, and hands it
 * on to the next level. A planned change is mixed in while the edges are read, so a preview
 * follows the same path as a real answer and stores nothing.
 */
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { FamilyNode } from '#backend/storage/tables/families.ts'

// An agent acts freely within its family: what can be reached from its session by links that Orvane itself recorded.

export type FamilyTables = Pick<
  AppDatabase,
  | 'getSessionMetadata'
  | 'getSessionsForTask'
  | 'sessionRelationships'
  | 'taskRelationships'
  | 'tasksCreatedBySession'
  | 'familyAdoptions'
>

export type TaskFamilyEdge = 'member' | 'started' | 'chat-created' | 'created-from' | 'adopted'

interface FamilyEdge {
  node: FamilyNode
  edge: TaskFamilyEdge
  adoptionId?: string
}

/** A change of the graph that has not been made yet, to see what it would do. */
export interface FamilyChange {
  addAdoption?: { adopter: FamilyNode; taskId: string }
  dropAdoptionId?: string
}

/** The member from which another one was first reached. */
export interface FamilyVia extends Omit<FamilyEdge, 'node'> {
  fromKey: string
}

export interface FamilyReach {
  sessionIds: Set<string>
  taskIds: Set<string>
  /**
   * Keyed by familyKey. The starting nodes have no entry, since no other member led to them.
   */
  via: Map<string, FamilyVia>
  /** Whether somebody was left out for being too many steps away. */
  reachedCap: boolean
}

/** The most steps in the graph that are followed. A level of delegation takes up to two. */
const familyDepthCap = 32

/**
 * The kind belongs to the key so that a session and a task with equal ids stay apart.
 */
export const familyKey = ({ kind, id }: FamilyNode): string => `${kind}:${id}`
const task = (id: string): FamilyNode => ({ kind: 'task', id })
const session = (id: string): FamilyNode => ({ kind: 'session', id })

function familyEdges(db: FamilyTables, { kind, id }: FamilyNode, change: FamilyChange): FamilyEdge[] {
  const { addAdoption: added, dropAdoptionId } = change
  const edges: FamilyEdge[] = []
  const add = (edge: TaskFamilyEdge, node: FamilyNode, adoptionId?: string) =>
    edges.push({ node, edge, ...(adoptionId && { adoptionId }) })

  if (kind === 'session') {
    const taskId = db.getSessionMetadata(id)?.taskId
    if (taskId) add('member', task(taskId))
    for (const { record, otherId } of db.sessionRelationships.listFor(id))
      if (record.creatorId) add('started', session(otherId))
    // Followed in this direction only: the task's side below lists no edge back to the session
    // that created it.
    for (const createdId of db.tasksCreatedBySession(id)) add('chat-created', task(createdId))
    for (const adoption of db.familyAdoptions.bySession(id)) {
      if (adoption.id !== dropAdoptionId) add('adopted', task(adoption.taskId), adoption.id)
    }
  } else {
    for (const member of db.getSessionsForTask(id)) add('member', session(member.id))
    for (const { record, otherId } of db.taskRelationships.listFor(id))
      if (record.creatorId) add('created-from', task(otherId))
    for (const adoption of db.familyAdoptions.forTask(id)) {
      // The task can stand on either side of the adoption, and the neighbour is the other side.
      // Where adopterTaskId is empty, there is no edge back.
      const otherId = adoption.taskId === id ? adoption.adopterTaskId : adoption.taskId
      if (otherId && adoption.id !== dropAdoptionId) add('adopted', task(otherId), adoption.id)
    }
    // A planned adoption between two tasks counts from both ends. A planned one by a session
    // counts only from the session, through the check below.
    if (added?.adopter.kind === 'task' && added.taskId === id) add('adopted', added.adopter)
  }
  if (added?.adopter.kind === kind && added.adopter.id === id) add('adopted', task(added.taskId))
  return edges
}

export function reachFamily(
  db: FamilyTables,
  starts: readonly FamilyNode[],
  { depthCap = familyDepthCap, ...change }: FamilyChange & { depthCap?: number } = {},
): FamilyReach {
  const reach: FamilyReach = { sessionIds: new Set(), taskIds: new Set(), via: new Map(), reachedCap: false }
  const idsOf = ({ kind }: FamilyNode) => (kind === 'task' ? reach.taskIds : reach.sessionIds)
  for (const start of starts) idsOf(start).add(start.id)

  for (let level = starts, depth = 0; level.length > 0; depth++) {
    const next: FamilyNode[] = []
    for (const from of level) {
      for (const { node, ...edge } of familyEdges(db, from, change)) {
        // The first way to a node wins, so `via` describes a shortest one, and circles in the
        // graph come to an end.
        if (idsOf(node).has(node.id)) continue
        // A panel session may be a start but is not entered from elsewhere. Otherwise two tasks
        // whose sessions it started would become one family.
        if (node.kind === 'session' && db.getSessionMetadata(node.id)?.scope === 'panel') continue
        // Comes after both checks above, so the flag is set only for a new node that would have
        // counted. With a cap of 1, the neighbours of the starts are added, and theirs are only
        // noticed.
        if (depth >= depthCap) {
          reach.reachedCap = true
          continue
        }
        idsOf(node).add(node.id)
        reach.via.set(familyKey(node), { fromKey: familyKey(from), ...edge })
        next.push(node)
      }
    }
    level = next
  }
  return reach
}
