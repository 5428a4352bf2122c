/*
 * Records how tasks and sessions are tied together: links among tasks, links among sessions, and
 * adoptions of a task by a task or a session. One relationship factory supplies both link stores,
 * with different tables and kinds. The queries here read the same link tables directly, to find
 * out who started a session or created a task. Tasks that came out of a chat are noted in a table
 * of their own, which the search for a task's creator consults too. An adoption is inserted only
 * if it is new and then read back, so that adding it twice gives the same one.
 */
import { randomUUID } from 'node:crypto'
import { isStartRole, startRoles, type StartRole } from '#common/records/session-origin.ts'
import type { TableContext } from '../table-context.ts'
import { createRelationshipStore, type RelationshipStore } from './relationships.ts'

export interface SessionStarter {
  sessionId: string
  role: StartRole | null
}

export type FamilyNode = { kind: 'session' | 'task'; id: string }

/** A task that was taken into the family of another task or of a session. */
export interface FamilyAdoption {
  id: string
  taskId: string
  /** The adopting task; null when a session adopted it. */
  adopterTaskId: string | null
}

/** How tasks and sessions belong together: who started, created, forked or adopted whom. */
export interface FamilyStore {
  taskRelationships: RelationshipStore & {
    /** The session that created the task, or null. */
    creatingSessionOf(taskId: string): string | null
  }
  sessionRelationships: RelationshipStore
  getSessionStarter(sessionId: string): (SessionStarter & { taskName: string | null }) | undefined
  /** Who started each open session, by the session's id. */
  listOpenSessionStarters(): Map<string, SessionStarter>

  /**
   * Notes which session created a task. For chats without a task of their own, to which the new task could be linked.
   */
  recordChatCreatedTask(taskId: string, sessionId: string): void
  tasksCreatedBySession(sessionId: string): string[]

  familyAdoptions: {
    bySession(sessionId: string): FamilyAdoption[]
    /** The adoptions that involve the task on either side. */
    forTask(taskId: string): FamilyAdoption[]
    between(adopter: FamilyNode, taskId: string): FamilyAdoption | undefined
    /** Adopts a task. Answers the adoption, which may have existed before. */
    add(adopter: FamilyNode, taskId: string, sessionId: string | null): FamilyAdoption
    remove(id: string): boolean
  }
}

