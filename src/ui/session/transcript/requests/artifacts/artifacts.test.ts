/*
 * Checks the English texts for artifact calls: rows, approval cards, rejections and the published
 * name. The card and the rejection are tested from the same input, which shows that they agree on
 * when approval is needed. The inputs combine fields that compete, such as an address and a file,
 * to fix which one wins.
 */
import { expect, test } from 'vitest'
import type { PublishAction } from '#common/agents/artifact-input.ts'
import { translateToEnglish as t } from '#contract/messages/translator.ts'
import type { ArtifactCall } from '#ui/session/transcript/stream/entries.ts'
import { artifactApprovalCard, artifactRejectionText, artifactRowText, publishedName } from './artifact-text.ts'

const url = 'https://example.com/a'

// The first case has a comments call with a `deleted` result and expects the comments wording. The
// second has no address in its input, so the one shown must come from the result.
test.each<{ artifact: ArtifactCall; known?: string; row: string }>([
  {
    artifact: { toolName: 'ArtifactComments', input: { action: 'read', url }, result: { kind: 'deleted', url } },
    row: `Read comments ${url}`,
  },
  {
    artifact: { toolName: 'Artifact', input: { action: 'open' }, result: { kind: 'deleted', url } },
    row: `Deleted ${url}`,
  },
  { artifact: { toolName: 'Artifact', input: { action: 'list', url }, result: null }, row: 'Listed artifacts' },
  {
    artifact: { toolName: 'Artifact', input: { action: 'pin', url }, result: null },
    known: 'Prices',
    row: 'Pinned artifact Prices',
  },
])('a call reads "$row"', ({ artifact, known, row }) => {
  const { verb, detail } = artifactRowText(t, { artifact }, known)
  // A list has no detail, and the filter keeps a trailing space out of the joined text.
  expect([verb, detail].filter(Boolean).join(' ')).toBe(row)
})

test.each<{ input: PublishAction; known?: string; card: string | null; rejection: string | null }>([
  {
    input: { action: 'delete', url, assetId: 'logo.png' },
    card: `danger: Delete a file of ${url}? logo.png`,
    rejection: `You didn’t let the agent delete a file of ${url}.`,
  },
  {
    input: { action: 'delete', url },
    known: 'Prices',
    card: 'danger: Delete this artifact? Prices',
    rejection: 'You didn’t let the agent delete Prices.',
  },
  {
    input: { action: 'publish', typeUrl: url },
    card: 'warning: Publish “New artifact”?',
    rejection: 'You didn’t let the agent publish New artifact.',
  },
  {
    input: { action: 'publish', url, filePath: '/a/prices.html' },
    card: `warning: Publish a new version? ${url}`,
    rejection: `You didn’t let the agent publish ${url}.`,
  },
  {
    input: { action: 'publish', filePath: '/a/prices.html' },
    card: 'warning: Publish this artifact? prices.html',
    rejection: 'You didn’t let the agent publish prices.html.',
  },
  {
    input: { action: 'publish', url, assetCount: 3 },
    card: `warning: Upload files (3) to ${url}? ${url}`,
    rejection: `You didn’t let the agent upload files (3) to ${url}.`,
  },
  { input: { action: 'read', url }, card: null, rejection: null },
])('$input.action asks "$card"', ({ input, known, card, rejection }) => {
  const asked = artifactApprovalCard(t, input, known)
  // `asked &&` lets a null card through to be compared as null. The body isn't part of the
  // compared text.
  expect(asked && [`${asked.tone}: ${asked.header}`, asked.main].filter(Boolean).join(' ')).toBe(card)
  expect(artifactRejectionText(t, input, known)).toBe(rejection)
})

test('what is published is named after its file', () => {
  // The path has backslashes, so this also covers file names from Windows, and the file must win
  // over the address.
  expect(publishedName(t, { action: 'publish', filePath: 'C:\\a\\prices.html', url })).toBe('prices.html')
})
