/*
 * Draws the button that refreshes a task's links, and runs that refresh. Two sources are involved:
 * the hosts, which `useTaskRelatedRefresh` guards with a cooldown, and the task's worktrees, whose
 * correlations can be read at any time. The button thus stays usable during a cooldown if there
 * are worktrees, while its label counts the seconds.
 */
import { useQueryClient } from '@tanstack/react-query'
import { RefreshCw } from 'lucide-react'
import { useState } from 'react'
import { providerNames } from '#common/providers/provider-ids.ts'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { spinning } from '#ui/components/primitives/status/spinner.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { durationText } from '#ui/work/usage/prompt-cache.ts'
import { refreshTaskCorrelations, useTaskRelatedRefresh } from '#ui/providers/data/link-refresh.ts'
import { useRefreshTaskProviderData } from '#ui/work/tasks/task-links.ts'

interface RefreshLinksButtonProps {
  taskId: string
  /** With its worktrees, there is something to read even while the hosts want to be left alone. */
  scope: { worktrees: boolean }
}

/** Asks the hosts anew how a task's pull requests and issues stand. */
export function RefreshLinksButton({ taskId, scope: { worktrees } }: RefreshLinksButtonProps) {
  const t = useTranslation()
  const queryClient = useQueryClient()
  const { busy, cooldownSeconds, finish, start } = useTaskRelatedRefresh(taskId)
  const { mutateAsync: refresh } = useRefreshTaskProviderData()
  const [isReading, setReading] = useState(false)
  // `isReading` covers the whole run, including the reading of worktrees in which no host is
  // asked.
  const isBusy = busy || isReading

  async function run(): Promise<void> {
    // `start` tells whether the hosts may be asked now. If not, the run goes on only for the
    // worktrees, and `askHosts` returns at once.
    const asksHosts = start()
    if (!asksHosts && !worktrees) return
    const askHosts = async () => {
      if (!asksHosts) return
      // A failed request counts as one without rate limits, so that `finish` is still reached and
      // ends what `start` began.
      const { rateLimited } = await refresh({ taskId }).catch(() => ({ rateLimited: [] }))
      finish({ rateLimited })
      if (rateLimited.length === 0) return
      const providers = rateLimited.map(({ providerId }) => providerNames[providerId]).join(', ')
      // The longest wait counts: with 30000 and 90000 ms, the toast gives the time for 90000. The
      // return above keeps `Math.max` from an empty list, for which it would give `-Infinity`.
      const time = durationText(t, Math.max(...rateLimited.map(({ retryAfterMs }) => retryAfterMs)), 'long')
      toast.warning({ title: t('taskLinkRefresh.rateLimited', { providers, time }) })
    }
    setReading(true)
    await (worktrees ? refreshTaskCorrelations(queryClient, taskId, askHosts) : askHosts())
    setReading(false)
  }
  const label =
    cooldownSeconds === null
      ? t('task.actions.refresh')
      : t('dashboard.preview.related.refreshCooldown', { count: cooldownSeconds })
  return (
    <IconButton
      size="xs"
      label={label}
      disabled={isBusy || (cooldownSeconds !== null && !worktrees)}
      onClick={() => void run()}
    >
      <RefreshCw aria-hidden className={isBusy ? spinning : undefined} />
    </IconButton>
  )
}
