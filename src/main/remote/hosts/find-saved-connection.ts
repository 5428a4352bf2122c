/*
 * Looks up the one saved connection that a target means, by the target's kind: an id is compared
 * exactly, while WSL and SSH targets filter the list and count only if a single connection is
 * left.
 */
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import { defaultSshPort } from '#common/remote/connection-kinds.ts'
import type { ConnectionTarget } from '#common/records/connection-target.ts'
import { isSameText } from '#common/text/compare-text.ts'

/** The saved connection that a link or another program means. Nothing where several could be meant. */
export function findSavedConnection(
  target: ConnectionTarget,
  saved: readonly ConnectionConfig[],
): ConnectionConfig | undefined {
  switch (target.kind) {
    case 'id':
      return saved.find(({ id }) => id === target.id)
    case 'wsl':
      return onlyOne(saved.filter(({ type, wslDistro }) => type === 'wsl' && isSameText(wslDistro, target.distro)))
    case 'ssh': {
      const { host, user, port } = target
      const isNamed = ({ sshHost, sshAlias }: ConnectionConfig) => host === sshHost || host === sshAlias
      // A user or port that the target leaves out rules nothing out. A saved connection without a
      // user fits any user, and one without a port is compared as if it had the default one.
      const candidates = saved.filter(
        (config) =>
          config.type === 'ssh' &&
          (isNamed(config) || isSameText(config.sshHost, host)) &&
          (!user || !config.sshUser || user === config.sshUser) &&
          (!port || port === (config.sshPort ?? defaultSshPort)),
      )
      // If one candidate has exactly this host or alias and another fits only through
      // `isSameText`, the first call gives nothing and the second picks the exact one. Two exact
      // ones still give nothing.
      return onlyOne(candidates) ?? onlyOne(candidates.filter(isNamed))
    }
    default:
      return undefined
  }
}

const onlyOne = <Item>(items: readonly Item[]) => (items.length === 1 ? items[0] : undefined)
