/*
 * Puts the graph's toolbar, canvas and panes together and holds the state they share. Choices such
 * as filters and depth come from `useGraphChoices`; opened cards and the replay time are local
 * state. All of it goes into `useAgentGraph`, which returns the drawn `graph` and the `full` one.
 * The canvas and panes report ids through `select` and `activate`, and these change the state from
 * which the next graph is made.
 */
import { History } from 'lucide-react'
import { useState, type ReactNode } from 'react'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { IconToggleButton } from '#ui/components/primitives/button/icon-button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { AgentGraphScope } from '../model/graph.ts'
import { scopeKey } from '../model/graph.ts'
import type { GraphOrientation } from '../model/layout.ts'
import { AgentGraphAttentionPane } from './attention-pane.tsx'
import { GraphCanvas } from './canvas.tsx'
import { GraphDetailPane } from './detail-pane.tsx'
import { useGraphChoices } from './graph-choices.ts'
import styles from './graph.module.css'
import { AgentGraphDepthSlider, AgentGraphOptionsMenu } from './options-menu.tsx'
import { GraphFoldNotice, UsageWindowsRail } from './rail.tsx'
import { ReplayControl, useReplayFrames } from './replay-control.tsx'
import { useAgentGraph } from './use-agent-graph.ts'
import { Mascot } from '#ui/components/mascot/mascot.tsx'
import { useKeptSelection } from './use-kept-selection.ts'

export interface AgentGraphViewProps {
  scope?: AgentGraphScope
  showRail: boolean
  showTitle: boolean
  inspector: 'overlay' | 'beside'
  persist: boolean
  /**
   * The `default…` values are only handed to `useGraphChoices`. What is drawn follows the choices
   * that come back, so read those and not these props.
   */
  defaultLiveOnly: boolean
  collapsePastTurns: boolean
  defaultDepth: number
  defaultOrientation: GraphOrientation
  /** Controls of the surrounding view, at the toolbar's end. */
  toolbarEnd?: ReactNode
}

/**
 * Returns a new set, because React compares state by identity and would miss a change made in
 * place. With a and b in the set, toggling b leaves a, and toggling it again brings b back.
 */
const toggled = (ids: ReadonlySet<string>, id: string): ReadonlySet<string> =>
  ids.has(id) ? new Set([...ids].filter((other) => other !== id)) : new Set([...ids, id])

