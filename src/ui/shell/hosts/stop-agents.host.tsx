/*
 * Asks whether running agents may be stopped, and hands the answer back as a promise to callers
 * outside of React. The open question lives in one page value together with its resolve function.
 * Asking sets it, the dialog draws it, and settling resolves it and clears it, so there is one
 * open question at most.
 */
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'

/** A restart is asked about where it would cut off a turn, or lose what is typed in the agent's terminal. */
type StopAgentsRequest = { kind: 'shut-down' | 'stop'; count: number } | { kind: 'restart'; work: 'turn' | 'input' }

const pending = createPageValue<(StopAgentsRequest & { resolve: (isConfirmed: boolean) => void }) | null>(null)

function settle(isConfirmed: boolean): void {
  // Does nothing when no question is open, so settling twice is harmless.
  pending.read()?.resolve(isConfirmed)
  pending.set(null)
}

/** Whether the person agrees. A question that is still open is answered with no. */
export function confirmStopAgents(request: StopAgentsRequest): Promise<boolean> {
  // Has to come before the new question is set. Otherwise the earlier resolve function would be
  // overwritten, and its caller would wait forever.
  settle(false)
  return new Promise((resolve) => pending.set({ ...request, resolve }))
}

const texts = {
  'shut-down': ['dashboard.stage.shutDownAgentsTitle', 'dashboard.stage.shutDownAgentsConfirm'],
  stop: ['dashboard.stage.stopAgentsTitle', 'dashboard.stage.stopAgentsConfirm'],
  restart: ['session.restart.confirmTitle', 'composer.settings.mcp.restartAction'],
} as const

function StopAgentsConfirm() {
  const t = useTranslation()
  const request = usePageValue(pending)
  if (!request) return null
  const [title, confirm] = texts[request.kind]
  return (
    <ConfirmDialog
      open
      destructive
      title={t(title)}
      description={
        request.kind === 'restart'
          ? t(`session.strategySwitch.confirm.${request.work}`)
          : t('dashboard.stage.stopAgentsBody', { count: request.count })
      }
      confirmLabel={t(confirm)}
      onConfirm={() => settle(true)}
      onClose={() => settle(false)}
    />
  )
}

export default { windows: ['main', 'overlay'], gates: 'inside', Component: StopAgentsConfirm } satisfies HostSlot
