import { stepSeparator } from '../commands/command-steps.ts'

/**
 * The SQL queries under the metrics. They give one row for each thing that counts, with everything by which it can be
 * grouped and filtered.
 */

/** SQL expressions by the name of their column. A column that a row lacks is NULL. */
export type RowColumns = Record<string, string>

/** One kind of thing that agents did, or that was done with them. */
export interface RowSource {
  from: string
  /** The column with the time of a row. It must be a plain column, so that its index is used. */
  at: string
  /** The time for rows that have none of their own. */
  atElse?: string
  columns: RowColumns
  /** Columns by which rows can be grouped and filtered. */
  dims: RowColumns
}

export function selectRows(columns: RowColumns, names: readonly string[], rest: string): string {
  return `SELECT ${names.map((name) => `${columns[name] ?? 'NULL'} AS ${name}`).join(', ')} FROM ${rest}`
}

/**
 * Selects the rows of a source that meet `where`. Rows with and without a time are read by two queries, because no
 * index could serve both.
 */
export function sourceRows(source: RowSource, columns: RowColumns, names: readonly string[], where = 'true'): string {
  const { from, at, atElse } = source
  const rowsAt = (time: string, condition: string) =>
    selectRows(
      { gap: `(${columns.v}) IS NULL`, ...source.dims, ...source.columns, at: time, since_at: time, ...columns },
      names,
      `${from} WHERE ${condition} AND (${where})`,
    )
  const timed = rowsAt(at, `${at} IS NOT NULL`)
  return atElse ? `${timed} UNION ALL ${rowsAt(atElse, `${at} IS NULL`)}` : timed
}

const taskRole = (task: string) => `CASE WHEN ${task} IS NOT NULL THEN coalesce(
  (SELECT coalesce(relation, 'created') FROM task_relations WHERE task_id = ${task}),
  CASE WHEN EXISTS (SELECT 1 FROM task_relations WHERE parent_task_id = ${task}) THEN 'parent' ELSE 'single' END) END`

const sessionDims: RowColumns = {
  adapter: 's.adapter_id',
  task: 's.task_id',
  task_role: taskRole('s.task_id'),
  repo: 's.repo_id',
  strategy: 's.strategy',
  started_by: 's.origin',
}
const turnDims: RowColumns = {
  model: 't.model_id',
  model_family: 't.model_family',
  model_version: 't.model_version',
  model_source: 't.model_source',
  mode: 't.mode_id',
  effort: 't.effort',
  account: 't.account_id',
  prompt_origin: 't.prompt_origin',
}
const fromTranscript = "coalesce(s.source = 'transcript', 0)"

export const sessionRows: RowSource = {
  from: 'sessions AS s',
  at: 's.started_at',
  columns: { approx: '0', transcript: fromTranscript },
  dims: sessionDims,
}

export const turnRows: RowSource = {
  from: 'turns AS t JOIN sessions AS s USING (session_id)',
  at: 't.started_at',
  atElse: 's.started_at',
  columns: { approx: 't.approx', transcript: fromTranscript },
  dims: { ...sessionDims, ...turnDims, stop_reason: 't.stop_reason' },
}

/** The rows `c` of a table that belong to turns, joined with those. */
export function rowsOfTurns(table: string, at: string, dims: RowColumns): RowSource {
  return {
    from: `${table} AS c JOIN sessions AS s USING (session_id) LEFT JOIN turns AS t ON t.id = c.turn_id`,
    at: `c.${at}`,
    atElse: 'coalesce(t.started_at, s.started_at)',
    columns: { approx: '0', transcript: fromTranscript },
    dims: { ...sessionDims, ...turnDims, ...dims },
  }
}

export const subagentRunRows: RowSource = {
  from: `subagent_runs AS r JOIN sessions AS s USING (session_id)
    LEFT JOIN turns AS t ON t.session_id = r.session_id AND t.turn_key = r.turn_key`,
  at: 'r.started_at',
  atElse: 's.started_at',
  columns: { approx: 'r.approx', transcript: '1' },
  dims: {
    ...sessionDims,
    model: 'r.model_reported',
    model_family: 'r.model_family',
    model_version: 'r.model_version',
    model_source: "CASE WHEN r.model_reported IS NOT NULL THEN 'reported' END",
    subagent_type: 'r.subagent_type',
    is_run: '1',
  },
}

/** Closed tasks. Each counts at the time when it was closed. */
export const taskRows: RowSource = {
  from: 'tasks AS k',
  at: 'k.closed_at',
  columns: { approx: 'k.approx', transcript: '0' },
  dims: { adapter: 'k.adapter_id', task: 'k.task_id', task_role: taskRole('k.task_id'), repo: 'k.repo_id' },
}

/** The rows `c` of a table that belong to no session. */
export function plainRows(table: string, at: string, dims: RowColumns): RowSource {
  return { from: `${table} AS c`, at, columns: { approx: '0', transcript: '0' }, dims }
}

/** Adds a row for every turn to the rows of something that only some turns have. */
export function withTurnRows(rowQuery: string, names: readonly string[], valueColumn = '1'): string {
  const unknown = { model: 'NULL', model_family: 'NULL', model_version: 'NULL', model_source: 'NULL' }
  const columns = { ...unknown, subagent_type: 'NULL', is_run: '0', approx: '0', v: valueColumn }
  return `${rowQuery} UNION ALL ${sourceRows(turnRows, columns, names)}`
}

/** Splits each row into several: by a join, and the columns that it adds. */
export interface RowSplit {
  join: string
  columns: RowColumns
}

/** A dimension whose value stands for several: a row counts once for each of them. */
export interface ValueParts {
  column: string
  of(value: string): string[]
}

const maxSteps = 4

/** Splits a chain of commands into its first four. A subject that isn't a command has none. */
export function commandStepSplit(subject: string): ValueParts {
  return {
    column: subject,
    of: (value) => {
      if (!value.startsWith('execute:')) return ['']
      return value.slice('execute:'.length).split(stepSeparator, maxSteps)
    },
  }
}

const tokenKinds = ['input', 'output', 'cache_read', 'cache_write']

/** The SQL sum of all tokens of a row. Thinking isn't added, because agents count it as output already. */
export function tokenTotal(row: string): string {
  const counts = tokenKinds.map((kind) => `${row}.${kind}_tokens`)
  const isKnown = `coalesce(${counts.join(', ')}) IS NOT NULL`
  return `CASE WHEN ${isKnown} THEN ${counts.map((count) => `coalesce(${count}, 0)`).join(' + ')} END`
}

/** Splits a row into one for each kind of tokens. */
export function tokenKindSplit(row: string): RowSplit {
  const counts = tokenKinds.map((kind) => `WHEN '${kind}' THEN ${row}.${kind}_tokens`)
  return {
    join: `JOIN (VALUES ${tokenKinds.map((kind) => `('${kind}')`).join(', ')}) AS kinds`,
    columns: { token_kind: 'kinds.column1', v: `CASE kinds.column1 ${counts.join(' ')} END` },
  }
}