/** A live graph of what agents do. It can be moved, zoomed, folded and replayed. */
export function AgentGraphView(props: AgentGraphViewProps) {
  const { scope, showRail, showTitle, inspector, persist, collapsePastTurns } = props
  const t = useTranslation()
  const { choices, change } = useGraphChoices(
    { liveOnly: props.defaultLiveOnly, orientation: props.defaultOrientation, depth: props.defaultDepth },
    persist,
  )
  const { filters, orientation, depth } = choices
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(new Set())
  // Cards that were activated but aren't `expandable`. They are kept apart from `expanded`, which
  // holds the ids of cards such as tool clusters.
  const [flipped, setFlipped] = useState<ReadonlySet<string>>(new Set())
  const [isReplaying, setReplaying] = useState(false)
  // Null stands for the present, a number for the moment that the replay shows.
  const [asOf, setAsOf] = useState<number | null>(null)
  const { graph, full, turns, folded, adapters, repos, isPending, error } = useAgentGraph({
    scope,
    filters,
    depth,
    collapsePastTurns,
    expanded,
    toggled: flipped,
    asOf: isReplaying ? asOf : null,
  })
  const { selectedId, select } = useKeptSelection(graph)
  const frames = useReplayFrames(isReplaying, turns)
  // Looked up in the drawn graph, so an id that isn't drawn gives undefined: the detail pane is
  // gone and the attention pane is back.
  const selected = selectedId === null ? undefined : graph.byId.get(selectedId)

  const activate = (id: string) => {
    const node = graph.byId.get(id)
    // The card may have left the graph by the time its id arrives. Then nothing is toggled.
    if (!node) return
    if (node.expandable) setExpanded(toggled(expanded, id))
    else setFlipped(toggled(flipped, id))
  }
  // The time has to be cleared too. The rail tells live from replayed by `asOf` alone, and the
  // next replay would otherwise begin at the old moment.
  const stopReplay = () => {
    setReplaying(false)
    setAsOf(null)
  }
  // A scope without `sessionIds` isn't tied to chosen sessions, so searching and the roster
  // filters make sense. An empty list still counts as a choice.
  const coversSeveral = scope?.sessionIds === undefined
  const isEmpty = graph.nodes.length === 0
  const { liveOnly, endedOnly, query, adapterIds, repoIds } = filters
  // These are the same five filters that `onClear` resets below. A new filter belongs in both
  // places, or the button would be missing or would leave the graph empty.
  const isFiltered = liveOnly || endedOnly || query !== '' || adapterIds.size > 0 || repoIds.size > 0

  return (
    <div className={styles.view}>
      <div className={styles.toolbar}>
        {showTitle && <h1>{t('agentGraph.title')}</h1>}
        {coversSeveral && (
          <Input
            type="search"
            className={styles.search}
            value={filters.query}
            placeholder={t('agentGraph.filter.query')}
            aria-label={t('agentGraph.filter.query')}
            onChange={({ target }) => change({ filters: { ...filters, query: target.value } })}
          />
        )}
        <label className={styles.depth}>
          <span aria-hidden>{t('agentGraph.control.depth')}</span>
          <AgentGraphDepthSlider depth={depth} onDepthChange={(next) => change({ depth: next })} />
        </label>
        <IconToggleButton
          label={t('agentGraph.control.replay')}
          pressed={isReplaying}
          onClick={() => (isReplaying ? stopReplay() : setReplaying(true))}
        >
          <History aria-hidden />
        </IconToggleButton>
        <AgentGraphOptionsMenu
          options={{
            ...choices,
            adapters,
            repos,
            showRosterFilters: coversSeveral,
            showLiveOnly: coversSeveral,
            // `change` gets only the choice that is new, but the filters count as one choice and
            // have to be passed whole. That is why the search field spreads the current ones.
            onFiltersChange: (next) => change({ filters: next }),
            onOrientationChange: (next) => change({ orientation: next }),
            onCameraChange: change,
          }}
        />
        {props.toolbarEnd}
      </div>
      <div
        className={styles.body}
        onKeyDown={(event) => {
          // With a selection, Escape only clears it and goes no further, so a surrounding element
          // that listens for the key doesn't react as well. Without one, the key passes through
          // untouched.
          if (event.key !== 'Escape' || selectedId === null) return
          event.stopPropagation()
          select(null)
        }}
      >
        <GraphCanvas
          graph={graph}
          orientation={orientation}
          fitKey={`${orientation} ${scopeKey(scope)}`}
          autoZoom={choices.autoZoom}
          followTree={choices.followTree}
          zoomOnResize={choices.zoomOnResize}
          selectedId={selectedId}
          onSelect={select}
          onActivate={activate}
        />
        {isEmpty && (
          <GraphEmptyState
            loading={isPending}
            error={error}
            filtered={isFiltered}
            onClear={() =>
              change({
                filters: {
                  ...filters,
                  liveOnly: false,
                  endedOnly: false,
                  query: '',
                  adapterIds: new Set(),
                  repoIds: new Set(),
                },
              })
            }
          />
        )}
        {!selected && <AgentGraphAttentionPane full={full} graph={graph} onSelect={select} />}
        {isReplaying && <ReplayControl frames={frames} asOf={asOf} onChange={setAsOf} onClose={stopReplay} />}
        {selected && (
          <GraphDetailPane
            graph={graph}
            node={selected}
            inspector={inspector}
            onSelect={select}
            onClose={() => select(null)}
          />
        )}
        {showRail && !isEmpty && (
          <aside className={styles.rail} aria-label={t('agentGraph.rail.title')}>
            <UsageWindowsRail agents={adapters} live={asOf === null} now={graph.sampledAt} />
            <GraphFoldNotice folded={folded} />
          </aside>
        )}
      </div>
    </div>
  )
}

interface EmptyStateProps {
  loading: boolean
  error: Error | null
  /**
   * Whether a filter is on, so that the filters may be why nothing is shown.
   */
  filtered: boolean
  onClear: () => void
}

function GraphEmptyState({ loading, error, filtered, onClear }: EmptyStateProps) {
  const t = useTranslation()
  // An error's message wins over both other titles, even while loading. Once loading has ended
  // without an error, a filtered graph shows the plain title, the hint about filters and the
  // button. After an error the hint is left out, but the button stays if filters are on.
  const title = error?.message ?? t(loading ? 'agentGraph.empty.loading' : 'agentGraph.empty.title')
  return (
    <div role="status" className={styles.empty}>
      <Mascot mood={loading && !filtered ? 'loading' : 'asleep'} size={144} />
      <strong>{title}</strong>
      {!loading && !error && <span>{t(filtered ? 'agentGraph.empty.filtered' : 'agentGraph.empty.hint')}</span>}
      {!loading && filtered && (
        <Button size="sm" onClick={onClear}>
          {t('agentGraph.empty.clear')}
        </Button>
      )}
    </div>
  )
}
