/*
 * Turns pasted links into repositories and clones staged for a new task, in two passes. A link is
 * first recorded, then staged with what is known at once, and settled when its real target has
 * been read. The record's ownership connects the passes: it names the chip or clone that the link
 * itself added, so settling removes that and leaves places staged by others. All functions return
 * new values and leave their arguments unchanged, so the caller has to keep the stage and the
 * ownership between the steps.
 */
import type { RepoConfig } from '#common/tasks/repo-config.ts'
import { launchStrategyFromParams, type BranchChoice } from '#ui/foundation/links/launch-strategy.ts'
import { createId } from '#ui/session/composer/attachments/composer-attachment.ts'
import type { Paste, PasteOwnership, PasteRecord, PasteTarget } from '#ui/work/composer/paste-record.ts'
import type { PendingClone, StagedRepo } from '#ui/work/composer/staged-resources.ts'
import { placeMergeAction } from '../places/place-key.ts'
import { classifyPastedRepo, defaultBranchChoice, type LaunchRepoState } from '#ui/work/launch/pasted-repo.ts'

/** What a pasted link can change of all that a new task starts with. */
export interface PasteStage {
  repos: readonly StagedRepo[]
  clones: readonly PendingClone[]
  records: readonly PasteRecord[]
}

export type RecordedPaste =
  /** The link is kept, and asks for no place of its own. */
  { kind: 'link-only' } | { kind: 'record'; record: PasteRecord; supersedes: readonly PasteRecord[] }

