import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { AgentGraph } from '../model/graph.ts'
import { PulseDot } from './detail-parts.tsx'
import styles from './graph.module.css'

interface AttentionPaneProps {
  graph: AgentGraph
  onSelect: (id: string) => void
}

/** What waits for the person, wherever it hangs in the tree. */
export function AgentGraphAttentionPane({ graph, onSelect }: AttentionPaneProps) {
  const t = useTranslation()
  const open = graph.nodes.filter(({ kind }) => kind === 'attention')
  if (open.length === 0) return null
  return (
    <section aria-label={t('agentGraph.attention.title', { count: open.length })} className={styles.attention}>
      <h2>{t('agentGraph.attention.title', { count: open.length })}</h2>
      {open.map(({ id, label, pulse, sublabel }) => (
        <button key={id} type="button" className={styles.row} title={label} onClick={() => onSelect(id)}>
          <PulseDot pulse={pulse} />
          <span>{label}</span>
          <span className={styles.meta}>{sublabel}</span>
        </button>
      ))}
    </section>
  )
}
