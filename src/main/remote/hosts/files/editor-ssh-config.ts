import { chmod, mkdir, readFile, realpath, stat } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import { createKeyedQueue } from '#common/async/keyed-queue.ts'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import { defaultSshPort } from '#common/remote/connection-kinds.ts'
import { isMissing, unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { replaceFile } from '#backend/foundation/files/replace-file.ts'
import { parseSshConfigHosts } from '#backend/remote/ssh/config-hosts.ts'
import { quoteOptionPath } from '#backend/remote/ssh/known-hosts.ts'

// Editors reach a host by a name of the person's SSH configuration. Saved hosts that have none get one in a file of ours.

const writes = createKeyedQueue()

/** The hosts of this profile, for the person's SSH configuration to include. */
export const editorHostsFile = (dataDir: string): string => join(dataDir, 'ssh-hosts.conf')

/** Whether an alias of SSH is plain: it becomes an argument of the editor, too. */
const isPlainAlias = (alias: string | undefined): alias is string => /^[a-z\d][\w.-]*$/i.test(alias ?? '')

export const managedAliasOf = ({ id }: Pick<ConnectionConfig, 'id'>): string => `orvane-${id}`

/** The person's own name for the host, where it leads to the same account. */
export async function findEditorSshAlias(home: string, config: ConnectionConfig): Promise<string | undefined> {
  try {
    const text = (await unlessMissing(readFile(join(home, '.ssh', 'config'), 'utf8'))) ?? ''
    const { sshHost, sshUser, sshPort, sshIdentityFile } = config
    const entry = parseSshConfigHosts(text, home).find(({ configFragment: host }) => {
      // Whoever typed this very name as the address leaves the rest to the configuration.
      const isTyped = host.sshAlias === sshHost
      return (
        (isTyped || host.sshHost?.toLowerCase() === sshHost?.toLowerCase()) &&
        ((isTyped && !sshUser) || host.sshUser === sshUser) &&
        ((isTyped && !sshPort) || (host.sshPort ?? defaultSshPort) === (sshPort ?? defaultSshPort)) &&
        (!sshIdentityFile || (host.sshIdentityFile && resolve(host.sshIdentityFile) === resolve(sshIdentityFile))) &&
        isPlainAlias(host.sshAlias)
      )
    })
    return entry?.configFragment.sshAlias
  } catch {
    return undefined
  }
}

const beginOf = (id: string) => `# orvane:begin ${id}`
const endOf = (id: string) => `# orvane:end ${id}`

export function renderEditorSshBlock(config: ConnectionConfig): string {
  const { id, type, sshHost, sshUser, sshPort, sshIdentityFile, knownHostsPath } = config
  if (type !== 'ssh' || !sshHost) {
    throw new Error(`editor-ssh-config: connection '${id}' has no resolvable SSH host to render`)
  }
  return [
    beginOf(id),
    `Host ${managedAliasOf(config)}`,
    `  HostName ${sshHost.replaceAll('%', '%%')}`,
    // A line with a word too many would keep ssh from reading any of the person's configuration.
    ...(sshUser ? [`  User "${sshUser}"`] : []),
    ...(sshPort ? [`  Port ${sshPort}`] : []),
    ...(sshIdentityFile ? [`  IdentityFile ${quoteOptionPath(sshIdentityFile)}`, '  IdentitiesOnly yes'] : []),
    ...(sshHost.includes(':') ? ['  AddressFamily inet6'] : []),
    ...(knownHostsPath
      ? [
          `  UserKnownHostsFile ${quoteOptionPath(knownHostsPath)}`,
          '  GlobalKnownHostsFile none',
          '  StrictHostKeyChecking yes',
        ]
      : ['  StrictHostKeyChecking accept-new']),
    endOf(id),
  ].join('\n')
}

/** Puts the connection's block in the place of an older one. Without `block`, it only goes. */
export function replaceEditorSshBlock(path: string, id: string, block?: string): Promise<void> {
  return writes.run(path, async () => {
    const before = (await unlessMissing(readFile(path, 'utf8'))) ?? ''
    const lines = before.split('\n')
    const start = lines.indexOf(beginOf(id))
    const end = lines.indexOf(endOf(id), start)
    if (start !== -1 && end !== -1) lines.splice(start, end - start + 1)
    const rest = lines.join('\n').trim()
    const after = [rest, block].filter(Boolean).join('\n\n')
    if (after === before.trim()) return
    await replaceFile(path, after && `${after}\n`, 0o600)
  })
}

const includeNote = '# Orvane: lets editors reach SSH environments Orvane manages (safe to remove).'

/** Lets the person's SSH configuration know the hosts of that file. What stands there stays as it is. */
export function ensureEditorSshInclude(home: string, includePath: string): Promise<'present' | 'added'> {
  const path = join(home, '.ssh', 'config')
  return writes.run(path, async () => {
    // As bytes: comments of an old configuration may be in another encoding.
    const before = await unlessMissing(readFile(path))
    const include = `Include "${includePath}"`
    if (
      before
        ?.toString()
        .split(/\r?\n/)
        .some((line) => line.trim() === include)
    )
      return 'present'
    await mkdir(dirname(path), { recursive: true, mode: 0o700 })
    // A linked configuration stays linked.
    const target = await realpath(path).catch((err: unknown) => {
      if (isMissing(err)) return path
      throw err
    })
    const mode = before === undefined ? 0o600 : (await stat(target)).mode & 0o777
    const added = Buffer.from(`${includeNote}\n${include}\n\n`)
    await replaceFile(target, Buffer.concat([added, before ?? Buffer.of()]), mode)
    // The file was made under the process's own mask.
    await chmod(target, mode).catch(() => {})
    return 'added'
  })
}
