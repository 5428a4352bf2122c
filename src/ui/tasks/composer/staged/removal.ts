/*
 * Takes staged things away by their `kind:key` names. `filterStaged` just filters the lists, while
 * `removeStaged` also follows the ties between pasted links and places: a link takes along the
 * place it added, or gives a place it changed its earlier config back, and other links into that
 * repository get a fresh record. `stagedSince` uses the same removal to subtract what a launch has
 * sent. Inputs aren't changed, and lists that lose nothing keep their identity.
 */
import { recordPastedLink } from '#ui/tasks/launch/links/paste-records.ts'
import type { PasteRecord } from '#ui/work/composer/paste-record.ts'
import type { StagedResources } from '#ui/work/composer/staged-resources.ts'
import { takeOver } from './stage-repo.ts'
import { startStagedResources } from './start-staged.ts'

const kinds = ['repo', 'clone', 'folder', 'file', 'upload', 'link'] as const
type StagedKind = (typeof kinds)[number]

/** Names one staged thing, as `kind:key`. */
export type StagedRemovalKey = `${StagedKind}:${string}`

export const removalKey = (kind: StagedKind, key: string): StagedRemovalKey => `${kind}:${key}`

/** The keys that are named, by their kind. */
type NamedKeys = ReadonlyMap<StagedKind, ReadonlySet<string>>

function parseKeys(keys: readonly string[]): NamedKeys {
  const named = new Map<StagedKind, Set<string>>()
  for (const each of keys) {
    // The `s` flag lets a key contain line breaks.
    const [, name, key] = /^(\w+):(.+)$/s.exec(each) ?? []
    const kind = kinds.find((known) => known === name)
    // A kind gets an entry when its first key turns up, so `named.has(kind)` means that at least
    // one such thing was named.
    if (kind && key) named.set(kind, (named.get(kind) ?? new Set()).add(key))
  }
  return named
}

/** What is staged, by the names that its removal has. */
export interface StagedLists extends Pick<StagedResources, 'repos' | 'pendingClones' | 'folders' | 'files' | 'links'> {
  uploads: StagedResources['stagedUploads']
}

function without<Item>(list: readonly Item[], keys: ReadonlySet<string> | undefined, keyOf: (item: Item) => string) {
  if (!keys) return list
  const left = list.filter((item) => !keys.has(keyOf(item)))
  // Hands back the original array when no key matched, so that comparisons by identity see no
  // change.
  return left.length === list.length ? list : left
}

/** Lists that lose nothing stay the same. */
export function filterStaged(lists: StagedLists, keys: readonly string[]): StagedLists {
  const named = parseKeys(keys)
  return {
    repos: without(lists.repos, named.get('repo'), ({ id }) => id),
    pendingClones: without(lists.pendingClones, named.get('clone'), ({ cloneUrl }) => cloneUrl),
    folders: without(lists.folders, named.get('folder'), ({ resourceId }) => resourceId),
    files: without(lists.files, named.get('file'), ({ resourceId }) => resourceId),
    uploads: without(lists.uploads, named.get('upload'), ({ stagedPath }) => stagedPath),
    links: without(lists.links, named.get('link'), ({ url }) => url),
  }
}

/**
 * `seededLinkUrls` are the links that the composer began with; removing one of them is remembered,
 * so that it counts as disowned.
 */
