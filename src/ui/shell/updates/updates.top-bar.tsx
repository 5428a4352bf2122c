import { RotateCw } from 'lucide-react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { TopBarSlot } from '#ui/foundation/slots/slots.ts'
import { TopBarShed, useIsShed } from '../frame/top-bar/shed.tsx'
import { AgentRestartWarning, useAgentsRestarting } from './agent-restart-warning.tsx'
import { restartToUpdate, useAppUpdates } from './app-updates.ts'

const labelShedAt = 3

const restartLabels = {
  ready: 'update.installAndRestart',
  waiting: 'update.restart',
  restarting: 'update.restarting',
} as const

/** Says that a newer version is on its way, and restarts into it. */
function UpdateStatus() {
  const t = useTranslation()
  const { row, status } = useAppUpdates()
  const isNarrow = useIsShed(labelShedAt)
  const restarting = useAgentsRestarting(row === 'ready' || row === 'waiting')
  if (row === 'checking' || row === 'downloading') {
    const label = t(row === 'checking' ? 'update.checking' : 'update.download.titleDownloading')
    return isNarrow ? null : <LoadingStatus label={label} />
  }
  if (row !== 'ready' && row !== 'waiting' && row !== 'restarting') return null
  const hint =
    row === 'waiting'
      ? t('update.waitingHint', { count: status.restart.activeToolCalls })
      : t(restarting > 0 ? 'update.readyHintAlone' : 'update.readyHint', { version: status.version ?? '' })
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <Button size="sm" iconOnly={isNarrow} loading={row === 'restarting'} data-hit-area onClick={restartToUpdate}>
          <RotateCw aria-hidden />
          <TopBarShed at={labelShedAt}>{t(restartLabels[row])}</TopBarShed>
        </Button>
      </TooltipTrigger>
      <TooltipContent>
        {hint}
        <AgentRestartWarning count={restarting} />
      </TooltipContent>
    </Tooltip>
  )
}

export default { side: 'end', order: 20, Component: UpdateStatus } satisfies TopBarSlot
