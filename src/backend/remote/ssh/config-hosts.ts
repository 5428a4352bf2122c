import { homedir } from 'node:os'
import { defaultSshPort } from '#common/remote/connection-kinds.ts'
import type { FoundMachine } from '#common/remote/remote-bridge.ts'

interface HostBlock {
  name: string
  host?: string
  user?: string
  port?: number
  identityFile?: string
}

/** The machines that the person's SSH configuration names. Patterns are left out. */
export function parseSshConfigHosts(text: string, home = homedir()): FoundMachine[] {
  const blocks: HostBlock[] = []
  for (const line of text.split(/\r?\n/)) {
    const [, keyword = '', text = ''] = /^(\w+)\s+(.+)$/.exec(line.trim()) ?? []
    const value = text.replace(/^"(.*)"$/, '$1')
    const block = blocks.at(-1)
    switch (keyword.toLowerCase()) {
      case 'host':
        blocks.push({ name: value.split(/\s+/, 1)[0]! })
        break
      case 'hostname':
        if (block) block.host = value
        break
      case 'user':
        if (block) block.user = value
        break
      case 'port':
        if (block && Number.isFinite(Number(value))) block.port = Number(value)
        break
      case 'identityfile':
        if (block) block.identityFile = value.replace(/^~/, () => home)
    }
  }
  return blocks.filter(({ name }) => !/[*?]/.test(name)).map(describeBlock)
}

function describeBlock({ name, host = name, user, port, identityFile }: HostBlock): FoundMachine {
  return {
    type: 'ssh',
    label: user ? `${user}@${host}` : host,
    ...(port !== undefined && port !== defaultSshPort && { detail: `port ${port}` }),
    configFragment: {
      type: 'ssh',
      name,
      sshHost: host,
      sshAlias: name,
      ...(user && { sshUser: user }),
      ...(port !== undefined && { sshPort: port }),
      ...(identityFile && { sshIdentityFile: identityFile }),
    },
  }
}
