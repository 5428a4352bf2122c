/*
 * Turns a comparison into one searchable text, holds a few such texts for a short time, and passes
 * text and query to a search thread. Preparing and searching both go through `readText`, so a
 * search can pick up a text that is already held or still being read. A `git-changed` event drops
 * the working tree texts of the repositories it names; other texts leave by age, by number or when
 * their read fails.
 */
import type { GitChangedEvent } from '#common/git/change-scopes.ts'
import type { DiffSearchAnswer, DiffSearchRequest, DiffSearchTarget } from '#common/git/diffs.ts'
import { uncommittedRevision } from '#common/git/revisions.ts'
import { findInText } from '#common/text/find-in-text.ts'
import { normalizePath } from '#backend/git/paths.ts'
import { resolveComparison } from '../diffs/comparison.ts'
import type { DiffSearchJob } from '../diffs/search-replies.ts'
import { readSearchText } from '../diffs/search-text.ts'
import { createSearchThread } from '../diffs/search-thread.ts'
import { repositoryOperation } from '../facade/repository-operation.ts'
import type { StatusSnapshots } from '../files/status-snapshots.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import type { GitServiceParts } from './parts.ts'

/**
 * With so many context lines, a diff for `files` shows files whole and not just the surroundings
 * of each change.
 */
const contextLines = { changes: 3, files: 10_000_000 }
const maxHeldTexts = 4
/** The working tree's is short, since a change of an unwatched file is not announced. */
const textLifetimeMs = { workingTree: 15_000, commits: 2 * 60_000 }

/**
 * Stored as soon as the read starts, so that overlapping calls share it.
 */
interface HeldText {
  /** Only where the text is that of a working tree. */
  worktreePath?: string
  /** Undefined when it is too large. */
  read: Promise<Pick<DiffSearchJob, 'text' | 'textId'> | undefined>
  expiry: NodeJS.Timeout
}

/**
 * Another thread can read shared memory without a copy. The size must be counted in bytes: `é` is
 * one character but two bytes, and a buffer sized by `text.length` would cut the end off.
 */
function toSharedBytes(text: string): Uint8Array {
  const bytes = Buffer.from(new SharedArrayBuffer(Buffer.byteLength(text)))
  bytes.write(text)
  return bytes
}

/** Counts the matches in files whose diffs a view has not loaded. */
export function createDiffSearch(
  { lib, events, onRelease }: Pick<GitServiceParts, 'lib' | 'events' | 'onRelease'>,
  snapshots: StatusSnapshots,
) {
  const thread = createSearchThread()
  /** The oldest first. */
  const texts = new Map<string, HeldText>()
  /** The search that is under way for each caller and source. */
  const searches = new Map<string, AbortController>()
  // A comparison that is read again gets a new id, which tells its text from the earlier one.
  let lastTextId = 0

  // The timer must go too, or it would later drop a newer text under the same key.
  function forget(key: string): void {
    clearTimeout(texts.get(key)?.expiry)
    texts.delete(key)
  }

  function forgetChanged({ repoPath, repoPaths = [repoPath] }: GitChangedEvent): void {
    const changed = new Set<string | undefined>(repoPaths.map((path) => normalizePath(path)))
    // Texts of commits have no `worktreePath`, so they stay.
    for (const [key, { worktreePath }] of texts) if (changed.has(worktreePath)) forget(key)
  }

  events.on('git-changed', forgetChanged)
  onRelease(() => {
    events.off('git-changed', forgetChanged)
    thread.dispose()
  })

  async function readText(repo: RepositoryHandle, { source, scope = 'changes' }: DiffSearchTarget) {
    const comparison = await resolveComparison(repo, source)
    const key = [repo.path, comparison.from, comparison.rev, scope].join('\0')
    // Nothing is awaited from here to `texts.set`, so two calls can't both miss and read the same
    // text twice.
    const held = texts.get(key)
    if (held) return held.read

    const listUntracked = async () => (await snapshots.read(repo)).files
    const read = readSearchText(lib, repo.path, comparison, contextLines[scope], listUntracked).then((text) =>
      text === undefined ? undefined : { textId: ++lastTextId, text: toSharedBytes(text) },
    )
    const worktreePath = comparison.rev === uncommittedRevision ? repo.path : undefined
    // Runs from the start of the read, and later use doesn't extend it. `unref` lets the process
    // end despite the timer.
    const expiry = setTimeout(forget, textLifetimeMs[worktreePath ? 'workingTree' : 'commits'], key).unref()
    texts.set(key, { worktreePath, read, expiry })
    // A map keeps insertion order, so a fifth text pushes out the first, however lately that was
    // used. Whoever awaits its promise still gets the result.
    if (texts.size > maxHeldTexts) forget(texts.keys().next().value!)
    // A held failure would be repeated to later searches until it expired. The comparison spares a
    // newer read under this key.
    read.catch(() => texts.get(key)?.read === read && forget(key))
    return read
  }

  async function prepare(repo: RepositoryHandle, target: DiffSearchTarget) {
    const asked = await readText(repo, target)
    if (asked || target.scope !== 'files') return { text: asked, narrowed: false }
    // Whole files were too large, so only the changes are searched, and the answer says so.
    return { text: await readText(repo, { source: target.source }), narrowed: true }
  }

  return {
    diffSearchPrepare: repositoryOperation(lib, async (repo, target: DiffSearchTarget): Promise<void> => {
      await prepare(repo, target)
    }),

    /** A caller's next search of the same source cancels the one before. */
    diffSearch: repositoryOperation(
      lib,
      async (
        repo,
        { query, options = {}, ...target }: DiffSearchRequest,
        callerId?: string,
      ): Promise<DiffSearchAnswer> => {
        if (!findInText(query, options)?.ok) return { files: [] }
        const key = JSON.stringify([callerId, repo.path, target.source])
        const search = new AbortController()
        // Searches without a caller id share a key, and must not cancel one another.
        if (callerId !== undefined) searches.get(key)?.abort()
        searches.set(key, search)
        try {
          const { text, narrowed } = await prepare(repo, target)
          if (!text) return { files: [], tooLarge: true }
          // The signal reaches only this step: a search cancelled earlier still lets its text be
          // read and held.
          const files = await thread.search({ ...text, query, options }, search.signal)
          return { files, ...(narrowed && { narrowedToChanges: true }) }
        } finally {
          // A newer search may own the key by now, and has to remain there to be cancelled.
          if (searches.get(key) === search) searches.delete(key)
        }
      },
    ),
  }
}
