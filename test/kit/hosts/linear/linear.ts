/*
 * Plays Linear's GraphQL API over rows kept in memory. `handle` checks the token, parses the
 * query, has `checkSelections` refuse undeclared names, and then lets `select` walk the query and
 * the data side by side. Lists are functions made by `connection`, which `select` calls with the
 * field's arguments to filter, sort and page them. Rows already have Linear's field names, so no
 * mapping lies between the state and the answer.
 */
import { getOperationAST, Kind, parse, valueFromASTUntyped, type SelectionSetNode } from 'graphql'
import { pageOf, type StandIn } from '../stand-in.ts'
import { checkSelections } from './declarations.ts'

type Row = Record<string, unknown>

export interface LinearStandIn extends StandIn {
  token: string
  readonly me: Row
  readonly teams: { id: string; key: string; name: string }[]
  readonly projects: Row[]
  /** Issues in Linear's own field names. A field may be a function of its arguments. */
  readonly issues: Row[]
  pageSize: number
  /** Open and assigned to `me` unless said otherwise. Its team is made when it is new. */
  addIssue(identifier: string, fields?: Row): Row
}

/**
 * The name falls back to the type, and the id follows the name, so two states of one type need
 * different names to be told apart.
 */
export const linearState = (type: string, name = type): Row => ({ id: `state-${name}`, name, type, color: '#888888' })

export const linearUser = (name: string, isMe = false): Row => ({ id: `user-${name}`, name, displayName: name, isMe })

export function createLinear(): LinearStandIn {
  // Returns a resolver for a list. Filtering comes before paging, so cursors count the rows that
  // passed, and a client must keep filter and sort the same from page to page.
  const connection =
    (rows: readonly Row[]) => (input: { filter?: Row; sort?: Row[]; first: number; after?: string }) => {
      const found = rows.filter((row) => passes(row, input.filter ?? {}))
      // Only the first entry of `sort` counts. Its values are compared as text, which suits ISO
      // timestamps.
      for (const [field, how] of Object.entries(input.sort?.[0] ?? {})) {
        const sign = (how as Row).order === 'Descending' ? -1 : 1
        found.sort((a, b) => sign * String(a[field]).localeCompare(String(b[field])))
      }
      const page = pageOf(
        found,
        Number(input.after?.replace('after-', '') ?? 0),
        Math.min(input.first, linear.pageSize),
      )
      // A cursor holds the next offset: with five rows and `first: 2`, the first page ends with
      // `after-2` and the last has no cursor, which `select` answers as null.
      return {
        nodes: page.rows,
        pageInfo: { hasNextPage: Boolean(page.next), endCursor: page.next && `after-${page.next}` },
      }
    }

  const linear: LinearStandIn = {
    hostNames: ['api.linear.app'],
    token: 'lin_api_stand-in',
    me: linearUser('ada', true),
    teams: [],
    projects: [],
    issues: [],
    pageSize: 250,
    addIssue(identifier, fields) {
      // `ENG-12` gives the team key `ENG` and the number 12.
      const [key = '', number] = identifier.split('-')
      // The team has to exist before the issue is built, because the issue looks it up and holds
      // the same object; renaming the team later shows in all of its issues.
      if (!linear.teams.some((team) => team.key === key))
        linear.teams.push({ id: `team-${key}`, key, name: `Team ${key}` })
      // A minute later for each issue, so that sorting by time has a definite order.
      const time = new Date(Date.UTC(2024, 0, 1, 0, linear.issues.length)).toISOString()
      const issue = {
        id: `issue-${identifier}`,
        identifier,
        number: Number(number),
        title: `Work on ${identifier}`,
        url: `https://linear.app/acme/issue/${identifier}/work`,
        createdAt: time,
        updatedAt: time,
        state: linearState('unstarted'),
        team: linear.teams.find((team) => team.key === key),
        assignee: linear.me,
        ...fields,
      }
      linear.issues.push(issue)
      return issue
    },
    handle({ headers, json }) {
      // A refused token is told by status 400 and a code within the errors, so a client can't go
      // by 401 here.
      if (headers.authorization !== linear.token) {
        return {
          status: 400,
          json: { errors: [{ message: 'Authentication required', extensions: { code: 'AUTHENTICATION_ERROR' } }] },
        }
      }
      const selections = getOperationAST(parse(json.query))?.selectionSet as SelectionSetNode
      const variables = json.variables ?? {}
      // This comes before anything is resolved, since `select` would answer an undeclared field
      // with null and let the mistake pass.
      checkSelections('Query', selections, variables)
      // Linear's `id` variable takes either form, so `issue-ENG-1` and `ENG-1` find the same
      // issue.
      const issue = linear.issues.find(({ id, identifier }) => [id, identifier].includes(variables.id))
      // Only a query that names an issue can miss one; without the variable, `issue` stays
      // undefined and the lists are answered as usual.
      if (variables.id && !issue) return { json: { data: null, errors: [{ message: 'Entity not found: Issue' }] } }
      const root = {
        viewer: linear.me,
        organization: { id: 'org-acme', name: 'Acme', urlKey: 'acme' },
        teams: connection(linear.teams),
        projects: connection(linear.projects),
        issues: connection(linear.issues),
        issue,
      }
      return { json: { data: select(root, selections, variables) } }
    },
  }
  return linear
}

/** Answers only what was selected, so that a mapper which reads more fails. */
function select(value: unknown, set: SelectionSetNode | undefined, variables: Row): unknown {
  // Missing values become null, as JSON would drop undefined. A value without a selection is a
  // leaf and goes out whole.
  if (value === undefined || value === null || !set) return value ?? null
  if (Array.isArray(value)) return value.map((item) => select(item, set, variables))
  const answer: Row = {}
  for (const selection of set.selections) {
    // A fragment's fields are merged into the same object, whatever type the fragment names.
    if (selection.kind === Kind.INLINE_FRAGMENT) Object.assign(answer, select(value, selection.selectionSet, variables))
    if (selection.kind !== Kind.FIELD) continue
    const member = (value as Row)[selection.name.value]
    const input = (selection.arguments ?? []).map(({ name, value }) => [
      name.value,
      valueFromASTUntyped(value, variables),
    ])
    // A function stands for a field with arguments; its result is then narrowed by the selection
    // like any stored value.
    const resolved: unknown = typeof member === 'function' ? member(Object.fromEntries(input)) : member
    answer[selection.name.value] = select(resolved, selection.selectionSet, variables)
  }
  return answer
}

/**
 * Walks a filter down into a value: operators test the value at hand, and any other name steps
 * into that member. `{ assignee: { isMe: { eq: true } } }` thus compares `row.assignee.isMe` with
 * true. All entries must hold, so an empty filter passes everything.
 */
function passes(value: unknown, filter: Row): boolean {
  return Object.entries(filter).every(([name, test]) => {
    if (name === 'or') return (test as Row[]).some((way) => passes(value, way))
    // One comparison serves both: for `nin`, the value passes when `includes` gives false.
    if (name === 'in' || name === 'nin') return (test as unknown[]).includes(value) === (name === 'in')
    if (name === 'eq') return value === test
    if (name === 'eqIgnoreCase') return String(value).toLowerCase() === String(test).toLowerCase()
    // A missing member is carried on as undefined, so below an absent assignee `eq: true` fails
    // and `nin` passes, without throwing.
    return passes((value as Row | null | undefined)?.[name], test as Row)
  })
}
