/*
 * Tells what adding a typed text would do, without changing anything. The text is tried as a clone
 * address first and then as a path in the home folder or an absolute one. An address yields only
 * what can be read from the address itself. A path leads to the checkout around it, whose facts
 * are gathered from git's files, the package manifest and the readme. What can't be added comes
 * back as `invalid` with a reason instead of an error.
 */
import { readdir, stat } from 'node:fs/promises'
import { basename, isAbsolute, join, relative, sep } from 'node:path'
import { cloneAddressOf } from '#common/providers/addresses/repository-pages.ts'
import { providerIdOf } from '#common/providers/integration-ids.ts'
import { integrationIdForRemote } from '#common/providers/remote-kinds.ts'
import type { RepoFacts, RepoSourceInspection } from '#common/repositories/catalog.ts'
import { isCloneAddress } from '#common/repositories/remote-name.ts'
import { readOutsideFile } from '#backend/foundation/files/outside-files.ts'
import { parseSymbolicRef } from '#backend/git/process/head-state.ts'
import { builtInRemoteProviders, matchRemoteProvider } from '#backend/git/providers/remotes/provider-matchers.ts'
import { parseGitUrl } from '#backend/git/records/git-url.ts'
import { findAtPath } from '../worktrees/worktree-entry.ts'
import type { CatalogParts } from './catalog-parts.ts'
import { findCheckout, readGitFile, readRemoteUrls, type Checkout } from './checkout-files.ts'
import { expandHome } from './default-roots.ts'
import { readFolderDescription, readReadmeDescription } from './folder-description.ts'
import { cloneFolderName } from './new-repositories.ts'

const maxPackedRefsBytes = 64 * 1024 * 1024

/** What a typed path or address would add. It runs no git and asks no host: nothing is trusted yet. */
export async function inspectRepoSource(
  { db, git }: Pick<CatalogParts, 'db' | 'git'>,
  source: string,
): Promise<RepoSourceInspection> {
  const text = source.trim()
  if (text === '') return { kind: 'invalid', reason: 'empty' }
  if (isCloneAddress(text)) {
    const url = cloneAddressOf(text)
    // Null stands for not known: only the remote host could tell these.
    const unknown = { branchCount: null, defaultBranch: null, description: null, descriptionOrigin: null }
    const facts = { name: cloneFolderName(url), provider: providerOf(url), branchNames: [], ...unknown }
    return { kind: 'clone', url, cloneParent: git.repositoriesGetDefaultRoot(), facts }
  }

  const path = expandHome(text)
  // A relative path is refused, as it would be looked up in whatever folder the backend runs in.
  if (!isAbsolute(path)) return { kind: 'invalid', reason: 'unrecognized' }
  const stats = await stat(path).catch(() => undefined)
  if (!stats?.isDirectory()) return { kind: 'invalid', reason: stats ? 'not-directory' : 'missing' }
  // The path may lie deep inside a checkout. For a linked worktree `repoRoot` is the main one, so
  // a worktree of a repository in the catalog counts as tracked already.
  const checkout = await findCheckout(path)
  if (!checkout) return { kind: 'invalid', reason: 'not-repository' }
  const alreadyTracked = (await findAtPath(db.getRepos(), checkout.repoRoot)) !== undefined
  return { kind: 'local', rootPath: checkout.repoRoot, alreadyTracked, facts: await readFacts(checkout) }
}

function providerOf(url: string): string | null {
  const { domain, path } = parseGitUrl(url)
  const id = matchRemoteProvider(builtInRemoteProviders, url, domain, path)?.id
  const integrationId = id && integrationIdForRemote({ id, domain })
  // A matched provider without an integration id keeps the id of its matcher; null means that no
  // matcher knew the address.
  return integrationId ? providerIdOf(integrationId) : (id ?? null)
}

async function readFacts(checkout: Checkout): Promise<RepoFacts> {
  const { repoRoot, commonGitDir } = checkout
  const [remotes, branchNames, remoteHead, head, manifest, readme] = await Promise.all([
    readRemoteUrls(checkout),
    readBranchNames(commonGitDir),
    readGitFile(commonGitDir, 'refs/remotes/origin/HEAD').then(parseSymbolicRef),
    readGitFile(commonGitDir, 'HEAD').then(parseSymbolicRef),
    readFolderDescription(repoRoot),
    readReadmeDescription(repoRoot),
  ])
  // Without an `origin`, the first remote of the configuration file counts; with no remotes at
  // all, `url` is undefined.
  const [url] = remotes.has('origin') ? [remotes.get('origin')] : remotes.values()
  // Used only when `origin/HEAD` names no branch. With the branches `dev` and `main` the answer is
  // `main`, even if `dev` is checked out; with `dev` alone, the head decides and it is `dev`. A
  // head whose branch has no commit yet isn't among the names and gives nothing.
  const localDefault = ['main', 'master', head?.replace('refs/heads/', '')].find((name) => branchNames?.includes(name!))
  return {
    name: basename(repoRoot),
    branchNames: branchNames ?? [],
    branchCount: branchNames?.length ?? null,
    provider: url ? providerOf(url) : null,
    defaultBranch: remoteHead?.replace('refs/remotes/origin/', '') ?? localDefault ?? null,
    description: manifest ?? readme,
    descriptionOrigin: manifest ? 'manifest' : readme ? 'readme' : null,
  }
}

/** Nothing for a repository that keeps its refs in a reftable, where `refs/heads` is a file. */
async function readBranchNames(commonGitDir: string): Promise<string[] | undefined> {
  const heads = join(commonGitDir, 'refs', 'heads')
  // Undefined makes the branch count null, which differs from the 0 of a folder that can be read
  // but holds no branches.
  const entries = await readdir(heads, { recursive: true, withFileTypes: true }).catch(() => undefined)
  if (!entries) return undefined
  // A branch with a slash is a file in a subfolder: `feature/login` is the file `login` in
  // `feature`. Files ending in `.lock` are git's own, present while it writes a ref.
  const loose = entries
    .filter((entry) => entry.isFile() && !entry.name.endsWith('.lock'))
    .map(({ parentPath, name }) => relative(heads, join(parentPath, name)).replaceAll(sep, '/'))
  const packed = await readOutsideFile(join(commonGitDir, 'packed-refs'), { maxBytes: maxPackedRefsBytes }).then(
    String,
    () => '',
  )
  // Takes lines such as `<sha> refs/heads/main` and passes over the header, tags and remote
  // branches. A branch can be both loose and packed, hence the set.
  const packedNames = Array.from(packed.matchAll(/^\w+ refs\/heads\/(\S+)/gm), ([, name]) => name!)
  return [...new Set([...loose, ...packedNames])].sort()
}
