/*
 * Turns the state's records into the JSON that Bitbucket Cloud sends. The answers for pull
 * requests and issues are put together from the smaller ones for people and repositories, so the
 * same person or repository has the same ids and links wherever it appears. Each is built anew
 * from the record at the time of the call and changes nothing in the state. Most are checked with
 * satisfies against the published types, which catches a wrong member yet keeps the exact type of
 * the answer.
 */
import type { OpenApi } from '@coderabbitai/bitbucket/cloud'
import {
  type BitbucketPerson,
  fullNameOf,
  type Issue,
  type PullRequest,
  type Repository,
  uuidOf,
} from './bitbucket-state.ts'

export const repositoryUrl = (repository: Repository) => `https://bitbucket.org/${fullNameOf(repository)}`
export const pullRequestUrl = ({ repository, id }: PullRequest) => `${repositoryUrl(repository)}/pull-requests/${id}`
export const issueUrl = ({ repository, id }: Issue) => `${repositoryUrl(repository)}/issues/${id}`

/**
 * All is derived from the name, so people of the same name are one user: 'ada' gives the account
 * id '557058:ada' and the display name 'Ada'. The name must not be empty, as its first letter is
 * read.
 */
export const userAnswer = ({ name }: BitbucketPerson) =>
  ({
    // The description knows only the base type of a user.
    type: 'user' as 'account',
    uuid: uuidOf(name),
    account_id: `557058:${name}`,
    nickname: name,
    display_name: name[0]!.toUpperCase() + name.slice(1),
    links: { avatar: { href: `https://avatars.example.com/${name}` } },
  }) satisfies OpenApi.SchemaAccount

export const workspaceAnswer = (slug: string) => ({ type: 'workspace', uuid: uuidOf(slug), slug })

/** A repository as other records name it. The clone links come only when asked for. */
const repositoryRef = (repository: Repository, withCloneLinks = false) =>
  ({
    type: 'repository',
    uuid: uuidOf(fullNameOf(repository)),
    name: repository.name,
    full_name: fullNameOf(repository),
    links: {
      html: { href: repositoryUrl(repository) },
      clone: withCloneLinks
        ? [
            { name: 'https', href: `https://ada@bitbucket.org/${fullNameOf(repository)}.git` },
            { name: 'ssh', href: `git@bitbucket.org:${fullNameOf(repository)}.git` },
          ]
        : undefined,
    },
  }) satisfies OpenApi.SchemaRepository

/**
 * The full record, with its clone links. The parent is only a reference without them, and is
 * undefined for a repository that is no fork.
 */
export const repositoryAnswer = (repository: Repository) =>
  ({
    ...repositoryRef(repository, true),
    slug: repository.slug,
    workspace: workspaceAnswer(repository.workspace),
    parent: repository.parent && repositoryRef(repository.parent),
    mainbranch: { type: 'branch', name: 'main' },
  }) satisfies OpenApi.SchemaRepository

/** The description has no nulls, where the service sends them. */
const none = null as never

/**
 * The state keeps no one who closed a pull request, so the author is named for every state but
 * OPEN. A review other than 'approved' or 'changes_requested' gives a null state but still sets
 * the time of taking part, which is that of the last update.
 */
export function pullRequestAnswer(pullRequest: PullRequest, withCloneLinks = false) {
  // An undefined fork means that the branch lies in the repository itself. The default doesn't
  // replace null, so a null fork stays and the source's repository is sent as null.
  const { fork = pullRequest.repository, updatedAt } = pullRequest
  // An author among the reviewers is left out of the answer's reviewers but stays in its
  // participants, with the role PARTICIPANT and their review.
  const isAuthor = (person: BitbucketPerson) => person.name === pullRequest.author.name
  return {
    type: 'pullrequest',
    id: pullRequest.id,
    title: pullRequest.title,
    description: pullRequest.description,
    state: pullRequest.state,
    draft: pullRequest.isDraft,
    comment_count: 0,
    author: userAnswer(pullRequest.author),
    closed_by: pullRequest.state === 'OPEN' ? none : userAnswer(pullRequest.author),
    created_on: pullRequest.createdAt,
    updated_on: updatedAt,
    source: {
      branch: { name: pullRequest.branch },
      commit: { hash: pullRequest.headSha.slice(0, 12) },
      repository: fork ? repositoryRef(fork, withCloneLinks) : none,
    },
    destination: {
      branch: { name: pullRequest.baseBranch },
      commit: { hash: 'b'.repeat(12) },
      repository: repositoryRef(pullRequest.repository, withCloneLinks),
    },
    reviewers: pullRequest.reviewers.flatMap(({ person }) => (isAuthor(person) ? [] : userAnswer(person))),
    participants: pullRequest.reviewers.map(({ person, review }) => ({
      type: 'participant',
      user: userAnswer(person),
      role: isAuthor(person) ? 'PARTICIPANT' : 'REVIEWER',
      approved: review === 'approved',
      state: review === 'approved' || review === 'changes_requested' ? review : none,
      participated_on: review ? updatedAt : none,
    })),
    links: { html: { href: pullRequestUrl(pullRequest) } },
  } satisfies OpenApi.SchemaPullrequest
}

/**
 * An issue's one time, updatedAt, serves as that of its creation too. Without an assignee the
 * member is sent as null rather than left out.
 */
export const issueAnswer = (issue: Issue) =>
  ({
    type: 'issue',
    id: issue.id,
    title: issue.title,
    state: issue.state,
    reporter: userAnswer(issue.reporter),
    assignee: issue.assignee ? userAnswer(issue.assignee) : none,
    repository: repositoryRef(issue.repository),
    created_on: issue.updatedAt,
    updated_on: issue.updatedAt,
    votes: 0,
    content: { html: `<p>About ${issue.title}</p>` },
    links: { html: { href: issueUrl(issue) } },
  }) satisfies OpenApi.SchemaIssue
