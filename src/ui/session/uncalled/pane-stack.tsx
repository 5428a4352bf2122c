/*
 * Shows panes as a vertical stack in a dockview layout and keeps both in step. Definitions and
 * stored states flow into the layout through `sync`; folding and resizing flow back through
 * `store` to `onStore`. Both directions share a bracket that is open while `sync` works, so its
 * own changes aren't stored halfway. Headers and bodies are rendered by the library and find their
 * definition by id in a context. The caller has to pass the stored states back in, because they
 * are compared with the layout and restore a pane that is added again.
 */
import {
  PaneviewReact,
  type IPaneviewPanel,
  type IPaneviewPanelProps,
  type PaneviewApi,
  type PaneviewPanelApi,
} from 'dockview-react'
import { ChevronRight } from 'lucide-react'
import {
  createContext,
  use,
  useCallback,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useMemo,
  useState,
  useSyncExternalStore,
  type ReactNode,
} from 'react'
import { DockRoot, dockTheme } from '#ui/components/dock/dock-root.tsx'
import { HiddenScope } from '#ui/components/panes/hidden-scope.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import type { IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import { TruncationTooltip } from '#ui/components/primitives/tooltip/truncation-tooltip.tsx'
import { createSyncBracket } from '../workspace/strips/sync-bracket.ts'
import styles from './pane-stack.module.css'

/** For pages that show several things one above the other, such as sessions and terminals. */

export interface PaneDefinition {
  /**
   * Must be unique within a stack: the panel, the definition and the stored state are all found by
   * it.
   */
  id: string
  title: PaneTitle
  /** The height of the pane's body, in pixels. */
  size?: { initial?: number; min?: number; max?: number }
  /** The pane gets the height that the others leave. */
  flexible?: boolean
  /** False for a pane that isn't shown now. */
  visible?: boolean
  /** False for a pane that is always open. */
  collapsible?: boolean
  content: ReactNode
}

export interface PaneTitle {
  icon?: IconComponent
  label: string
  detail?: ReactNode
  actions?: ReactNode
}

export interface StoredPaneState {
  expanded: boolean
  /** The last height of the pane's body, in pixels. */
  bodySize?: number
}

export type StoredPaneStates = Readonly<Record<string, StoredPaneState>>

/**
 * Panel heights in the layout include the header, while definitions and stored states hold only
 * the body: a body of 200 is a panel of 232.
 */
const headerSizePx = 32
const toleratedPx = 2

export interface PaneStackProps {
  panes: readonly PaneDefinition[]
  /** The states that `onStore` was last called with. */
  states: StoredPaneStates
  /**
   * Receives the full set of states, which replaces the former one.
   */
  onStore: (states: StoredPaneStates) => void
  /** The id of a pane that opens as soon as it exists. */
  expandNext?: string | null
  /**
   * Called after the pane was told to open. Until the caller clears `expandNext`, later syncs open
   * the pane again.
   */
  onExpandedNext?: () => void
}

const PanesContext = createContext<ReadonlyMap<string, PaneDefinition>>(new Map())

