import type { RemovalReport } from '#common/remote/cleanup-report.ts'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import type { Translator } from '#contract/messages/translator.ts'
import type { ToastOptions, ToastVariant } from '#ui/components/toasts/toast-options.ts'

/** Says that a connection is gone, and which of its traces are still on the host. */
export function cleanupReportToast(
  { name }: Pick<ConnectionConfig, 'name'>,
  { authorizedKeys, uninstall, localKey, transportWarning }: RemovalReport,
  t: Translator,
): ToastOptions & { variant: ToastVariant } {
  const steps = [
    [authorizedKeys, 'remote.cleanup.keyLeft'],
    [uninstall, 'remote.cleanup.serverLeft'],
    // One that isn't ours was never to go.
    [localKey?.warning ? localKey : undefined, 'remote.cleanup.localKeyLeft'],
  ] as const
  const left = steps.flatMap(([outcome, key]) => {
    if (!outcome || outcome.status === 'ok' || outcome.status === 'not-found') return []
    return [[t(key), outcome.warning].filter(Boolean).join(' ')]
  })
  const problems = [...left, ...(transportWarning ? [transportWarning] : [])]
  if (problems.length === 0) return { variant: 'success', title: t('remote.cleanup.removed', { name }) }
  const message = problems.join('\n\n')
  return {
    variant: 'warning',
    title: t('remote.cleanup.removedPartly', { name }),
    message,
    copyPayload: message,
    showCopy: true,
    // Long enough to read what to do on the host by hand.
    duration: 30_000,
  }
}
