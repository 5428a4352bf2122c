/*
 * Turns a graph node into a flat card model and draws that model as a button placed on the canvas.
 * `toNodeCardModel` settles texts, thresholds and defaults beforehand, so `NodeCard` has little
 * left to decide. The flat model also serves the memo check: a rebuilt graph brings new node
 * objects, yet a card whose model fields, position and flags are unchanged isn't drawn again.
 * Clicks aren't handled here; the button only carries the data attributes by which it can be found
 * and styled.
 */
import { Bot, ChevronRight, FileText, Layers, ListTodo, MessageSquare, ShieldAlert } from 'lucide-react'
import { memo, type CSSProperties } from 'react'
import type { Translator } from '#contract/messages/translator.ts'
import { iconClass, type IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { durationText } from '#ui/work/usage/prompt-cache.ts'
import { ToolIcon } from '#ui/session/transcript/requests/tools/tool-icon.tsx'
import type { AgentGraphNode, AgentGraphNodeKind } from '../model/graph.ts'
import type { GraphRect } from '../model/layout.ts'
import { pulses, type Pulse } from '../model/pulse.ts'
import styles from './graph.module.css'

/** Everything that a node's card shows. */
export interface NodeCardModel {
  id: string
  kind: AgentGraphNodeKind
  pulse: Pulse
  label: string
  sublabel: string | undefined
  badge: string | undefined
  toolKind: AgentGraphNode['toolKind']
  title: string
  /**
   * Text for a wait that has reached the threshold, otherwise undefined. When set, it takes the
   * place of `duration` on the card.
   */
  waiting: string | undefined
  duration: string | undefined
  speed: AgentGraphNode['speed']
  failures: number
  fill: number | undefined
  expandable: boolean
  expanded: boolean
  /**
   * How many nodes are folded away beneath this one; 0 unless the node is collapsed, so the card
   * can test it without looking at the fold state.
   */
  hiddenCount: number
}

/** A request that waits for less than this isn't shown as waiting. */
const waitingThresholdMs = 5_000
/**
 * Kinds whose duration is shown. A node of another kind gets no duration text even if its detail
 * holds one.
 */
const timedKinds = new Set<AgentGraphNodeKind>(['call', 'cluster', 'tool'])

/**
 * Sets each field of the model, even when its value is undefined, which `sameNodeCardModel` relies
 * on. With the 5000 ms threshold, a wait of 4999 ms gives no `waiting` text and one of 5000 ms
 * does. A label "Read" with sublabel "a.ts" gives the title "Read — a.ts"; without a sublabel the
 * title is the label alone.
 */
export function toNodeCardModel(node: AgentGraphNode, t: Translator): NodeCardModel {
  const { id, kind, pulse, label, sublabel, badge, toolKind, speed, fill, waitingMs = 0, failures = 0 } = node
  const { durationMs } = node.detail
  return {
    id,
    kind,
    pulse,
    label,
    sublabel,
    badge,
    toolKind,
    title: sublabel ? `${label} — ${sublabel}` : label,
    waiting: waitingMs >= waitingThresholdMs ? durationText(t, waitingMs) : undefined,
    duration: durationMs !== undefined && timedKinds.has(kind) ? durationText(t, durationMs) : undefined,
    speed,
    failures,
    fill,
    expandable: node.expandable === true,
    expanded: node.expanded === true,
    hiddenCount: node.collapsed ? (node.hiddenCount ?? 0) : 0,
  }
}

/**
 * Compares field by field with `===`. The keys of `a` are enough because both models come with the
 * same set of keys. Keep new fields primitive or stable in identity: an object made afresh for
 * each model would differ each time and make the memo useless.
 */
export const sameNodeCardModel = (a: NodeCardModel, b: NodeCardModel): boolean =>
  (Object.keys(a) as (keyof NodeCardModel)[]).every((field) => a[field] === b[field])

/**
 * A kind without an entry here is drawn with `ToolIcon`, which picks the picture from `toolKind`.
 */
const icons: Partial<Record<AgentGraphNodeKind, IconComponent>> = {
  task: ListTodo,
  session: Bot,
  turn: MessageSquare,
  attention: ShieldAlert,
  cluster: Layers,
  file: FileText,
}

interface NodeCardProps {
  model: NodeCardModel
  rect: GraphRect
  selected: boolean
  /** The node is new in this build. */
  entering: boolean
  /** The node has been inactive for a while. */
  faded: boolean
}

/** The card of a node. The canvas handles its clicks and keys, and finds the node by `data-node`. */
export const NodeCard = memo(
  function NodeCard({ model, rect, selected, entering, faded }: NodeCardProps) {
    const t = useTranslation()
    const { kind, pulse, label, sublabel, badge, toolKind, waiting, duration, speed, failures, fill, hiddenCount } =
      model
    const Icon = icons[kind]
    // The position goes into `translate`, in pixels from the layout's rectangle. The cast is
    // needed because `CSSProperties` doesn't know the custom property `--pulse`.
    const style = {
      '--pulse': pulses[pulse].colour,
      width: rect.w,
      height: rect.h,
      translate: `${rect.x}px ${rect.y}px`,
    } as CSSProperties
    // One slot serves both times, and a wait wins over a duration. The spoken name still adds the
    // duration at its end in that case.
    const time = waiting ?? duration
    // The button's name begins with what the card shows, in the same order.
    const read = [model.title, badge, failures > 0 && failures, time, hiddenCount > 0 && `+${hiddenCount}`]
    // Only a selected card is in the tab order; the others have a `tabIndex` of -1. `|| undefined`
    // removes a data attribute when its flag is false, instead of writing "false". `aria-expanded`
    // is left out where there is nothing to open.
    return (
      <button
        type="button"
        tabIndex={selected ? 0 : -1}
        data-node={model.id}
        data-kind={kind}
        data-pulse={pulse}
        data-entering={entering || undefined}
        data-faded={faded || undefined}
        aria-pressed={selected}
        aria-expanded={model.expandable || hiddenCount > 0 ? model.expanded : undefined}
        aria-label={[...read, t(pulses[pulse].label), waiting && duration].filter(Boolean).join(', ')}
        title={model.title}
        className={styles.card}
        style={style}
      >
        <span aria-hidden className={styles.pulse} />
        {Icon && kind !== 'cluster' ? (
          <Icon className={iconClass(undefined, styles.icon)} />
        ) : (
          <ToolIcon kind={toolKind} className={styles.icon} />
        )}
        <span className={styles.words}>
          <span className={styles.label}>{label}</span>{' '}
          {sublabel && <span className={styles.sublabel}>{sublabel}</span>}
        </span>{' '}
        {badge && <span className={styles.badge}>{badge}</span>}{' '}
        {failures > 0 && <span className={styles.failures}>{failures}</span>}{' '}
        {time && (
          <span className={styles.time} data-speed={speed}>
            {time}
          </span>
        )}{' '}
        {fill !== undefined && <ContextFillRing fill={fill} />}
        {hiddenCount > 0 && <span className={styles.hidden}>+{hiddenCount}</span>}
        {model.expandable && <ChevronRight className={iconClass('sm', styles.chevron)} />}
      </button>
    )
  },
  (before, after) =>
    before.selected === after.selected &&
    before.entering === after.entering &&
    before.faded === after.faded &&
    before.rect.x === after.rect.x &&
    before.rect.y === after.rect.y &&
    sameNodeCardModel(before.model, after.model),
)

/** A ring that shows how full a session's context is. */
export function ContextFillRing({ fill }: { fill: number }) {
  // Kept between 0 and 1, as a fill above 1 would give an angle past 360 degrees and a title above
  // 100%.
  const shown = Math.min(Math.max(fill, 0), 1)
  // A fill of 0.42 gives 151 degrees and the title "42%"; a fill of 1.3 is drawn as a full ring.
  const angle = Math.round(shown * 360)
  return (
    <span
      title={`${Math.round(shown * 100)}%`}
      className={styles.ring}
      style={{
        background: `conic-gradient(oklch(var(--usage-consumed)) 0deg ${angle}deg, oklch(var(--usage-track)) ${angle}deg 360deg)`,
      }}
    />
  )
}
