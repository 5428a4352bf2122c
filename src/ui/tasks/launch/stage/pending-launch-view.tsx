/*
 * Shows a launch for as long as `pendingLaunchStore` holds it. `PendingLaunchPane` looks the
 * launch up by task id and ties the buttons to the store and to the launch's own functions.
 * `PendingLaunchView` turns the phase into props for `LaunchStagePanel`. A launch refused for want
 * of trust takes a detour through `UntrustedLaunchView`, which adds the names of the places and
 * the way to trust them.
 */
import { useEffect } from 'react'
import type { UntrustedLocation } from '#common/git/error-codes.ts'
import { repoDisplayNames } from '#common/repositories/display-names.ts'
import { useTrustResourceFolders } from '#ui/changes/trust/use-trust-resource-folders.ts'
import { pageLog } from '#ui/foundation/diagnostics/page-log.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { usePendingLaunchInfo } from '#ui/work/launch/launch-facts.ts'
import { useFsResources, useRepositoryList } from '#ui/work/tasks/places.ts'
import { joinNames } from '../partial-launch.ts'
import type { PendingLaunch } from '../pending-launch.ts'
import { pendingLaunchStore, usePendingLaunch } from '../pending-launches.ts'
import { launchStageFacts } from './launch-stage-facts.ts'
import { LaunchStagePanel, type LaunchStagePanelProps, type LaunchSurface } from './launch-stage-panel.tsx'

interface PendingLaunchViewProps {
  launch: PendingLaunch
  cancelRequested?: boolean
  onCancel: () => void
  onRetry: () => void
  onDismiss: () => void
  surface?: LaunchSurface
  className?: string
}

/** A launch that is not a task yet. While this is shown, it is also what tells of its failure. */
export function PendingLaunchView({
  launch: { taskId, taskName, phase, relaunch },
  cancelRequested = false,
  onCancel,
  onRetry,
  onDismiss,
  surface = 'canvas',
  className,
}: PendingLaunchViewProps) {
  const info = usePendingLaunchInfo(taskId)
  // What `registerView` returns becomes the effect's cleanup. When a launch fails,
  // `startComposerLaunch` asks the store whether it is shown, and if so leaves the telling to the
  // view instead of raising a toast.
  useEffect(() => pendingLaunchStore.registerView(taskId), [taskId])
  useEffect(() => pageLog('task-launch', 'pending launch view painted', { taskId }), [taskId])

  // 'failed' is a phase but not a stage, so 'preparing' fills in for it. That is never seen,
  // because the panel draws the notice instead of the steps once `failure` is set.
  const shown: LaunchStagePanelProps = {
    ...launchStageFacts(undefined, info),
    taskName,
    stage: phase.kind === 'failed' ? 'preparing' : phase.kind,
    agentName: info?.agentName,
    sessionKind: info?.sessionKind,
    surface,
    className,
    cancelRequested,
    // The back end has it by then.
    onCancel: phase.kind === 'creating' ? undefined : onCancel,
    onRetry,
    onDismiss,
    failure: phase.kind === 'failed' ? phase : undefined,
  }
  // A refusal that names no places gets an empty list, which leads to the title without names.
  return phase.kind === 'failed' && phase.untrusted ? (
    <UntrustedLaunchView props={shown} locations={phase.untrustedLocations ?? []} relaunch={relaunch} />
  ) : (
    <LaunchStagePanel {...shown} />
  )
}

interface UntrustedLaunchViewProps {
  props: LaunchStagePanelProps
  /** What the back end has refused to run code of. */
  locations: readonly UntrustedLocation[]
  /**
   * Preferred over `props.onRetry` for going on after the trust question.
   */
  relaunch?: () => void
}

export function UntrustedLaunchView({ props, locations, relaunch }: UntrustedLaunchViewProps) {
  const t = useTranslation()
  const { data: repos = [] } = useRepositoryList()
  const { data: resources = [] } = useFsResources()
  const { trust, state } = useTrustResourceFolders(locations, () => (relaunch ?? props.onRetry)?.())
  const names = repoDisplayNames(repos)
  // A fork and a path bring their own names, while repositories and resources are looked up by id.
  // A lookup can come back undefined, for instance while its list is still loading and stands at
  // `[]`.
  const nameOf = (location: UntrustedLocation) => {
    if (location.kind === 'fork') return location.fork
    const { kind, id } = location
    if (kind === 'path') return id
    return kind === 'repo' ? names.get(id) : resources.find((resource) => resource.id === id)?.name
  }
  // `flatMap` flattens the `[]` of an unknown name away: of three places with one unknown, two
  // names are joined. With none left, undefined is passed so that the panel uses its unnamed
  // title.
  const refused = locations.flatMap((location) => nameOf(location) ?? [])
  return (
    <LaunchStagePanel
      {...props}
      untrusted
      onTrust={trust}
      trustState={state}
      untrustedLocations={locations}
      untrustedNames={refused.length > 0 ? joinNames(t, refused) : undefined}
    />
  )
}

interface PendingLaunchPaneProps {
  taskId: string
  /** The person has given the launch up, and goes on in the launcher. */
  onLeave: () => void
  surface?: LaunchSurface
}

/** Nothing once the task is there. */
export function PendingLaunchPane({ taskId, onLeave, surface = 'canvas' }: PendingLaunchPaneProps) {
  // `startComposerLaunch` removes the launch from the store when it succeeds as well as when it is
  // given up, so the pane can vanish without `onLeave` having been called.
  const shown = usePendingLaunch(taskId)
  if (!shown) return null
  const { launch, cancelRequested } = shown
  return (
    <PendingLaunchView
      launch={launch}
      cancelRequested={cancelRequested}
      surface={surface}
      onCancel={() => pendingLaunchStore.cancel(taskId)}
      onRetry={launch.relaunch}
      onDismiss={() => {
        // `dismiss` gives back what the person wrote in the background, and `onLeave` runs right
        // after it without waiting for that to finish.
        launch.dismiss()
        onLeave()
      }}
    />
  )
}
