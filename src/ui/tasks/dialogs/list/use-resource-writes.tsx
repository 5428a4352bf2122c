/*
 * Carries out archiving, removal and restoring for resource lists, and reports the outcome in
 * toasts and announcements. A request is first split into what can be done and what is refused,
 * with refusals shown at once. Removals that would delete something wait in state until the dialog
 * is confirmed; the others go straight to the steps. While steps run, their ids are in the writing
 * set, which lists use to mark rows as busy. The dialog is part of the result, so the caller has
 * to render it for such removals to get any further.
 */
import { useState, type ReactNode } from 'react'
import type { LinkResource, TaskResourceRecord } from '#common/tasks/task-resources.ts'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { ResourceActionSource } from '#ui/providers/add-dialog/resource-actions.ts'
import type { PendingResourceChanges } from '#ui/providers/add-dialog/use-pending-resource-changes.ts'
import type { RemovalPlan } from '#ui/providers/previews/removal-plan.ts'
import { resourceLabel } from '#ui/work/rows/resource-label.ts'
import { resourceRemovalTexts } from '#ui/work/menus/sections/removal-texts.ts'
import { partitionResourcesForAction } from '#ui/tasks/resources/actions/partition-resources.ts'
import type { CleanupSuggestion } from './cleanup-suggestions.ts'
import { partitionRemoval, removalSteps, type WriteStep } from './removal-steps.ts'
import { TitledResourceList } from './row-parts.tsx'
import { skippedRowsToast, type SkippedRow } from './skip-texts.ts'
import type { ResourceWriteAnnouncer } from './write-announcer.ts'

type Resources = readonly TaskResourceRecord[]
type WriteAction = 'archive' | 'remove'

export interface ResourceWritesInput {
  source: ResourceActionSource
  changes: PendingResourceChanges
  announcer: ResourceWriteAnnouncer
  announce: (text: string) => void
  /** What removing a link does; nothing while that isn't known. */
  planLink: (link: LinkResource) => RemovalPlan | undefined
  /** How many sessions work in a folder, by the id of the resource. */
  sessionsInFolders: ReadonlyMap<string, number>
}

export interface ResourceWrites {
  /** The resources whose change is under way. */
  writing: ReadonlySet<string>
  archive: (resources: Resources) => void
  /** Asks before something is deleted for good. */
  remove: (resources: Resources) => void
  runSuggestion: (suggestion: CleanupSuggestion) => void
  /** Answers whether the resource is back. */
  restore: (resource: TaskResourceRecord) => Promise<boolean>
  /** The caller draws it once, however many lists there are. */
  dialog: ReactNode
}

/**
 * One shared set, so that resetting an idle state keeps the same reference and React has nothing
 * to draw anew.
 */
const nothing: ReadonlySet<string> = new Set()

