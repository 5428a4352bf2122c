import { errorMessage } from '#common/text/error-message.ts'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import type { DialConfig } from './dial-config.ts'
import { runSsh, type RunSsh } from './run-ssh.ts'
import { isProxied, isSettings, readSshSettings, settingOf, type SshSettings } from './ssh-settings.ts'

export interface DialAliasOptions {
  exec?: RunSsh
  signal?: AbortSignal | undefined
  /** Whether a stored password answers the questions of this connection. */
  withPassword: boolean
}

/**
 * Looks for an alias in the person's SSH configuration that can be dialled in place of the address, so that its proxies
 * and keys count. The alias must still lead to the saved host, and must not do anything that a command of ours can't
 * bear. Never fails.
 */
export async function resolveDialAlias(
  config: ConnectionConfig,
  { exec = runSsh, signal, withPassword }: DialAliasOptions,
): Promise<DialConfig> {
  const alias = config.sshAlias?.trim()
  if (!alias || alias.startsWith('-')) return config
  const keepAddress = (reason: string): DialConfig => {
    console.error(`[ssh:link] ${alias} is not dialled by its alias: ${reason}`)
    return config
  }
  try {
    const settings = await readSshSettings(['--', alias], exec, signal)
    if (!isSettings(settings)) return keepAddress(`ssh -G exited ${settings.exitCode}`)
    const hostname = settingOf(settings, 'hostname')
    if (hostname?.toLowerCase() !== config.sshHost?.toLowerCase())
      return keepAddress(`it resolves to ${hostname ?? 'nothing'}, not the saved host`)
    const proxied = isProxied(settings)
    const option = sessionChangingOption(settings, proxied)
    if (option) return keepAddress(`its ${option} option would change every Orvane session`)
    if (proxied && withPassword) return keepAddress('it goes through a proxy that would see the stored password prompt')
    return { ...config, sshDialHost: alias, sshDialProxied: proxied }
  } catch (err) {
    return keepAddress(errorMessage(err))
  }
}

/** Settings of an alias that our own options override. */
const overridden = new Set([
  'localforward',
  'remoteforward',
  'dynamicforward',
  'remotecommand',
  'requesttty',
  'localcommand',
])

/**
 * The first setting of an alias that would disturb our commands. Where the alias is the only way to the host, settings
 * that our options override are allowed.
 */
export function sessionChangingOption(settings: SshSettings, isOnlyWay = false): string | undefined {
  const valueOf = (keyword: string) => settingOf(settings, keyword)?.toLowerCase()
  const rules: readonly (readonly [keyword: string, applies: (value: string) => boolean])[] = [
    ['localforward', () => true],
    ['remoteforward', () => true],
    ['dynamicforward', () => true],
    ['remotecommand', (value) => value !== 'none'],
    ['requesttty', (value) => value === 'force'],
    ['sessiontype', (value) => value !== 'default'],
    ['stdinnull', (value) => value === 'yes'],
    ['forkafterauthentication', (value) => value === 'yes'],
    ['localcommand', () => valueOf('permitlocalcommand') === 'yes'],
  ]
  return rules.find(([keyword, applies]) => {
    const value = valueOf(keyword)
    return value !== undefined && applies(value) && !(isOnlyWay && overridden.has(keyword))
  })?.[0]
}
