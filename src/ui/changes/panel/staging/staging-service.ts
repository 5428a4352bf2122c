/*
 * Runs what a person does to the files of a worktree: staging, resolving, deleting and discarding.
 * An action reads the model first, marks its paths as busy in the shared state, calls git and then
 * reports through the ports. Removals share one helper that sorts a failure into files left over,
 * which lead to a warning or a new question, and errors, which are reported on the spot. Questions
 * go into the pending slots of the shared state, and the dialogs call back with the stored data,
 * so what was asked is what gets done.
 */
import type { SeenFiles } from '#common/git/seen-files.ts'
import type { ConflictSide, RemovalOptions, StatusAnswer } from '#common/git/status.ts'
import { textsOf } from '#common/json/read.ts'
import type { Translator } from '#contract/messages/translator.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { errorCodeOf, errorDataOf } from '#ui/foundation/client/errors.ts'
import type { PageValue } from '#ui/foundation/page-value.ts'
import { gitErrorText } from '#ui/work/git/git-error-text.ts'
import type { EditController } from '#ui/changes/edits/edit-controller.ts'
import {
  readDiscardFacts,
  splitDiscard,
  type DiscardKind,
  type DiscardOrigin,
  type DiscardStep,
} from './discard-plan.ts'
import { binName, deleteText, discardText, sideText, stageText } from './result-texts.ts'
import { buildStagingModel, countFiles, uncountedAmong, type StagingModel } from './staging-model.ts'
import { whileBusy, type QuestionName, type Questions, type WorkingTreeState } from './working-tree-state.ts'

export interface StagingPorts {
  git: BackendClient['git']
  repoPath: string
  /** The panel that asks. */
  owner: string
  state: PageValue<WorkingTreeState>
  readStatus: () => StatusAnswer | undefined
  /** Ends once the views show what git says now. */
  refreshStatus: () => Promise<void>
  /**
   * The files as the views last showed them, sent along with an action so that a file changed
   * since then can be left alone.
   */
  readSeen: () => SeenFiles | undefined
  /** Null where files aren't edited in place. */
  edits: Pick<EditController, 'editedItems' | 'dropPaths'> | null
  /** The unsaved edits in all views of the worktree. */
  listUnsaved: () => readonly { path: string }[]
  t: Translator
  say: (text: string) => void
  warn: (text: string) => void
  /** The one notice of a failed action. */
  fail: (text: string, error: unknown) => void
}

/**
 * How a removal is to go: whether to pass over the bin, and which state of the files the person
 * had in view.
 */
interface Removal {
  permanent: boolean
  seen: SeenFiles | undefined
}

/** What a removal has left as it was. All else is done. */
interface Rest {
  because: 'refused-by-bin' | 'changed-since-seen'
  paths: string[]
}

/**
 * Tells a removal or staging that stopped short from one that failed outright. The two codes carry
 * their paths in different fields, kept and remaining. Any other error gives undefined, and the
 * caller reports it.
 */
function restOf(error: unknown): Rest | undefined {
  const { kept, remaining } = errorDataOf(error)
  const code = errorCodeOf(error)
  if (code === 'CHANGED_SINCE_SEEN') return { because: 'changed-since-seen', paths: textsOf(kept) }
  return code === 'TRASH_FAILED' ? { because: 'refused-by-bin', paths: textsOf(remaining) } : undefined
}

/**
 * Leaves out what isn't set instead of sending false or undefined: permanent false without seen
 * files gives an empty object.
 */
const optionsOf = ({ permanent, seen }: Removal) => ({ ...(permanent && { permanent }), ...(seen && { seen }) })

