/*
 * Collects, for each session, the ids of worktrees other than its own that its tool calls or
 * directly reported paths lead to. Each path is resolved to a worktree id, the new ids join a set
 * in the shared session state, and the result goes to a publisher that can store and announce it.
 * Disposal stops listening for worktree changes first and then flushes the publisher.
 */
import { resolve } from 'node:path'
import { isToolUpdate } from '#common/session/acp.ts'
import { createTouchedWorktreePublisher } from '#backend/agents/sessions/chat/places/touched-worktrees.ts'
import { createWorktreePathLookup } from '#backend/agents/sessions/chat/places/worktree-paths.ts'
import type { ChatSession } from '#backend/agents/sessions/chat/state.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import type { ManagerGround } from '../manager-ground.ts'

type WorkingSession = Pick<ChatSession, 'id' | 'state' | 'worktreeId' | 'worktreePath'>

/** Knows which worktrees beside its own a session has read or changed. */
export interface TouchedWorktrees extends Disposable {
  observe(session: WorkingSession, update: SessionUpdate): void
  observePaths(session: WorkingSession, paths: readonly string[]): void
  /** The worktrees of a session; undefined when it did nothing since the back end started. */
  of(sessionId: string): string[] | undefined
  forget(sessionId: string): void
}

export function createTouchedWorktrees({
  db,
  events,
  logger,
  states,
  announce,
}: Pick<ManagerGround, 'db' | 'events' | 'logger' | 'states'> & {
  announce: (sessionId: string) => void
}): TouchedWorktrees {
  const touched = states.field<Set<string>>('touched')
  const lookup = createWorktreePathLookup({
    listWorktrees: () => db.listLiveWorktrees().flatMap(({ id, path }) => (path ? [{ id, path }] : [])),
  })
  /**
   * The worktree that holds a path, also one that was removed: what an agent did is told later, and by then it may have
   * removed the worktree.
   */
  function findWorktree(path: string, workingFolder: string): string | null {
    // The first match counts as the innermost one. It answers only when it is marked as gone;
    // otherwise the lookup of live worktrees decides, as it does for an empty path. With working
    // folder `/w/a`, the path `../b/x.ts` is searched as `/w/b/x.ts`.
    const [innermost] = path ? db.findWorktreesAround(resolve(workingFolder, path)) : []
    return innermost?.goneAt ? innermost.id : lookup.resolve(path, workingFolder)
  }
  const publisher = createTouchedWorktreePublisher({
    persist: (id, worktreeIds) => void db.updateSessionMetadata(id, { touchedWorktreeIds: [...worktreeIds] }),
    announce,
    logger,
  })
  const onWorktrees = () => lookup.invalidate()
  events.on('worktrees-changed', onWorktrees)

  function observePaths(session: WorkingSession, paths: readonly string[]): void {
    const found = paths
      .map((path) => findWorktree(path, session.worktreePath))
      .filter((id) => id !== null && id !== session.worktreeId)
    if (found.length === 0) return
    // The first find starts from the stored ids, so those from before a restart are kept when the
    // list is written again. Without stored ids the set starts empty.
    const known = touched.get(session.id) ?? new Set(db.getSessionMetadata(session.id)?.touchedWorktreeIds)
    // The set is changed in place, so its size has to be taken first. With a and b known, finding
    // b and c grows it from 2 to 3 and counts as added; finding b twice does not.
    const before = known.size
    for (const id of found) known.add(id!)
    touched.set(session.id, known)
    const added = known.size > before
    publisher.note(session.id, [...known], { changed: added, added }, session.state !== 'spawning')
  }

  return {
    observe: (session, update) => observePaths(session, pathsOf(update)),
    observePaths,
    // Hands out a copy, so callers cannot alter the shared set.
    of: (id) => (touched.has(id) ? [...touched.get(id)!] : undefined),
    forget: (id) => publisher.forget(id),
    [Symbol.dispose]() {
      events.off('worktrees-changed', onWorktrees)
      publisher.flush()
    },
  }
}

function pathsOf(update: SessionUpdate): string[] {
  if (update.type !== 'session_update') return []
  const { update: call } = update
  if (!isToolUpdate(call)) return []
  // Locations and diffs may name the same file; the set of ids absorbs such repeats.
  const changed = call.content?.flatMap((part) => (part.type === 'diff' ? [part.path] : [])) ?? []
  return [...(call.locations?.map(({ path }) => path) ?? []), ...changed]
}
