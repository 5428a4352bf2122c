import { useQueryClient } from '@tanstack/react-query'
import { useRouter } from '@tanstack/react-router'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useIsMounted } from '#ui/foundation/helpers/use-is-mounted.ts'
import type { LauncherSeed } from '#ui/foundation/launcher/launcher-seed.ts'
import { openLauncher } from '#ui/foundation/launcher/launcher-state.ts'
import { settingsQuery } from '#ui/foundation/settings/app-settings.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { usePages } from '#ui/foundation/routes/page-directory.ts'
import { useRevealTask } from '#ui/foundation/routes/show-task.ts'
import { toPlace } from '#ui/foundation/routes/to-place.ts'
import { overridesFromSelection } from '#ui/work/agents/launch-choice.ts'
import { resolveActionAgent } from '#ui/tasks/actions/agent-pick.ts'
import { pinsAgent, type ItemAction } from '#ui/work/items/item-action.ts'
import { useItemActionRunner } from '#ui/tasks/actions/use-item-action-runner.tsx'
import { toLauncherSeed } from '#ui/tasks/composer/launcher/launcher-seeds.ts'
import { readLaunchRepoState } from '#ui/tasks/launch/links/read-pasted-link.ts'
import { newTaskSeedFromItem } from '../items/new-task-seed.ts'
import type { DashboardItem } from '#ui/work/items/items.ts'

/** Starts tasks from issues and pull requests. */
export function useItemStarts() {
  const client = useBackendClient()
  const queryClient = useQueryClient()
  const router = useRouter()
  const pages = usePages()
  const revealTask = useRevealTask()
  const { startTaskFromItem, startingItemIds, dialog } = useItemActionRunner()
  // Whoever has gone elsewhere meanwhile stays there.
  const isShown = useIsMounted()

  async function compose(item: DashboardItem, action?: ItemAction): Promise<void> {
    try {
      const [repos, settings] = await Promise.all([
        readLaunchRepoState({ ...client, queryClient }),
        queryClient.ensureQueryData(settingsQuery(client)),
      ])
      const seed = newTaskSeedFromItem(item, repos, settings)
      openLauncher('scratch', { ...seed, ...(action && (await seedOfAction(action))) })
    } catch (err) {
      toast.error({ title: translate('taskComposer.launchError'), cause: err })
    }
  }
  /** What an action says of the new task. One that names no agent leaves that to the form. */
  async function seedOfAction(action: ItemAction): Promise<LauncherSeed> {
    const pick = pinsAgent(action) ? await resolveActionAgent(action, client, queryClient) : undefined
    if (!pick || pick.is === 'none' || pick.adapterId === null) return toLauncherSeed({ prompt: action.content })
    // The form also says of the chosen agent that it can't be had.
    const { adapterId } = pick
    const chosen = pick.is === 'agent' ? { ...pick, overrides: pick.overrides ?? {} } : { adapterId, overrides: {} }
    const agent = overridesFromSelection({ accountId: null, ...chosen }, null)
    return toLauncherSeed({ prompt: action.content, agent, agentChosen: true })
  }
  return {
    /** The ids of the items whose tasks are being started. */
    startingItemIds,
    dialog,
    /** Opens the form for a new task, with the item in it. */
    compose: (item: DashboardItem) => void compose(item),
    /** Launches the task at once. The person is asked only where nothing tells to which repository the work belongs. */
    run: (item: DashboardItem, action: ItemAction) =>
      startTaskFromItem(item, {
        request: { action, surface: 'dashboard' },
        onStarted: ({ itemId: taskId }) => isShown() && revealTask({ taskId }),
        onNeedsResources: (needy) => void compose(needy, action),
        openAgentSettings: pages.has('settings-agents')
          ? () => void toPlace(router, 'settings', { to: '/settings/agents' })
          : null,
      }),
  }
}
