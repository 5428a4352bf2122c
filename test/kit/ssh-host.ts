import { execFileSync } from 'node:child_process'
import { chmodSync, chownSync, globSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { readProcessTable } from '#backend/foundation/processes/process-table.ts'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import { findFreePort } from '#backend/remote/ssh/forward/wait-for-port.ts'
import { temporaryFolder, writeFiles } from './folders.ts'
import { endProcessesNaming, startProgram } from './processes.ts'
import { missingProgram } from './system-programs.ts'

/** Why tests with an SSH host are skipped here, or nothing. */
export const missingSshHost = (): string | undefined =>
  process.platform === 'linux'
    ? (missingProgram('ssh') ??
      missingProgram('sshd') ??
      missingProgram('nss-wrapper') ??
      missingProgram('pam-wrapper'))
    : 'the account of the host needs Linux'

/** A machine in small: the system's own SSH server, with one account whose password and home only it knows. */
export interface SshHost extends AsyncDisposable {
  readonly user: string
  readonly password: string
  /** The account's home folder. */
  readonly home: string
  /** Leads there, and accepts its host key alone. */
  readonly config: ConnectionConfig
  /** Lines for a file of known hosts. */
  readonly hostKeys: string
  /** A folder that ssh takes for the person's home, in place of the real one. */
  readonly clientHome: string
  readonly clientEnv: Readonly<
    Record<'LD_PRELOAD' | 'NSS_WRAPPER_PASSWD' | 'NSS_WRAPPER_GROUP' | 'XDG_RUNTIME_DIR', string>
  >
  /** How often somebody signed in so far, and how often with something wrong. */
  signIns(): { accepted: number; failed: number }
  /** A file of the account's, by its name in the home folder. */
  write(name: string, content: string | Uint8Array, mode?: number): void
  /** Lets the owner of this key in, and nobody else without a password. */
  authorize(publicKeyFile: string): void
  /** What runs there for the account. */
  listProcesses(): HostProcess[]
  /** The SSH clients that got `clientEnv`. */
  listClients(): HostProcess[]
  /** Breaks every connection, and answers none until `restart`. What runs detached goes on. */
  drop(): Promise<void>
  /** Lets nothing through the present connections any more, and tells neither side. New ones are answered. */
  fallSilent(): Promise<void>
  restart(): Promise<void>
}

export interface HostProcess {
  pid: number
  command: string
}

export interface SshHostOptions {
  /** How it asks for the password. */
  asks?: 'password' | 'keyboard-interactive' | 'nothing'
  /** Further lines of the server's configuration. */
  settings?: string[]
  /** Default: true. */
  hasSftp?: boolean
  /** Default: `tester`. */
  homeName?: string
  /** The account's shell. Default: `/bin/sh`. */
  shell?: string
}

const user = 'tester'
const password = 'open sesame'
/** Nobody's on any system that we know. The server serves the one who runs it, and root would need a whole system. */
const strangerUid = 64_011

export async function startSshHost({
  asks = 'password',
  settings = [],
  hasSftp = true,
  homeName = user,
  shell = '/bin/sh',
}: SshHostOptions = {}): Promise<SshHost> {
  const folder = temporaryFolder()
  const at = (...names: string[]) => join(folder.path, ...names)
  const ownUid = process.getuid!()
  const uid = ownUid === 0 ? strangerUid : ownUid
  const [home, clientHome] = [at(homeName), at('client')]
  mkdirSync(join(home, '.ssh'), { recursive: true, mode: 0o700 })
  mkdirSync(join(clientHome, '.ssh'), { recursive: true, mode: 0o700 })
  const port = await findFreePort()

  const matrix = `${globSync('/usr/lib{,64}{,/*}/pam_wrapper/pam_matrix.so')[0]} passdb=${at('passwords')}`
  const service = ['auth', 'account', 'session', 'password'].map((kind) => `${kind} required ${matrix}\n`).join('')
  const group = `own:x:${uid}:\nroot:x:0:\n`
  writeFiles(folder.path, {
    passwd: `${user}:x:${uid}:${uid}:Tester:${home}:${shell}\n`,
    'client-passwd': `${ownUid === 0 ? 'root' : user}:x:${ownUid}:${ownUid}:Client:${clientHome}:/bin/sh\n`,
    group,
    passwords: `${user}:${password}:sshd\n`,
    'pam/sshd': service,
    'pam/other': service,
    'sshd.conf': [
      ...settings,
      'ListenAddress 127.0.0.1',
      `Port ${port}`,
      `HostKey ${at('host-key')}`,
      'PidFile none',
      'StrictModes no',
      'UsePAM yes',
      `PasswordAuthentication ${asks === 'password' ? 'yes' : 'no'}`,
      `KbdInteractiveAuthentication ${asks === 'keyboard-interactive' ? 'yes' : 'no'}`,
      ...(hasSftp ? ['Subsystem sftp internal-sftp'] : []),
      'MaxStartups 100',
      '',
    ].join('\n'),
  })
  execFileSync('ssh-keygen', ['-q', '-t', 'ed25519', '-N', '', '-f', at('host-key')])
  const hostKeys = `[127.0.0.1]:${port} ${readFileSync(at('host-key.pub'), 'utf8')}`
  writeFiles(folder.path, { 'known-hosts': hostKeys })
  if (uid !== ownUid) {
    for (const path of ['', ...readdirSync(folder.path, { recursive: true, encoding: 'utf8' })]) {
      if (!path.startsWith('client')) chownSync(at(path), uid, uid)
    }
  }

  const startServer = async () => {
    const program = await startProgram({
      // The server starts itself anew for each connection, and wants to know where it lies.
      command: '/usr/sbin/sshd',
      args: ['-D', '-e', '-f', at('sshd.conf')],
      cwd: folder.path,
      uid,
      env: {
        LD_PRELOAD: 'libnss_wrapper.so:libpam_wrapper.so',
        NSS_WRAPPER_PASSWD: at('passwd'),
        NSS_WRAPPER_GROUP: at('group'),
        PAM_WRAPPER: '1',
        PAM_WRAPPER_SERVICE_DIR: at('pam'),
      },
    })
    await program.waitForOutput(/Server listening on/)
    return program
  }
  let server = await startServer()
  let earlierOutput = ''

  /**
   * Ends the server. Each connection has processes of its own, which leave the server's group, and may be starting the
   * next. So all are halted before any is killed.
   */
  async function halt() {
    const family = new Set([server.pid])
    for (let known = 0; known < family.size;) {
      known = family.size
      for (const pid of family) signal(pid, 'SIGSTOP')
      const connections = (await readProcessTable()).filter(({ args }) => /^\S*sshd\b/.test(args))
      // A set also hands out what is added meanwhile.
      for (const parent of family) for (const { pid, ppid } of connections) if (ppid === parent) family.add(pid)
    }
    return family
  }

  async function drop() {
    const family = await halt()
    earlierOutput += server.output
    for (const pid of family) signal(pid, 'SIGKILL')
    await server.kill()
  }

  const write = (name: string, content: string | Uint8Array, mode = 0o600) => {
    const path = join(home, name)
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, content)
    chmodSync(path, mode)
    for (let each = path; each !== folder.path; each = dirname(each)) chownSync(each, uid, uid)
  }
  const count = (pattern: RegExp) => (earlierOutput + server.output).match(pattern)?.length ?? 0
  const listProcesses = (variable: string) =>
    readdirSync('/proc').flatMap((pid) => {
      try {
        const isOurs = readFileSync(`/proc/${pid}/environ`, 'utf8').split('\0').includes(variable)
        return isOurs
          ? [{ pid: Number(pid), command: readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ') }]
          : []
      } catch {
        return []
      }
    })

  return {
    user,
    password,
    home,
    clientHome,
    hostKeys,
    config: {
      id: 'test-host',
      name: 'Test host',
      type: 'ssh',
      sshHost: '127.0.0.1',
      sshUser: user,
      sshPort: port,
      knownHostsPath: at('known-hosts'),
    },
    clientEnv: {
      LD_PRELOAD: 'libnss_wrapper.so',
      NSS_WRAPPER_PASSWD: at('client-passwd'),
      NSS_WRAPPER_GROUP: at('group'),
      // Its sockets go with the host.
      XDG_RUNTIME_DIR: clientHome,
    },
    signIns: () => ({ accepted: count(/^Accepted /gm), failed: count(/^Failed (?!none)/gm) }),
    write,
    authorize: (publicKeyFile) => write('.ssh/authorized_keys', readFileSync(publicKeyFile)),
    listProcesses: () => listProcesses(`HOME=${home}`),
    listClients: () =>
      listProcesses(`NSS_WRAPPER_PASSWD=${at('client-passwd')}`).filter(({ command }) =>
        /^\S*(?:ssh|scp)\b/.test(command),
      ),
    drop,
    async fallSilent() {
      await halt()
      signal(server.pid, 'SIGCONT')
    },
    async restart() {
      server = await startServer()
    },
    async [Symbol.asyncDispose]() {
      await drop()
      endProcessesNaming(folder.path)
      folder.remove()
    },
  }
}

function signal(pid: number, name: NodeJS.Signals): void {
  try {
    process.kill(pid, name)
  } catch {
    // It ended with its connection.
  }
}
