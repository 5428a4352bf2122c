import { once } from '#common/collections/once.ts'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import type { RunSsh } from '../run-ssh.ts'
import { isProxied, isSettings, readSshSettings, settingOf } from '../ssh-settings.ts'
import { classifySshPrompt, type SshAccount } from './classify-prompt.ts'

/** Whose password may be given out. */
export type SshTarget = Pick<ConnectionConfig, 'sshHost' | 'sshUser' | 'sshPort' | 'sshAlias'>

export interface TargetChecks {
  /**
   * Whether this is the connection's own account, and not that of a host on the way there. Clients before OpenSSH 8.5
   * don't say whose password a server asks for.
   */
  isOwnAccount(account: SshAccount | undefined): Promise<boolean | 'unknown'>
  /** Whether the question is for the password of that account. */
  asksOwnPassword(prompt: string, hint: string | undefined): Promise<boolean | 'unknown'>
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

  async function readAccount(host: string): Promise<(SshAccount & { proxied: boolean }) | undefined> {
    const destination = sshUser ? `${sshUser}@${host}` : host
    const settings = await readSshSettings([...(sshPort ? ['-p', String(sshPort)] : []), '--', destination], exec)
    if (!isSettings(settings)) return undefined
    const [user, name] = [settingOf(settings, 'user'), settingOf(settings, 'hostname')]
    return user && name ? { user, host: name.toLowerCase(), proxied: isProxied(settings) } : undefined
  }

  const checks: TargetChecks = {
    async isOwnAccount(account) {
      const accounts = await readAccounts().catch(() => [])
      if (accounts.length === 0) return 'unknown'
      if (!account) return accounts.some(({ proxied }) => proxied) ? 'unknown' : true
      return accounts.some(({ user, host }) => user === account.user && host === account.host.toLowerCase())
    },
    async asksOwnPassword(prompt, hint) {
      const { kind, account } = classifySshPrompt(prompt, hint)
      return kind === 'password' && checks.isOwnAccount(account)
    },
  }
  return checks
}
