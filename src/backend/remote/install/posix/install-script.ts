import { shellQuote } from '#common/text/shell-quote.ts'
import type { ShippedLayer } from '#backend/remote/connection-resolver.ts'
import type { RemoteServerLayout } from '../server-layout.ts'
import { buildHeartbeatFragment, buildHeartbeatStopFragment, stageMarker } from '../stage-markers.ts'
import {
  buildLayerVerifyFragment,
  buildPruneFragment,
  buildUiPruneFragment,
  findSha256Fragment,
} from './layer-fragments.ts'
import { buildInstallLockFragment } from './lock-fragments.ts'
import {
  buildAnnounceFragment,
  buildDaemonDiscoveryFragment,
  buildLaunchFragment,
  buildStopServerScript,
  type DaemonStartOptions,
} from './running-server.ts'

/** The layers that were brought to the host for an install. */
export interface InstalledBuild {
  /** The folder that holds the layers, below the server's folder. */
  incomingDirName: string
  layers: readonly ShippedLayer[]
  version: string
  schemaVersion?: number
}

export interface ServerScriptOptions {
  layout: RemoteServerLayout
  /** The build to install first; absent when the host has it. */
  build?: InstalledBuild
  /**
   * Whether to replace a running server. Otherwise a server that runs by now is taken as it is, because another desktop
   * was faster.
   */
  replaceRunning: boolean
  start: DaemonStartOptions
}

/**
 * A script that installs the delivered layers, starts the server, and prints its announce line. It changes nothing
 * before all of the new build is known to have arrived, to fit and to run there. When it is cut off, the next install
 * finds the missing stamps and repeats those layers.
 */
export const buildServerScript = ({ layout, build, replaceRunning, start }: ServerScriptOptions): string => `
set -e
umask 077
cd "$HOME"
mkdir -p ${layout.dataDir}
chmod 700 ${layout.root}
incoming=${build ? incomingOf(layout, build) : ''}
${buildInstallLockFragment(layout.lockFile, '[ -z "$incoming" ] || rm -rf "$incoming"')}
${removeAbandoned(layout)}
${buildDaemonDiscoveryFragment(layout)}
if { [ -z "$found_port" ] && [ -z "$booting" ]; } || [ ${replaceRunning ? 1 : 0} = 1 ]; then
${build ? prepareBuild(layout, build) : ''}
  if [ -n "$found_port$booting" ]; then
    echo '${stageMarker('updating')}'
    ( ${buildStopServerScript(layout, { replace: true })} )
  fi
${build ? installBuild(layout, build) : ''}
  echo '${stageMarker('starting')}'
${buildLaunchFragment(layout, start)}
fi
[ -z "$incoming" ] || rm -rf "$incoming"
${buildAnnounceFragment(layout)}
`

const incomingOf = ({ root }: RemoteServerLayout, { incomingDirName }: InstalledBuild) =>
  `${root}/${shellQuote(incomingDirName)}`

/** Deletes layers of a desktop that was cut off before its install. */
const removeAbandoned = ({ root }: RemoteServerLayout) => `
for abandoned in ${root}/.incoming-*; do
  if [ -d "$abandoned" ] && [ -n "$(find "$abandoned" -prune -mtime +0)" ]; then rm -rf "$abandoned"; fi
done`

/**
 * Free space to ask for beyond the size of the new files. Old files are deleted meanwhile, but nobody can tell how
 * soon.
 */
const spareBytes = 50 * 1024 * 1024

