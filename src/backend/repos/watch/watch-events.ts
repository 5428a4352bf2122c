import { refChangeKind, type RepositoryChange } from '#backend/git/cache/changes.ts'

export type RefKind = 'heads' | 'remotes' | 'tags' | 'stash'

export const isRefKind = (kind: RepositoryChange): kind is RefKind =>
  kind === 'heads' || kind === 'remotes' || kind === 'tags' || kind === 'stash'

/** A batch of changes of one worktree's git state. */
export interface RepositoryChangeEvent {
  repoPath: string
  changes: ReadonlySet<RepositoryChange>
  /** Full names, or those of pseudo-refs such as `HEAD`. */
  refs: ReadonlySet<string>
  /** Every ref of these kinds may have changed. */
  unnamedRefKinds: ReadonlySet<RefKind>
  /** Full refs of the branches whose sections changed; absent when the whole configuration may have. */
  configBranches?: ReadonlySet<string>
  /** The part that the git library has not announced as a write of its own since it was seen. */
  unannounced: { changes: ReadonlySet<RepositoryChange>; refs: ReadonlySet<string> }
  /** Admin ids of the linked worktrees whose HEAD moved; absent when they are not all known. */
  movedWorktrees?: ReadonlySet<string>
  /** When the last change was seen, by `performance.now()`; absent when any came without a time. */
  observedAt?: number
}

export interface WorkingTreeChangeEvent {
  repoPath: string
  /** Relative to the working tree. */
  paths: ReadonlySet<string>
  /** Something changed whose paths are not known: the whole working tree counts as changed. */
  incomplete: boolean
}

/** What is known of one change besides its kinds. */
export interface ChangeDetails {
  refs?: readonly string[]
  configBranches?: readonly string[]
  movedWorktrees?: readonly string[]
  announced?: boolean
  observedAt?: number
}

/** A pseudo-ref, like a replace ref, counts with the branches. */
const kindOfRef = (ref: string): RefKind => refChangeKind(ref) ?? 'heads'

/** Gathers changes into one event, keeping what is known of each and what is not. */
export class RepositoryChangeBatch {
  readonly changes = new Set<RepositoryChange>()
  readonly #refs = new Set<string>()
  readonly #unnamed = new Set<RefKind>()
  readonly #unannounced = { changes: new Set<RepositoryChange>(), refs: new Set<string>() }
  #configBranches: Set<string> | undefined = new Set()
  #movedWorktrees: Set<string> | undefined = new Set()
  #observedAt: number | undefined = -Infinity

  add(kinds: readonly RepositoryChange[], details: ChangeDetails): void {
    const { refs = [], configBranches, movedWorktrees, observedAt } = details
    const { changes: unannounced, refs: unannouncedRefs } = this.#unannounced
    // Only for the worktree that moves a branch itself does the announcement tell what that does to the index.
    const tellsOfIndex = details.announced && kinds.includes('index')
    for (const ref of refs) {
      this.#refs.add(ref)
      if (tellsOfIndex) unannouncedRefs.delete(ref)
      else unannouncedRefs.add(ref)
    }
    for (const kind of kinds) {
      this.changes.add(kind)
      if (details.announced) unannounced.delete(kind)
      else unannounced.add(kind)
      if (isRefKind(kind) && !refs.some((ref) => kindOfRef(ref) === kind)) this.#unnamed.add(kind)
    }
    if (kinds.includes('config')) this.#configBranches = joined(this.#configBranches, configBranches)
    if (kinds.includes('worktreeHead')) this.#movedWorktrees = joined(this.#movedWorktrees, movedWorktrees)
    this.#observedAt =
      this.#observedAt === undefined || observedAt === undefined ? undefined : Math.max(this.#observedAt, observedAt)
  }

  toEvent(repoPath: string): RepositoryChangeEvent {
    return {
      repoPath,
      changes: this.changes,
      refs: this.#refs,
      unnamedRefKinds: this.#unnamed,
      unannounced: this.#unannounced,
      ...(this.changes.has('config') && this.#configBranches && { configBranches: this.#configBranches }),
      ...(this.changes.has('worktreeHead') && this.#movedWorktrees && { movedWorktrees: this.#movedWorktrees }),
      ...(this.#observedAt !== undefined && { observedAt: this.#observedAt }),
    }
  }
}

/** Unknown as soon as one part is. */
const joined = (known: Set<string> | undefined, more: readonly string[] | undefined) =>
  known && more && known.union(new Set(more))

/** The event as a subscriber sees it who cares for these refs only; nothing when none of it concerns them. */
export function narrowToRelevantRefs(
  event: RepositoryChangeEvent,
  relevantRefs: Iterable<string>,
): RepositoryChangeEvent | undefined {
  const undecided = new Set([...event.changes].filter((kind) => isRefKind(kind) && !event.unnamedRefKinds.has(kind)))
  const relevant = new Set(relevantRefs)
  const followsHead = relevant.has('HEAD')
  const isKept = (ref: string) =>
    !ref.startsWith('refs/') ||
    relevant.has(ref) ||
    (kindOfRef(ref) === 'heads' && (followsHead || !ref.startsWith('refs/heads/')))

  const refs = new Set([...event.refs].filter(isKept))
  for (const ref of refs) undecided.delete(kindOfRef(ref))
  if (event.configBranches && !followsHead && event.configBranches.isDisjointFrom(relevant)) undecided.add('config')
  if (undecided.size === 0) return event
  const changes = event.changes.difference(undecided)
  const unannounced = { ...event.unannounced, changes: event.unannounced.changes.difference(undecided) }
  return changes.size > 0 ? { ...event, changes, refs, unannounced } : undefined
}
