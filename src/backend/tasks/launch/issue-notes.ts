/*
 * Fetches the issues linked to a launch and turns their descriptions into Markdown notes of
 * limited size. Reading and building are separate steps joined by `IssueRead`, so that a caller
 * can also store the issues or log the errors. Both steps keep the order of the links, which
 * decides who gets a share when a limit is reached.
 */
import { withTimeout } from '#common/async/cancellation.ts'
import { issueIdentity } from '#common/providers/addresses/link-keys.ts'
import { isGitHubProvider, type ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderIssue } from '#common/providers/rows.ts'
import { maxNoteBytes, maxNoteTitleBytes } from '../service/task-context-store.ts'
import type { ResolvedLink } from './launch-links.ts'
import type { LaunchParts } from './launch-parts.ts'

/**
 * How long a launch waits for an issue's text. With a slow host the agent starts without it, since it can read the
 * issue itself.
 */
const readBudgetMs = 8_000
const maxIssueReads = 10
const maxBytesPerIssue = 32_768
const maxBytesOfAllIssues = 98_304
const cutSuffix = '\n\n[The description was cut here. Open the address above for the rest.]'

/**
 * A null issue without an error means that the read gave nothing but didn't fail.
 */
export interface IssueRead {
  link: ResolvedLink & { provider: ProviderId }
  issue: ProviderIssue | null
  error?: unknown
  githubIssueReadGeneration?: number
}

export interface IssueNote {
  key: string
  provider: ProviderId
  note: { type: 'markdown'; title: string; content: string }
}

/** Reads the issues for a launch again, or takes the known copies where the host doesn't answer. Never fails. */
export function readIssuesForLaunch(
  {
    provider,
    linkSnapshots,
  }: Pick<LaunchParts, 'linkSnapshots'> & { provider: Pick<LaunchParts['provider'], 'readIssueForLaunch'> },
  links: readonly ResolvedLink[],
): Promise<IssueRead[]> {
  const issues = links.filter((link): link is IssueRead['link'] => link.kind === 'issue' && link.provider !== undefined)
  const reads = issues.slice(0, maxIssueReads).map(async (link): Promise<IssueRead> => {
    // The number is taken before the request starts, so it marks when the read began, not when it
    // ended. For other providers this is false, and spreading false adds no field.
    const fence = isGitHubProvider(link.provider) && {
      githubIssueReadGeneration: linkSnapshots.nextIssueReadGeneration(),
    }
    try {
      const read = provider.readIssueForLaunch(link.provider, link.url, { forceRefresh: true, requireAnswer: true })
      return { link, issue: (await withTimeout(read, readBudgetMs)) ?? null, ...fence }
    } catch (error) {
      // A known copy hides the error and carries no generation, since it isn't a fresh read. A
      // failure here counts as having no copy.
      const copy = await provider.readIssueForLaunch(link.provider, link.url, { cachedOnly: true }).catch(() => {})
      return copy ? { link, issue: copy } : { link, issue: null, error }
    }
  })
  return Promise.all(reads)
}

export function buildIssueNotes(reads: readonly IssueRead[]): IssueNote[] {
  const notes: IssueNote[] = []
  let budget = maxBytesOfAllIssues
  for (const { link, issue } of reads) {
    const description = issue?.description.trim()
    const url = issue && URL.parse(issue.url)
    if (!issue || !description || !url) continue
    const { provider } = link
    url.hash = ''
    // The query is dropped so that different spellings of an address give one key, except where it
    // names the issue itself.
    if (provider !== 'jiraServer' || !url.searchParams.has('selectedIssue')) url.search = ''

    const header = `URL: ${url.href}\n${issue.descriptionField ? `Field: ${issue.descriptionField}\n` : ''}\n`
    // Room for the suffix is set aside even when nothing is cut in the end, so header, text and
    // suffix together stay within a note's limit.
    const room = maxNoteBytes - Buffer.byteLength(header + cutSuffix)
    const key = issueIdentity(url.href, provider) ?? url.href
    // Skipping comes before the budget is charged, so a duplicate costs nothing and the first read
    // wins.
    if (room < 0 || notes.some((note) => note.key === key)) continue

    // No limit here can be negative, which the byte array in `cutToBytes` needs. With the budget
    // used up, the note still gives the address and the suffix.
    const kept = cutToBytes(description, Math.min(maxBytesPerIssue, budget, room))
    budget -= Buffer.byteLength(kept)
    const title = cutToBytes(`Issue ${issue.identifier}: ${issue.title}`, maxNoteTitleBytes)
    const content = header + kept + (kept === description ? '' : cutSuffix)
    notes.push({ key, provider, note: { type: 'markdown', title, content } })
  }
  return notes
}

/** Cuts a text to a length in bytes, without splitting a character. */
const cutToBytes = (text: string, maxBytes: number): string =>
  text.slice(0, new TextEncoder().encodeInto(text, new Uint8Array(maxBytes)).read)