/** Stacks panes, each of which can be folded to its header. */
export function PaneStack({ panes, states, onStore, expandNext, onExpandedNext }: PaneStackProps) {
  const [layout, setLayout] = useState<PaneviewApi>()
  // Kept in state so that both effects use the same bracket in every render.
  const [syncing] = useState(createSyncBracket)
  const definitions = useMemo(() => new Map(panes.map((pane) => [pane.id, pane])), [panes])

  // An effect event sees the latest `panes` and `states` without making the subscription below
  // start anew when they change.
  const store = useEffectEvent((api: PaneviewApi) => {
    const next = readStates(api, panes, states)
    if (!areEqual(states, next)) onStore(next)
  })
  useEffect(() => {
    const subscription = layout?.onDidLayoutChange(() => {
      // Adding, moving or resizing panels may report layout changes while others are still
      // missing. Those are skipped here, and the layout effect stores the result once `sync` is
      // done.
      if (!syncing.isOpen()) store(layout)
    })
    return () => subscription?.dispose()
  }, [layout, syncing])

  // The order of steps matters: positions can be compared only when missing panels are added and
  // surplus ones removed, and heights can be set only on panels that are already open.
  const sync = useEffectEvent((api: PaneviewApi) => {
    const shown = panes.filter(({ visible }) => visible !== false)
    for (const [index, pane] of shown.entries()) if (!api.getPanel(pane.id)) addPane(api, pane, states[pane.id], index)
    const known = new Set(shown.map(({ id }) => id))
    for (const panel of api.panels) if (!known.has(panel.id)) api.removePanel(panel)
    // Works from the top down, so the places above `index` are already right. If the layout has a,
    // b, c and c, a, b is wanted, moving c from 2 to 0 is enough.
    for (const [index, { id }] of shown.entries()) {
      const from = api.panels.findIndex((panel) => panel.id === id)
      if (from !== index) api.movePanel(from, index)
    }
    // If the pane has no panel yet, nothing is called and the request stays open for a later sync.
    const asked = api.getPanel(expandNext ?? '')
    if (asked) {
      asked.api.setExpanded(true)
      onExpandedNext?.()
    }
    for (const pane of shown) applySize(api.getPanel(pane.id), pane, states[pane.id])
  })
  // `states` is left out of the dependencies on purpose of order: a height just stored by a drag
  // doesn't start another sync. A new `panes` array does, even with equal contents.
  useLayoutEffect(() => {
    if (!layout) return
    syncing.run(() => sync(layout))
    store(layout)
  }, [layout, syncing, panes, expandNext])

  return (
    <PanesContext value={definitions}>
      <DockRoot>
        <PaneviewReact
          className={dockTheme.className}
          components={{ pane: PaneBody }}
          headerComponents={{ header: PaneHeader }}
          disableDnd
          onReady={({ api }) => setLayout(api)}
        />
      </DockRoot>
    </PanesContext>
  )
}

/**
 * A pane without a stored state starts folded, and one that can't be folded starts open whatever
 * was stored. The minimum and maximum are body heights, so the header is added only to `size`.
 */
function addPane(layout: PaneviewApi, pane: PaneDefinition, state: StoredPaneState | undefined, index: number) {
  const { id, title, size, flexible = false, collapsible = true } = pane
  const bodySize = state?.bodySize ?? size?.initial
  const panel = layout.addPanel({
    id,
    index,
    title: title.label,
    component: 'pane',
    headerComponent: 'header',
    headerSize: headerSizePx,
    isExpanded: !collapsible || (state?.expanded ?? false),
    ...(bodySize !== undefined && { size: bodySize + headerSizePx }),
    ...(size?.min !== undefined && { minimumBodySize: size.min }),
    ...(size?.max !== undefined && { maximumBodySize: size.max }),
  })
  if (flexible) Object.assign(panel, { priority: 'high' })
}

/** Sets a pane's height. A flexible pane has none of its own. */
function applySize(panel: IPaneviewPanel | undefined, pane: PaneDefinition, state: StoredPaneState | undefined) {
  const bodySize = state?.bodySize ?? pane.size?.initial
  // A folded panel has no body to size; its stored height is applied by a sync that finds it open.
  if (!panel?.isExpanded() || pane.flexible || bodySize === undefined) return
  const size = bodySize + headerSizePx
  // Small differences are left alone: for a target of 232, a panel between 230 and 234 isn't
  // resized.
  if (Math.abs(panel.height - size) > toleratedPx) panel.api.setSize({ size })
}

/** The states to store. Hidden panes keep their stored state. */
function readStates(layout: PaneviewApi, panes: readonly PaneDefinition[], held: StoredPaneStates): StoredPaneStates {
  // Only ids in `panes` are carried over. A pane that is hidden keeps its entry, but one that is
  // taken off the list loses it.
  const entries = panes.flatMap(({ id }): [string, StoredPaneState][] => {
    const panel = layout.getPanel(id)
    const before = held[id]
    if (!panel) return before ? [[id, before]] : []
    const expanded = panel.isExpanded()
    // A folded panel is only as high as its header, so the earlier body height is kept for when it
    // opens again.
    const bodySize = expanded && panel.height > headerSizePx ? panel.height - headerSizePx : before?.bodySize
    return [[id, { expanded, ...(bodySize !== undefined && { bodySize }) }]]
  })
  return Object.fromEntries(entries)
}

