/*
 * Draws a button for each prompt preset, all acting on the pull request that the address names.
 * The pull request is fetched first and turned into a dashboard item, and a click hands that item
 * and the preset to the action runner. The runner's callbacks put either a task id or a reason
 * into state, and a task id brings up the panel, which gets the same pull request address.
 */
import { useQuery } from '@tanstack/react-query'
import { useState } from 'react'
import { promptPresets } from '#contract/prompts/presets.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { dashboardItemFromPullRequest } from '#ui/work/items/items.ts'
import { createHttpTransport } from '#ui/foundation/client/http-transport.ts'
import taskEvents from '#ui/foundation/events/tasks/tasks.events.ts'
import { ToastHost } from '#ui/shell/toasts/toast-host.tsx'
import { PromptTooltip } from '#ui/tasks/actions/prompt-tooltip.tsx'
import { useItemActionRunner } from '#ui/tasks/actions/use-item-action-runner.tsx'
import { useTasks } from '#ui/work/tasks/tasks.ts'
import launchEvents from '#ui/tasks/launch/launch.events.ts'
import { drawPage } from '../draw-page.tsx'
import { TaskPanel } from './task-panel.tsx'

// A pull request with the actions that a person fires on it. The address names it: `?token=…&pull=ADDRESS`.

const parameters = new URLSearchParams(location.search)
const url = parameters.get('pull') ?? ''
const client = createHttpTransport({ token: parameters.get('token') ?? '' })

function Page() {
  const { data: row } = useQuery({
    queryKey: [url],
    queryFn: () => client.provider.getPullRequest({ providerId: 'github', url }),
  })
  // As in every window of the product: the runner finds its tasks in the list.
  useTasks()
  const [taskId, setTaskId] = useState('')
  const [missing, setMissing] = useState('')
  const runner = useItemActionRunner()
  // Stays blank until there is a row. The return stands below the hooks, so that they run in the
  // same order before and after the answer comes.
  if (!row) return null
  const item = dashboardItemFromPullRequest(row, [])
  return (
    <main style={{ padding: 24 }}>
      <h1>{item.title}</h1>
      {promptPresets.map((action) => (
        <PromptTooltip key={action.id} prompt={action.content}>
          <Button
            disabled={runner.startingItemIds.includes(item.id)}
            onClick={() =>
              runner.startTaskFromItem(item, {
                request: { action, surface: 'dashboard' },
                // Once set, the id wins over a reason in the output below, even if a later click
                // reports one.
                onStarted: ({ itemId }) => setTaskId(itemId),
                onNeedsResources: (_item, reason) => setMissing(reason),
                openAgentSettings: null,
              })
            }
          >
            {action.title}
          </Button>
        </PromptTooltip>
      ))}
      <output>{taskId || missing}</output>
      {taskId && <TaskPanel taskId={taskId} pull={url} />}
      {runner.dialog}
      <ToastHost />
    </main>
  )
}

drawPage(client, [taskEvents, launchEvents], <Page />)
