import { createHash } from 'node:crypto'

export interface AzurePerson {
  name: string
  /** Set for a team or group. */
  members?: AzurePerson[]
}

export interface Project {
  organization: string
  name: string
  /** The category of each state, by work item type. */
  types: Record<string, Record<string, string>>
}

export interface Repository {
  project: Project
  name: string
  parent?: Repository
  /** The author of each commit, by its id. */
  commits: Record<string, { name: string; email: string }>
  /** The files' contents by path, at every commit. */
  files: Record<string, string>
  deniedPermissionBits: number[]
}

export interface PullRequest {
  id: number
  repository: Repository
  fork?: Repository
  title: string
  description?: string
  author: AzurePerson
  branch: string
  baseBranch: string
  headSha: string
  status: 'active' | 'completed' | 'abandoned'
  mergeStatus: 'succeeded' | 'conflicts' | 'rejectedByPolicy' | 'queued'
  isDraft: boolean
  createdAt: string
  closedAt?: string
  reviewers: { person: AzurePerson; vote?: number; isRequired?: boolean }[]
  labels: string[]
  threads: { file?: string; comments: { author: AzurePerson; content: string; isSystem?: boolean }[] }[]
  /** How the pull request was completed. */
  mergeStrategy?: string
}

export interface WorkItem {
  id: number
  project: Project
  type: string
  title: string
  state: string
  author: AzurePerson
  assignee?: AzurePerson
  tags: string[]
  createdAt: string
  updatedAt: string
  closedAt?: string
  /** Further fields by reference name, such as `System.Description`. */
  fields: Record<string, unknown>
}

export interface Grant {
  person: AzurePerson
  /** The one organization or collection that the token holds for; all when absent. */
  organization?: string
}

const hashOf = (text: string) => createHash('sha1').update(text.toLowerCase()).digest('hex')

export const guidOf = (...names: string[]) =>
  hashOf(names.join('/')).replace(/^(.{8})(.{4})(.{4})(.{4})(.{12}).*/, '$1-$2-$3-$4-$5')

export const projectIdOf = ({ organization, name }: Project) => guidOf(organization, name)
export const repositoryIdOf = ({ project, name }: Repository) => guidOf(project.organization, project.name, name)

/** A person has another id in each organization, and none of them is the id of their profile. */
export const identityIdOf = (organization: string, person: AzurePerson) => guidOf('identity', organization, person.name)

export const sameName = (a: string, b: string | undefined) => a.toLowerCase() === b?.toLowerCase()

const agileStates = { New: 'Proposed', Active: 'InProgress', Resolved: 'Resolved', Closed: 'Completed' }

export type AzureState = ReturnType<typeof createAzureState>

/** Everything is named by its path, `organization/project/repository`, and what lies above it is made as needed. */
export function createAzureState() {
  const me: AzurePerson = { name: 'Ada Lovelace' }
  const token = 'azure-token-of-ada'
  const grants = new Map<string, Grant>([[token, { person: me }]])
  const organizations: string[] = []
  const groups: AzurePerson[] = []
  const projects: Project[] = []
  const repositories: Repository[] = []
  const pullRequests: PullRequest[] = []
  const workItems: WorkItem[] = []
  let minutes = 0
  const tick = () => new Date(Date.UTC(2026, 0, 1, 0, ++minutes)).toISOString()

  function addProject(path: string, changes: Partial<Project> = {}): Project {
    const [organization = '', name = ''] = path.split('/')
    if (!organizations.includes(organization)) organizations.push(organization)
    let project = projects.find((each) => each.organization === organization && each.name === name)
    if (!project) {
      project = { organization, name, types: { Bug: agileStates, Task: { ...agileStates, Removed: 'Removed' } } }
      projects.push(project)
    }
    return Object.assign(project, changes)
  }

  function addRepository(path: string, changes: Partial<Repository> = {}): Repository {
    const project = addProject(path)
    const name = path.split('/')[2] ?? project.name
    let repository = repositories.find((each) => each.project === project && each.name === name)
    if (!repository)
      repositories.push((repository = { project, name, commits: {}, files: {}, deniedPermissionBits: [] }))
    return Object.assign(repository, changes)
  }

  return {
    me,
    /** Ada's token, for every organization. */
    token,
    grants,
    organizations,
    groups,
    projects,
    repositories,
    pullRequests,
    workItems,
    tick,
    addProject,
    addRepository,

    addToken(text: string, grant: Partial<Grant> = {}): string {
      grants.set(text, { person: me, ...grant })
      return text
    },

    addGroup(name: string, members: AzurePerson[]): AzurePerson {
      groups.push({ name, members })
      return groups.at(-1)!
    },

    /** Active and by Ada, unless said otherwise. Change the answer to change what the host says. */
    addPullRequest(repositoryPath: string, changes: Partial<PullRequest> = {}): PullRequest {
      const id = changes.id ?? pullRequests.length + 1
      pullRequests.push({
        id,
        repository: addRepository(repositoryPath),
        title: `Pull request ${id}`,
        author: me,
        branch: `feature-${id}`,
        baseBranch: 'main',
        headSha: hashOf(`head ${id}`),
        status: 'active',
        mergeStatus: 'succeeded',
        isDraft: false,
        createdAt: tick(),
        closedAt: changes.status && changes.status !== 'active' ? tick() : undefined,
        reviewers: [],
        labels: [],
        threads: [],
        ...changes,
      })
      return pullRequests.at(-1)!
    },

    /** An active task by Ada and for Ada, unless said otherwise. */
    addWorkItem(projectPath: string, changes: Partial<WorkItem> = {}): WorkItem {
      const id = changes.id ?? workItems.length + 1
      const createdAt = tick()
      workItems.push({
        id,
        project: addProject(projectPath),
        type: 'Task',
        title: `Work item ${id}`,
        state: 'Active',
        author: me,
        assignee: me,
        tags: [],
        createdAt,
        updatedAt: createdAt,
        fields: {},
        ...changes,
      })
      return workItems.at(-1)!
    },
  }
}
