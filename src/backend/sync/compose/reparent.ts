/*
 * Builds new versions of the commits that descend from a replaced commit, and works out where the
 * refs containing it have to point. It lists those refs, walks from the old commit to their tips
 * with parents first, and keeps a map from each old commit to its new one. No ref is moved here:
 * the changes are returned for the caller to write.
 */
import { headsPrefix, shortRefName } from '#backend/git/records/ref-names.ts'
import type { SyncGitPort } from '#backend/repos/facade/sync-ports.ts'
import { shortSha } from '../engine/sync-error.ts'
import { createCommitFromTree, readCommitInfo } from './commits.ts'
import { ComposeError } from './compose-errors.ts'
import type { RefChange } from './ref-changes.ts'

/**
 * Makes what is built on a replaced commit anew on top of its successor. Answers how branches and tags have to move; a tag
 * with a message keeps it, without the signature that no longer fits.
 */
export async function reparentDescendants(git: SyncGitPort, oldToSha: string, newTopSha: string): Promise<RefChange[]> {
  const format = '--format=%(refname) %(objectname) %(*objectname)'
  const listed = await git.exec(['for-each-ref', format, `--contains=${oldToSha}`, 'refs/heads/', 'refs/tags/'])
  const refs = listed
    .split('\n')
    .filter(Boolean)
    .map((line) => {
      // The third field is empty except for an annotated tag, where it is the object that the tag
      // points to. `commit` is therefore what to look up, while `sha` is what the ref itself
      // holds.
      const [refname = '', sha = '', peeled] = line.split(' ')
      return { refname, sha, commit: peeled || sha }
    })
  const tips = [...new Set(refs.map(({ commit }) => commit))].filter((commit) => commit !== oldToSha)
  const successors = new Map([[oldToSha, newTopSha]])
  if (tips.length > 0) {
    const walk = ['rev-list', '--topo-order', '--reverse', '--ancestry-path', `^${oldToSha}`, ...tips, '--']
    for (const sha of (await git.exec(walk)).split('\n').filter(Boolean)) {
      const { tree, parents, message, author } = await readCommitInfo(git, sha)
      // Parents that are not in the map stay. A merge with parents `[old, x]`, where `x` doesn't
      // descend from `old`, becomes `[new, x]`. This works only because the walk gives parents
      // before their children.
      const mapped = parents.map((parent) => successors.get(parent) ?? parent)
      successors.set(sha, await createCommitFromTree(git, tree, mapped, message, { author }))
    }
  }

  const changes: RefChange[] = []
  for (const { refname, sha, commit } of refs) {
    const successor = successors.get(commit)
    if (!successor)
      throw new ComposeError(
        'OPERATION_FAILED',
        `Internal error during descendant re-parenting: ref ${refname} at ${shortSha(commit)} did not appear in the downstream walk.`,
      )
    changes.push({
      kind: refname.startsWith(headsPrefix) ? 'branch' : 'tag',
      name: shortRefName(refname),
      previousSha: sha,
      newSha: sha === commit ? successor : await retag(git, sha, successor),
    })
  }
  return changes
}

async function retag(git: SyncGitPort, tagSha: string, target: string): Promise<string> {
  // Latin1 gives one character for each byte and back, so a message in another encoding survives
  // the edit.
  const tag = await git.exec(['cat-file', 'tag', tagSha], { encoding: 'latin1' })
  const moved = tag.replace(/^object [^\n]*/, `object ${target}`).replace(/-----BEGIN [A-Z]+ SIGNATURE-----[^]*$/, '')
  const stdin = Buffer.from(moved, 'latin1')
  return (await git.exec(['hash-object', '-t', 'tag', '-w', '--stdin'], { stdin })).trim()
}
