/*
 * Renders the messages of a mounted terminal: a waiting line with a spinner, a warning about
 * dropped input, a hint about truncated output and an offer to take control. The waiting text is
 * derived from the mounted state at each render, while the warning comes from the page's store of
 * dropped input, looked up by `noticeKey`. Closing the warning removes it from that store, but
 * closing the truncation hint only sets state of this component, so the hint can return after a
 * remount.
 */
import { X } from 'lucide-react'
import { useState, type ReactNode } from 'react'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { Spinner } from '#ui/components/primitives/status/spinner.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { DroppedInputReason } from '../channel/dropped-input.ts'
import type { MountedState } from '../mounted-terminal.ts'
import { dismissDroppedInput, useDroppedInputNotice } from './dropped-input-notices.ts'
import styles from './terminal-notices.module.css'

const droppedTexts: Record<DroppedInputReason, PlainMessageKey> = {
  'not-sent': 'terminal.inputDropped.notSent',
  'delivery-unknown': 'terminal.inputDropped.deliveryUnknown',
  stale: 'terminal.inputDropped.stale',
  backpressure: 'terminal.inputDropped.backpressure',
}

interface TerminalNoticesProps {
  state: MountedState
  /** The key under which dropped input is reported. */
  noticeKey: string
  isPassive: boolean
  onTakeControl: () => void
}

/** Shows above a terminal what its output can't tell: that it is waiting, or that something was lost. */
export function TerminalNotices({ state, noticeKey, isPassive, onTakeControl }: TerminalNoticesProps) {
  const t = useTranslation()
  // The notice's `id` serves as the React key below, so a repeated reason mounts a new element in
  // the alert region instead of leaving the old one unchanged.
  const dropped = useDroppedInputNotice(noticeKey)
  const [isTruncationRead, setTruncationRead] = useState(false)
  const waiting = waitingText(state)
  // Both live regions are rendered even when empty, because screen readers reliably announce only
  // changes inside a region that already exists.
  return (
    <div className={styles.notices}>
      <div role="status" className={styles.live}>
        {waiting && state.failure === undefined && (
          <p key={waiting} className={styles.waiting}>
            <Spinner size="sm" />
            {t(waiting)}
          </p>
        )}
      </div>
      <div role="alert" className={styles.live}>
        {dropped && (
          <Notice key={dropped.id} isWarning onDismiss={() => dismissDroppedInput(noticeKey)}>
            {t(droppedTexts[dropped.reason])}
          </Notice>
        )}
      </div>
      {state.isTruncated && !isTruncationRead && (
        <Notice onDismiss={() => setTruncationRead(true)}>{t('terminal.truncated')}</Notice>
      )}
      {isPassive && (
        <p className={styles.notice}>
          {t('terminal.passive.title')}
          <Button size="xs" variant="outline" onClick={onTakeControl}>
            {t('terminal.passive.take')}
          </Button>
        </p>
      )}
    </div>
  )
}

/**
 * The order of the checks matters: a terminal that reconnects before its first paint gets
 * 'terminal.reconnecting', not 'terminal.loading', and unsure input is mentioned only once
 * something is painted.
 */
function waitingText({ phase, painted, input }: MountedState): PlainMessageKey | undefined {
  if (phase === 'reconnecting') return 'terminal.reconnecting'
  if (!painted) return 'terminal.loading'
  return input === 'unsure' ? 'terminal.inputUnsure' : undefined
}

function Notice({
  isWarning = false,
  onDismiss,
  children,
}: {
  isWarning?: boolean
  onDismiss: () => void
  children: ReactNode
}) {
  const t = useTranslation()
  // React would write `false` into a data attribute as text, so `undefined` is used to leave the
  // attribute out.
  return (
    <p className={styles.notice} data-warning={isWarning || undefined}>
      {children}
      <IconButton label={t('common.close')} size="xs" onClick={onDismiss}>
        <X className={iconClass('sm')} />
      </IconButton>
    </p>
  )
}
