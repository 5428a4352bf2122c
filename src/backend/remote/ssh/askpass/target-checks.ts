import { once } from '#common/collections/once.ts'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import type { RunSsh } from '../run-ssh.ts'
import { isProxied, isSettings, readSshSettings, settingOf } from '../ssh-settings.ts'
import { classifySshPrompt, type SshAccount } from './classify-prompt.ts'

/** The account whose password may be given out. */
export type SshTarget = Pick<ConnectionConfig, 'sshHost' | 'sshUser' | 'sshPort' | 'sshAlias'>

export interface TargetChecks {
  /**
   * Whether a question is about the connection's own account, and not about that of a host on the way there. Clients
   * before OpenSSH 8.5 don't say whose password a server asks for.
   */
  isOwnAccount(account: SshAccount | undefined): Promise<boolean | 'unknown'>
  /** Whether a question asks for the password of the connection's own account. */
  asksOwnPassword(prompt: string, hint: string | undefined): Promise<boolean | 'unknown'>
}

interface TargetAccount extends SshAccount {
  /** The host's name in questions of ssh, which is the one under which its key is known. */
  askedAs: string
  proxied: boolean
}

export function createTargetChecks(target: SshTarget, exec: RunSsh): TargetChecks {
  const { sshHost = '', sshUser, sshPort, sshAlias } = target
  const readAccounts = once(async () => {
    const destinations = [sshHost, ...(sshAlias?.trim() ? [sshAlias] : [])]
    const accounts = await Promise.all(destinations.map(readAccount))
    // An alias that leads elsewhere is never dialled.
    const host = accounts[0]?.host
    return accounts.flatMap((account) => (account && account.host === host ? [account] : []))
  })

  async function readAccount(host: string): Promise<TargetAccount | undefined> {
    const destination = sshUser ? `${sshUser}@${host}` : host
    const settings = await readSshSettings([...(sshPort ? ['-p', String(sshPort)] : []), '--', destination], exec)
    if (!isSettings(settings)) return undefined
    const [user, name] = [settingOf(settings, 'user'), settingOf(settings, 'hostname')]
    if (!user || !name) return undefined
    const askedAs = (settingOf(settings, 'hostkeyalias') ?? name).toLowerCase()
    return { user, host: name.toLowerCase(), askedAs, proxied: isProxied(settings) }
  }

  const checks: TargetChecks = {
    async isOwnAccount(account) {
      const accounts = await readAccounts().catch(() => [])
      if (accounts.length === 0) return 'unknown'
      if (!account) return accounts.some(({ proxied }) => proxied) ? 'unknown' : true
      return accounts.some(({ user, askedAs }) => user === account.user && askedAs === account.host.toLowerCase())
    },
    async asksOwnPassword(prompt, hint) {
      const { kind, account } = classifySshPrompt(prompt, hint)
      return kind === 'password' && checks.isOwnAccount(account)
    },
  }
  return checks
}
