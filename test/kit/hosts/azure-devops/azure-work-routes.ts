/*
 * Answers requests about work items, their types, states and tags from the in-memory state. The
 * route table is built once, and its handlers call visit as they run, so each answer follows the
 * organization, person and server age of the request at hand. Routes under a project resolve it
 * first through findProject, while those for single items, lists of ids and queries search the
 * whole organization. Queries go through runWiql, and a change to an item is written straight into
 * the shared state, where later requests see it.
 */
import type { HostAnswer, RouteHandler } from '../stand-in.ts'
import { type AzureAnswers, list, refusal, workItemValues } from './azure-answers.ts'
import { type AzurePerson, type AzureState, guidOf, type Project, projectIdOf, sameName } from './azure-state.ts'
import { runWiql } from './wiql.ts'

/** One request's view of the host. */
export interface Visit {
  state: AzureState
  answers: AzureAnswers
  organization: string
  person: AzurePerson
  /** An old server lists states without their categories. */
  hasStateCategories: boolean
}

/**
 * The organization must match exactly, the name in any case, and the id exactly as projectIdOf
 * writes it. An undefined name or id finds nothing.
 */
export const findProject = ({ state, organization }: Visit, nameOrId: string | undefined) =>
  state.projects.find(
    (project) =>
      project.organization === organization && (sameName(project.name, nameOrId) || projectIdOf(project) === nameOrId),
  )

export const noSuchProject = refusal(
  404,
  'TF200016: The project does not exist.',
  'ProjectDoesNotExistWithNameException',
)

const fieldCatalogue = [
  { referenceName: 'System.Title', name: 'Title', type: 'string' },
  { referenceName: 'System.History', name: 'History', type: 'history' },
  { referenceName: 'Microsoft.VSTS.TCM.SystemInfo', name: 'System Info', type: 'html' },
  { referenceName: 'Microsoft.VSTS.TCM.ReproSteps', name: 'Repro Steps', type: 'html' },
  { referenceName: 'System.Description', name: 'Description', type: 'html' },
]

export function workRoutes(visit: () => Visit): Record<string, RouteHandler> {
  // Wraps a handler that needs a project: it looks the project up anew for each request and
  // answers 404 before the handler runs if there is none.
  const inProject =
    (answer: (project: Project, params: Record<string, string>) => HostAnswer): RouteHandler =>
    ({ params }) => {
      const project = findProject(visit(), params.project)
      return project ? answer(project, params) : noSuchProject
    }
  // Items of other organizations are left out here, so that an id from one of them counts as
  // missing. Ids are compared as text, so '7' finds item 7 and '07' finds none.
  const workItems = () => visit().state.workItems.filter((item) => item.project.organization === visit().organization)
  const findWorkItem = (id: string) => workItems().find((item) => String(item.id) === id)
  const noSuchWorkItem = refusal(404, 'TF401232: The work item does not exist.', 'WorkItemUnauthorizedAccessException')

  return {
    'GET /_apis/wit/fields': () => list(fieldCatalogue),

    'POST /_apis/wit/wiql': ({ json, query }) => {
      if (json.query.length > 32_000) return refusal(400, 'VS403309: The WIQL is longer than 32K characters.')
      try {
        // The limit applies after runWiql has filtered and sorted, so $top=2 keeps the first two
        // in the query's own order. Without $top the slice ends at Infinity and keeps all.
        const found = runWiql(json.query, workItems(), workItemValues, visit().person.name)
        const ids = found.slice(0, Number(query.$top ?? Infinity)).map(({ id }) => ({ id }))
        return { json: { asOf: '2026-06-01T12:00:00.1234567Z', workItems: ids } }
      } catch (err) {
        // Whatever runWiql throws on a query that it can't read becomes a 400 here rather than a
        // crash of the host.
        return refusal(400, `TF51006: ${String(err)}`)
      }
    },

    // Like the real service, it answers a work item of any project under any project's address.
    'GET {/:project}?/_apis/wit/workitems/:id': ({ params }) => {
      const item = findWorkItem(params.id)
      return item ? { json: visit().answers.workItem(item) } : noSuchWorkItem
    },

    'PATCH /:project/_apis/wit/workitems/:id': ({ params, json, headers }) => {
      const item = findWorkItem(params.id)
      if (!item) return noSuchWorkItem
      if (headers['content-type'] !== 'application/json-patch+json') return refusal(415, 'Send a JSON Patch.')
      // A path of '/fields/System.Description' sets the key 'System.Description' in the item's
      // fields. The loop runs in order, so the last value for a path wins.
      for (const { path, value } of json) item.fields[path.replace('/fields/', '')] = value
      // Each tick is a minute after the one before, so the item's time moves on even when changes
      // follow at once.
      item.updatedAt = visit().state.tick()
      return { json: visit().answers.workItem(item) }
    },

    'GET {/:project}?/_apis/wit/workitems': ({ query }) => {
      // The answer keeps the order of the ids asked for, duplicates included. An id without an
      // item stays as undefined, for the checks below to count.
      const items = query.ids!.split(',').map(findWorkItem)
      if (items.length > 200) return refusal(400, 'VS403474: At most 200 work items can be asked for.')
      if (query.fields && query.$expand) return refusal(400, 'The expand parameter can not be used with fields.')
      // One missing item fails the whole list, unless the policy is 'omit'; then null stands in
      // its place, and the others keep their positions.
      if (query.errorPolicy !== 'omit' && items.includes(undefined)) return noSuchWorkItem
      return list(items.map((item) => (item ? visit().answers.workItem(item, query.fields?.split(',')) : null)))
    },

    'GET /:project/_apis/wit/workitemtypes': inProject(({ types }) =>
      list(Object.keys(types).map((name) => ({ name }))),
    ),

    'GET /:project/_apis/wit/workitemtypes/:type/states': inProject(({ types }, { type = '' }) => {
      // The type's name must match in case too: 'Bug' finds its states, 'bug' gets the 404.
      if (!types[type]) return refusal(404, 'VS402323: The work item type does not exist.')
      return list(
        Object.entries(types[type]).map(([name, category]) =>
          visit().hasStateCategories ? { name, category } : { name },
        ),
      )
    }),

    'GET /:project/_apis/work/backlogconfiguration': inProject(({ types }) => ({
      json: {
        workItemTypeMappedStates: Object.entries(types).map(([workItemTypeName, states]) => ({
          workItemTypeName,
          states,
        })),
      },
    })),

    'GET /:project/_apis/wit/tags': inProject((project) => {
      // Items are matched by the project object itself, which works because addProject gives back
      // the same object for the same path. The set names a tag once, however many items carry it.
      const tags = new Set(workItems().flatMap((item) => (item.project === project ? item.tags : [])))
      return list(
        [...tags].map((name) => ({ id: guidOf(name), name, url: `https://tags.example.com/${guidOf(name)}` })),
      )
    }),
  }
}
