/*
 * Turns the picked Jira Server project into a plain record, and such a record back into a
 * narrowing. Both ways depend on the provider's connections: storing notes the token that serves
 * the project's address, and restoring accepts the record only while that token still belongs to a
 * connection serving the same address.
 */
import { recordOf, textOf } from '#common/json/read.ts'
import { installationKey } from '#common/providers/addresses/base-urls.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import { providerReadConnections } from '#ui/foundation/providers/connections.ts'
import { noNarrowing, pickedJiraProject, type TrackerNarrowing } from './tracker-projects.ts'

const serves = ({ installation }: { installation?: string }, address: string) =>
  installationKey('jiraServer', installation) === installationKey('jiraServer', address)

/** The chosen project of a Jira Server, with the connection that listed it. */
export function storeNarrowing(narrowing: TrackerNarrowing, provider: ProviderSummary): unknown {
  const choice = pickedJiraProject(narrowing)
  const installation = choice?.installation
  const connection =
    installation && providerReadConnections(provider).find((connected) => serves(connected, installation))
  // Null when nothing is picked, when the choice has no installation, or when no connection serves
  // its address.
  return connection ? { version: 1, choice, installation, tokenId: connection.tokenId } : null
}

/** Another connection may see other projects, so it begins with all of them. */
export function restoreNarrowing(stored: unknown, { connected, connections, id }: ProviderSummary): TrackerNarrowing {
  const record = recordOf(stored)
  if (!connected || id !== 'jiraServer' || record?.version !== 1) return noNarrowing
  const choice = recordOf(record.choice)
  const [project, org, installation] = [choice?.project, choice?.org, choice?.installation].map(textOf)
  // Exactly one connection may carry the stored token id; with none or several, the list starts
  // without a narrowing.
  const [connection, ...others] = connections.filter(({ tokenId }) => tokenId === record.tokenId)
  // Without the first check, two missing addresses would count as equal.
  const isSame = installation !== undefined && installation === record.installation
  if (!project || !org || !isSame || !connection || others.length > 0 || !serves(connection, installation))
    return noNarrowing
  return { ...noNarrowing, filter: { project, org, installation }, jiraProjectPicked: true }
}
