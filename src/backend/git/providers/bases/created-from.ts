import { normalizePath } from '#backend/git/paths.ts'
import { headsPrefix, shortRefName } from '#backend/git/records/ref-names.ts'
import { findRef, getRef } from '../refs/ref-list.ts'
import { isSelfRef } from './nearest-target.ts'
import { consultRef, unreliable, type BaseInferenceContext, type BaseQuestion } from './question.ts'
import { readReflogEntries } from './reflogs.ts'

const creation = 'branch: Created from '
const renaming = /^Branch: renamed refs\/heads\/(.+) to refs\/heads\//

export interface BranchCreation {
  /** The start point as it was written, and the commit that it meant. */
  name: string
  sha: string
  /** What the branch was called then, and since. */
  ownNames: ReadonlySet<string>
}

/** Nothing unless the log holds one creation. */
export async function getReflogCreatedFrom(
  question: BaseQuestion,
  branch: string,
): Promise<BranchCreation | undefined> {
  const entries = await readReflogEntries(question, headsPrefix + branch)
  const [entry, another] = entries?.filter(({ message }) => message.startsWith(creation)) ?? []
  if (!entry || another) return undefined
  const earlierNames = entries!.flatMap(({ message }) => renaming.exec(message)?.[1] ?? [])
  return { name: entry.message.slice(creation.length), sha: entry.sha, ownNames: new Set([branch, ...earlierNames]) }
}

/** What HEAD was on when the branch was first checked out, before it had commits of its own. */
export function getCheckoutSource(
  question: BaseQuestion,
  branch: string,
  { sha, ownNames }: BranchCreation,
): Promise<string | undefined> {
  const { memos, commonPath, refs } = question
  const current = normalizePath(getRef(refs, headsPrefix + branch)?.worktreePath || question.repoPath)
  return memos.branchCheckedOutFrom.get(`${commonPath}\0${branch}`, [sha, current], async () => {
    // Many branches are created in the main worktree and get one of their own later.
    for (const repoPath of new Set([current, commonPath])) {
      const inCheckout = { ...question, repoPath }
      const entries = await readReflogEntries(inCheckout, 'HEAD')
      question.pinnable &&= inCheckout.pinnable
      const checkout = entries?.findLast(
        (entry) =>
          entry.sha === sha && ownNames.has(/^checkout: moving from \S+ to (.*)$/.exec(entry.message)?.[1] ?? ''),
      )
      if (checkout) return checkout.message.split(' ')[3]
    }
    return undefined
  })
}

/** The listed branch that this one was created or checked out from. */
export async function getCreatedFromSource(context: BaseInferenceContext, branch: string): Promise<string | undefined> {
  const created = await getReflogCreatedFrom(context, branch)
  if (!created) return undefined
  const name = created.name === 'HEAD' ? await getCheckoutSource(context, branch, created) : created.name
  if (name === undefined) context.inputs.evictOnCheckout = true
  return name && getListedBaseName(context, name, branch)
}

/** The name itself, or the one that its branch has now. */
export async function getPresentName(question: BaseQuestion, name: string): Promise<string> {
  if (findRef(question.refs, name)) return name
  const { provider, repoPath, signal } = question
  const short = shortRefName(name)
  const renamed = await provider.branches.findRenamedBranches(repoPath, [short], signal).catch(unreliable(question))
  return renamed?.get(short)?.to ?? name
}

async function getListedBaseName(context: BaseInferenceContext, logged: string, branch: string) {
  if (logged === 'HEAD' || logged.startsWith('-')) return undefined
  const name = await getPresentName(context, logged)
  if (name !== logged) consultRef(context, logged)
  const record = consultRef(context, name)
  const ref = record?.symref || record?.name
  if (!ref || !/^refs\/(?:heads|remotes)\//.test(ref) || (await isSelfRef(context, ref, branch))) return undefined
  return findRef(context.refs, shortRefName(ref))?.name === ref ? shortRefName(ref) : ref
}
