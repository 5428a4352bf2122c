/*
 * Turns grouped metric figures into the rows of four tables: agents with models, approvals, tools,
 * and tasks with repositories. Groups without a positive value are dropped first, then the joined
 * key is taken apart. Agent and task rows come one for each group and look up further figures by
 * the same whole key. Approval and tool rows gather several groups into one row through a map.
 * Task rows keep the order of their groups; the others are sorted with the largest first.
 */
import type { MetricAnswer, MetricCoverage, MetricGroup } from '#common/insights/metrics.ts'

/** The rows of the tables, out of groups whose keys join their dimensions by `|`. */

type Groups = readonly Pick<MetricGroup, 'key' | 'value' | 'parts'>[]

const mostAgentModels = 12

/**
 * This doesn't narrow the type of `value`, so the builders write `value!` behind it. That holds
 * only as long as they filter first.
 */
const hasValue = ({ value }: { value: number | null }): boolean => value !== null && value > 0
/**
 * Of two groups with the same key, the later one wins.
 */
const valuesByKey = (groups: Groups): Map<string, number | null> =>
  new Map(groups.map(({ key, value }) => [key, value]))

/** At the first `|`: what stands behind may hold more of them. */
function splitKey(key: string): [string, string] | null {
  // `a|b|c` becomes `a` and `b|c`. A key without `|` gives null, and the callers then leave its
  // group out.
  const at = key.indexOf('|')
  return at < 0 ? null : [key.slice(0, at), key.slice(at + 1)]
}

export interface AgentModelRow {
  adapterId: string
  model: string
  timeMs: number
  turns: number
  hasTokens: boolean
  input: number
  output: number
  cacheRead: number
  cacheWrite: number
  total: number
  cost: number | null
  currencies: readonly string[]
  /** Why no cost of the agent is known. */
  costReason?: string
}

interface AgentModelFigures {
  tokens: Groups
  turns: Groups
  cost: Pick<MetricAnswer, 'groups' | 'currencies'> & { coverage: Pick<MetricCoverage, 'adapters'> }
}

export function agentModelRows(time: Groups, { tokens, turns, cost }: AgentModelFigures): AgentModelRow[] {
  const tokensByKey = valuesByKey(tokens)
  const turnsByKey = valuesByKey(turns)
  const costByKey = valuesByKey(cost.groups ?? [])
  // Time decides which rows there are: a pair with tokens, turns or cost but no time gets no row.
  const rows = time.filter(hasValue).flatMap(({ key, value }): AgentModelRow[] => {
    const pair = splitKey(key)
    if (!pair) return []
    const [adapterId, model] = pair
    // Token keys carry the kind as one more part, so the row `a|m` reads its input from
    // `a|m|input`. A kind that is missing or null counts 0.
    const count = (kind: string) => tokensByKey.get(`${key}|${kind}`) ?? 0
    const kinds = {
      input: count('input'),
      output: count('output'),
      cacheRead: count('cache_read'),
      cacheWrite: count('cache_write'),
    }
    const total = Object.values(kinds).reduce((sum, each) => sum + each, 0)
    // Coverage is kept by adapter, not by model, so the rows of one adapter share the same reason.
    const costCoverage = cost.coverage.adapters.find((agent) => agent.adapterId === adapterId)
    return [
      {
        adapterId,
        model,
        timeMs: value!,
        turns: turnsByKey.get(key) ?? 0,
        hasTokens: total > 0,
        ...kinds,
        total,
        cost: costByKey.get(key) ?? null,
        currencies: cost.currencies ?? [],
        ...(costCoverage?.status === 'none' && costCoverage.reason && { costReason: costCoverage.reason }),
      },
    ]
  })
  // Cut only after sorting, so that the pairs with the most time are the ones that stay.
  return rows.toSorted((a, b) => b.timeMs - a.timeMs).slice(0, mostAgentModels)
}

export interface ApprovalRow {
  subject: string
  allow: number
  reject: number
  other: number
  total: number
}