export function createFamilyStore(context: TableContext): FamilyStore {
  const { db } = context
  const taskRelationships = createRelationshipStore(context, {
    table: 'task_relationships',
    nodes: 'tasks',
    nodeName: 'node.name',
    noun: 'task',
    kinds: { subtask: { singleParent: true, acyclic: true }, 'follow-up': { acyclic: true }, related: {} },
  })
  const sessionRelationships = createRelationshipStore(context, {
    table: 'session_relationships',
    nodes: 'session_metadata',
    nodeName: 'coalesce(node.custom_label, node.label)',
    noun: 'session',
    oneStart: true,
    kinds: Object.fromEntries([...startRoles, 'fork'].map((kind) => [kind, {}])),
  })

  // A link counts only when something other than the task created it. For a link from A to B with
  // creator A, asking about B finds the link's session, while asking about A does not. A link
  // without a creator drops out too, because `<>` yields null for it. The LIMIT holds for the
  // whole union, so at most one row comes back.
  const selectCreatingSession = db.prepare<{ sessionId: string | null }>(`
    SELECT session_id AS sessionId FROM chat_created_tasks WHERE task_id = ?1
    UNION ALL
    SELECT session_id FROM task_relationships
    WHERE creator_id <> ?1 AND (from_id = ?1 OR to_id = ?1) AND session_id IS NOT NULL LIMIT 1`)
  // A link is a start only if its source session also created it; a link that someone else drew
  // between two sessions does not make one the starter of the other. `selectStarters` spells out
  // the same condition, and both must change together, or the single lookup and the list would
  // disagree.
  const starts = `FROM session_relationships AS link
    JOIN session_metadata AS starter ON starter.id = link.from_id AND link.creator_id = link.from_id`
  // The LEFT JOIN keeps a starter that has no task; its `taskName` is then null.
  const selectStarter = db.prepare<{ sessionId: string; kind: string | null; taskName: string | null }>(`
    SELECT starter.id AS sessionId, link.kind, tasks.name AS taskName ${starts}
    LEFT JOIN tasks ON tasks.id = starter.task_id WHERE link.to_id = ?`)
  // SQLite never reorders the tables of a CROSS JOIN, which is what fixes the direction. Only the
  // started session has to be open; its starter may be put away.
  const selectStarters = db.prepare<{ startedId: string; sessionId: string; kind: string | null }>(
    // From the open sessions to their links, and not the other way round.
    `SELECT link.to_id AS startedId, starter.id AS sessionId, link.kind
    FROM session_metadata AS started CROSS JOIN session_relationships AS link ON link.to_id = started.id
    JOIN session_metadata AS starter ON starter.id = link.from_id AND link.creator_id = link.from_id
    WHERE started.put_away = 0`,
  )

  // A second note for a task replaces the session but updates the row in place. The rowid stays,
  // and so does the task's position in the order of `selectCreated`.
  const recordCreated = db.prepare(`
    INSERT INTO chat_created_tasks (task_id, session_id) VALUES (?, ?)
    ON CONFLICT DO UPDATE SET session_id = excluded.session_id`)
  const selectCreated = db.prepare<{ id: string }>(
    'SELECT task_id AS id FROM chat_created_tasks WHERE session_id = ? ORDER BY rowid',
  )

  const adoptions = 'SELECT id, task_id AS taskId, adopter_task_id AS adopterTaskId FROM family_adoptions'
  const selectBySession = db.prepare<FamilyAdoption>(`${adoptions} WHERE adopter_session_id = ? ORDER BY added_at, id`)
  const selectForTask = db.prepare<FamilyAdoption>(
    `${adoptions} WHERE task_id = ?1 OR adopter_task_id = ?1 ORDER BY added_at, id`,
  )
  // `IS` treats two nulls as equal. One of the adopter columns is null for every adopter, and with
  // `=` no row would ever match.
  const selectBetween = db.prepare<FamilyAdoption>(
    `${adoptions} WHERE task_id = ? AND adopter_task_id IS ? AND adopter_session_id IS ?`,
  )
  // On a conflict the earlier adoption keeps its id, its session and its time.
  const insertAdoption = db.prepare(`
    INSERT INTO family_adoptions (id, task_id, adopter_task_id, adopter_session_id, session_id, added_at)
    VALUES (?, ?, ?, ?, ?, ?) ON CONFLICT DO NOTHING`)
  const deleteAdoption = db.prepare('DELETE FROM family_adoptions WHERE id = ?')

  const between = (adopter: FamilyNode, taskId: string) => selectBetween.get(taskId, ...adopterColumns(adopter))

  return {
    taskRelationships: {
      ...taskRelationships,
      // Gives null both when no row is found and when the row found names no session.
      creatingSessionOf: (taskId) => selectCreatingSession.get(taskId)?.sessionId ?? null,
    },
    sessionRelationships,
    getSessionStarter(sessionId) {
      const row = selectStarter.get(sessionId)
      // Without a starter the missing row is passed on as undefined. A link whose kind is not a
      // start role still names its starter, only with a null role.
      return row && { sessionId: row.sessionId, taskName: row.taskName, role: startRoleOf(row.kind) }
    },
    listOpenSessionStarters: () =>
      new Map(
        selectStarters
          .all()
          .map(({ startedId, sessionId, kind }) => [startedId, { sessionId, role: startRoleOf(kind) }]),
      ),

    recordChatCreatedTask: (taskId, sessionId) => void recordCreated.run(taskId, sessionId),
    tasksCreatedBySession: (sessionId) => selectCreated.all(sessionId).map(({ id }) => id),

    familyAdoptions: {
      bySession: (sessionId) => selectBySession.all(sessionId),
      forTask: (taskId) => selectForTask.all(taskId),
      between,
      add(adopter, taskId, sessionId) {
        const now = new Date().toISOString()
        insertAdoption.run(randomUUID(), taskId, ...adopterColumns(adopter), sessionId, now)
        // Must read the row back, since the id generated above is not in the table if the adoption
        // existed before.
        return between(adopter, taskId)!
      },
      // False when no adoption has this id.
      remove: (id) => deleteAdoption.run(id).changes > 0,
    },
  }
}

const startRoleOf = (kind: string | null) => (isStartRole(kind) ? kind : null)

/**
 * Sets one column and leaves the other null: task 'a' gives ['a', null], session 's' gives [null,
 * 's']. The order must match the placeholders of both `insertAdoption` and `selectBetween`, where
 * the task comes first.
 */
function adopterColumns({ kind, id }: FamilyNode): [taskId: string | null, sessionId: string | null] {
  return kind === 'task' ? [id, null] : [null, id]
}
