/*
 * Picks the brand mark for a provider id and passes the remaining props on to it.
 */
import type { ProviderId } from '#common/providers/provider-ids.ts'
import {
  AsanaMark,
  AzureDevOpsMark,
  BitbucketMark,
  GitHubMark,
  GitLabMark,
  JiraMark,
  LinearMark,
  TrelloMark,
  type Mark,
  type MarkProps,
} from './brand-marks.tsx'

/**
 * Keyed by ProviderId, so the compiler demands an entry for each new provider and the lookup needs
 * no fallback. Server and self-hosted variants share their product's mark.
 */
const marks: Record<ProviderId, Mark> = {
  azure: AzureDevOpsMark,
  azureDevopsServer: AzureDevOpsMark,
  bitbucket: BitbucketMark,
  bitbucketServer: BitbucketMark,
  github: GitHubMark,
  githubEnterprise: GitHubMark,
  gitlab: GitLabMark,
  gitlabSelfHosted: GitLabMark,
  jira: JiraMark,
  jiraServer: JiraMark,
  linear: LinearMark,
  trello: TrelloMark,
  asana: AsanaMark,
}

/** The mark of a git host or tracker. */
export function ProviderMark({ providerId, ...props }: MarkProps & { providerId: ProviderId }) {
  const Brand = marks[providerId]
  return <Brand {...props} />
}
