import {
  Ban,
  CircleCheck,
  CircleDashed,
  CircleHelp,
  CircleX,
  Clock,
  Hand,
  History,
  Hourglass,
  LoaderCircle,
  SkipForward,
  TriangleAlert,
} from 'lucide-react'
import { findRunEndReason } from '#common/automations/run-end-reasons.ts'
import type { AutomationRunEntry } from '#common/automations/run.ts'
import type { Translator } from '#contract/messages/translator.ts'
import type { IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import { isHandledElsewhere, type AutomationRunRow } from './run-sections.ts'

type RunTone = 'subtle' | 'info' | 'success' | 'danger' | 'warning' | 'attention'

interface RunLook {
  icon: IconComponent
  tone: RunTone
  spins?: true
}

const looks: Record<AutomationRunEntry['status'], RunLook> = {
  queued: { icon: Clock, tone: 'subtle' },
  claimed: { icon: LoaderCircle, tone: 'info', spins: true },
  running: { icon: LoaderCircle, tone: 'info', spins: true },
  done: { icon: CircleCheck, tone: 'success' },
  failed: { icon: CircleX, tone: 'danger' },
  dismissed: { icon: Ban, tone: 'subtle' },
  expired: { icon: History, tone: 'subtle' },
  skipped: { icon: SkipForward, tone: 'subtle' },
  unknown: { icon: CircleHelp, tone: 'subtle' },
}
const warning: RunLook = { icon: TriangleAlert, tone: 'warning' }

/** How a run's own state is drawn. */
export const runLook = ({ status }: Pick<AutomationRunEntry, 'status'>): RunLook =>
  looks[status] ?? { icon: CircleDashed, tone: 'subtle' }

/** What a row says of its run: whoever has to act on it comes first. */
export function runRowStatus(t: Translator, { entry, reason, unread }: AutomationRunRow): RunLook & { label: string } {
  const look = runLook(entry)
  const label = t(`aiTriggers.runs.status.${entry.status}`)
  if (reason === 'waiting') return { icon: Hand, tone: 'attention', label: t('agent.state.waiting') }
  if (isHandledElsewhere(entry)) {
    return { ...look, tone: 'subtle', label: t('automations.run.elsewhere', { status: label }) }
  }
  if (entry.waitsFor) return { icon: Hourglass, tone: 'warning', label: t('automations.run.waits') }
  if (entry.skippedHere) return { ...warning, label: t(`automations.skip.${entry.skippedHere}`) }
  if (entry.stoppedByLimit) return { ...warning, label: t('automations.stopped.label') }
  if (unread && entry.status !== 'failed') return { ...look, tone: 'info', label }
  return { ...look, tone: entry.status === 'failed' ? 'danger' : 'subtle', label }
}

/** Why a run ended as it did, unless its state says that already. An error's own text is shown as it is. */
export function runReason(t: Translator, entry: AutomationRunEntry): string | undefined {
  const { failureReason, failureCode, expiredCause, skippedHere, stoppedByLimit, waitsFor } = entry
  if (waitsFor) return waitsFor.map(({ reason }) => reason).join(' ')
  // There are many reasons why an agent isn't ready, and each has its own way out.
  if (failureReason && failureCode === 'no-agent') return failureReason.slice(`${failureCode}: `.length)
  if (!failureReason || skippedHere || stoppedByLimit) return undefined
  if (failureCode) return t(`automations.skip.${failureCode}`)
  const known = expiredCause ?? findRunEndReason(failureReason)
  return known ? t(`automations.reason.${known}`) : failureReason
}

/** What fired the run, as people call it. */
export const runTitle = (t: Translator, { sourceKind, sourceRef, sourceEventAt }: AutomationRunEntry): string =>
  sourceKind === 'schedule' ? t(sourceEventAt ? 'automations.run.scheduled' : 'automations.run.manual') : sourceRef
