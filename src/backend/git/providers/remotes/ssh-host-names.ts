import { runChild } from '#backend/foundation/processes/child-run.ts'

const timeoutMs = 3000

async function readHostName(alias: string): Promise<string> {
  const { stdout } = await runChild('ssh', ['-G', '--', alias], { timeoutMs })
  return /^hostname (\S+)/m.exec(stdout.toString())?.[1] ?? alias
}

/**
 * People with several accounts on a git host give it a name for each in their SSH configuration, such as `github.com-work`.
 * What that says is asked once for each name.
 */
export function createSshHostNames() {
  const known = new Map<string, Promise<string>>()
  return async (aliases: readonly string[]): Promise<ReadonlyMap<string, string>> =>
    new Map(
      await Promise.all(
        aliases.map(async (alias) => [alias, await known.getOrInsertComputed(alias, readHostName)] as const),
      ),
    )
}