/** Names a repository, alike for all links into it. */
const repoKeyOf = ({ url, repoHost, repoOwner, repoName }: NonNullable<Paste['repo']>): string =>
  (url?.replace(/^\w+:\/\//, '').replace(/(\.git)?\/*$/, '') ?? [repoHost, repoOwner, repoName].join('/')).toLowerCase()

/** A pull request decides where its repository is worked in: its link takes the place of others, which yield to it. */
export function recordPastedLink(
  records: readonly PasteRecord[],
  paste: Paste,
  strategy: BranchChoice | undefined,
): RecordedPaste {
  if (!paste.repo) return { kind: 'link-only' }
  const key = repoKeyOf(paste.repo)
  const earlier = records.filter((record) => record.key === key)
  const isIssue = paste.kind === 'issue'
  if (isIssue && earlier.some((record) => record.paste.kind === 'pr')) return { kind: 'link-only' }
  // The order is counted over the records of all repositories: an empty list gives 0, and orders 0
  // and 2 give 3, so a gap is not filled again. A chosen strategy is kept for issues alone, as a
  // pull request brings its own branch.
  const record: PasteRecord = {
    id: createId(),
    key,
    order: Math.max(-1, ...records.map(({ order }) => order)) + 1,
    paste,
    ...(isIssue && strategy && { strategy }),
    state: 'reading',
  }
  return { kind: 'record', record, supersedes: isIssue ? [] : earlier }
}

export interface StagedPaste {
  stage: PasteStage
  owns?: PasteOwnership
  /** The place is among the others already. */
  answered?: true
}

/** Gives a link its place as far as that is known before the link is read. */
export function stagePastedRecord(
  stage: PasteStage,
  { paste, strategy = defaultBranchChoice }: PasteRecord,
  state: LaunchRepoState,
): StagedPaste {
  const found = classifyPastedRepo(paste, state)
  switch (found.kind) {
    case 'none':
      return { stage }
    case 'resolving':
      return { stage, owns: { kind: 'resolving' } }
    case 'repo': {
      const config = launchStrategyFromParams(found.repoId, found.repoPath, strategy)
      // Without ownership the link can't take away a place that was there before it when it is
      // settled.
      if (placeMergeAction(configsOf(stage.repos), config).kind === 'skip') return { stage, answered: true }
      const chip: StagedRepo = { id: createId(), config }
      return { stage: { ...stage, repos: [...stage.repos, chip] }, owns: { kind: 'repo', chipId: chip.id } }
    }
    case 'clone': {
      const { cloneUrl, name } = found
      // A clone of the same address belongs to whoever staged it first, so this link gets no
      // ownership of it.
      if (stage.clones.some((clone) => clone.cloneUrl === cloneUrl)) return { stage }
      const clones = [...stage.clones, { cloneUrl, name, config: strategy }]
      return { stage: { ...stage, clones }, owns: { kind: 'clone', cloneUrl } }
    }
  }
}

const configsOf = (repos: readonly StagedRepo[]): RepoConfig[] => repos.map(({ config }) => config)

/** Replaces what a link has staged by the place that it turned out to need. */
export function settlePastedRecord(
  stage: PasteStage,
  record: PasteRecord,
  target: PasteTarget | undefined,
): PasteStage {
  const { owns } = record
  // Stays -1 when the link owns no chip, or its chip has left the stage since. That has to be
  // checked before splicing, because toSpliced(-1, 1) would drop the last entry.
  const chipAt = owns?.kind === 'repo' ? stage.repos.findIndex(({ id }) => id === owns.chipId) : -1
  const cloneAt = owns?.kind === 'clone' ? stage.clones.findIndex(({ cloneUrl }) => cloneUrl === owns.cloneUrl) : -1
  const left: PasteStage = {
    repos: chipAt < 0 ? stage.repos : stage.repos.toSpliced(chipAt, 1),
    clones: cloneAt < 0 ? stage.clones : stage.clones.toSpliced(cloneAt, 1),
    records: stage.records.filter(({ id }) => id !== record.id),
  }
  // The id comes from the old stage, as the chip is already gone from the remaining one. With
  // chips a, b, c and b owned, the new place goes back to index 1 under b's id. With nothing owned
  // the id is undefined, so a new one is made and the place goes to the end. Without a target, the
  // link's place and record are simply gone.
  if (target?.kind === 'repo') return addRepo(left, target, stage.repos[chipAt]?.id, chipAt)
  return target ? addClone(left, target, record.paste.kind, cloneAt) : left
}

const insertAt = <Item>(list: readonly Item[], index: number, item: Item): Item[] =>
  list.toSpliced(index < 0 ? list.length : index, 0, item)

/** The records that had staged something lose it to the one that has changed it. */
const releasing = (records: readonly PasteRecord[], isTaken: (owns: PasteOwnership) => boolean): PasteRecord[] =>
  records.map(({ owns, ...record }) => ({ ...record, ...(owns && !isTaken(owns) && { owns }) }))

function addRepo(
  stage: PasteStage,
  { repoId, repoPath, strategy }: PasteTarget & { kind: 'repo' },
  chipId: string = createId(),
  position: number,
): PasteStage {
  const config = launchStrategyFromParams(repoId, repoPath, strategy)
  const action = placeMergeAction(configsOf(stage.repos), config)
  // The link's own chip was taken out before this comparison, so it can't be mistaken for a place
  // that is there already.
  if (action.kind === 'skip') return stage
  if (action.kind === 'append') return { ...stage, repos: insertAt(stage.repos, position, { id: chipId, config }) }
  const chip = stage.repos[action.index]!
  // The replaced chip keeps its id and position. Records that owned it must let go, or settling
  // one of them later would remove the place that this link has just set.
  return {
    ...stage,
    repos: stage.repos.with(action.index, { ...chip, config }),
    records: releasing(stage.records, (owns) => owns.kind === 'repo' && owns.chipId === chip.id),
  }
}

function addClone(
  stage: PasteStage,
  { cloneUrl, name, strategy }: PasteTarget & { kind: 'clone' },
  kind: Paste['kind'],
  position: number,
): PasteStage {
  const index = stage.clones.findIndex((clone) => clone.cloneUrl === cloneUrl)
  if (index < 0) return { ...stage, clones: insertAt(stage.clones, position, { cloneUrl, name, config: strategy }) }
  // An issue is content with a clone that is staged already, whereas a pull request goes on to put
  // its own branch into it.
  if (kind === 'issue') return stage
  return {
    ...stage,
    clones: stage.clones.with(index, { ...stage.clones[index]!, config: strategy }),
    records: releasing(stage.records, (owns) => owns.kind === 'clone' && owns.cloneUrl === cloneUrl),
  }
}
