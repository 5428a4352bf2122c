/*
 * Turns events of the back end into toasts in the window. One effect subscribes to them all and
 * ends every subscription when the client's events or the query client change, or when the
 * component goes. Most events are worded on the spot, while a run of commands goes through
 * `describeSetupFailure`, which may decide that there is nothing to tell. Where an event names a
 * repository or a task, `placeContext` supplies the toast's context from the query client.
 */
import { useQueryClient } from '@tanstack/react-query'
import { useEffect } from 'react'
import type { CommandsExecutedEvent } from '#common/repositories/commands.ts'
import { baseName } from '#common/text/base-name.ts'
import { printTerminalText } from '#common/text/terminal-escapes.ts'
import type { Translator } from '#contract/messages/translator.ts'
import type { ToastOptions } from '#ui/components/toasts/toast-options.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { placeContext } from '#ui/foundation/helpers/place-context.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'

/** Work goes on in the back end after its request was answered, so only an event can say what went otherwise. */
function WorkNotices() {
  const { events } = useBackendClient()
  const queryClient = useQueryClient()
  useEffect(() => {
    // Each subscription returns the function that ends it, and the clean-up below calls them all.
    // A handler left out of this list would stay subscribed and tell its news twice after the
    // effect runs again.
    const stops = [
      events.onCommandsExecuted((run) => {
        const notice = describeSetupFailure(run, translate)
        if (notice) toast.warning({ ...notice, context: placeContext(queryClient, run).context })
      }),
      events.onPrBranchDiverted(({ repoId, branch, divertedTo }) =>
        toast.warning({
          title: translate('notification.divertedBranch.title', { branch }),
          message: translate('notification.divertedBranch.body', { divertedTo }),
          context: placeContext(queryClient, { repoId }).context,
        }),
      ),
      events.onBranchFetchRefused(({ repoId, branch, reason }) =>
        toast.warning({
          id: `fetch-refused:${repoId}`,
          title: translate('notification.refusedFetch.title', { branch }),
          message: translate('notification.refusedFetch.body', { reason }),
          context: placeContext(queryClient, { repoId }).context,
          // Long enough to be read, and no more: a remote may be gone for good, and then each start tells it again.
          duration: 30_000,
        }),
      ),
      events.onTaskNameGenerating(({ failure }) => {
        // The event also comes without a failure, and then there is nothing to warn of.
        if (failure === undefined) return
        toast.warning({
          title: translate('notification.taskNaming.title'),
          message: translate('notification.taskNaming.body', { page: translate('settings.page.agent-tools') }),
          quote: failure,
        })
      }),
      events.onSessionArchiveFailed(({ message }) =>
        toast.error({ title: translate('session.archiveFailed'), message }),
      ),
      events.onSessionEndUnconfirmed(({ label, pid, taskId }) =>
        toast.warning({
          title: translate('notification.abandonedTerminal.title', { label }),
          message:
            pid === null
              ? translate('notification.unconfirmedEnd.body')
              : translate('notification.unconfirmedEnd.process', { pid: String(pid) }),
          context: taskId === null ? {} : placeContext(queryClient, { taskId }).context,
        }),
      ),
      events.onTerminalCloseAbandoned(({ label, pid, taskId }) =>
        toast.warning({
          title: translate('notification.abandonedTerminal.title', { label }),
          message:
            pid === null
              ? translate('notification.abandonedTerminal.body')
              : translate('notification.abandonedTerminal.process', { pid: String(pid) }),
          context: taskId === null ? {} : placeContext(queryClient, { taskId }).context,
        }),
      ),
    ]
    return () => stops.forEach((stop) => stop())
  }, [events, queryClient])
  return null
}

/**
 * Says that commands which prepare a new worktree have failed. A person who starts a command sees it in its terminal.
 */
export function describeSetupFailure(
  { invocation, results, skipped, worktreePath }: CommandsExecutedEvent,
  t: Translator,
): ToastOptions | undefined {
  // The first command that failed by itself is the one reported. One that was stopped does not
  // count, even if its exit code is not 0.
  const failed = results.find(({ exitCode, stopped }) => exitCode !== 0 && !stopped)
  if (invocation !== 'onWorktreeCreate' || !failed) return undefined
  // Error output is preferred, and standard output stands in only when there is none. Terminal
  // escapes are resolved before trimming, so colour codes do not reach the quote or the copied
  // text.
  const output = printTerminalText(failed.stderr || failed.stdout).trim()
  const reason = failed.error ?? t('notification.setupCommand.exitCode', { code: failed.exitCode })
  // For `Install` in `/w/login` with exit code 1 and `skipped` 2, the title names Install and
  // login, and the message reads "It ended with exit code 1. 2 commands after it did not run."
  // With `skipped` 0 the second sentence is filtered out. The quote holds just the end of the
  // output, and is undefined when there is none, while the copied text keeps the whole of it.
  return {
    title: t('notification.setupCommand.failed', {
      command: failed.name || failed.command,
      worktree: baseName(worktreePath),
    }),
    message: [reason, skipped > 0 && t('notification.setupCommand.skipped', { count: skipped })]
      .filter(Boolean)
      .join(' '),
    quote: output.split('\n').slice(-shownLines).join('\n') || undefined,
    showCopy: true,
    copyPayload: [failed.command, reason, output].filter(Boolean).join('\n'),
  }
}

/**
 * Counts lines from the end of the output. It may stand below the function because it is read only
 * when that runs, after the module has loaded.
 */
const shownLines = 4

export default { windows: ['main'], gates: 'inside', Component: WorkNotices } satisfies HostSlot