/** Grouped by subject and decision. A subject may hold `|`, as commands do; a decision doesn't. */
export function approvalRows(groups: Groups): ApprovalRow[] {
  const rows = new Map<string, ApprovalRow>()
  for (const { key, value } of groups.filter(hasValue)) {
    // The last `|` parts the decision from the subject: `a | b|allow` gives `a | b` and `allow`.
    const at = key.lastIndexOf('|')
    // Without any `|`, `at` is -1, and a plain slice would drop the last character and pass the
    // rest off as a subject. Held at 0 it gives an empty subject, which is skipped.
    const subject = key.slice(0, Math.max(at, 0))
    if (subject === '') continue
    const row = rows.get(subject) ?? { subject, allow: 0, reject: 0, other: 0, total: 0 }
    // The value goes into one of three columns and into the total, so the total stays their sum.
    row[decisionOf(key.slice(at + 1))] += value!
    row.total += value!
    rows.set(subject, row)
  }
  return [...rows.values()].toSorted((a, b) => b.total - a.total || a.subject.localeCompare(b.subject))
}

/**
 * Only the beginning counts, so longer names of a decision fall under the same column. Whatever
 * begins with neither word is `other`.
 */
function decisionOf(outcome: string): 'allow' | 'reject' | 'other' {
  if (outcome.startsWith('allow')) return 'allow'
  return outcome.startsWith('reject') ? 'reject' : 'other'
}

export interface ToolUsageRow {
  name: string
  /** Empty for what belongs to none. */
  plugin: string
  typed: number
  tool: number
  count: number
}

/** Grouped by name, how it was called, and plugin. */
export function toolUsageRows(groups: Groups): ToolUsageRow[] {
  const rows = new Map<string, ToolUsageRow>()
  for (const { key, value } of groups.filter(hasValue)) {
    // Cuts at every `|`, so the name must not hold one, and parts behind the third are ignored.
    const [name = '', how, plugin = ''] = key.split('|')
    if (name === '') continue
    const row = rows.get(name) ?? { name, plugin: '', typed: 0, tool: 0, count: 0 }
    // Anything but `typed` counts as called by a tool, a missing part included.
    row[how === 'typed' ? 'typed' : 'tool'] += value!
    row.count += value!
    // Groups of one name share a row. An empty plugin doesn't overwrite a known one; of several,
    // the last stays.
    if (plugin !== '') row.plugin = plugin
    rows.set(name, row)
  }
  return [...rows.values()].toSorted((a, b) => b.count - a.count || a.name.localeCompare(b.name))
}

export interface TaskRepoRow {
  /** Task and repository, joined by `|`. */
  key: string
  taskId: string
  repoId: string
  taskName: string
  taskDeleted: boolean
  taskDeletedAt?: number
  repoName: string
  repoDeleted: boolean
  repoDeletedAt?: number
  tokens: number
  cost: number | null
}

export function taskRepoRows(groups: Groups, costByKey: ReadonlyMap<string, number | null>): TaskRepoRow[] {
  return groups.filter(hasValue).flatMap(({ key, value, parts = [] }): TaskRepoRow[] => {
    const pair = splitKey(key)
    if (!pair) return []
    const [taskId, repoId] = pair
    // Labels and deletion come from `parts`, not from the key. A task without a label shows its
    // id, a repository without one shows nothing.
    const task = parts.find(({ dim }) => dim === 'task')
    const repo = parts.find(({ dim }) => dim === 'repo')
    return [
      {
        key,
        taskId,
        repoId,
        taskName: task?.label || taskId,
        taskDeleted: task?.deleted ?? false,
        ...(task?.deletedAt !== undefined && { taskDeletedAt: task.deletedAt }),
        repoName: repo?.label ?? '',
        repoDeleted: repo?.deleted ?? false,
        ...(repo?.deletedAt !== undefined && { repoDeletedAt: repo.deletedAt }),
        tokens: value!,
        cost: costByKey.get(key) ?? null,
      },
    ]
  })
}
