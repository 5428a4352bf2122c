/*
 * Shows an error toast for a failed start, worded by the cause in the error's launch failure
 * record, or by the error's own message when there is no such cause. A record also yields a report
 * that the toast offers to copy. After a successful copy the toast is shown again under the same
 * id, with a label that says so.
 */
import { parseLaunchFailureRecord, type LaunchFailureCause } from '#common/records/launch-failure.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import { errorDataOf } from '#ui/foundation/client/errors.ts'
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { copyTextToClipboard } from '#ui/components/primitives/clipboard/clipboard.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { formatOrbiterLaunchFailure } from '#ui/foundation/diagnostics/orbiter-report.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { isQuiet } from '#ui/work/agents/error-kinds.ts'

const causeTexts: Record<LaunchFailureCause, PlainMessageKey> = {
  'disk-full': 'terminal.startFailed.diskFull',
  blocked: 'terminal.startFailed.blocked',
  'not-executable': 'terminal.startFailed.notExecutable',
}

/** Says that a terminal or a repository's command didn't start, and offers to try again. */
export function showTerminalStartFailure(
  error: Error,
  retry: () => unknown,
  kind: 'terminal' | 'command' = 'terminal',
): void {
  if (isQuiet(error)) return
  const failure = parseLaunchFailureRecord(errorDataOf(error).orbiter)
  const message = failure?.cause ? translate(causeTexts[failure.cause]) : error.message.trim()

  function show(isCopied: boolean) {
    // Without a record `report` is undefined: `showCopy` is then true and the copy action is left
    // out, so the toast gets one or the other.
    const report = failure && formatOrbiterLaunchFailure(failure)
    toast.error({
      id: 'terminal-start-failed',
      title: translate(kind === 'command' ? 'terminal.startFailed.commandTitle' : 'terminal.startFailed.title'),
      message,
      cause: error,
      retry: { effect: 'in-place', run: retry },
      showCopy: report === undefined,
      actions: [
        { label: translate('terminal.startFailed.retry'), effect: 'in-place', onClick: retry },
        ...(report === undefined ? [] : [{ label: copyLabel(isCopied), onClick: () => copy(report) }]),
      ],
    })
  }
  // Resolves to false whether or not the text was copied. When the clipboard call answers false,
  // nothing is announced and the label stays as it is.
  async function copy(report: string) {
    if (await copyTextToClipboard(report)) {
      announceText(translate('orbiter.diagnostics.copied'))
      show(true)
    }
    return false
  }
  show(false)
}

const copyLabel = (isCopied: boolean) => translate(isCopied ? 'toast.copied' : 'orbiter.diagnostics.copy')
