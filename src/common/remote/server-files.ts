/**
 * What a server on another machine keeps in its folder, relative to it. The server itself, the scripts that install, start
 * and stop it, and those that clean up after it all use these names.
 */
export const serverFiles = {
  node: 'bin/node',
  windowsNode: 'bin/node.exe',
  orbiter: 'bin/orvane-orbiter',
  /** The server's program. Its full path in a command line is what identifies a process as this server. */
  entry: 'server/index.js',
  pages: 'ui',
  /** The pages' files of the installed build and of the one before it, a path a line. */
  pageList: '.ui.files',
  previousPageList: '.ui.previous-files',
  /** The installed version in one line, written last by an install. */
  version: 'VERSION',
  /** The folder with one file for each installed layer, named by its id. */
  layers: '.layers',
  installLock: '.install.lock',
  updateLock: '.update.lock',
  /** The server's data folder. */
  data: 'data',
  log: 'data/server.log',
  oldLog: 'data/server.old.log',
  pid: 'data/server.pid',
  port: 'data/server.port',
  /** The server's token. Only for its owner to read: whoever holds it may do everything. */
  token: 'data/server.token',
  host: 'data/server.host',
  /** A number that grows with what the server can store. It stays, so that no older build is put over newer data. */
  schema: 'data/server.schema',
  /** Empty flags: the server was stopped on purpose, makes room for another build, or is to end its agents, too. */
  stopped: 'data/server.stopped',
  replace: 'data/server.replace',
  endSessions: 'data/server.end-sessions',
  /** The pid of the server that is to stop, on Windows, which has no signals. */
  stopRequest: 'data/server.stop',
} as const

/** The server's folder, below the person's home folder. */
export const defaultServerDirName = '.orvane-server'

/** The exit code of a server that was to end its agents while some still run. */
export const agentsLeftExitCode = 3

/** Set to 1 for a server whose output is its log: it prints no secret, and tells by its files that it is ready. */
export const detachedServerVariable = 'ORVANE_DETACHED_SERVER'

/** The line with which a server says that it is ready: this word, a blank, and `{ port, token, host?, version? }`. */
export const announceMarker = 'ORVANE_SERVER_READY'
