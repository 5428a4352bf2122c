/*
 * Picks the forks out of a list of untrusted locations and renders, for each one, a paragraph and
 * a list of what its code would run. Fork names, file names and commands pass through showHidden
 * before they reach the page, while the labels come from a fixed table. The title of the trust
 * notice and the list sent for trust use the same filter, so they agree with this question on what
 * a fork is.
 */
import type { UntrustedFork, UntrustedLocation, WouldRunKind } from '#common/git/error-codes.ts'
import { showHidden } from '#common/text/hidden-characters.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './fork-question.module.css'

/**
 * Typed as a full Record, so a new WouldRunKind without a label fails to compile.
 */
const kindLabels: Record<WouldRunKind, PlainMessageKey> = {
  'mcp-servers': 'repo.trust.runs.mcpServers',
  'agent-settings': 'repo.trust.runs.agentSettings',
  plugins: 'repo.trust.runs.plugins',
  'git-hooks': 'repo.trust.runs.gitHooks',
  setup: 'repo.trust.runs.setup',
}

export const findForks = (locations: readonly UntrustedLocation[]): UntrustedFork[] =>
  locations.filter((location) => location.kind === 'fork')

/** What somebody else's code would start before anybody is asked. Nothing for places of the person's own. */
export function ForkQuestion({ locations }: { locations: readonly UntrustedLocation[] }) {
  const t = useTranslation()
  // Without forks this is an empty array, which renders nothing. A fork with an empty wouldRun
  // gets the other body text and no list.
  return findForks(locations).map(({ id, fork, wouldRun }) => (
    <div key={`${id} ${fork}`} className={styles.fork}>
      <p>
        {t(wouldRun.length > 0 ? 'repo.trust.fork.body' : 'repo.trust.fork.bodyNothing', { fork: showHidden(fork) })}
      </p>
      {wouldRun.length > 0 && (
        <ul>
          {wouldRun.map(({ file, what, commands }) => (
            <li key={`${what} ${file}`}>
              {t(kindLabels[what])}
              {file && <code>{showHidden(file)}</code>}
              {commands.map((command) => (
                <code key={command} className={styles.command}>
                  {showHidden(command)}
                </code>
              ))}
            </li>
          ))}
        </ul>
      )}
    </div>
  ))
}
