import { createId } from '#ui/session/composer/attachments/composer-attachment.ts'
import type { PasteRecord } from '#ui/work/composer/paste-record.ts'
import type { NewTaskSeed, StagedRepo, StagedResources } from '#ui/work/composer/staged-resources.ts'

/** What a composer holds first. */
export function startStagedResources(seed: NewTaskSeed): StagedResources {
  const repos = (seed.repos ?? []).map((config): StagedRepo => ({ id: createId(), config }))
  const pasteRecords = (seed.pasteRecords ?? []).map((record) => ownedByChip(record, repos))
  const edits = seed.draftRestored ? seed.edits : undefined
  return {
    repos,
    pendingClones: seed.pendingClones ?? [],
    pasteRecords,
    pastedLinks: pasteRecords.map(({ id, paste }) => ({ paste, recordId: id })),
    links: seed.links ?? [],
    ...(seed.sourceSession && { sourceSession: seed.sourceSession }),
    folders: seed.folders ?? [],
    files: seed.files ?? [],
    stagedUploads: seed.stagedUploads ?? [],
    repoBaseline: edits ? [...edits.repoBaseline] : repos.map(({ config }) => config.repoId),
    repoPicked: edits?.repoPicked ?? false,
    autoSeedLocked: edits !== undefined,
    appliedAutoSeed: seed.appliedAutoSeed ?? null,
    prestaged: null,
    disownedSeedUrls: new Set(),
  }
}

/** Chips have ids of their own in each composer, so a stored record names its chip by its place. */
function ownedByChip({ owns, ...record }: PasteRecord, repos: readonly StagedRepo[]): PasteRecord {
  if (owns?.kind !== 'repo') return { ...record, ...(owns && { owns }) }
  const chip = repos[Number(owns.chipId)]
  return { ...record, ...(chip && { owns: { kind: 'repo', chipId: chip.id } }) }
}

/** The other way round: a record whose chip is gone has nothing left to say. */
export function ownedByPlace(records: readonly PasteRecord[], repos: readonly StagedRepo[]): PasteRecord[] {
  return records.flatMap((record): PasteRecord[] => {
    const { owns } = record
    if (owns?.kind !== 'repo') return [record]
    const place = repos.findIndex(({ id }) => id === owns.chipId)
    return place < 0 ? [] : [{ ...record, owns: { kind: 'repo', chipId: String(place) } }]
  })
}
