/** Lists organizations, projects and repositories from which the person can choose. */
import { withoutUndefined } from '#common/json/without-undefined.ts'
import {
  isGitHostProvider,
  isProjectScopedProvider,
  isTrackerProvider,
  type ProviderId,
} from '#common/providers/provider-ids.ts'
import type {
  LinearProjectList,
  ListAnswer,
  OrgList,
  ProjectList,
  ProviderRepo,
  RepoList,
} from '#common/providers/read-answers.ts'
import type { IntegrationService } from '#backend/providers/integrations/frame/integration-service.ts'
import type { ReadAnswer } from '#backend/providers/integrations/reads/read-report.ts'
import type { RepositoryRow } from '#backend/providers/integrations/reads/repositories.ts'
import { toProviderWarnings } from '../records/warnings.ts'
import { readEach, type BackendCore } from './core.ts'
import { coverageOfTarget, scopeOf, targetsServing, type ConnectionTarget } from './read-targets.ts'
import { joinAnswers, staleList } from './row-pages.ts'

interface Listing<Item, Row> {
  label: string
  latencyLabel?: string
  supports: (providerId: ProviderId) => boolean
  read(manager: IntegrationService, target: ConnectionTarget): Promise<ReadAnswer<Item>>
  /** Makes a row of an item. When that isn't possible, the connection's read counts as failed. */
  toRow(item: Item, target: ConnectionTarget): Row | undefined
}

/**
 * What the caller narrows a listing to. `host` counts only together with `providerId`; on its own
 * it is ignored. `connectionId` names the connection to read through.
 */
interface Selection {
  providerId?: ProviderId
  host?: string
  connectionId?: string
}

type Rows<Row> = ListAnswer & { rows: Row[] }

/**
 * The null links become undefined here, so that `withoutUndefined` can leave out their keys and a
 * row never carries a null link.
 */
const toRepo = (repository: RepositoryRow, { providerId, baseUrl }: ConnectionTarget): ProviderRepo =>
  withoutUndefined({
    providerId,
    baseUrl,
    id: repository.id,
    owner: repository.namespace,
    project: repository.project,
    repo: repository.name,
    url: repository.webUrl ?? undefined,
    cloneHttps: repository.httpsUrl ?? undefined,
    cloneSsh: repository.sshUrl ?? undefined,
    defaultBranch: repository.defaultBranch?.name,
    isFork: repository.isFork,
    isArchived: repository.isArchived,
    canPush: repository.permissions?.canPush,
  })