/** What a person does to the files of one worktree, up to the message that says how it went. */
export function createStagingService(ports: StagingPorts) {
  const { git, repoPath, owner, state, readStatus, refreshStatus, readSeen, edits, listUnsaved, t, say, warn, fail } =
    ports
  // Builds from the latest status at each call, and gives an empty model before there is one. An
  // action should read it once and keep it, since a refresh changes the answer.
  const readModel = (): StagingModel => buildStagingModel(readStatus())
  // Counts as no bin until a status has arrived.
  const hasBin = () => readStatus()?.canTrash ?? false
  const reportError = (error: unknown) => fail(gitErrorText(t, error), error)

  // Fills the slot of that name, or empties it when data is null, and leaves the other slots as
  // they are. There is one slot per name in the shared state, so the owner is stored with the data
  // to tell panels apart.
  function ask<Name extends QuestionName>(name: Name, data: Questions[Name] | null): void {
    const { pending } = state.read()
    state.set({ ...state.read(), pending: { ...pending, [name]: data && { owner, data } } })
  }

  /** An edit that isn't saved is not on the disk, so git would take the file without it. */
  function mayStage(paths: readonly string[] | undefined): boolean {
    // A set, because the same file can be edited in more than one view and should count once.
    const unsaved = new Set(listUnsaved().map(({ path }) => path))
    // No paths means everything, so any unsaved edit matters. The slash at the end keeps "src/"
    // from matching "src2/a.ts".
    const isMeant = (path: string) =>
      !paths || paths.some((each) => each === path || (each.endsWith('/') && path.startsWith(each)))
    // The first path is split off, hence the 1 added below: three unsaved files leave two others
    // and a count of 3.
    const [path, ...others] = [...unsaved].filter(isMeant)
    if (path === undefined) return true
    warn(
      others.length === 0
        ? t('changesOverlay.stageNeedsSave', { path })
        : t('changesOverlay.stageNeedsSaveMany', { count: others.length + 1 }),
    )
    return false
  }

  /** Gives up the edits of files that the action is done with. */
  function dropEdits(paths: readonly string[]): void {
    const isDone = (path: string) =>
      paths.some((each) => each === path || (each.endsWith('/') && path.startsWith(each)))
    const edited = edits?.editedItems().map(({ path }) => path) ?? []
    // Folders themselves are not passed on, just the edited files inside them: for "a.ts" and
    // "lib/" with an edit in "lib/b.ts", the result is "a.ts" and "lib/b.ts". The set removes a
    // file that comes from both sources.
    edits?.dropPaths([...new Set([...paths.filter((path) => !path.endsWith('/')), ...edited.filter(isDone)])])
  }

  // Takes the list that staging answers with; an empty one gives no warning.
  function warnOfNested({ length: count, 0: path }: readonly string[]): void {
    if (path !== undefined) warn(t('changesOverlay.nestedNotStaged', { count, path }))
  }

  async function warnOfKept(kept: readonly string[]): Promise<void> {
    warn(t('changesOverlay.changedSinceSeen', { count: kept.length, path: kept[0] ?? '' }))
    // Otherwise the next try would meet the same files.
    await refreshStatus()
  }

  /** The bin has touched the files that it refused. */
  async function seeAgain(): Promise<SeenFiles | undefined> {
    // The refresh must end before the read, or the answer would describe the files as they were
    // before the bin touched them.
    await refreshStatus()
    return readSeen()
  }

  // Undefined paths mean everything, while an empty list means nothing and returns at once. The
  // two must not be mixed up, or an empty selection would stage the whole worktree.
  async function setStaged(verb: 'stage' | 'unstage', paths: readonly string[] | undefined): Promise<void> {
    if (paths?.length === 0 || !mayStage(paths)) return
    // Read before git runs, because the message needs the counts from before the action; after the
    // refresh they would describe its result.
    const model = readModel()
    // Spells out "everything" for the busy marks and the message. Git itself still gets the
    // undefined paths.
    const acted = paths ?? [...model.byPath.keys()]
    await whileBusy(state, acted, async () => {
      try {
        if (verb === 'unstage') await git.unstage(repoPath, paths)
        else {
          // The seen files are passed as a further argument if there are some; an empty list is
          // left out altogether.
          const shown = readSeen()?.files ?? []
          warnOfNested(await git.stage(repoPath, paths, ...(shown.length > 0 ? [shown] : [])))
        }
        await refreshStatus()
      } catch (error) {
        const rest = restOf(error)
        // Either way the return skips the success message below.
        return rest ? warnOfKept(rest.paths) : reportError(error)
      }
      // Staging nothing but conflicted files is reported as resolving them. The length is checked
      // because every() is true for an empty list.
      const resolves = verb === 'stage' && acted.length > 0 && acted.every((path) => model.conflicted.has(path))
      if (resolves) {
        const { length: count, 0: path = '' } = acted
        return say(
          count === 1
            ? t('changesOverlay.markedResolved', { path })
            : t('changesOverlay.markedResolvedMany', { count }),
        )
      }
      const everything = !paths
      // Unstaging everything concerns the staged files alone. With ten files listed and two of
      // them staged, the message must say 2 and name the first staged one, and uncounted folders
      // have no part in it.
      const unstagesAll = everything && verb === 'unstage'
      const firstStaged = [...model.byPath].find(([, staged]) => staged !== false)?.[0]
      say(
        stageText(t, {
          verb,
          everything,
          count: unstagesAll ? model.stagedCount : countFiles(model, paths),
          path: (unstagesAll ? firstStaged : undefined) ?? acted[0] ?? '',
          uncounted: unstagesAll ? [] : uncountedAmong(model, paths),
        }),
      )
    })
  }

  // Stages like setStaged, but first has git look for conflict markers in the files that are in
  // conflict. If some are found, it ends with a question, and the staging waits for the answer.
  async function markResolved(paths?: readonly string[]): Promise<void> {
    if (paths?.length === 0 || !mayStage(paths)) return
    const { conflicted, byPath } = readModel()
    const chosen = paths ?? [...byPath.keys()]
    const unresolved = chosen.filter((path) => conflicted.has(path))
    if (unresolved.length === 0) return setStaged('stage', paths)
    try {
      // The busy marks cover just the check, not the time that the person takes to answer.
      const checks = await whileBusy(state, unresolved, () => git.conflictMarkers(repoPath, unresolved))
      // Keeps unreadable files too, since nothing is known about their markers.
      const marked = checks.filter((check) => check.state !== 'clean')
      // Passes the chosen list and not the undefined paths, so a yes to "everything" stays with
      // the files that were there at asking.
      if (marked.length > 0) return ask('resolve', { paths: chosen, marked })
    } catch (error) {
      return reportError(error)
    }
    // Goes through the check for unsaved edits once more, which catches an edit begun while git
    // was looking.
    await setStaged('stage', paths)
  }

  /** Answers how it went; undefined when it failed, which the person has been told. */
  async function remove(
    paths: readonly string[],
    removal: Removal,
    run: (options: RemovalOptions) => Promise<{ trashed: boolean }>,
  ): Promise<{ trashed: boolean } | Rest | undefined> {
    try {
      const done = await run(optionsOf(removal))
      // Edits are given up after git has succeeded, so that a failure doesn't cost the person
      // unsaved work.
      dropEdits(paths)
      return done
    } catch (error) {
      const rest = restOf(error)
      if (!rest) {
        reportError(error)
        return undefined
      }
      // A folder counts as left when anything inside it is. If "lib/b.ts" remains, "lib/" is not
      // done, and the edits below it stay.
      const isLeft = (path: string) =>
        rest.paths.some((left) => left === path || (path.endsWith('/') && left.startsWith(path)))
      dropEdits(paths.filter((path) => !isLeft(path)))
      return rest
    }
  }

  async function takeSide(paths: readonly string[], side: ConflictSide, removal: Removal): Promise<void> {
    if (paths.length === 0) return
    await whileBusy(state, paths, async () => {
      const outcome = await remove(paths, removal, (options) => git.resolveConflicts(repoPath, paths, side, options))
      // Undefined means that remove has already reported the error.
      if (!outcome) return
      if ('trashed' in outcome) return say(sideText(t, { side, paths, trashed: outcome.trashed, bin: binName(t) }))
      if (outcome.because === 'changed-since-seen') return warnOfKept(outcome.paths)
      // The question holds just the refused paths. The seen files are read anew, because the old
      // ones no longer match what the bin has touched, and a second try would find these files
      // changed.
      ask('trashFailed', { seen: await seeAgain(), verb: 'resolve', side, paths: outcome.paths })
    })
  }

  async function deleteFiles(paths: readonly string[], removal: Removal): Promise<void> {
    if (paths.length === 0) return
    await whileBusy(state, paths, async () => {
      const outcome = await remove(paths, removal, (options) => git.deleteWorktreeFiles(repoPath, paths, options))
      if (!outcome) return
      if ('trashed' in outcome) return say(deleteText(t, { paths, trashed: outcome.trashed, bin: binName(t) }))
      if (outcome.because === 'changed-since-seen') return warnOfKept(outcome.paths)
      ask('trashFailed', { seen: await seeAgain(), verb: 'delete', paths: outcome.paths })
    })
  }

  // Runs the steps in order, with one message at the end for all of them. An error stops the
  // remaining steps, files changed since they were seen are collected while the loop goes on, and
  // a refusal by the bin turns what is left into a question.
  async function runDiscard(steps: readonly DiscardStep[], kind: DiscardKind, removal: Removal): Promise<void> {
    const paths = steps.flatMap((step) => step.paths)
    if (paths.length === 0) return
    const model = readModel()
    const kept: string[] = []
    await whileBusy(state, paths, async () => {
      for (const [at, step] of steps.entries()) {
        const outcome = await remove(step.paths, removal, (options) =>
          git.discard(repoPath, step.paths, { kind: step.kind, ...options }),
        )
        if (!outcome) return
        if ('trashed' in outcome) continue
        if (outcome.because === 'changed-since-seen') {
          kept.push(...outcome.paths)
          continue
        }
        // What is left is the refused part of this step and the later steps in full. With unstaged
        // a and b, then staged c, a refusal of b leaves unstaged b and staged c, so the question
        // covers b and c.
        const left = [{ ...step, paths: outcome.paths }, ...steps.slice(at + 1)]
        const [seen, leftPaths] = [await seeAgain(), left.flatMap((each) => each.paths)]
        return ask('trashFailed', { seen, verb: 'discard', kind, steps: left, paths: leftPaths })
      }
      if (kept.length > 0) return warnOfKept(kept)
      say(
        discardText(t, kind, {
          count: countFiles(model, paths),
          path: paths[0]!,
          uncounted: uncountedAmong(model, paths),
        }),
      )
    })
  }

  return {
    ask,
    hasBin,
    readModel,
    stage: (paths?: readonly string[]) => setStaged('stage', paths),
    unstage: (paths?: readonly string[]) => setStaged('unstage', paths),
    markResolved,
    // Unstages when every path is fully staged, and stages otherwise: true and true unstage, true
    // and "mixed" stage the rest.
    async toggle(paths: readonly string[]): Promise<void> {
      const { byPath, conflicted } = readModel()
      // One conflicted path sends the whole list through the marker check, so a conflict can't be
      // staged here without it.
      if (paths.some((path) => conflicted.has(path))) return markResolved(paths)
      return setStaged(
        paths.length > 0 && paths.every((path) => byPath.get(path) === true) ? 'unstage' : 'stage',
        paths,
      )
    },
    takeSide,
    deleteFiles,
    /** What the person is told is settled here: changes that come before the answer are not part of it. */
    askToDiscard(paths: readonly string[], { folder, scope }: DiscardOrigin = {}): void {
      if (paths.length === 0) return
      // One model serves both the steps and the facts, so the dialog's numbers fit what will be
      // run.
      const model = readModel()
      ask('discard', {
        seen: readSeen(),
        steps: splitDiscard(model, paths),
        facts: readDiscardFacts(model, paths, scope),
        ...(folder !== undefined && { folder }),
      })
    },
    // The seen files are stored at asking, not at the answer, so a change made while the dialog is
    // open still shows up as one.
    askToDelete: (paths: readonly string[]) => ask('delete', { paths, seen: readSeen() }),
    askToReplace: (paths: readonly string[], side: ConflictSide, isRebasing: boolean) =>
      ask('replace', { paths, side, isRebasing, seen: readSeen() }),
    // Uses the stored steps and kind instead of working them out again.
    discard: ({ steps, facts, seen }: Questions['discard'], permanent: boolean) =>
      runDiscard(steps, facts.kind, { permanent, seen }),
    /** Finishes for good what the bin has refused. */
    async finishWithoutBin(failed: Questions['trashFailed']): Promise<void> {
      // Must come before the awaited retry, which can raise the same question for other files;
      // clearing the slot afterwards would wipe that one.
      ask('trashFailed', null)
      // Passes over the bin this time, with the seen files that were read after it refused.
      const removal = { permanent: true, seen: failed.seen }
      if (failed.verb === 'delete') await deleteFiles(failed.paths, removal)
      else if (failed.verb === 'resolve') await takeSide(failed.paths, failed.side, removal)
      else await runDiscard(failed.steps, failed.kind, removal)
    },
  }
}

/**
 * Derived from the factory, so the type follows whatever the returned object offers.
 */
export type StagingService = ReturnType<typeof createStagingService>
