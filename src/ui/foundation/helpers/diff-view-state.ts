/*
 * Turns unknown data from an address or a store into a typed view state. The scope and the
 * worktree's id are essential, and without either the answer is undefined; other fields are
 * dropped singly when they don't fit. The lists of known names below give both the types and the
 * checks at run time, so the two can't drift apart.
 */
import { isSha } from '#common/git/revisions.ts'
import { recordOf, recordsOf } from '#common/json/read.ts'
import { pickTexts } from '../routes/page-searches.ts'
import type { DiffScope } from './diff-scope.ts'

/**
 * A name added here is accepted by the parser and allowed by the type at once.
 */
const treeModes = ['changed', 'all-files'] as const
const views = ['changes', 'file'] as const
const flagNames = ['treeVisible', 'pinnedScope', 'root', 'commitMode', 'incoming'] as const

/** A file in a list of changes. */
export interface FileKey {
  /** From the worktree's root, with slashes. */
  path: string
  /** The list that it stands in: a scope's, `incoming`, or `untouched` for a file without a change. */
  section: string
}

/** A changes view as an address or a store holds it. */
export interface DiffViewState extends Partial<Record<(typeof flagNames)[number], boolean>> {
  worktreeResourceId: string
  scope: DiffScope
  selection: FileKey[]
  treeMode?: (typeof treeModes)[number]
  view?: (typeof views)[number]
  line?: number
  lineComment?: string
  folder?: string
  file?: string
  revealCommentId?: string
}

/**
 * Builds a new object with just the fields of its kind, so anything else that was stored with the
 * scope is left behind.
 */
export function parseDiffScope(raw: unknown): DiffScope | undefined {
  const stored = recordOf(raw) ?? {}
  const { kind, pick } = stored
  if (kind === 'all' || kind === 'working') return { kind }
  // Only an explicit null means every commit. A pick that is absent goes on to the checks below
  // and fails them.
  if (kind === 'commits' && pick === null) return { kind, pick }
  // The ends of a `commits` scope stand inside its pick, but `oldest` of a `working-run` stands on
  // the scope itself.
  const { oldest, newest } = pickTexts(kind === 'commits' ? (recordOf(pick) ?? {}) : stored, 'oldest', 'newest')
  // They become arguments of git.
  const isCommit = (name: string | undefined): name is string => name !== undefined && isSha(name)
  if (kind === 'working-run' && isCommit(oldest)) return { kind, oldest }
  return kind === 'commits' && isCommit(oldest) && isCommit(newest) ? { kind, pick: { oldest, newest } } : undefined
}

export function parseDiffViewState(raw: unknown): DiffViewState | undefined {
  const stored = recordOf(raw) ?? {}
  const { worktreeResourceId } = pickTexts(stored, 'worktreeResourceId')
  const scope = parseDiffScope(stored.scope)
  if (!worktreeResourceId || !scope) return undefined
  const { line } = stored
  const treeMode = treeModes.find((known) => known === stored.treeMode)
  const view = views.find((known) => known === stored.view)
  // Tests the type and not the truth of a flag, so a stored `false` is kept apart from a flag that
  // was never set.
  const flags = flagNames.filter((name) => typeof stored[name] === 'boolean')
  // Optional fields are spread in only when valid, so a bad one is absent. A line must be a whole
  // number from 1 up: 2.5, 0 and "3" are all left out.
  return {
    worktreeResourceId,
    scope,
    selection: recordsOf(stored.selection).flatMap((item) => {
      // An item needs both texts to name a file, and one without them is skipped while the rest of
      // the selection stays.
      const { path, section } = pickTexts(item, 'path', 'section')
      return path && section ? [{ path, section }] : []
    }),
    ...Object.fromEntries(flags.map((name) => [name, stored[name]])),
    ...pickTexts(stored, 'lineComment', 'folder', 'file', 'revealCommentId'),
    ...(treeMode && { treeMode }),
    ...(view && { view }),
    ...(typeof line === 'number' && Number.isInteger(line) && line > 0 && { line }),
  }
}
