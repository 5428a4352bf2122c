import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { AgentGraph, AgentGraphNode } from '../model/graph.ts'
import { AttentionAnswers } from './attention-answers.tsx'
import { PulseDot } from './detail-parts.tsx'
import styles from './graph.module.css'

interface AttentionPaneProps {
  /** The graph with the folded nodes. */
  full: AgentGraph
  /** The graph as it is drawn. */
  graph: AgentGraph
  onSelect: (id: string) => void
}

/** Lists the requests that wait for the person, also those in folded parts. */
export function AgentGraphAttentionPane({ full, graph, onSelect }: AttentionPaneProps) {
  const t = useTranslation()
  const open = full.nodes.filter(({ kind }) => kind === 'attention')
  if (open.length === 0) return null
  const hasSeveralRoots = full.nodes.filter(({ parentId }) => parentId === undefined).length > 1
  return (
    <section aria-label={t('agentGraph.attention.title', { count: open.length })} className={styles.attention}>
      <h2>{t('agentGraph.attention.title', { count: open.length })}</h2>
      {open.map((node) => {
        const way = [...ancestorsOf(full, node)]
        // Agents ask for the same things, so with several tasks the task's name tells the requests apart.
        const about = hasSeveralRoots ? way.at(-1)!.label : node.sublabel
        return (
          <div key={node.id}>
            <button
              type="button"
              className={styles.row}
              title={`${node.label} — ${about}`}
              onClick={() => onSelect(way.find(({ id }) => graph.byId.has(id))!.id)}
            >
              <PulseDot pulse={node.pulse} />
              <span>{node.label}</span>
              <span className={styles.meta}>{about}</span>
            </button>
            <AttentionAnswers node={node} />
          </div>
        )
      })}
    </section>
  )
}

/** The node itself and its ancestors, up to the root. */
function* ancestorsOf({ byId }: AgentGraph, node: AgentGraphNode) {
  for (let at: AgentGraphNode | undefined = node; at; at = byId.get(at.parentId ?? '')) yield at
}
