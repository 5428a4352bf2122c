import { randomUUID } from 'node:crypto'
import type { TableContext } from '../table-context.ts'
import { createRecordTable, nullable, text } from './record-table.ts'

/** A link between two tasks or two sessions. */
export interface Relationship {
  id: string
  /**
   * The first end of the link. For directed kinds it is the parent, the earlier task, or the session that started the
   * other.
   */
  fromId: string
  toId: string
  /** The kind of the link; null when the link only records that one end created the other. */
  kind: string | null
  reason: string | null
  /** The end that created the other one; null when the link doesn't record that. */
  creatorId: string | null
  addedBy: string
  /** The session in which the link was made. */
  sessionId: string | null
  addedAt: string
  updatedAt: string
}

export type NewRelationship = Omit<Relationship, 'id' | 'addedAt' | 'updatedAt'>

export type RelationshipErrorCode =
  | 'self-link'
  | 'creation-row'
  | 'unknown-kind'
  | 'not-found'
  | 'duplicate-pair'
  | 'second-start'
  | 'second-parent'
  | 'cycle'

export class RelationshipError extends Error {
  override readonly name = 'RelationshipError'
  readonly code: RelationshipErrorCode

  constructor(code: RelationshipErrorCode, message: string) {
    super(message)
    this.code = code
  }
}

export interface RelationshipRules {
  table: string
  /** The table of the nodes, and the SQL expression that names a node with the alias `node`. */
  nodes: string
  nodeName: string
  noun: 'task' | 'session'
  /** Whether each node can have been created only once. */
  oneStart?: boolean
  kinds: Record<string, RelationshipKind>
}

interface RelationshipKind {
  singleParent?: boolean
  acyclic?: boolean
}

export interface RelationshipLink {
  record: Relationship
  otherId: string
  otherName: string
}

export interface RelationshipStore {
  /** Fails with a `RelationshipError` when a rule forbids the link. */
  insert(link: NewRelationship): Relationship
  /** Follows the links of a kind upwards, nearest first. `reachedCap` says that there may be more. */
  parentChain(
    nodeId: string,
    kind: string,
    depthCap?: number,
    ignoredLinkId?: string | null,
  ): { ancestors: string[]; reachedCap: boolean }
  /** The links of a node in both directions, oldest first. */
  listFor(nodeId: string): RelationshipLink[]
  /**
   * Replaces one node by another: moves its links there, except those that a rule forbids at the new place, and deletes
   * the link between the two. Answers how many moved.
   */
  repointEndpoint(oldId: string, newId: string): number
}

/** How far links are followed. This is enough for every real family, and the tools refuse to build deeper ones. */
const defaultDepthCap = 32

