import type * as Git from 'azure-devops-node-api/interfaces/GitInterfaces.js'
import type * as Wit from 'azure-devops-node-api/interfaces/WorkItemTrackingInterfaces.js'
import type { HostAnswer } from '../stand-in.ts'
import {
  type AzurePerson,
  guidOf,
  identityIdOf,
  type Project,
  projectIdOf,
  type PullRequest,
  type Repository,
  repositoryIdOf,
  type WorkItem,
} from './azure-state.ts'

/** The published field names. On the wire enumerations are words and dates are text, so only the names are held. */
type Named<Published> = { [Field in keyof Published]?: unknown }

/**
 * The envelope for lists. `count` is the length of this page, not of everything that was found, so
 * callers pass what tells of further pages in `headers`.
 */
export const list = (value: unknown[], headers?: Record<string, string>): HostAnswer => ({
  json: { count: value.length, value },
  headers,
})

/**
 * An error with a message in its body. Without a `typeKey`, the JSON has no such field.
 */
export const refusal = (status: number, message: string, typeKey?: string): HostAnswer => ({
  status,
  json: { message, typeKey },
})

export const emailOf = (person: AzurePerson) => `${person.name.split(' ')[0]!.toLowerCase()}@example.com`

/**
 * Derived from the function, so a builder added to its result is known to the routes without a
 * second declaration.
 */
export type AzureAnswers = ReturnType<typeof createAzureAnswers>

export function createAzureAnswers(baseUrl: string) {
  // Names are encoded one by one, so that a space or a slash in a name cannot split the path: `My
  // Web` becomes `My%20Web`.
  const projectUrl = ({ organization, name }: Project) =>
    `${baseUrl}/${encodeURIComponent(organization)}/${encodeURIComponent(name)}`
  const repositoryUrl = ({ project, name }: Repository) => `${projectUrl(project)}/_git/${encodeURIComponent(name)}`

  /** The service writes the project's id, where its pages show the name. */
  const workItemUrl = ({ project, id }: WorkItem) =>
    `${baseUrl}/${encodeURIComponent(project.organization)}/${projectIdOf(project)}/_workitems/edit/${id}`

  // The id depends on the organization as well as the person, so it has to be built with the
  // organization of the request or of the pull request it stands in. Routes that look a person up
  // compare against this same id.
  const identity = (organization: string, person: AzurePerson) => ({
    id: identityIdOf(organization, person),
    displayName: person.name,
    uniqueName: emailOf(person),
    _links: { avatar: { href: `${baseUrl}/${organization}/_apis/GraphProfile/MemberAvatars/${guidOf(person.name)}` } },
  })

  /** A repository as a pull request names it: without any address to clone from. */
  const repositoryRef = (repository: Repository) =>
    ({
      id: repositoryIdOf(repository),
      name: repository.name,
      project: { id: projectIdOf(repository.project), name: repository.project.name },
    }) satisfies Named<Git.GitRepository>

  // What the routes may use. The short repository reference stays inside, as it is only a part of
  // other answers.
  return {
    identity,
    repositoryUrl,
    pullRequestUrl: ({ repository, id }: PullRequest) => `${repositoryUrl(repository)}/pullrequest/${id}`,
    workItemUrl,

    // The reference with its addresses added. On the cloud host the clone address gets the
    // organization before the host, as in `acme@dev.`; the address of a server without `//dev.`
    // stays equal to the web one. The parent is named only on request, but `isFork` tells of it
    // either way.
    repository: (repository: Repository, includeParent = false) =>
      ({
        ...repositoryRef(repository),
        defaultBranch: 'refs/heads/main',
        isFork: repository.parent ? true : undefined,
        parentRepository: includeParent && repository.parent ? repositoryRef(repository.parent) : undefined,
        webUrl: repositoryUrl(repository),
        remoteUrl: repositoryUrl(repository).replace('//dev.', `//${repository.project.organization}@dev.`),
        sshUrl: `git@ssh.${new URL(baseUrl).hostname}:v3/${repository.project.organization}/${repository.project.name}/${repository.name}`,
      }) satisfies Named<Git.GitRepository>,

    // Lists cut the description to its first 400 characters, so a client needs the single pull
    // request for the full text. A reviewer with `members` is a group and is marked as a
    // container; one without a vote has 0.
    pullRequest(pullRequest: PullRequest, { inList = false } = {}) {
      // The target repository's organization, also for a pull request from a fork, so that author
      // and reviewers get ids of the same organization.
      const { organization } = pullRequest.repository.project
      return {
        pullRequestId: pullRequest.id,
        repository: repositoryRef(pullRequest.repository),
        forkSource: pullRequest.fork && { repository: repositoryRef(pullRequest.fork) },
        title: pullRequest.title,
        description: inList ? pullRequest.description?.slice(0, 400) : pullRequest.description,
        status: pullRequest.status,
        mergeStatus: pullRequest.mergeStatus,
        isDraft: pullRequest.isDraft,
        createdBy: identity(organization, pullRequest.author),
        creationDate: pullRequest.createdAt,
        closedDate: pullRequest.closedAt,
        sourceRefName: `refs/heads/${pullRequest.branch}`,
        targetRefName: `refs/heads/${pullRequest.baseBranch}`,
        lastMergeSourceCommit: { commitId: pullRequest.headSha },
        lastMergeTargetCommit: { commitId: 'b'.repeat(40) },
        reviewers: pullRequest.reviewers.map(
          ({ person, vote = 0, isRequired }) =>
            ({
              ...identity(organization, person),
              vote,
              isRequired,
              isContainer: person.members && true,
            }) satisfies Named<Git.IdentityRefWithVote>,
        ),
        labels: pullRequest.labels.map((name) => ({ id: guidOf(name), name })),
        url: `${projectUrl(pullRequest.repository.project)}/_apis/git/repositories/${repositoryIdOf(pullRequest.repository)}/pullRequests/${pullRequest.id}`,
      } satisfies Named<Git.GitPullRequest>
    },

    /** A work item; with `only`, those fields of it and no links. */
    workItem(item: WorkItem, only?: string[]) {
      // The project's name doubles as the iteration path below.
      const { organization, name } = item.project
      // Later entries win. The plain values come first, then identities take the place of the
      // names in `System.CreatedBy` and `System.AssignedTo`, and fields seeded on the item replace
      // any of these.
      const fields = {
        ...workItemValues(item),
        'System.CreatedBy': identity(organization, item.author),
        'System.AssignedTo': item.assignee && identity(organization, item.assignee),
        'System.IterationPath': name,
        ...item.fields,
      }
      return {
        id: item.id,
        fields: only ? Object.fromEntries(Object.entries(fields).filter(([field]) => only.includes(field))) : fields,
        _links: only ? undefined : { html: { href: workItemUrl(item) } },
      } satisfies Named<Wit.WorkItem>
    },
  }
}

/** The fields as WIQL compares them. */
export const workItemValues = (item: WorkItem): Record<string, string | number | undefined> => ({
  'System.Id': item.id,
  'System.TeamProject': item.project.name,
  'System.WorkItemType': item.type,
  'System.Title': item.title,
  'System.State': item.state,
  'System.CreatedBy': item.author.name,
  'System.AssignedTo': item.assignee?.name,
  'System.Tags': item.tags.join('; ') || undefined,
  'System.CreatedDate': item.createdAt,
  'System.ChangedDate': item.updatedAt,
  'System.CommentCount': 0,
  'Microsoft.VSTS.Common.ClosedDate': item.closedAt,
})
