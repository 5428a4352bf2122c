/*
 * Walks rows from children to parents and marks on each which refs contain it and how it relates
 * to HEAD and the current branch. State is kept by sha for commits that are expected but not yet
 * seen: a row takes its entry out and hands it to its parents. A row decorated before one of its
 * children would miss what that child hands down, so `decorate` must follow the walk's order
 * across pages too.
 */
import type { GraphRow } from './rows.ts'
import { createSetInterner } from './set-interner.ts'

export type ContainingRef =
  | { refType: 'branch'; name: string; remote: boolean; current?: boolean }
  | { refType: 'tag'; name: string }

/**
 * The letter keeps a tag and a branch of the same name apart, as in `t:main` and `b:main`.
 */
const keyOf = (ref: ContainingRef) => `${ref.refType === 'tag' ? 't' : ref.remote ? 'r' : 'b'}:${ref.name}`

const listOwnRefs = ({ heads = [], remotes = [], tags = [] }: GraphRow): ContainingRef[] => [
  ...heads.map(({ name, current }) => ({ refType: 'branch' as const, name, remote: false, current })),
  ...remotes.map(({ owner, name }) => ({ refType: 'branch' as const, name: `${owner}/${name}`, remote: true })),
  ...tags.map(({ name }) => ({ refType: 'tag' as const, name })),
]

/** Tells each row what contains it. Rows must come children first; only the walk's frontier is remembered. */
export function createRowWalk(headSha: string | undefined, localTips: ReadonlySet<string>) {
  const fromHead = new Set([headSha])
  const fromCurrentBranch = new Set<string>()
  const continuedTips = new Set<string>()
  const refsBySha = new Map<string, Map<string, ContainingRef>>()
  const interner = createSetInterner(keyOf)
  /** From an upstream's name to the local branch that tracks it. */
  const trackedBy = new Map<string, string>()
  let nextOnHeadLine = headSha

  function handDown(reached: Set<string | undefined>, { sha, parents }: GraphRow): boolean {
    // `delete` both answers whether the row was reached and removes it from the frontier.
    if (!reached.delete(sha)) return false
    for (const parent of parents) reached.add(parent)
    return true
  }

  function handRefsDown(refs: Map<string, ContainingRef>, parents: readonly string[]) {
    let isHandedOver = false
    for (const parent of parents) {
      const known = refsBySha.get(parent)
      if (known) {
        for (const [key, ref] of refs) if (!known.has(key)) known.set(key, ref)
      } else {
        // The first parent without a map takes over this one and further ones get copies; a shared
        // map would leak refs from one line of history into the other.
        refsBySha.set(parent, isHandedOver ? new Map(refs) : refs)
        isHandedOver = true
      }
    }
  }

  return {
    trackedBy: trackedBy as ReadonlyMap<string, string>,
    buildReachability: interner.build,

    decorate(row: GraphRow): void {
      const { sha, parents, heads = [] } = row
      row.reachableFromHead = handDown(fromHead, row)
      // A merge or a root fails the parent test and leaves `nextOnHeadLine` at its own sha, so no
      // later row can match. With HEAD at C, then B, then merge M, only C and B are marked.
      row.onHeadLine = sha === nextOnHeadLine && parents.length === 1
      if (row.onHeadLine) nextOnHeadLine = parents[0]
      // Added before `handDown`, which then takes the tip out again and passes the mark to its
      // parents.
      if (heads.some(({ current }) => current)) fromCurrentBranch.add(sha)
      row.onCurrentBranch = handDown(fromCurrentBranch, row)

      const refs = refsBySha.get(sha) ?? new Map<string, ContainingRef>()
      refsBySha.delete(sha)
      for (const ref of listOwnRefs(row)) refs.set(keyOf(ref), ref)
      // Stored now: the map goes on to a parent, whose own refs don't contain this commit.
      row.reachability = interner.intern(refs.values())
      if (refs.size > 0) handRefsDown(refs, parents)

      // Reads what children have noted, which is why it comes before this row notes its own
      // parents.
      row.isContinued = continuedTips.delete(sha)
      if (row.type !== 'stash') for (const parent of parents) if (localTips.has(parent)) continuedTips.add(parent)
      for (const { name, upstream } of heads) if (upstream && !upstream.local) trackedBy.set(upstream.name, name)
    },
  }
}