export function createRelationshipStore(context: TableContext, rules: RelationshipRules): RelationshipStore {
  const { db, transaction } = context
  const { table, nodes, noun, kinds } = rules
  const links = createRecordTable<Relationship>(
    context,
    table,
    {
      id: text,
      fromId: text,
      toId: text,
      kind: nullable(text),
      reason: nullable(text),
      creatorId: nullable(text),
      addedBy: text,
      sessionId: nullable(text),
      addedAt: text,
      updatedAt: text,
    },
    ['id'],
  )
  const selectLinksOf = links.select('WHERE from_id = ?1 OR to_id = ?1 ORDER BY added_at, id')
  const selectNode = db.prepare(`SELECT 1 FROM ${nodes} WHERE id = ?`)
  const selectName = db.prepare<{ name: string }>(`SELECT ${rules.nodeName} AS name FROM ${nodes} AS node WHERE id = ?`)
  const selectPair = db.prepare(`
    SELECT 1 FROM ${table} WHERE min(from_id, to_id) = min(?1, ?2) AND max(from_id, to_id) = max(?1, ?2)`)
  const deletePair = db.prepare(`
    DELETE FROM ${table} WHERE min(from_id, to_id) = min(?1, ?2) AND max(from_id, to_id) = max(?1, ?2)`)
  const selectStart = db.prepare(`SELECT 1 FROM ${table} WHERE to_id = ? AND creator_id = from_id AND id IS NOT ?`)
  const selectParent = db.prepare(`SELECT 1 FROM ${table} WHERE to_id = ? AND kind = ? AND id IS NOT ?`)
  // No depth limit here: a cycle must be found however long it is. UNION ends the walk where it comes round.
  const selectAncestor = db.prepare(`
    WITH RECURSIVE ancestors (id) AS (
      SELECT :start
      UNION SELECT from_id FROM ${table} JOIN ancestors ON to_id = ancestors.id WHERE kind = :kind AND ${table}.id IS NOT :ignored
    ) SELECT 1 FROM ancestors WHERE id = :wanted`)
  const selectChain = db.prepare<{ id: string; depth: number }>(`
    WITH RECURSIVE chain (id, depth) AS (
      SELECT :start, 0
      UNION SELECT from_id, depth + 1 FROM ${table} JOIN chain ON to_id = chain.id
      WHERE kind = :kind AND ${table}.id IS NOT :ignored AND depth < :cap
    ) SELECT id, min(depth) AS depth FROM chain WHERE depth > 0 GROUP BY id ORDER BY 2, id`)

  function checkForm({ fromId, toId, kind, creatorId }: NewRelationship): void {
    if (fromId === toId) throw new RelationshipError('self-link', `A ${noun} cannot be linked to itself.`)
    if (kind === null && creatorId !== fromId) {
      throw new RelationshipError(
        'creation-row',
        `Only a link recorded when one ${noun} created the other can have no kind, and its creator must be its first end.`,
      )
    }
    if (kind !== null && !Object.hasOwn(kinds, kind)) {
      throw new RelationshipError('unknown-kind', `Unknown relationship kind "${kind}".`)
    }
    if (creatorId !== null && creatorId !== fromId && creatorId !== toId) {
      throw new RelationshipError('creation-row', `The creator of a link must be one of its two ${noun}s.`)
    }
  }

  /** Why a link can't be made beside the present ones. `id` is the link's own id when it only moves. */
  function findConflict(
    { fromId, toId, kind, creatorId }: NewRelationship,
    id: string | null,
  ): RelationshipError | null {
    const { singleParent, acyclic } = (kind !== null && kinds[kind]) || {}
    if (selectPair.get(fromId, toId)) {
      return new RelationshipError('duplicate-pair', `These two ${noun}s are linked already.`)
    }
    if (rules.oneStart && creatorId === fromId && selectStart.get(toId, id)) {
      return new RelationshipError('second-start', `Another ${noun} started this ${noun} already.`)
    }
    if (singleParent && selectParent.get(toId, kind, id)) {
      return new RelationshipError('second-parent', `This ${noun} already is a ${kind} of another ${noun}.`)
    }
    if (acyclic && selectAncestor.get({ start: fromId, wanted: toId, kind, ignored: id })) {
      return new RelationshipError('cycle', `This link would make a ${noun} follow from itself.`)
    }
    return null
  }

  return {
    insert(link) {
      checkForm(link)
      return transaction(
        () => {
          for (const id of [link.fromId, link.toId]) {
            if (!selectNode.get(id)) throw new RelationshipError('not-found', `No ${noun} with id ${id}.`)
          }
          const conflict = findConflict(link, null)
          if (conflict) throw conflict
          const now = new Date().toISOString()
          const { fromId, toId, kind, reason, creatorId, addedBy, sessionId } = link
          const ends = { fromId, toId, kind, reason, creatorId }
          const stored = { id: randomUUID(), ...ends, addedBy, sessionId, addedAt: now, updatedAt: now }
          links.insert(stored)
          return stored
        },
        { immediate: link.kind !== null && kinds[link.kind]?.acyclic === true },
      )
    },
    parentChain(nodeId, kind, depthCap = defaultDepthCap, ignoredLinkId = null) {
      const chain = selectChain.all({ start: nodeId, kind, cap: depthCap, ignored: ignoredLinkId })
      return { ancestors: chain.map(({ id }) => id), reachedCap: chain.some(({ depth }) => depth >= depthCap) }
    },
    listFor: (nodeId) =>
      selectLinksOf.all(nodeId).flatMap((record) => {
        // A newer version of the program may know kinds that this one does not.
        if (record.kind !== null && !Object.hasOwn(kinds, record.kind)) return []
        const otherId = record.fromId === nodeId ? record.toId : record.fromId
        const other = selectName.get(otherId)
        return other ? [{ record, otherId, otherName: other.name }] : []
      }),
    repointEndpoint(oldId, newId) {
      if (oldId === newId) return 0
      return transaction(() => {
        deletePair.run(oldId, newId)
        let moved = 0
        const replaced = (id: string) => (id === oldId ? newId : id)
        for (const link of selectLinksOf.all(oldId)) {
          const fromId = replaced(link.fromId)
          const toId = replaced(link.toId)
          const creatorId = link.creatorId && replaced(link.creatorId)
          if (!selectNode.get(newId) || findConflict({ ...link, fromId, toId, creatorId }, link.id)) continue
          links.update({ id: link.id }, { fromId, toId, creatorId })
          moved += 1
        }
        return moved
      })
    },
  }
}