/** Archives, removes and restores what a task holds, and tells what came of it. */
export function useResourceWrites(input: ResourceWritesInput): ResourceWrites {
  const { source, changes, announcer, announce, planLink, sessionsInFolders } = input
  const t = useTranslation()
  const [writing, setWriting] = useState(nothing)
  // The removal that awaits an answer; null while nothing is asked.
  const [asked, setAsked] = useState<Resources | null>(null)

  async function runSteps(steps: readonly WriteStep[], action: WriteAction): Promise<void> {
    // A plan may leave a step without ids. When all are empty, no request is sent and nothing is
    // announced.
    const due = steps.filter(({ ids }) => ids.length > 0)
    if (due.length === 0) return
    setWriting(new Set(due.flatMap(({ ids }) => ids)))
    // A step with "hold" goes through changes.start, and one with "apply" through changes.apply.
    // All of them are sent together, not one after the other.
    const requests = due.map((step) =>
      'hold' in step ? changes.start(step.ids, step.hold) : changes.apply(step.ids, step.apply),
    )
    try {
      // Outcomes come back in the order of the requests, so the index below finds the step that
      // each belongs to. A single rejection leads to the catch, and no counts are announced then.
      const outcomes = await Promise.all(requests)
      const counts = { archived: 0, removed: 0 }
      for (const [index, { applied }] of outcomes.entries()) {
        const step = due[index]!
        // The value of "hold" or "apply" is itself the name of the counter.
        counts['hold' in step ? step.hold : step.apply] += applied.length
      }
      const skipped = outcomes.flatMap((outcome) =>
        outcome.skipped.flatMap(({ id, reason }): SkippedRow[] => {
          // A skipped id that the source doesn't list has no name to show, so it is dropped from
          // the report.
          const resource = source.resources.find((each) => each.id === id)
          return resource ? [{ resource, reason, count: 0 }] : []
        }),
      )
      const refusal = skippedRowsToast(t, action, skipped)
      if (refusal) toast.error(refusal)
      // Parts with a count of zero are false and get filtered out. With two archived, none removed
      // and one skipped, two texts are joined by a comma.
      announceAll([
        counts.archived > 0 && t('taskDetail.resources.announce.archived', { count: counts.archived }),
        counts.removed > 0 && t('taskDetail.resources.announce.removed', { count: counts.removed }),
        skipped.length > 0 && t('taskDetail.resources.announce.skipped', { count: skipped.length }),
      ])
    } catch (err) {
      toast.error({ title: t(`taskDetail.resources.row.${action}Failed`), cause: err })
    } finally {
      setWriting(nothing)
    }
  }
  const announceAll = (texts: readonly (string | false)[]) => announce(texts.filter(Boolean).join(', '))

  /** What can be done, once the person has heard what can't. */
  function plan(resources: Resources, action: WriteAction): TaskResourceRecord[] {
    // useSessionsInFolders enters a folder only once a session counts for it, so the keys alone
    // tell which are in use.
    const foldersInUse = new Set(sessionsInFolders.keys())
    const { act, worktrees, skipped } = partitionResourcesForAction(resources, { action, foldersInUse })
    // The number of sessions is added here because the text for a folder in use needs it.
    const refused = skipped.map((skip) => ({ ...skip, count: sessionsInFolders.get(skip.resource.id) ?? 0 }))
    const refusal = skippedRowsToast(t, action, refused)
    if (refusal) toast.error(refusal)
    return [...act, ...worktrees]
  }

  // True only for a link whose known plan is something other than deletion. A plan that isn't
  // known yet answers false, just as a deletion does, and so do all other kinds.
  const isFoundAgain = (resource: TaskResourceRecord) => {
    const planned = resource.kind === 'link' ? planLink(resource) : undefined
    return planned !== undefined && planned.action !== 'delete'
  }
  // Starts the steps at once, without planning or asking. Inside the returned object the plain
  // name "remove" means this function and not the method of the same name, so the method doesn't
  // call itself.
  const remove = (resources: Resources) =>
    void runSteps(removalSteps(partitionRemoval(resources, isFoundAgain)), 'remove')

  return {
    writing,
    archive(resources) {
      // Archiving is never confirmed; what the plan lets through is applied right away.
      void runSteps([{ apply: 'archived', ids: plan(resources, 'archive').map(({ id }) => id) }], 'archive')
    },
    remove(resources) {
      // What is on its way out already keeps the time that it has to come back.
      const due = resources.filter(({ bindingState }) => bindingState !== 'removing')
      const planned = plan(due, 'remove')
      // One resource that would be deleted is enough to ask, and the whole plan waits for the
      // answer. Closing the dialog therefore leaves the harmless ones in place too.
      if (partitionRemoval(planned, isFoundAgain).deleted.length > 0) setAsked(planned)
      else remove(planned)
    },
    runSuggestion({ action, ids }) {
      // The suggestion carries only ids, so the records are looked up now, and ids that are no
      // longer listed fall away.
      if (action === 'archive') void runSteps([{ apply: 'archived', ids }], 'archive')
      else remove(source.resources.filter(({ id }) => ids.includes(id)))
    },
    // Failures are caught, shown and answered with false, so a caller can await this without a
    // catch of its own.
    async restore(resource) {
      const title = resourceLabel(t, resource)
      try {
        const { skipped } = await changes.apply([resource.id], 'live')
        // A resource that is gone doesn't reject the request but comes back among the skipped
        // ones, so it needs a branch apart from the catch.
        if (skipped.some(({ reason }) => reason === 'not-found')) {
          const gone = t('taskDetail.resources.row.restoreGone', { title })
          toast.error({ title: gone, message: t('taskDetail.resources.skip.notFound') })
          announce(gone)
          return false
        }
        announcer.landed('restored', title)
        return true
      } catch (err) {
        toast.error({ title: t('taskDetail.resources.row.restoreFailed'), cause: err })
        return false
      }
    },
    dialog: (
      <RemovalConfirm
        resources={asked}
        isFoundAgain={isFoundAgain}
        onClose={() => setAsked(null)}
        onConfirm={(resources) => {
          // Closes the dialog first; the resources come in as an argument, so clearing the state
          // doesn't lose them.
          setAsked(null)
          remove(resources)
        }}
      />
    ),
  }
}

interface RemovalConfirmProps {
  resources: Resources | null
  isFoundAgain: (resource: TaskResourceRecord) => boolean
  onClose: () => void
  onConfirm: (resources: Resources) => void
}

/** Names what goes for good. */
function RemovalConfirm({ resources, isFoundAgain, onClose, onConfirm }: RemovalConfirmProps) {
  const t = useTranslation()
  // It fades out with the words that it had.
  const [shown, setShown] = useState<Resources>([])
  // Setting state while rendering makes React render again at once with the new value. The
  // comparison by reference ends that after one round, and a null on closing leaves the last list
  // in place.
  if (resources && resources !== shown) setShown(resources)
  // Empty until something is asked for the first time, so no dialog is mounted before that.
  const [only] = shown
  if (!only) return null

  const isAlone = shown.length === 1
  // Worded for the first resource, and used only when it is the only one.
  const texts = resourceRemovalTexts(t, only)
  // Split anew on each render, so a link plan that becomes known meanwhile is taken into account.
  const { deleted } = partitionRemoval(shown, isFoundAgain)
  const notes = deleted.filter(({ kind }) => kind === 'note')
  const files = deleted.filter(({ kind }) => kind === 'file')
  const labelsOf = (group: Resources) => group.map((resource) => resourceLabel(t, resource))
  return (
    <ConfirmDialog
      open={resources !== null}
      destructive
      title={isAlone ? texts.title : t('taskDetail.resources.confirm.title', { count: shown.length })}
      description={
        isAlone ? (
          <>
            <TitledResourceList title={resourceLabel(t, only)} titles={[]} />
            {texts.description}
          </>
        ) : (
          <>
            {notes.length > 0 && (
              <TitledResourceList title={t('taskDetail.resources.confirm.notes')} titles={labelsOf(notes)} />
            )}
            {files.length > 0 && (
              <TitledResourceList title={t('taskDetail.resources.confirm.files')} titles={labelsOf(files)} />
            )}
          </>
        )
      }
      warning={isAlone && texts.warning}
      confirmLabel={isAlone ? texts.confirmLabel : t('taskDetail.resources.confirm.action')}
      onConfirm={() => resources && onConfirm(resources)}
      onClose={onClose}
    />
  )
}
