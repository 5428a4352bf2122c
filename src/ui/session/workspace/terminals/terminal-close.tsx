/*
 * Closes terminals in two stages, with a dialog between them when needed. A close request first
 * probes the terminal: an idle one is closed at once, a busy one is stored as the pending target.
 * That target opens the confirm dialog, whose answer either closes the terminal or drops the
 * target. A separate button forces the end of a terminal that is already closing.
 */
import { CircleX } from 'lucide-react'
import { useState } from 'react'
import { cancellable } from '#common/async/cancellable.ts'
import type { TerminalBusyProbe } from '#common/terminal/calls.ts'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useCloseTerminal } from '#ui/session/terminal/list/terminal-actions.ts'

/**
 * Bounds the wait for the probe, as the person sees no reaction to the click until it settles.
 */
const probeTimeoutMs = 1500

/** Used when it isn't known which program would end with the terminal: it counts as busy. */
const unknownProgram: TerminalBusyProbe = { busy: true, reason: null, command: null }

/**
 * Keeps the probe's answer with the id, so that the dialog can name the running command without
 * asking again.
 */
export interface TerminalCloseTarget {
  terminalId: string
  probe: TerminalBusyProbe
}

/** Closes terminals. It asks first when a program is still running there. */
export function useTerminalCloseRequest(onClosing: (terminalId: string) => void) {
  const { terminal } = useBackendClient()
  const closing = useCloseTerminal()
  // Null means that nothing awaits an answer. There is one slot, so a later busy terminal replaces
  // an earlier one.
  const [confirm, setConfirm] = useState<TerminalCloseTarget | null>(null)

  function close(terminalId: string) {
    // The caller hears of the closing before the request is sent, not after it has succeeded.
    onClosing(terminalId)
    closing.mutate({ terminalId })
  }
  return {
    requestClose: async (terminalId: string) => {
      // A probe that fails counts as busy, so the person is asked rather than losing a program
      // unawares.
      const probe = await cancellable(terminal.probeBusy(terminalId), probeTimeoutMs).catch(() => unknownProgram)
      if (probe.busy) setConfirm({ terminalId, probe })
      else close(terminalId)
    },
    confirm,
    cancelConfirm: () => setConfirm(null),
    confirmClose: () => {
      // Closes the terminal that was asked about, whichever one is on screen by now.
      if (confirm) close(confirm.terminalId)
      setConfirm(null)
    },
  }
}

interface TerminalCloseConfirmDialogProps {
  target: TerminalCloseTarget | null
  onCancel: () => void
  onConfirm: () => void
}

export function TerminalCloseConfirmDialog({ target, onCancel, onConfirm }: TerminalCloseConfirmDialogProps) {
  const t = useTranslation()
  // Null or empty when the program isn't known by name; the dialog then falls back to a general
  // sentence.
  const command = target?.probe.command
  return (
    <ConfirmDialog
      open={target !== null}
      destructive
      title={t('terminal.closeConfirm.title')}
      description={
        command ? (
          <>
            {t('terminal.closeConfirm.jobPrefix')} <strong>{command}</strong>
            {t('terminal.closeConfirm.jobSuffix')}
          </>
        ) : (
          t('terminal.closeConfirm.program')
        )
      }
      confirmLabel={t('terminal.closeConfirm.confirm')}
      onConfirm={onConfirm}
      onClose={onCancel}
    />
  )
}

interface ForceCloseTerminalButtonProps {
  terminalId: string
  /**
   * The button exists only while this is true. The pane hides its ordinary close button in that
   * same state, so one takes the other's place.
   */
  closing: boolean
  onForceClose: (terminalId: string) => void
}

/** Kills a program that hasn't ended when it was asked to. */
export function ForceCloseTerminalButton({ terminalId, closing, onForceClose }: ForceCloseTerminalButtonProps) {
  const t = useTranslation()
  if (!closing) return null
  return (
    <IconButton
      label={t('terminal.forceClose')}
      size="xs"
      onMouseDown={(event) => event.preventDefault()}
      onClick={() => onForceClose(terminalId)}
    >
      <CircleX />
    </IconButton>
  )
}
