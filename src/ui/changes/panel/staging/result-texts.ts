/*
 * Words the message that follows a finished staging action. Each function chooses a translation
 * key from the action and the number of files: a single one is named by its path, several are
 * given as a number, and for staging and discarding, folders with an unknown number of files get a
 * wording of their own. Apart from binName, which asks for the platform, the texts depend on the
 * arguments alone.
 */
import { isWindowsPlatform } from '#ui/components/primitives/hotkeys/key-combo.ts'
import type { ConflictSide } from '#common/git/status.ts'
import type { Translator } from '#contract/messages/translator.ts'
import type { DiscardKind } from './discard-plan.ts'

/** What was done to how many files, for the message that says so. */
export interface DoneTo {
  count: number
  /** The one file, or the first. */
  path: string
  /**
   * Untracked folders whose files weren't counted; each adds just 1 to the count.
   */
  uncounted: readonly string[]
}

interface StageResult extends DoneTo {
  verb: 'stage' | 'unstage'
  everything: boolean
}

export function stageText(t: Translator, { verb, everything, count, path, uncounted }: StageResult): string {
  const stages = verb === 'stage'
  // A lone uncounted folder is worded like a single file. With "new/" as the one path, count is 1
  // and uncounted holds "new/", so the message names "new/". When everything was staged, it goes
  // on to the wording for all.
  const isOneFolder = !everything && uncounted.length === 1 && uncounted[0] === path
  if (count === 1 && (uncounted.length === 0 || isOneFolder)) {
    return t(stages ? 'changesOverlay.staged' : 'changesOverlay.unstaged', { path })
  }
  const [folder] = uncounted
  if (folder !== undefined) {
    // This count is the number of folders, as the number of files in them is unknown.
    const values = { count: uncounted.length, path: folder }
    if (everything) {
      return t(stages ? 'changesOverlay.stagedAllUncounted' : 'changesOverlay.unstagedAllUncounted', values)
    }
    return t(stages ? 'changesOverlay.stagedUncounted' : 'changesOverlay.unstagedUncounted', values)
  }
  return t(stages ? 'changesOverlay.stagedMany' : 'changesOverlay.unstagedMany', { count })
}

const discardedKeys = {
  unstaged: { one: 'changesOverlay.discardedUnstaged', many: 'changesOverlay.discardedUnstagedMany' },
  staged: { one: 'changesOverlay.discardedStaged', many: 'changesOverlay.discardedStagedMany' },
  all: { one: 'changesOverlay.discarded', many: 'changesOverlay.discardedMany' },
} as const

export function discardText(t: Translator, kind: DiscardKind, { count, path, uncounted }: DoneTo): string {
  // Also catches a lone uncounted folder, which counts as 1, so the branch below handles mixtures
  // and several folders.
  if (count === 1) return t(discardedKeys[kind].one, { path })
  const [folder] = uncounted
  if (folder !== undefined) {
    // No key is needed for "staged": that kind means fully staged paths, and an untracked folder
    // isn't one.
    const key = kind === 'unstaged' ? 'changesOverlay.discardedUnstagedUncounted' : 'changesOverlay.discardedUncounted'
    return t(key, { count: uncounted.length, path: folder })
  }
  return t(discardedKeys[kind].many, { count })
}

const usedKeys = {
  current: { trashed: 'changesOverlay.usedCurrentVersionTrashed', kept: 'changesOverlay.usedCurrentVersion' },
  incoming: { trashed: 'changesOverlay.usedIncomingVersionTrashed', kept: 'changesOverlay.usedIncomingVersion' },
} as const

export function sideText(
  t: Translator,
  { side, paths, trashed, bin }: { side: ConflictSide; paths: readonly string[]; trashed: boolean; bin: string },
): string {
  const [first] = paths
  // For several files, the translated count stands where the path would be, so one key serves both
  // cases.
  const path = paths.length === 1 && first ? first : t('changesOverlay.filesCount', { count: paths.length })
  return trashed ? t(usedKeys[side].trashed, { path, bin }) : t(usedKeys[side].kept, { path })
}

export function deleteText(
  t: Translator,
  { paths, trashed, bin }: { paths: readonly string[]; trashed: boolean; bin: string },
): string {
  // Reads the array as an object, to get its length and first element in one step.
  const { length: count, 0: path } = paths
  if (count === 1 && path)
    return trashed ? t('changesOverlay.trashed', { path, bin }) : t('changesOverlay.deleted', { path })
  return trashed ? t('changesOverlay.trashedMany', { count, bin }) : t('changesOverlay.deletedMany', { count })
}

/** What the back end's computer calls its bin. Only the desktop has one, and its pages run there. */
export const binName = (t: Translator): string =>
  t(isWindowsPlatform() ? 'changesOverlay.binRecycle' : 'changesOverlay.binTrash')
