import type { TableContext } from '../table-context.ts'
import type { LinkRules } from './link-rules.ts'

interface IssueBinding {
  id: string
  provider: string
  url: string
  movedToUrl: string | null
  addedBy: string
  addedAt: string
  bindingStateAt: string | null
}

/**
 * Removes double links to an issue. An issue that moves to another address leaves a task with two links: the old one,
 * and one that was found at the new address. Links that somebody added stay. Answers whether a link was removed.
 */
export function createIssueFold(
  { db, transaction, recordFolded }: TableContext,
  rules: LinkRules,
): (taskId: string) => boolean {
  const selectIssues = db.prepare<IssueBinding>(`
    SELECT task_links.id, provider, url, moved_to_url AS movedToUrl, added_by AS addedBy, added_at AS addedAt,
      binding_state_at AS bindingStateAt
    FROM task_links JOIN links ON links.id = task_links.link_id
    WHERE task_id = ? AND links.kind = 'issue' ORDER BY added_at, task_links.rowid`)
  const remove = db.prepare('DELETE FROM task_links WHERE id = ?')

  return (taskId) => {
    const issues = selectIssues.all(taskId).filter(({ provider }) => rules.isIssueMoveProvider(provider))
    if (!issues.some(({ movedToUrl }) => movedToUrl !== null)) return false
    const surplus = classesOf(issues, rules).flatMap(surplusOf)
    if (surplus.length === 0) return false
    transaction(() => {
      for (const { id } of surplus) remove.run(id)
      recordFolded(taskId)
    })
    return true
  }
}

/** Groups the bindings that show one issue, each at an address that it had or has. */
function classesOf(issues: IssueBinding[], rules: LinkRules): IssueBinding[][] {
  const identitiesOf = ({ provider, url, movedToUrl }: IssueBinding) =>
    [url, movedToUrl].flatMap((address) => (address ? (rules.issueIdentity(address, provider) ?? address) : []))

  let classes: { members: IssueBinding[]; identities: Set<string> }[] = []
  for (const issue of issues) {
    const identities = new Set(identitiesOf(issue))
    const same = classes.filter((other) => !other.identities.isDisjointFrom(identities))
    const joined = {
      members: [...same.flatMap(({ members }) => members), issue],
      identities: same.reduce((all, other) => all.union(other.identities), identities),
    }
    classes = [...classes.filter((other) => !same.includes(other)), joined]
  }
  return classes.map(({ members }) => issues.filter((issue) => members.includes(issue)))
}

/** Of several links to one issue, those to remove. Links that a person or an agent added stay. */
function surplusOf(issues: IssueBinding[]): IssueBinding[] {
  if (issues.length < 2) return []
  const setAsideAt = issues.flatMap(({ bindingStateAt }) => bindingStateAt ?? [])
  const live = issues.filter(({ bindingStateAt }) => bindingStateAt === null)
  // The user set the issue aside; the system must not bring it back under its new address.
  const returned = live.filter(({ addedBy, addedAt }) => addedBy === 'system' && setAsideAt.some((at) => addedAt > at))
  const candidates = live.filter((issue) => !returned.includes(issue))
  if (candidates.length < 2) return returned
  const wanted = candidates.filter(({ addedBy }) => addedBy !== 'system')
  const kept = wanted.length > 0 ? wanted : [candidates.find(({ movedToUrl }) => movedToUrl !== null) ?? candidates[0]]
  return [...returned, ...candidates.filter((issue) => !kept.includes(issue))]
}
