/*
 * Turns the seeded objects of the server's state into the JSON and the addresses that Bitbucket
 * Data Center sends. The builders nest: a pull request is made of participants and two branch
 * ends, which in turn hold users and repositories. All addresses start from the one base address,
 * and the published types check the field names.
 */
import type { OpenApi } from '@coderabbitai/bitbucket/server'
import type { Participant, PullRequest, Repository, ServerPerson } from './bitbucket-server-state.ts'

/** The published field names, and those that the server sends beyond its description. */
type Named<Published, Undescribed extends string = never> = { [Field in keyof Published | Undescribed]?: unknown }

export function createBitbucketServerAnswers(baseUrl: string) {
  // A personal project has its own kind of address: `~ADA` gives `users/ada`, while `ACME` gives
  // `projects/ACME`.
  const repositoryUrl = ({ project, slug }: Repository) =>
    `${baseUrl}/${project.startsWith('~') ? `users/${project.slice(1).toLowerCase()}` : `projects/${project}`}/repos/${slug}`
  const pullRequestUrl = (pullRequest: PullRequest) =>
    `${repositoryUrl(pullRequest.repository)}/pull-requests/${pullRequest.id}`
  const cloneUrl = ({ project, slug }: Repository) => `${baseUrl}/scm/${project.toLowerCase()}/${slug}.git`

  // The display name is made from the name, `ada` becoming `Ada`, so a name must have at least one
  // letter. This is checked against the published type itself, values included.
  const user = ({ id, name }: ServerPerson) =>
    ({
      id,
      name,
      slug: name.toLowerCase(),
      displayName: name[0]!.toUpperCase() + name.slice(1),
      emailAddress: `${name}@example.com`,
      links: { self: [{ href: `${baseUrl}/users/${name}` }] },
    }) satisfies OpenApi.SchemaRestApplicationUser

  // Calls itself for the parent, so a fork of a fork shows its whole chain. The chain has to end
  // in a repository without a parent.
  const repository = (each: Repository): Named<OpenApi.SchemaRestRepository> => ({
    id: each.id,
    slug: each.slug,
    name: each.slug,
    archived: each.isArchived,
    project: { key: each.project, name: each.project },
    origin: each.parent && repository(each.parent),
    links: {
      self: [{ href: `${repositoryUrl(each)}/browse` }],
      clone: [
        { name: 'http', href: cloneUrl(each).replace('//', '//ada@') },
        {
          name: 'ssh',
          href: `ssh://git@${new URL(baseUrl).hostname}:7999/${each.project.toLowerCase()}/${each.slug}.git`,
        },
      ],
    },
  })

  // Someone without a status counts as `UNAPPROVED`, and `approved` follows from the status, so
  // the two cannot disagree.
  const participant = (
    role: 'AUTHOR' | 'REVIEWER' | 'PARTICIPANT',
    { person, status = 'UNAPPROVED', lastReviewedCommit }: Participant,
  ) =>
    ({
      user: user(person),
      role,
      status,
      approved: status === 'APPROVED',
      lastReviewedCommit,
    }) satisfies Named<OpenApi.SchemaRestPullRequestParticipant>

  // One end of a pull request. The source lies in the fork if there is one, otherwise in the
  // target repository; the target's commit is a fixed hash, not taken from the state.
  const end = (branch: string, latestCommit: string, at: Repository) =>
    ({ id: `refs/heads/${branch}`, displayId: branch, latestCommit, repository: repository(at) }) satisfies Named<
      NonNullable<OpenApi.SchemaRestPullRequest['fromRef']>
    >

  // The state keeps no closing time, so the last update serves as one once the pull request is no
  // longer open.
  const pullRequest = (each: PullRequest) =>
    ({
      id: each.id,
      version: each.version,
      title: each.title,
      description: each.description,
      state: each.state,
      draft: each.isDraft,
      createdDate: each.createdAt,
      updatedDate: each.updatedAt,
      closedDate: each.state === 'OPEN' ? undefined : each.updatedAt,
      author: participant('AUTHOR', { person: each.author }),
      reviewers: each.reviewers.map((reviewer) => participant('REVIEWER', reviewer)),
      participants: each.participants.map((other) => participant('PARTICIPANT', other)),
      fromRef: end(each.branch, each.headSha, each.fork ?? each.repository),
      toRef: end(each.baseBranch, 'b'.repeat(40), each.repository),
      links: { self: [{ href: pullRequestUrl(each) }] },
    }) satisfies Named<OpenApi.SchemaRestPullRequest, 'author'>

  return { repositoryUrl, pullRequestUrl, cloneUrl, user, repository, pullRequest }
}
