/*
 * Lists the graph's attention nodes in a flat section, each as a row that selects its node, with
 * the controls to answer it below.
 */
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { AgentGraph } from '../model/graph.ts'
import { AttentionAnswers } from './attention-answers.tsx'
import { PulseDot } from './detail-parts.tsx'
import styles from './graph.module.css'

interface AttentionPaneProps {
  graph: AgentGraph
  onSelect: (id: string) => void
}

/** What waits for the person, wherever it hangs in the tree. */
export function AgentGraphAttentionPane({ graph, onSelect }: AttentionPaneProps) {
  const t = useTranslation()
  // Filters all nodes without following edges, so depth in the tree plays no part and the order of
  // the graph is kept.
  const open = graph.nodes.filter(({ kind }) => kind === 'attention')
  // With nothing waiting, the heading and the labelled section go as well.
  if (open.length === 0) return null
  return (
    <section aria-label={t('agentGraph.attention.title', { count: open.length })} className={styles.attention}>
      <h2>{t('agentGraph.attention.title', { count: open.length })}</h2>
      {open.map((node) => (
        <div key={node.id}>
          <button type="button" className={styles.row} title={node.label} onClick={() => onSelect(node.id)}>
            <PulseDot pulse={node.pulse} />
            <span>{node.label}</span>
            <span className={styles.meta}>{node.sublabel}</span>
          </button>
          <AttentionAnswers node={node} />
        </div>
      ))}
    </section>
  )
}
