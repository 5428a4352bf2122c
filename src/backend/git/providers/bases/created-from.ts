import { normalizePath } from '#backend/git/paths.ts'
import { headsPrefix, shortRefName } from '#backend/git/records/ref-names.ts'
import { findRef, getRef } from '../refs/ref-list.ts'
import { isSelfRef } from './nearest-target.ts'
import { consultRef, type BaseInferenceContext, type BaseQuestion } from './question.ts'
import { readReflogEntries } from './reflogs.ts'

const creation = 'branch: Created from '

/** The start point as it was written, and the commit that it meant. Nothing unless the log holds one creation. */
export async function getReflogCreatedFrom(question: BaseQuestion, branch: string) {
  const entries = await readReflogEntries(question, headsPrefix + branch)
  const [entry, another] = entries?.filter(({ message }) => message.startsWith(creation)) ?? []
  return entry && !another ? { name: entry.message.slice(creation.length), sha: entry.sha } : undefined
}

/** What HEAD was on when the branch, then at `sha`, was first checked out. */
export function getCheckoutSource(question: BaseQuestion, branch: string, sha: string): Promise<string | undefined> {
  const { memos, commonPath, refs } = question
  const current = normalizePath(getRef(refs, headsPrefix + branch)?.worktreePath || question.repoPath)
  return memos.branchCheckedOutFrom.get(`${commonPath}\0${branch}`, [sha, current], async () => {
    // Many branches are created in the main worktree and get one of their own later.
    for (const repoPath of new Set([current, commonPath])) {
      const inCheckout = { ...question, repoPath }
      const entries = await readReflogEntries(inCheckout, 'HEAD')
      question.pinnable &&= inCheckout.pinnable
      const checkout = entries?.findLast(
        (entry) => entry.sha === sha && /^checkout: moving from \S+ to (.*)$/.exec(entry.message)?.[1] === branch,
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
  const name = created.name === 'HEAD' ? await getCheckoutSource(context, branch, created.sha) : created.name
  if (name === undefined) context.inputs.evictOnCheckout = true
  return name && getListedBaseName(context, name, branch)
}

async function getListedBaseName(context: BaseInferenceContext, name: string, branch: string) {
  if (name === 'HEAD' || name.startsWith('-')) return undefined
  const record = consultRef(context, name)
  const ref = record?.symref || record?.name
  if (!ref || !/^refs\/(?:heads|remotes)\//.test(ref) || (await isSelfRef(context, ref, branch))) return undefined
  return findRef(context.refs, shortRefName(ref))?.name === ref ? shortRefName(ref) : ref
}
