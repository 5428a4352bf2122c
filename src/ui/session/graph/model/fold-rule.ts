import type { AgentGraphNode, AgentGraphNodeKind } from './graph.ts'

/** The levels of the graph, from tasks to files. */
export const graphDepths = { min: 1, max: 5 }

const levels: Record<AgentGraphNodeKind, number> = {
  task: 1,
  session: 2,
  turn: 3,
  attention: 4,
  call: 4,
  cluster: 4,
  tool: 4,
  file: 5,
}

export interface FoldChoice {
  /** The deepest level that is shown. */
  depth: number
  collapsePastTurns: boolean
  /** Nodes that the person has folded or unfolded against the rule. */
  toggled: ReadonlySet<string>
}

/** Answers a function that tells whether a node is folded, so that it stands for everything below it. */
export function createFoldRule({ depth, collapsePastTurns, toggled }: FoldChoice) {
  return (node: AgentGraphNode, hasChildren: boolean): boolean => {
    if (!hasChildren) return false
    const isPast = collapsePastTurns && node.kind === 'turn' && !node.onLivePath
    const isFolded = levels[node.kind] >= depth || isPast
    return isFolded !== toggled.has(node.id)
  }
}