function prepareBuild(layout: RemoteServerLayout, { layers, schemaVersion }: InstalledBuild): string {
  const neededBytes = layers.reduce((sum, { bytes, unpackedBytes }) => sum + (unpackedBytes ?? bytes * 4), spareBytes)
  const neededMegabytes = Math.ceil(neededBytes / 1e6)
  return `
${buildHeartbeatFragment('extracting', 'heartbeat')}
${findSha256Fragment}
${buildLayerVerifyFragment(layers)}
${
  schemaVersion === undefined
    ? ''
    : `
stored_schema=$(cat ${layout.schemaFile} 2>/dev/null | tr -cd '0-9') || stored_schema=
if [ -n "$stored_schema" ] && [ "$stored_schema" -gt ${schemaVersion} ]; then
  echo 'ERROR: A newer Orvane has used this host, and this version cannot read its data. Update Orvane here, then connect again.' >&2
  exit 1
fi`
}
free_kilobytes=$(df -Pk ${layout.root} 2>/dev/null | awk 'NR == 2 { print $4 }') || free_kilobytes=
case "$free_kilobytes" in
  '' | *[!0-9]*) ;;
  *)
    if [ "$free_kilobytes" -lt ${Math.ceil(neededBytes / 1024)} ]; then
      echo "ERROR: The host has only $((free_kilobytes / 1000)) MB of free space for the server, which needs ${neededMegabytes} MB. Make room there, then connect again." >&2
      exit 1
    fi
    ;;
esac
${layers.some(({ id }) => id === nodeLayerId) ? tryNode : ''}
`
}

const nodeLayerId = 'node'

/**
 * Runs the new Node.js once, from a place on which nothing depends yet. Files that were packed on Windows aren't marked
 * as programs, so this marks it.
 */
const tryNode = `
mkdir -p "$incoming/try"
tar -xzof "$incoming/${nodeLayerId}.tar.gz" -C "$incoming/try"
chmod u+x "$incoming/try/bin/node"
if ! node_problem=$("$incoming/try/bin/node" --version 2>&1); then
  case "$node_problem" in
    *libatomic*) echo 'ERROR: The host lacks the library libatomic.so.1, which the server needs. Install it there (on Debian: sudo apt-get install libatomic1), then connect again.' >&2 ;;
    *GLIBC* | *GLIBCXX* | *'not found'*) echo "ERROR: The system of the host is too old for the server, or has no GNU C library: it takes glibc 2.28 or newer. ($node_problem)" >&2 ;;
    *) echo "ERROR: The server's programs do not run on the host: $node_problem" >&2 ;;
  esac
  exit 1
fi
`

/**
 * Layers that keep files of earlier builds for programs and pages that still use them, with the script that deletes the
 * older ones.
 */
const prunedFolders: Readonly<Record<string, (root: string, tarball: string) => string>> = {
  ui: buildUiPruneFragment,
  server: (root, tarball) =>
    buildPruneFragment(root, tarball, {
      folder: 'server',
      list: '.server.files',
      previousList: '.server.previous-files',
      keepRecentDays: 7,
      what: 'server files',
    }),
}

function installBuild(layout: RemoteServerLayout, { layers, version }: InstalledBuild): string {
  return `
# Whoever finds no version installs anew.
rm -f ${layout.versionFile}
mkdir -p ${layout.layersDir}
${layers.map((layer) => installLayer(layout, layer)).join('')}
[ ! -f ${layout.orbiter} ] || chmod u+x ${layout.orbiter}
printf '%s\\n' ${shellQuote(version)} >${layout.versionFile}.new
mv -f ${layout.versionFile}.new ${layout.versionFile}
${buildHeartbeatStopFragment('heartbeat')}
`
}

function installLayer({ root, layersDir, nodeBin }: RemoteServerLayout, { id, name, key }: ShippedLayer): string {
  const tarball = `"$incoming"/${shellQuote(name)}`
  const stamp = `${layersDir}/${shellQuote(id)}`
  const noteInstalled = key ? `printf %s ${shellQuote(key)} >${stamp}` : ''
  if (id === nodeLayerId)
    return `
rm -f ${stamp}
mkdir -p ${root}/bin
mv -f "$incoming/try/bin/node" ${nodeBin}
${noteInstalled}
`
  return `
rm -f ${stamp}
${id === packagesLayerId ? `rm -rf ${root}/node_modules` : ''}
if ! unpack_problem=$(tar -xzof ${tarball} -C ${root} 2>&1); then
  echo "ERROR: The server could not be unpacked on the host. Connect again once this is mended: $unpack_problem" >&2
  exit 1
fi
${prunedFolders[id]?.(root, tarball) ?? ''}
${noteInstalled}
`
}

/**
 * A layer that is replaced as a whole: packages find each other by what lies around them, so nothing of the last build
 * may stay.
 */
const packagesLayerId = 'packages'
