import { request } from 'node:http'
import { connect, isIP } from 'node:net'
import { connect as connectSecurely } from 'node:tls'
import { runExecFile } from '#backend/foundation/processes/run-program.ts'
import { parseGitUrl } from '#backend/git/records/git-url.ts'

/** Where a remote's address leads; nothing for a folder. */
export interface GitHost {
  /** Names the host, alike for all addresses on it. */
  key: string
  name: string
  protocol: 'http' | 'https' | 'ssh' | 'git'
  port: number | undefined
}

const defaultPorts = { http: 80, https: 443, ssh: 22, git: 9418 }

export function gitHostOf(address: string): GitHost | undefined {
  const { scheme, domain } = parseGitUrl(address)
  const protocol = scheme === '' ? 'ssh' : /^(https?|ssh|git):\/\/$/.exec(scheme)?.[1]
  if (!domain || protocol === undefined) return undefined
  const port = Number(/^[a-z]+:\/\/(?:[^/]*@)?[^/]*:(\d+)(?:\/|$)/i.exec(address)?.[1]) || undefined
  const name = domain.replace(/:\d+$/, '')
  return { key: `${protocol} ${name} ${port ?? ''}`, name, protocol: protocol as GitHost['protocol'], port }
}

/** `silent`: it takes connections and says nothing, or doesn't even refuse them. A refusal of any kind is an answer. */
export type HostAnswer = 'answers' | 'silent' | 'unknown'

/** Asks the host itself. Through a proxy or a jump server only git can tell. */
export async function probeHost(host: GitHost, limitMs: number): Promise<HostAnswer> {
  const target = host.protocol === 'ssh' ? await resolveSshHost(host) : { host: host.name, port: host.port }
  if (!target) return 'unknown'
  const place = { host: target.host.replace(/^\[|\]$/g, ''), port: target.port ?? defaultPorts[host.protocol] }
  return new Promise((resolve) => {
    const end = (answer: HostAnswer) => {
      clearTimeout(timer)
      connection.destroy()
      resolve(answer)
    }
    const answered = () => end('answers')
    const connection = begin(host.protocol, place, answered).on('error', answered)
    const timer = setTimeout(end, limitMs, 'silent')
  })
}

/** For a repository without a name. It begins with its length. */
const emptyQuestion = '0016git-upload-pack /\0'

interface Place {
  host: string
  port: number
}

function begin(protocol: GitHost['protocol'], place: Place, answered: () => void) {
  if (protocol === 'http') return request({ ...place, method: 'HEAD', agent: false }, answered).end()
  // Whether its certificate is good is for git to say.
  if (protocol === 'https') {
    // The name of a machine that is known by its address alone can't be told, and Node.js refuses to.
    const servername = isIP(place.host) ? '' : place.host
    return connectSecurely({ ...place, servername, rejectUnauthorized: false }, answered)
  }
  // An SSH server speaks first.
  if (protocol === 'ssh') return connect(place).once('data', answered)
  // Git's own server speaks when it is asked, and hangs up where there is no such repository.
  const asked = connect(place, () => asked.write(emptyQuestion))
  return asked.once('data', answered).once('close', answered)
}

/** The person's own settings may call it otherwise, or lead there through another machine. */
async function resolveSshHost({
  name,
  port,
}: GitHost): Promise<{ host: string; port: number | undefined } | undefined> {
  const args = ['-G', ...(port ? ['-p', String(port)] : []), '--', name]
  const { stdout } = await runExecFile('ssh', args, 5_000)
  const read = (setting: string) => new RegExp(`^${setting} (.+)$`, 'm').exec(stdout)?.[1]
  const [host, isDirect] = [read('hostname'), !read('proxycommand') && !read('proxyjump')]
  return host && isDirect ? { host, port: Number(read('port')) || undefined } : undefined
}
