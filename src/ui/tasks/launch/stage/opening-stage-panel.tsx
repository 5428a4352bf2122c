/*
 * Shows a session's launch at its last stage, 'opening'. `useLaunchSessionFacts` decides whether
 * the session belongs to a launch, and until it says so a loading status takes the panel's place.
 * No failure and no callbacks are passed, so the panel has no buttons here.
 */
import type { SessionRecord } from '#common/session/record.ts'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { launchStageFacts } from './launch-stage-facts.ts'
import { LaunchStagePanel } from './launch-stage-panel.tsx'
import { useLaunchSessionFacts } from './use-launch-session-facts.ts'

/** In the place of a terminal that a launch opens for its agent. */
export function OpeningStagePanel({ session }: { session: SessionRecord }) {
  const t = useTranslation()
  const launch = useLaunchSessionFacts(session)
  const { adapterName: name, worktreeId } = session
  // This can be a passing state: the hook may recognise the session only after its task has
  // loaded, and the panel then replaces the status.
  if (!launch) return <LoadingStatus label={t('chat.terminalMode.start.starting', { name })} />
  return (
    <LaunchStagePanel
      {...launchStageFacts(launch.task, launch.facts, worktreeId)}
      stage="opening"
      sessionKind="terminal"
      agentName={name}
      surface="raised"
    />
  )
}
