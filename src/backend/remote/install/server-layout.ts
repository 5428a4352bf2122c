import { defaultServerDirName, serverFiles } from '#common/remote/server-files.ts'
import { shellQuote } from '#common/text/shell-quote.ts'

/** The paths of a server on a POSIX host. Each is one word for its shell, whatever the home folder is called. */
export interface RemoteServerLayout {
  root: string
  dataDir: string
  nodeBin: string
  orbiter: string
  serverEntry: string
  logFile: string
  oldLogFile: string
  pidFile: string
  portFile: string
  tokenFile: string
  hostFile: string
  schemaFile: string
  stoppedFile: string
  replaceFile: string
  endSessionsFile: string
  versionFile: string
  layersDir: string
  lockFile: string
  updateLockFile: string
}

/** `root` is a quoted word for the shell already, see `rootWord`. */
export function remoteServerLayout(root: string): RemoteServerLayout {
  const at = (name: keyof typeof serverFiles) => `${root}/${serverFiles[name]}`
  return {
    root,
    dataDir: at('data'),
    nodeBin: at('node'),
    orbiter: at('orbiter'),
    serverEntry: at('entry'),
    logFile: at('log'),
    oldLogFile: at('oldLog'),
    pidFile: at('pid'),
    portFile: at('port'),
    tokenFile: at('token'),
    hostFile: at('host'),
    schemaFile: at('schema'),
    stoppedFile: at('stopped'),
    replaceFile: at('replace'),
    endSessionsFile: at('endSessions'),
    versionFile: at('version'),
    layersDir: at('layers'),
    lockFile: at('installLock'),
    updateLockFile: at('updateLock'),
  }
}

/** A word for the shell that names a folder below the home folder. The folder's name may have `~/` before it. */
export const rootWord = (dirName: string): string => `"$HOME"/${shellQuote(dirName.replace(/^~\//, ''))}`

export interface RemoteRootOptions {
  /** The folder of the server, below the home folder. */
  remoteRoot?: string
}

export const remoteDaemonPaths = ({ remoteRoot = defaultServerDirName }: RemoteRootOptions = {}): RemoteServerLayout =>
  remoteServerLayout(rootWord(remoteRoot))
