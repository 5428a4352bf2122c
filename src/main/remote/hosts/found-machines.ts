/*
 * Lists WSL distributions or the hosts of the SSH config, and leaves out those that a saved
 * connection covers already, by server key or by alias.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { serverKey, type ConnectionConfig } from '#common/remote/connection-config.ts'
import type { FoundMachine } from '#common/remote/remote-bridge.ts'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { listWslDistros } from '#backend/remote/connect/wsl/wsl-distros.ts'
import { parseSshConfigHosts } from '#backend/remote/ssh/config-hosts.ts'

/** What the person could connect to, and has not saved yet. */
export async function listFoundMachines(
  kind: FoundMachine['type'],
  { home, saved }: { home: string; saved: () => readonly ConnectionConfig[] },
): Promise<FoundMachine[]> {
  const found: FoundMachine[] = kind === 'wsl' ? await listDistros() : await listSshHosts(home)
  // Read after the listing has finished, so that a connection saved in the meantime is left out
  // too.
  const known = saved()
  const [aliases, servers] = [new Set(known.map(({ sshAlias }) => sshAlias)), new Set(known.map(serverKey))]
  // Saved connections without an alias put `undefined` into `aliases`. The check for an alias
  // comes first, so that they don't hide found machines that have none either.
  return found.filter(
    ({ configFragment }) =>
      !servers.has(serverKey(configFragment)) && !(configFragment.sshAlias && aliases.has(configFragment.sshAlias)),
  )
}

const listDistros = async () => (process.platform === 'win32' ? listWslDistros() : [])

async function listSshHosts(home: string): Promise<FoundMachine[]> {
  // A missing config file counts as an empty one; other read errors reach the caller.
  const text = await unlessMissing(readFile(join(home, '.ssh', 'config'), 'utf8'))
  return parseSshConfigHosts(text ?? '', home)
}
