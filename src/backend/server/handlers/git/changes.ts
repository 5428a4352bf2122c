/*
 * Binds the requests of the changes view to the git service: `checked` gets the schemas of the
 * arguments in order, then the function that receives them. Many entries pass a service method
 * straight on, so their schema list has to follow that method's parameter order. Arrow functions
 * step in where an argument is unpacked, given a default or joined by the caller's id. The schemas
 * at the top are small pieces that the larger request shapes are built from, so a change to one
 * reaches several requests.
 */
import { z } from 'zod'
import { currentRequestContext } from '#backend/server/request-context.ts'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, id, optional, optionalText, orNull } from '../checked.ts'
import type { HandlerSet } from '../handler-sets.ts'
import { seen, seenFiles } from '../seen-files.ts'

const ids = z.array(id).readonly()
/**
 * Absent stays distinct from `false`; no default is filled in before the service sees the value.
 */
const flag = z.boolean().optional()
const revision = optional(id).or(z.literal(''))
/** A path or branch name, unchecked: the service refuses invalid ones with messages of its own. */
const text = z.string()
/**
 * Shared by `deleteWorktreeFiles` and `resolveConflicts`, which both take it as their last
 * argument.
 */
const permanence = optional(z.object({ permanent: flag, seen }))

/**
 * Used bare by `diffRangeSummary`, which needs no `kind`, and extended with one to become a member
 * of `sources`.
 */
const range = z.object({ from: id, to: id })
/**
 * Kept as a bare tuple because it is used twice: in the discriminated union below and spread into
 * `contentsRequest`. A kind added here is accepted in both places.
 */
const sources = [
  z.object({ kind: z.literal('working') }),
  z.object({ kind: z.literal('base'), baseSha: revision }),
  z.object({ kind: z.literal('commit'), hash: id }),
  range.extend({ kind: z.literal('range') }),
] as const
const source = z.discriminatedUnion('kind', sources)
const file = z.object({ path: text, oldPath: optional(text) })
const fileStatus = z.enum(['added', 'deleted', 'modified', 'renamed', 'copied', 'type-changed'])
/**
 * The last member makes `kind` optional, so `{ files: [] }` passes, while a `commit` without its
 * hash matches no member and is refused. The intersection then merges both parsed halves, so
 * `kind`, `hash` and `files` come out together.
 */
const contentsRequest = z
  .union([...sources, z.object({ kind: z.enum(['unstaged', 'staged', 'worktree']).optional() })])
  .and(z.object({ files: z.array(file.extend({ status: fileStatus.optional() })) }))
/**
 * Lines count from 1; 0 and fractions are refused.
 */
const line = z.number().int().min(1)
const linesRequest = z.object({
  path: text,
  text: text.optional(),
  revision: id.optional(),
  at: id.optional(),
  startLine: line,
  endLine: line,
})
/**
 * Enough for `diffSearchPrepare`, which is called before there is a query to send.
 */
const searchTarget = z.object({ source, scope: z.enum(['changes', 'files']).optional() })
/**
 * The caller's id is not part of this shape: `diffSearch` adds it from the request context, so a
 * request cannot name another caller.
 */
const search = searchTarget.extend({
  query: text,
  options: z.object({ matchCase: flag, wholeWord: flag, regex: flag }).optional(),
})
const logRequest = z.object({
  maxCount: optional(z.number().int().min(0)),
  scope: optional(z.object({ targetBranch: revision, baseSha: revision, headSha: revision, localOnly: flag })),
  includeStats: flag,
})

/** Requests of the changes view. */
export const createChangesHandlers = ({ git }: Pick<BackendServices, 'git'>) =>
  ({
    status: checked([id], (repoPath) => git.status(repoPath)),
    log: checked([id, optional(logRequest)], git.log),

    diffStaged: checked([id], git.diffStaged),
    diffUnstaged: checked([id], git.diffUnstaged),
    diffFiles: checked(
      [id, z.object({ source, files: z.array(z.array(text).or(file)), whole: flag })],
      (repoPath, { source: compared, files, whole }) => git.diffFiles(repoPath, compared, files, whole),
    ),
    diffWorkingSummary: checked([id], git.diffWorkingSummary),
    diffBaseSummary: checked([id, revision], git.diffBaseSummary),
    diffCommitSummary: checked([id, id], git.diffCommitSummary),
    diffRangeSummary: checked([id, range], git.diffRangeSummary),
    diffSearch: checked([id, search], (repoPath, params) =>
      git.diffSearch(repoPath, params, currentRequestContext().callerId),
    ),
    diffSearchPrepare: checked([id, searchTarget], git.diffSearchPrepare),

    listIgnoredEntries: checked([id], git.listIgnoredEntries),
    folderHoldsIgnored: checked([id, optionalText], (repoPath, folder) =>
      git.folderHoldsIgnored(repoPath, folder ?? ''),
    ),
    listUntrackedFolderFiles: checked([id, id], git.listUntrackedFolderFiles),
    classifyUntrackedFile: checked([id, text], git.classifyUntrackedFile),
    getFileContents: checked([id, contentsRequest], git.getFileContents),
    findLines: checked([id, linesRequest], git.findLines),
    writeWorktreeFile: checked(
      [id, z.object({ path: text, text, expectedHash: text, base: text.optional() })],
      git.writeWorktreeFile,
    ),
    deleteWorktreeFiles: checked([id, z.array(text).readonly(), permanence], git.deleteWorktreeFiles),

    stage: checked([id, optional(ids), optional(seenFiles)], git.stage),
    resolveConflicts: checked([id, ids, z.enum(['current', 'incoming']), permanence], git.resolveConflicts),

    mergeBase: checked([id, revision], git.mergeBase),
    getMergeTargetState: checked([id, optionalText], (repoPath, branch) =>
      git.getMergeTargetState(repoPath, branch ?? ''),
    ),
    setMergeTarget: checked([id, text, orNull(text)], git.setMergeTarget),
    setUpstream: checked([id, text, orNull(text)], git.setUpstream),
    branchRename: checked([id, z.object({ expectedBranch: id, newBranch: id, renameRemote: flag })], git.branchRename),
    branchList: checked([id], git.branchList),
    listRemotes: checked([id], git.listRemotes),
  }) satisfies HandlerSet<'git'>