export function removeStaged(
  staged: StagedResources,
  keys: readonly string[],
  seededLinkUrls: ReadonlySet<string>,
): StagedResources {
  const named = parseKeys(keys)
  // Files, uploads and links aren't places, so removing them alone doesn't go through `takeOver`.
  const isPlace = named.has('repo') || named.has('clone') || named.has('folder')
  const before = isPlace ? takeOver(staged) : staged
  const removedUrls = named.get('link') ?? new Set<string>()

  // A place and the pasted link that brought it go together, but for the link itself when only the place is removed.
  const ofLinks = before.pasteRecords.filter(({ paste }) => removedUrls.has(paste.link.url))
  // Chips that were there before a removed link changed them, with the config to put back.
  const earlier = new Map(
    ofLinks.flatMap(({ owns }) => (owns?.kind === 'repo' && owns.before ? [[owns.chipId, owns.before] as const] : [])),
  )
  // The other case: without an earlier config the link itself added the chip or clone, so its key
  // joins those to remove. A record that is still resolving owns neither and adds no key.
  const brought = ofLinks.filter(({ owns }) => owns?.kind !== 'repo' || !owns.before).flatMap(keyOfOwned)
  const { uploads, ...left } = filterStaged({ ...before, uploads: before.stagedUploads }, [...keys, ...brought])
  // A record goes with its link, or when the place it owns was named directly. In the second case
  // the link stays in `links`.
  const isGone = (record: PasteRecord) => {
    const [owned] = keyOfOwned(record)
    return ofLinks.includes(record) || (owned !== undefined && keys.includes(owned))
  }
  const records = before.pasteRecords.filter((record) => !isGone(record))
  const disowned = [...removedUrls].filter((url) => seededLinkUrls.has(url))
  // Repository keys of the removed records that owned something; further links into these may now
  // be without a place.
  const placesOf = new Set(ofLinks.filter(({ owns }) => owns).map(({ key }) => key))
  const next: StagedResources = {
    ...before,
    ...left,
    repos:
      earlier.size === 0
        ? left.repos
        : left.repos.map((chip) => ({ ...chip, config: earlier.get(chip.id) ?? chip.config })),
    stagedUploads: uploads,
    pasteRecords: records.length === before.pasteRecords.length ? before.pasteRecords : records,
    pastedLinks: without(before.pastedLinks, named.get('link'), ({ paste }) => paste.link.url),
    ...(disowned.length > 0 && {
      autoSeedLocked: true,
      disownedSeedUrls: new Set([...before.disownedSeedUrls, ...disowned]),
    }),
  }
  return placesOf.size > 0 ? askAnew(next, placesOf) : next
}

/** Has the other links into a repository look for its place anew: only one of them owned it, and that one goes. */
function askAnew(staged: StagedResources, repoKeys: ReadonlySet<string>): StagedResources {
  // Reassigned during the loop, so that a later link is recorded against what the earlier ones
  // have left, not against the records from the start.
  let { pasteRecords } = staged
  const pastedLinks = staged.pastedLinks.map((pasted) => {
    const earlier = pasteRecords.find(({ id }) => id === pasted.recordId)
    // This link still has a place, or is already looking for one.
    if (earlier?.owns) return pasted
    const others = pasteRecords.filter((record) => record !== earlier)
    const recorded = recordPastedLink(others, pasted.paste, earlier?.strategy)
    if (recorded.kind === 'link-only' || !repoKeys.has(recorded.record.key)) return pasted
    const { record, supersedes } = recorded
    // The new record replaces the link's old one and those it supersedes. `resolving` marks that
    // it waits for a place, which `settlePaste` can give it later.
    pasteRecords = [
      ...others.filter((other) => !supersedes.includes(other)),
      { ...record, owns: { kind: 'resolving' } },
    ]
    return { ...pasted, recordId: record.id }
  })
  return { ...staged, pasteRecords, pastedLinks }
}

/** What was staged since a task was launched with `sent`. Places that its links have brought meanwhile went along. */
export function stagedSince(staged: StagedResources, sent: StagedResources): StagedResources {
  const keys = [
    ...sent.repos.map(({ id }) => removalKey('repo', id)),
    ...sent.pendingClones.map(({ cloneUrl }) => removalKey('clone', cloneUrl)),
    ...sent.folders.map(({ resourceId }) => removalKey('folder', resourceId)),
    ...sent.files.map(({ resourceId }) => removalKey('file', resourceId)),
    ...sent.stagedUploads.map(({ stagedPath }) => removalKey('upload', stagedPath)),
    ...sent.links.map(({ url }) => removalKey('link', url)),
  ]
  // No seeded links are passed, so links that went out with the launch don't count as disowned.
  const { sourceSession, ...left } = removeStaged(staged, keys, new Set())
  // The source session has no removal key, so it is compared by id: the one that was sent is
  // dropped, a different one stays.
  const isNewSource = sourceSession && sourceSession.sessionId !== sent.sourceSession?.sessionId
  const lists = [left.repos, left.pendingClones, left.folders, left.files, left.stagedUploads, left.links]
  // With nothing new left, a fresh start also clears flags such as `autoSeedLocked`, which the
  // removal above may have set.
  if (!isNewSource && lists.every(({ length }) => length === 0)) return startStagedResources({})
  return { ...left, ...(isNewSource && { sourceSession }) }
}

/**
 * Gives one key or none, as a list so that `flatMap` can use it.
 */
function keyOfOwned({ owns }: PasteRecord): StagedRemovalKey[] {
  if (owns?.kind === 'repo') return [removalKey('repo', owns.chipId)]
  return owns?.kind === 'clone' ? [removalKey('clone', owns.cloneUrl)] : []
}
