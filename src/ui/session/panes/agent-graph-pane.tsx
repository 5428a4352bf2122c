import { Waypoints, X } from 'lucide-react'
import { createContext, use, type ReactNode } from 'react'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './agent-graph-pane.module.css'

/** The options for embedding the graph of agents' turns and tool calls. */
export interface AgentGraphOptions {
  scope: { sessionIds: readonly string[] }
  showRail: boolean
  showTitle: boolean
  inspector: 'overlay'
  persist: boolean
  defaultLiveOnly: boolean
  collapsePastTurns: boolean
  defaultDepth: number
  defaultOrientation: 'vertical'
}

/** Draws a graph; null where there is none, so that no graph pane is offered. */
export const DrawAgentGraphContext = createContext<((options: AgentGraphOptions) => ReactNode) | null>(null)

/** Shows the turns and tool calls of one session. */
export function AgentGraphPane({ sessionId, onHide }: { sessionId: string; onHide: () => void }) {
  const t = useTranslation()
  const drawGraph = use(DrawAgentGraphContext)
  if (!drawGraph) return null
  return (
    <aside aria-label={t('agentGraph.title')} className={styles.pane}>
      <header>
        <Waypoints aria-hidden className={iconClass()} />
        <h2>{t('agentGraph.title')}</h2>
        <IconButton size="xs" label={t('taskDetail.action.hideAgentGraph')} onClick={onHide}>
          <X aria-hidden />
        </IconButton>
      </header>
      {drawGraph({
        scope: { sessionIds: [sessionId] },
        showRail: false,
        showTitle: false,
        inspector: 'overlay',
        persist: false,
        defaultLiveOnly: false,
        collapsePastTurns: false,
        defaultDepth: 5,
        defaultOrientation: 'vertical',
      })}
    </aside>
  )
}
