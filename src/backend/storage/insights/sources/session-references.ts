/*
 * Builds a session's reference from its stored metadata, writing most missing values as null.
 */
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { SessionReference } from '../folding/session-fold.ts'

/** What the application database says about a session; undefined when the session was deleted. */
export function readSessionReference(
  database: Pick<AppDatabase, 'getSessionMetadata'>,
  sessionId: string,
): SessionReference | undefined {
  const session = database.getSessionMetadata(sessionId)
  if (!session) return undefined
  const { adapterId, accountId, taskId, repoId, worktreePath, overrides, createdAt } = session
  const effort = overrides?.configOverrides?.effort
  // An empty `repoId` or `worktreePath` becomes null through `||`, whereas `??` keeps an empty
  // `strategy` or `origin`. A `createdAt` that can't be parsed gives NaN, which `||` turns into
  // null as well.
  return {
    sessionId,
    adapterId,
    taskId,
    repoId: repoId || null,
    strategy: session.strategy ?? null,
    origin: session.origin ?? null,
    worktreePath: worktreePath || null,
    createdAt: Date.parse(createdAt) || null,
    settings: {
      modelId: overrides?.modelId ?? null,
      effort: typeof effort === 'string' ? effort : null,
      accountId,
    },
  }
}
