/*
 * Holds the small pieces that the machine popover is put together from: the host's delay, build
 * versions, an error, forwarded ports and hints. They keep no state and ask nothing of the host
 * bridge. What they tell comes in as props, and a press goes back to the owner through a callback,
 * so closing the popover or moving to another page is left to that owner.
 */
import { Activity, ArrowLeftRight, ChevronRight, CircleAlert } from 'lucide-react'
import type { PortForward } from '#common/remote/remote-bridge.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { modifierKeyLabel } from '#ui/components/primitives/hotkeys/modifier-key-label.ts'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './indicator.module.css'

interface LatencyChipProps {
  /** In milliseconds. */
  rtt: number
  hostName: string
  /**
   * False leaves out both the tooltip and the tab stop, and draws the bare value.
   */
  interactive?: boolean
}

/** How long the host takes to answer. */
export function LatencyChip({ rtt, hostName, interactive = true }: LatencyChipProps) {
  const t = useTranslation()
  // Shared by both forms below. The delay is rounded to whole milliseconds, so 23.4 reads 23 and
  // anything under 0.5 reads 0.
  const value = (
    <>
      <Activity aria-hidden className={iconClass('sm')} />
      {t('remote.chip.tip.latencyValue', { rtt: Math.round(rtt) })}
    </>
  )
  if (!interactive) return <span className={styles.latency}>{value}</span>
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- it has a tooltip */}
        <span tabIndex={0} className={styles.latency}>
          {value}
        </span>
      </TooltipTrigger>
      <TooltipContent>{t('remote.popover.latencyTooltip', { name: hostName })}</TooltipContent>
    </Tooltip>
  )
}

/** Versions that differ at their end are told apart also where there is little room. */
export function VersionText({ version }: { version: string }) {
  const point = version.lastIndexOf('.')
  // 0.1.0+3f2a9c1b becomes 0.1 and .0+3f2a9c1b, which puts the end that differs into a span of its
  // own. Without a point, or with one only at the very start, the whole text is the head and the
  // second span is left out.
  const [head, tail] = point > 0 ? [version.slice(0, point), version.slice(point)] : [version, '']
  return (
    <span className={styles.version}>
      <span className={styles.versionHead}>{head}</span>
      {tail && <span>{tail}</span>}
    </span>
  )
}

export const VersionRow = ({ label, version }: { label: string; version: string }) => (
  <div className={styles.versionRow}>
    <small>{label}</small>
    <VersionText version={version} />
  </div>
)

/**
 * The alert role lets a screen reader speak the line when it appears. A missing or empty detail
 * leaves no empty paragraph behind.
 */
export const ErrorLine = ({ headline, detail }: { headline: string; detail?: string | undefined }) => (
  <div role="alert" className={styles.error}>
    <CircleAlert aria-hidden className={iconClass('sm')} />
    <div>
      <strong>{headline}</strong>
      {detail && <p>{detail}</p>}
    </div>
  </div>
)

interface SwitchNeedsLocalWindowProps {
  id: string
  hostName: string
  onOpenLocalWindow: () => void
}

/** A host's page must not see what another host asks. */
export function SwitchNeedsLocalWindow({ id, hostName, onOpenLocalWindow }: SwitchNeedsLocalWindowProps) {
  const t = useTranslation()
  return (
    <div id={id} role="status" className={styles.needsLocal}>
      <p>{t('remote.popover.switchNeedsLocalWindow', { host: hostName })}</p>
      <Button size="sm" onClick={onOpenLocalWindow}>
        {t('remote.popover.hostWindow.openLocalWindow')}
      </Button>
    </div>
  )
}

/** Nothing without a forwarded port. */
export function PortForwardSummary({ forwards, onClick }: { forwards: readonly PortForward[]; onClick: () => void }) {
  const t = useTranslation()
  if (forwards.length === 0) return null
  // Lists the ports on the host, not those on this computer: 5173 forwarded to 40001 appears as
  // 5173. The narrow unit style joins without an "and", in English as "3000 5173". The numbers
  // become strings first because `Intl.ListFormat` takes nothing else.
  const ports = new Intl.ListFormat(t.locale, { type: 'unit', style: 'narrow' }).format(
    forwards.map(({ remotePort }) => String(remotePort)),
  )
  return (
    <Button variant="ghost" className={styles.forwards} onClick={onClick}>
      <ArrowLeftRight aria-hidden />
      <span className={styles.forwardsText}>
        {t('remote.popover.forwards', { count: forwards.length })} <small>{ports}</small>
      </span>
      <ChevronRight aria-hidden />
    </Button>
  )
}

export function NewWindowClickHint() {
  const t = useTranslation()
  return (
    <small className={styles.hint}>
      <kbd>{`${modifierKeyLabel}-${t('remote.popover.click')}`}</kbd> {t('remote.popover.clickOpensNewWindow')}
    </small>
  )
}
