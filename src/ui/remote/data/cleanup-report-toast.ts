import { hostParts, type HostRemains, type RemovalReport } from '#common/remote/cleanup-report.ts'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import type { Translator } from '#contract/messages/translator.ts'
import type { ToastOptions, ToastVariant } from '#ui/components/toasts/toast-options.ts'

/** What Orvane still has on a host, a sentence each. None when all is gone. */
export function describeRemains(remains: HostRemains, t: Translator): string[] {
  if (hostParts.every((part) => remains[part] === 'unknown')) return [t('remote.cleanup.left.unknown')]
  return hostParts.flatMap((part) => {
    if (remains[part] === 'gone') return []
    return [t(remains[part] === 'there' ? `remote.cleanup.left.${part}` : `remote.cleanup.maybeLeft.${part}`)]
  })
}

/** Why what was to go is still there. */
export const describeCleanupFailures = ({
  authorizedKeys,
  uninstall,
  transportWarning,
}: Pick<RemovalReport, 'authorizedKeys' | 'uninstall' | 'transportWarning'>): string[] => {
  const failed = [authorizedKeys, uninstall].filter((step) => step && step.status !== 'ok')
  return [...new Set([...failed.map((step) => step?.warning), transportWarning].filter((text) => text !== undefined))]
}

/** Says that a connection is gone, and what of Orvane is still on the host. */
export function cleanupReportToast(
  { name }: Pick<ConnectionConfig, 'name'>,
  report: RemovalReport,
  t: Translator,
): ToastOptions & { variant: ToastVariant } {
  const { localKey, remains } = report
  // One that isn't ours was never to go.
  const localKeyLeft = localKey?.warning && localKey.status !== 'ok'
  const left = [
    ...describeRemains(remains, t),
    ...describeCleanupFailures(report),
    ...(localKeyLeft ? [`${t('remote.cleanup.localKeyLeft')} ${localKey.warning}`] : []),
  ]
  if (left.length === 0) return { variant: 'success', title: t('remote.cleanup.removed', { name }) }
  const message = left.join('\n')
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
