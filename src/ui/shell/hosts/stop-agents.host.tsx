import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'

interface StopAgentsRequest {
  kind: 'shut-down' | 'stop'
  count: number
}

const pending = createPageValue<(StopAgentsRequest & { resolve: (isConfirmed: boolean) => void }) | null>(null)

function settle(isConfirmed: boolean): void {
  pending.read()?.resolve(isConfirmed)
  pending.set(null)
}

/** Whether the person agrees. A question that is still open is answered with no. */
export function confirmStopAgents(request: StopAgentsRequest): Promise<boolean> {
  settle(false)
  return new Promise((resolve) => pending.set({ ...request, resolve }))
}

function StopAgentsConfirm() {
  const t = useTranslation()
  const request = usePageValue(pending)
  if (!request) return null
  const isShutDown = request.kind === 'shut-down'
  return (
    <ConfirmDialog
      open
      destructive
      title={t(isShutDown ? 'dashboard.stage.shutDownAgentsTitle' : 'dashboard.stage.stopAgentsTitle')}
      description={t('dashboard.stage.stopAgentsBody', { count: request.count })}
      confirmLabel={t(isShutDown ? 'dashboard.stage.shutDownAgentsConfirm' : 'dashboard.stage.stopAgentsConfirm')}
      onConfirm={() => settle(true)}
      onClose={() => settle(false)}
    />
  )
}

export default { windows: ['main', 'overlay'], gates: 'inside', Component: StopAgentsConfirm } satisfies HostSlot