/**
 * With equal counts, checking the names of one side is enough: an id missing from `a` gives
 * undefined, which never equals the boolean in `b`.
 */
const areEqual = (a: StoredPaneStates, b: StoredPaneStates) => {
  const names = Object.keys(b)
  return (
    names.length === Object.keys(a).length &&
    names.every((id) => a[id]?.expanded === b[id]?.expanded && a[id]?.bodySize === b[id]?.bodySize)
  )
}

function useIsExpanded(panel: PaneviewPanelApi): boolean {
  // React subscribes again whenever this function changes, so it is kept for as long as the panel
  // is the same.
  const subscribe = useCallback(
    (listener: () => void) => {
      const subscription = panel.onDidExpansionChange(listener)
      return () => subscription.dispose()
    },
    [panel],
  )
  return useSyncExternalStore(subscribe, () => panel.isExpanded)
}

/** Removes the layout's own header from the tab order, where it has no name and does nothing. */
const leaveTabOrder = (header: HTMLElement | null) => header?.closest('.dv-pane-header')?.setAttribute('tabindex', '-1')

function PaneHeader({ api }: IPaneviewPanelProps) {
  const pane = use(PanesContext).get(api.id)
  const isExpanded = useIsExpanded(api)
  // A removed pane leaves the context during rendering, but its panel goes only in the layout
  // effect that follows.
  if (!pane) return null
  const toggle = () => api.setExpanded(!api.isExpanded)
  const title = <PaneHeaderTitle {...pane.title} />
  if (pane.collapsible === false) {
    return (
      <div ref={leaveTabOrder} className={styles.header}>
        {title}
      </div>
    )
  }
  // The button has no handler of its own. Its click, also when made by keyboard, bubbles up to the
  // row; a second handler there would undo the first.
  return (
    <div ref={leaveTabOrder} role="presentation" className={styles.header} onClick={toggle}>
      <Button variant="ghost" size="xs" iconOnly aria-expanded={isExpanded} aria-label={pane.title.label}>
        <ChevronRight className={styles.chevron} />
      </Button>
      {title}
    </div>
  )
}

function PaneBody({ api }: IPaneviewPanelProps) {
  const pane = use(PanesContext).get(api.id)
  const isExpanded = useIsExpanded(api)
  const [wasExpanded, setWasExpanded] = useState(isExpanded)
  // Content is first rendered when the pane opens and stays mounted when it folds, so its state
  // survives. The condition keeps this update during rendering from repeating.
  if (isExpanded && !wasExpanded) setWasExpanded(true)
  return (
    <HiddenScope hidden={!isExpanded} reason="closed">
      {wasExpanded && pane?.content}
    </HiddenScope>
  )
}

const PaneHeaderTitle = ({ icon: Icon, label, detail, actions }: PaneTitle) => (
  <span className={styles.title}>
    {Icon && <Icon className={styles.icon} />}
    <TruncationTooltip content={label}>
      <span className={styles.label}>{label}</span>
    </TruncationTooltip>
    {detail !== undefined && <span className={styles.detail}>{detail}</span>}
    {/* What is pressed here must not fold the pane. */}
    {actions !== undefined && (
      <span
        className={styles.actions}
        role="presentation"
        onClick={(event) => event.stopPropagation()}
        onKeyDown={(event) => event.stopPropagation()}
      >
        {actions}
      </span>
    )}
  </span>
)

/** The panes of the dashboard, which look different and are left alone. */
const dashboardDock = '.dockspace-dashboard'

/** Sets an attribute on the card around an element, while `isEnabled`. */
export function usePaneCardAttribute(element: Element | null, attribute: string, isEnabled: boolean): void {
  useLayoutEffect(() => {
    const card = isEnabled ? element?.closest('[data-slot="pane-card"]') : undefined
    // Skips cards inside the dashboard as well as a card that contains it.
    if (!card || card.closest(dashboardDock) || card.querySelector(dashboardDock)) return undefined
    card.setAttribute(attribute, '')
    // Removes the attribute from the card it was set on, even if the element has moved since.
    return () => card.removeAttribute(attribute)
  }, [element, attribute, isEnabled])
}