export function createListings(core: BackendCore) {
  // Runs one listing over the connected targets and joins what they answer. Each target is read on
  // its own, so a refusal or failure at one of them becomes a warning with failed coverage, while
  // the rows of the others still reach the caller.
  function list<Item, Row>(
    { providerId, host, connectionId }: Selection,
    listing: Listing<Item, Row>,
  ): Promise<Rows<Row>> {
    // Taken before the guard, so the reported latency includes whatever time passes before the
    // reads begin.
    const start = performance.now()
    // A given provider can only narrow what the listing supports. If the listing doesn't support
    // that provider, no id passes and nothing is read.
    const reads = (id: ProviderId) => listing.supports(id) && (providerId ?? id) === id
    return core.guarded<Rows<Row>>(
      { reads, stale: { ...staleList, rows: [] }, outlivesWrites: true },
      async ({ manager, targets }) => {
        // A host is matched only for a given provider. Without one, all targets that passed
        // `reads` are used.
        const serving = providerId ? targetsServing(targets, host) : targets
        // With a named connection just one target is kept, and its connection is replaced. Had two
        // targets remained, both would be read through the same connection and the rows would come
        // twice. If no target serves the provider, the list stays empty and the named connection
        // isn't read.
        const chosen = connectionId ? serving.slice(0, 1).map((target) => ({ ...target, connectionId })) : serving
        const answers = await readEach(chosen, (target) =>
          core.gated<Rows<Row>>(
            listing.label,
            target,
            async () => {
              const { items, warnings, fetchFailed } = await listing.read(manager, target)
              // An item without a row disappears here, and the shorter list is what the next step
              // recognizes it by.
              const rows = items.flatMap((item) => listing.toRow(item, target) ?? [])
              // With 3 items and 2 rows the outcome is 'failed', although those 2 rows are still
              // returned. If all items gave rows, it depends on the fetch: no failure is 'ok', a
              // failure with some rows is 'incomplete', and a failure with none is 'failed'. An
              // empty list without a fetch failure is therefore a full answer.
              const outcome =
                rows.length < items.length ? 'failed' : !fetchFailed ? 'ok' : rows.length > 0 ? 'incomplete' : 'failed'
              return { rows, warnings: toProviderWarnings(warnings), ...coverageOfTarget(target, outcome) }
            },
            (warning) => ({ rows: [], warnings: [warning], ...coverageOfTarget(target, 'failed') }),
          ),
        )
        const answer = { rows: answers.flatMap(({ rows }) => rows), ...joinAnswers(answers) }
        if (listing.latencyLabel) core.report(listing.latencyLabel, start, answer, { count: answer.rows.length })
        return answer
      },
    )
  }

  return {
    listOrgs: async (selection: Pick<Selection, 'providerId'> = {}): Promise<OrgList> => {
      const { rows, ...answer } = await list(selection, {
        label: 'org listing',
        latencyLabel: 'provider orgs',
        supports: (id) => id !== 'bitbucketServer',
        read: (manager, target) => manager.listOrgs(scopeOf(target)),
        toRow: ({ id, name, url }, { providerId, baseUrl }) => withoutUndefined({ providerId, id, name, url, baseUrl }),
      })
      return { orgs: rows, ...answer }
    },

    /** Lists a tracker's sites or workspaces, each with the connection that reads it. */
    listTrackerResources: async (selection: { providerId: ProviderId; host?: string }) => {
      const { rows, ...answer } = await list(selection, {
        label: 'tracker resource listing',
        supports: isTrackerProvider,
        read: (manager, target) => manager.listOrgs(scopeOf(target)),
        // A resource without an id can't be chosen later. It is left out, and the read of its
        // connection then counts as failed.
        toRow: ({ id, url }, { connectionId }) => (id ? { id, url, connectionId } : undefined),
      })
      return { resources: rows, ...answer }
    },

    // Lists the projects of one provider. `org` is handed to the integration with each target; the
    // rows aren't filtered by it here.
    async listProjects({ providerId, org }: { providerId: ProviderId; org?: string }): Promise<ProjectList> {
      const { rows, ...answer } = await list(
        { providerId },
        {
          label: 'project listing',
          latencyLabel: 'provider projects',
          supports: (id) => isTrackerProvider(id) || isProjectScopedProvider(id),
          read: (manager, target) => manager.listProjects({ ...scopeOf(target), org }),
          // `project` is the key where the provider has one, and otherwise the name, so it is
          // filled in either case. The provider id can come from the parameter, because `list`
          // reads no other provider.
          toRow: ({ id, key, name, url, org: owner }, { baseUrl }) =>
            withoutUndefined({ providerId, id, org: owner, project: key ?? name, name, url, baseUrl }),
        },
      )
      return { projects: rows, ...answer }
    },

    async listLinearProjects(connectionId?: string): Promise<LinearProjectList> {
      const { rows, ...answer } = await list(
        { providerId: 'linear', connectionId },
        {
          label: 'Linear project listing',
          latencyLabel: 'provider linear projects',
          // Needs no check of its own, because the fixed `providerId` already limits the reads to
          // Linear.
          supports: () => true,
          // Uses the connection of the target, which `list` has replaced by the requested one if
          // `connectionId` was given.
          read: (manager, target) => manager.listLinearProjects({ connectionId: target.connectionId, forceSync: true }),
          toRow: ({ providerId, id, name, state, url }) => ({ providerId, id, name, state, url }),
        },
      )
      return { projects: rows, ...answer }
    },

    // Lists repositories, each once, even if several connections can see it. `org` and `project`
    // go to the integration, and the rest of the selection decides which targets are read.
    async listRepos({ org, project, ...selection }: Selection & { org?: string; project?: string }): Promise<RepoList> {
      const { rows, ...answer } = await list(selection, {
        label: 'repo listing',
        latencyLabel: 'provider repos',
        supports: isGitHostProvider,
        read: (manager, target) => manager.listRepos({ ...scopeOf(target), org, project }),
        toRow: toRepo,
      })
      // The base URL is part of the key, so equally named repositories on two hosts stay apart.
      // JSON keeps the borders between the parts: owner "a" with repo "b/c" differs from owner
      // "a/b" with repo "c". A missing project becomes null and is still comparable.
      const keyOf = (row: ProviderRepo) =>
        JSON.stringify([row.providerId, row.baseUrl, row.owner, row.project, row.repo])
      // Of equal repositories the first row is kept, with its own `canPush`, and the order of
      // first appearance remains. A group has at least one row, so `first` is there.
      return { repos: [...Map.groupBy(rows, keyOf).values()].map(([first]) => first!), ...answer }
    },
  }
}

export type Listings = ReturnType<typeof createListings>
