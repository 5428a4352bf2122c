/*
 * Checks how issues become notes for an agent and how reading them copes with a failing host.
 * Plain objects and a stub reader stand in for the providers, so no test touches the network.
 */
import { expect, test } from 'vitest'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderIssue } from '#common/providers/rows.ts'
import { buildIssueNotes, readIssuesForLaunch, type IssueRead } from './issue-notes.ts'
import { resolveLink } from './launch-links.ts'

const issueAt = (url: string, description: string) =>
  ({ url, description, identifier: '7', title: 'Slow' }) as ProviderIssue
const read = (url: string, description: string, provider: ProviderId = 'github'): IssueRead => ({
  link: { ...resolveLink({ url }), provider },
  issue: issueAt(url, description),
})
const shop = (number: number) => `https://github.com/ada/shop/issues/${number}`

test('an issue gives one note, under its plain address', () => {
  const board = 'https://jira.example.com/secure/RapidBoard.jspa?selectedIssue=SHOP-7'
  // Four reads give two notes. The first two share an address once query and hash are gone, the
  // third has a blank description, and the Jira address keeps its query because `selectedIssue`
  // tells which issue is meant.
  const notes = buildIssueNotes([
    read(`${shop(7)}?a=1#top`, 'It is slow'),
    read(shop(7), 'Again'),
    read(shop(8), ' \n'),
    read(board, 'x', 'jiraServer'),
  ])
  expect(notes.map(({ note }) => note.content)).toEqual([`URL: ${shop(7)}\n\nIt is slow`, `URL: ${board}\n\nx`])
  expect(notes[0]!.note.title).toBe('Issue 7: Slow')
})

test('long descriptions are cut between characters, and share one budget', () => {
  // The leading `a` takes one byte and each emoji four, so a cut at 32,768 bytes would fall inside
  // an emoji: at most 1 + 4 × 8,191 = 32,765 bytes fit.
  const contents = buildIssueNotes([1, 2, 3, 4].map((number) => read(shop(number), `a${'😀'.repeat(20_000)}`))).map(
    ({ note }) => note.content,
  )
  expect(contents.every((content) => content.isWellFormed() && content.includes('was cut here'))).toBe(true)
  expect(contents.map((content) => Buffer.byteLength(content) > 30_000)).toEqual([true, true, true, false])
})

test('a host that fails gives the known copy, or its error, and never fails the launch', async () => {
  const error = new Error('down')
  const readIssueForLaunch = async (_provider: ProviderId, url: string, options?: { cachedOnly?: boolean }) => {
    if (!options?.cachedOnly) throw error
    return url === shop(1) ? issueAt(url, 'Known') : undefined
  }
  const links = [shop(1), shop(2), 'https://example.com'].map((url) => resolveLink({ url }))
  const parts = { provider: { readIssueForLaunch }, linkSnapshots: { nextIssueReadGeneration: () => 1 } }
  // The third link is missing because it isn't an issue. Neither result has a read generation,
  // which only a successful fresh read adds.
  expect(await readIssuesForLaunch(parts, links)).toEqual([
    { link: links[0], issue: issueAt(shop(1), 'Known') },
    { link: links[1], issue: null, error },
  ])
})
