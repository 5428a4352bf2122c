/*
 * Gathers the reads on the merge target and the person's choice into the one view that the panel
 * draws. `useIncomingChoice` holds the choice, null for the branch's own changes. `useIncoming`
 * takes a choice in, compares the landed files with what the branch and the working tree change,
 * and narrows them to the group and the filter. Changes made through the view go back to the owner
 * of the choice, and the next render works the view out from there.
 */
import { useMemo, useState } from 'react'
import type { LandedFile, LandedOnTarget } from '#common/git/branch-sync.ts'
import type { StatusAnswer } from '#common/git/status.ts'
import type { ScopeFiles } from '#ui/changes/data/scope-files.ts'
import { useLandedOnTarget, useSyncDetect } from '#ui/work/git/sync-reads.ts'
import type { FileKey } from '#ui/foundation/helpers/diff-view-state.ts'
import {
  countFates,
  fateOfIncoming,
  groupOf,
  incomingScope,
  offeredFilter,
  type IncomingFate,
  type IncomingFilter,
  type IncomingGroup,
} from './incoming-files.ts'

export interface IncomingChoice {
  group: IncomingGroup
  filter: IncomingFilter
  /** What was selected before, for when the person comes back. */
  restore: readonly FileKey[]
}

export interface IncomingView {
  choice: IncomingChoice
  choose: (change: Partial<IncomingChoice>) => void
  target: string
  landed: LandedOnTarget | undefined
  files: ScopeFiles<'incoming'>
  counts: Record<IncomingFilter, number>
  totals: { files: number; additions: number; deletions: number }
  isChecking: boolean
  /** Why nobody can tell which files would conflict. */
  unpredicted: string | undefined
  fateOf: (path: string) => IncomingFate
}

const noFiles: readonly LandedFile[] = []

interface IncomingOptions {
  repoPath: string
  status: StatusAnswer | undefined
  choice: IncomingChoice | null
  choose: (choice: IncomingChoice) => void
}

/** What the merge target has gained since the branch left it, set against the branch's own changes. */
export function useIncoming({ repoPath, status, choice, choose }: IncomingOptions) {
  const detect = useSyncDetect(repoPath)
  const target = detect.data?.target ?? undefined
  const behind = detect.data?.behind ?? 0
  // The new commits are read only once the person has turned to them; `target` and `behind` come
  // from the detection, which doesn't wait for that.
  const read = useLandedOnTarget(repoPath, target, { enabled: choice !== null && target !== undefined })
  const landed = read.data ?? undefined

  // Answers that are still missing add nothing to the sets, so files can come out as `theirs` at
  // first. `renamed` leads from the target's name to the branch's, the way that `fateOfIncoming`
  // looks it up.
  const own = useMemo(() => {
    const { staged = [], unstaged = [], untracked = [], conflicted = [] } = status ?? {}
    const working = [...staged, ...unstaged, ...conflicted].map(({ path }) => path)
    return {
      changed: new Set([...(detect.data?.diff?.paths ?? []), ...working, ...untracked]),
      conflicting: new Set(detect.data?.files),
      renamed: new Map(detect.data?.diff?.renames.map(({ from, to }) => [from, to])),
    }
  }, [detect.data, status])
  const fateOfFile = useMemo(() => (file: LandedFile) => fateOfIncoming(file, own), [own])
  const group = choice?.group ?? 'all'
  const shown = useMemo(() => landed && groupOf(landed, group), [landed, group])
  const fates = useMemo(() => new Map(shown?.files.map((file) => [file.path, fateOfFile(file)])), [shown, fateOfFile])
  const isChecking = detect.isFetching
  const counts = useMemo(() => countFates(shown?.files ?? noFiles, fateOfFile), [shown, fateOfFile])
  // The stored filter isn't overwritten. If `overlap` was picked and this group has none, `all` is
  // in effect, but a next group with 2 such files shows `overlap` again, because `choose` below
  // spreads the stored choice.
  const filter = offeredFilter(choice?.filter ?? 'all', counts, isChecking)
  const scope = useMemo(() => incomingScope(shown?.files ?? noFiles, filter, fateOfFile), [shown, filter, fateOfFile])
  const files = useMemo(
    (): ScopeFiles<'incoming'> => ({
      section: 'incoming',
      source: shown ? { kind: 'range', ...shown.range } : null,
      summary: shown && { files: [...scope.rows], untrackedFolders: [] },
      keys: scope.keys,
      isPending: read.isPending,
      error: landed ? null : read.error,
      retry: () => void read.refetch(),
    }),
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- the read is another object each time
    [shown, scope, landed, read.isPending, read.error],
  )
  const view: IncomingView | undefined =
    choice && target !== undefined
      ? {
          choice: { ...choice, filter },
          choose: (change) => choose({ ...choice, ...change }),
          target,
          landed,
          files,
          counts,
          totals: scope.totals,
          isChecking,
          unpredicted: detect.data?.unpredicted ?? detect.error?.message,
          fateOf: (path) => fates.get(path) ?? 'theirs',
        }
      : undefined
  return { target, behind, view }
}

interface ChoiceState {
  request: unknown
  choice: IncomingChoice | null
  /** Another one each time that the list begins anew. */
  source: object
  initial: readonly FileKey[]
}

/** Whether the person looks at the target's new commits, or at the branch's own changes. */
export function useIncomingChoice(request: unknown, isOpen: boolean, selection: readonly FileKey[]) {
  const begin = (): ChoiceState => ({
    request,
    choice: isOpen ? { group: 'all', filter: 'all', restore: selection } : null,
    source: {},
    initial: isOpen ? [] : selection,
  })
  const [stored, setStored] = useState(begin)
  // A new request replaces the stored choice within the same render. Setting state while rendering
  // makes React render again at once, and it settles because the stored request then equals this
  // one.
  const state = stored.request === request ? stored : begin()
  if (state !== stored) setStored(state)
  return {
    ...state,
    open: (restore: readonly FileKey[]) =>
      setStored({ request, choice: { group: 'all', filter: 'all', restore }, source: {}, initial: [] }),
    // Hands the selection from before back as `initial`, or an empty one when no choice was open.
    leave: () => setStored({ request, choice: null, source: {}, initial: state.choice?.restore ?? [] }),
    // Keeps `source`, so another group or filter doesn't count as a new beginning of the list.
    change: (choice: IncomingChoice) => setStored({ ...state, choice }),
  }
}
