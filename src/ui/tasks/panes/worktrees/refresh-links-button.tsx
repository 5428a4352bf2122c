import { RefreshCw } from 'lucide-react'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { spinning } from '#ui/components/primitives/status/spinner.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useTaskRelatedRefresh } from '#ui/tasks/data/link-refresh.ts'
import { useRefreshTaskProviderData } from '#ui/tasks/data/task-links.ts'

/** Asks the hosts anew how a task's pull requests and issues stand. */
export function RefreshLinksButton({ taskId }: { taskId: string }) {
  const t = useTranslation()
  const { busy, cooldownSeconds, finish, start } = useTaskRelatedRefresh(taskId)
  const refresh = useRefreshTaskProviderData()
  async function run(): Promise<void> {
    if (!start()) return
    const answer = await refresh.mutateAsync({ taskId }).catch(() => ({ rateLimited: [] }))
    finish(answer)
  }
  const label =
    cooldownSeconds === null
      ? t('task.actions.refresh')
      : t('dashboard.preview.related.refreshCooldown', { count: cooldownSeconds })
  return (
    <IconButton size="xs" label={label} disabled={busy || cooldownSeconds !== null} onClick={() => void run()}>
      <RefreshCw aria-hidden className={busy ? spinning : undefined} />
    </IconButton>
  )
}
