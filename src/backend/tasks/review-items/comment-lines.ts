import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { deflateRaw, inflateRaw } from 'node:zlib'
import { createKeyedQueue } from '#common/async/keyed-queue.ts'
import type { GitChangedEvent } from '#common/git/change-scopes.ts'
import { findMovedLines, isAtItsLines } from '#common/reviews/find-quoted-lines.ts'
import { followLines, linesOf, type LineRange } from '#common/reviews/follow-lines.ts'
import type { ReviewItem } from '#common/reviews/review-item.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { readOutsideText } from '#backend/foundation/files/outside-files.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { findRenamedFile } from '#backend/repos/files/renamed-file.ts'
import type { GitLibrary } from '#backend/repos/library/git-library.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { locationKey } from '#backend/storage/tables/location-keys.ts'
import type { ReviewItemRow } from '#backend/storage/tables/review-items.ts'
import { toReviewItem } from './item-rows.ts'

/**
 * Keeps open comments on the working copy and on notes at their lines while agents write and rename. All who read a
 * comment find its present place, so pages, prompts, replies and tools needn't look for it. A comment on a commit stays
 * there, and `git.findLines` tells where its lines are in another one.
 */
export interface CommentLines {
  /**
   * Updates the places of a task's comments from the present files. Never fails: a comment whose file can't be read
   * stays where it was.
   */
  follow(of: { taskId: string }): Promise<void>
}

/**
 * The largest file in which comments are followed. A larger one is data, and its comments are found by what they quote.
 */
const maxFollowedBytes = 2 * 1024 * 1024

function findQuoted(item: ReviewItem, lines: readonly string[]): LineRange | undefined {
  const readLine = (line: number) => lines[line - 1]
  const { startLine, endLine } = item
  return isAtItsLines(item, readLine) ? { startLine, endLine } : findMovedLines(item, readLine, lines.length)
}

const compress = promisify(deflateRaw)
const decompress = promisify(inflateRaw)

export function createCommentLines({
  db,
  events,
  lib,
  logger,
  onRelease,
}: {
  db: AppDatabase
  events: BackendEventEmitter
  lib: GitLibrary
  logger: ScopedLogger
  onRelease: (release: () => void) => void
}): CommentLines {
  const turns = createKeyedQueue()
  /** The file in which each comment was last found, by the comment's id, with the text that it had then. */
  const seen = new Map<string, string>()
  /**
   * The last text and place of comments whose lines have gone, by the comment's id. The lines may return at once,
   * because a file can be read while an agent has written only half of it.
   */
  const lost = new Map<string, LineRange & { text: Uint8Array }>()
  const waiting = new Set<string>()

  async function findAgain(id: string, lines: readonly string[]): Promise<LineRange | undefined> {
    const last = lost.get(id)
    const found = last && followLines(linesOf((await decompress(last.text)).toString()), lines, last)
    if (!found?.isLeft) return undefined
    lost.delete(id)
    return found
  }

  const stampOf = async (root: string, path: string) => {
    const found = await unlessMissing(stat(join(root, path), { bigint: true }))
    return found && `${path}\n${found.size} ${found.mtimeNs} ${found.ino}`
  }

  /** Updates the place of one comment. Answers whether it has changed. */
  async function followOne(row: ReviewItemRow): Promise<boolean> {
    const { id, path, start_line: startLine, end_line: endLine } = row
    const root = row.root!
    let name = path
    let stamp = await stampOf(root, name)
    if (stamp !== undefined && seen.get(id) === stamp) return false
    const stored = db.getReviewItemText(id)
    const before = stored && linesOf((await decompress(stored.text)).toString())
    if (stamp === undefined) {
      if (!before || !(await stampOf(root, ''))) return false
      // A branch on which it had another name may have been left again.
      const isBack = (await stampOf(root, stored.firstPath)) !== undefined
      const renamed = () => findRenamedFile(lib, root, path, { lines: before, maxBytes: maxFollowedBytes })
      name = isBack ? stored.firstPath : ((await renamed()) ?? path)
      stamp = await stampOf(root, name)
      if (stamp === undefined) return false
    }
    const text = await readOutsideText(join(root, name), maxFollowedBytes)
    const lines = linesOf(text)
    const followed = before && followLines(before, lines, { startLine, endLine })
    const found =
      (await findAgain(id, lines)) ??
      (before ? followed : findQuoted(toReviewItem({ row, sends: [], replies: [], sendingSessionId: null }), lines))
    if (stored && followed?.isLeft === false && found === followed && !lost.has(id))
      lost.set(id, { text: stored.text, startLine, endLine })
    // Written on a text that nobody here has seen, or one that has nothing left of it.
    if (!found) return false
    const packed = await compress(text)
    if (db.isClosed()) return false
    const isElsewhere = name !== path || found.startLine !== startLine || found.endLine !== endLine
    db.transaction(() => {
      db.setReviewItemText(id, packed)
      if (isElsewhere)
        db.updateReviewItemFields(id, { path: name, start_line: found.startLine, end_line: found.endLine })
    })
    seen.set(id, stamp)
    return isElsewhere
  }

  /**
   * Updates the places of comments on notes. A note keeps all its versions, so a comment whose lines are gone stays
   * with the version that had them.
   */
  function followInNotes(taskId: string): boolean {
    let hasMoved = false
    for (const row of db.listReviewItemRows(taskId)) {
      const { id, note_id: noteId, note_version: version, start_line: startLine, end_line: endLine } = row
      const note = noteId !== null && row.resolved_at === null ? db.findNoteHead(noteId) : undefined
      if (!note || version === null || note.version === version) continue
      const [before, now] = [version, note.version].map((each) => db.getNoteRevision(taskId, note.id, each)?.content)
      if (before === undefined || now === undefined) continue
      const found = followLines(linesOf(before), linesOf(now), { startLine, endLine })
      if (!found?.isLeft) continue
      db.updateReviewItemFields(id, {
        note_version: note.version,
        start_line: found.startLine,
        end_line: found.endLine,
      })
      hasMoved = true
    }
    return hasMoved
  }

  const follow = (taskId: string) =>
    turns.run(taskId, async () => {
      waiting.delete(taskId)
      let hasMoved = !db.isClosed() && followInNotes(taskId)
      for (const row of db.isClosed() ? [] : db.listFollowedReviewItemRows()) {
        if (row.task_id !== taskId || db.isClosed()) continue
        try {
          hasMoved = (await followOne(row)) || hasMoved
        } catch (err) {
          logger.debug('the lines of a comment could not be followed', { itemId: row.id, err })
        }
      }
      if (hasMoved) events.emit('review-items-changed', { taskId })
    })

  function followChanged({ repoPath, repoPaths = [repoPath] }: GitChangedEvent): void {
    const changed = new Set(repoPaths.map((path) => locationKey(path)))
    for (const { root, task_id: taskId } of db.isClosed() ? [] : db.listFollowedReviewItemRows()) {
      if (waiting.has(taskId) || !changed.has(locationKey(root!))) continue
      waiting.add(taskId)
      void follow(taskId)
    }
  }

  const followNotes = ({ taskId }: { taskId: string }) => void follow(taskId)
  events.on('git-changed', followChanged)
  events.on('task-context-changed', followNotes)
  onRelease(() => {
    events.off('git-changed', followChanged)
    events.off('task-context-changed', followNotes)
  })
  return { follow: ({ taskId }) => follow(taskId) }
}
